/*
 * Runs extraction over small sets of meetings with scripted model replies and checks which items,
 * relations and proposals remain. Every test starts from its own `follow()`, so no memory carries
 * over from one case to the next. Each spoken line comes with the result the model is to report
 * for it, and later steps read a meeting again, edit as the user would, or answer a pending
 * proposal. The order of the `hold` calls is the reading order, while their second argument dates
 * the meeting. Many cases set these two against each other, because the outcome has to follow the
 * dates.
 */
import { expect, test } from 'vitest'
import { generatedMeeting, word } from '../../../tests/support/generated-meetings.ts'
import { learnedItem } from '../../../tests/support/memory.ts'
import { fact, promise, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import type { ItemRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { createItem, deleteItem, retractItem, updateItem } from '../edits/items.ts'
import { undo } from '../edits/undo.ts'
import { deleteNote, submitNote } from '../notes/notes.ts'
import { commitmentStateOf } from '../rows/record-views.ts'
import { runExtract } from './extract-meeting.ts'

const ANNA = 'person:anna-berg'

/**
 * Adds two readers to the scripted memory. `promises` sorts by `observed_at`, so expected lists
 * follow the dates of the meetings even when a test reads them backwards. `trim` drops the space
 * left behind where there is no due date, giving "the offer open". `itemId` needs the exact object
 * text as stored at that moment, and the `!` hides a missing row from the type checker only.
 */
async function follow() {
  const memory = await scripted()
  const { db } = memory
  return {
    ...memory,
    promises: () =>
      db
        .all<ItemRow>(`SELECT * FROM items WHERE kind = 'commitment' ORDER BY observed_at, rid`)
        .map(row => `${row.object_text} ${commitmentStateOf(row)} ${row.due_date ?? ''}`.trim()),
    itemId: (object: string) => db.scalar<string>('SELECT id FROM items WHERE object_text = ?', object)!,
  }
}

/**
 * The result is spread behind the speaker and the spoken words. The statement is built from owner
 * and object, so `sends('the offer')` reports "Anna Berg will send the offer".
 */
const sends = (object: string, due?: string, owner = 'Anna Berg') =>
  promise(owner, `${owner} will send ${object}`, { object, due })

// Each row removes one reason for joining two promises: the first was completed before the second
// was made, the due days differ, or the month named in the object differs. The flag `kept` decides
// whether the first is marked as completed.
test.each([
  ['kept in between', '2026-10-30', 'the revised proposal', '2026-12-18', true],
  ['for another day', '2026-10-30', 'the status report', '2026-12-18', false],
  ['for another month', null, 'the sales report for November', null, false],
])('a promise in like words, but %s, is a new one', async (_, due, object, newDue, kept) => {
  const { ctx, clock, hold, promises, itemId } = await follow()
  // Sets the time between the two meetings, 20 October and 8 December, so that the completion
  // below comes after the first promise and before the second.
  clock.ms = Date.parse('2026-10-25T10:00:00.000Z')
  // Only the last row changes here: "the sales report for November" was "the sales report for
  // October" in the first meeting. In the other rows both meetings use the same object.
  const first = object.replace('November', 'October')
  await hold('one', '2026-10-20', ['Anna Berg', `I will send ${first}`, ...sends(first, due ?? undefined)])
  if (kept) updateItem(ctx, { id: itemId(first), patch: { status: 'completed' } })
  await hold('two', '2026-12-08', [
    'Anna Berg',
    `I will send ${object}`,
    ...sends(object, newDue ?? undefined),
  ])
  expect(promises()).toHaveLength(2)
  // The later promise is the second in date order. The date is optional in the pattern because the
  // row about months has no due date and ends in "open".
  expect(promises()[1]).toMatch(/ open( 2026-12-18)?$/)
})

// The three promises share owner, recipient and nearly all words, so only the city can keep them
// apart.
test.each([[[0, 1, 2]], [[2, 1, 0]]])(
  'different things for the same person stay different promises, in the reading order %j',
  async order => {
    const { hold, promises } = await follow()
    await hold('hello', '2026-02-01', ['Anna Berg', 'Hello'])
    const things = ['Berlin', 'Munich', 'Hamburg'].map(city => `the signed ${city} contract`)
    for (const i of order)
      await hold(`m${i}`, i + 1, [
        'Me',
        `I will send Anna ${things[i]}`,
        ...promise('self', `Ada will send Anna ${things[i]}`, { object: things[i] }),
      ])
    // Meeting `m0` is dated before `m1` and `m2` in both runs, so one expected list serves both
    // reading orders.
    expect(promises()).toEqual(things.map(thing => `${thing} open`))
  },
)

test('of hundreds, the model is shown the promise and the decision that an hour of talk speaks of', async () => {
  const { ctx, prompts, hold } = await follow()
  // Fills the memory with twelve meetings of generated talk first, so that the words of the common
  // statements below occur in many earlier lines.
  const talk = Array.from({ length: 12 }, (_, i) => generatedMeeting(i, 60).lines.map(([, words]) => words))
  for (const [i, lines] of talk.entries())
    await hold(`talk-${i}`, '2026-01-10', ...lines.map(words => ['Anna Berg', words] as const))
  // of words that any hour of talk has
  const common = (i: number) => `${word(i % 20)} ${word(20 + (i % 31))} ${word(60 + (i % 37))}`
  // Stores the same words twice, as a commitment and as a decision that begins with "Use", so both
  // lists in the prompt are put to the test by one call.
  const learn = (statement: string, i: number) => {
    // Spreads the items over February, counting down: `i` = 0 gives the 28th, `i` = 27 the 1st,
    // and `i` = 28 starts again at the 28th.
    const observedAt = `2026-02-${String(28 - (i % 28)).padStart(2, '0')}T10:00:00.000Z`
    learnedItem(ctx, { kind: 'commitment', subjectId: 'person:self', statement, observedAt })
    learnedItem(ctx, {
      kind: 'decision',
      subjectId: 'person:self',
      statement: `Use ${statement}`,
      observedAt,
    })
  }
  // With 27 the maroon quote gets 1 February, the earliest date in use. A choice by recency alone
  // would therefore not bring it into the prompt.
  learn('the maroon quote for Samuel', 27)
  // The word numbers repeat with the periods 20, 31 and 37, which have no common factor, so no
  // combination of the three comes twice within 400. For `i` = 45 they are 5, 34 and 68.
  for (let i = 0; i < 400; i++) learn(`the ${common(i)}`, i)
  const spoken = generatedMeeting(99, 60).lines.map(([, words]) => ['Ben Ito', words] as const)
  // The quote is mentioned only in the last line, after a whole meeting of other talk, so its few
  // words have to count against all the rest.
  await hold('now', '2026-03-02', ...spoken, ['Me', 'The maroon quote has gone out to Samuel'])
  const prompt = prompts.findLast(text => text.includes('has gone out'))!
  // The `m` flag lets `^` match at the start of any prompt line. Commitments are expected on lines
  // numbered with C, decisions on lines numbered with K.
  expect(prompt).toMatch(/^C\d+ .*the maroon quote/m)
  expect(prompt).toMatch(/^K\d+ .*Use the maroon quote/m)
})

test('of hundreds, the model is shown the promises that are due or were just made, in whatever words they are kept', async () => {
  const { ctx, prompts, hold } = await follow()
  for (let day = 1; day < 9; day++) await hold(`talk-${day}`, day, ['Anna Berg', 'Hello'])
  const learn = (statement: string, dueDate: string | null, observedAt: string) =>
    learnedItem(ctx, { kind: 'commitment', subjectId: 'person:self', statement, dueDate, observedAt })
  // One promise is old but due the day after the last talk day's neighbour in this data, the other
  // has no due date but was made just before. Neither has words that the last meeting uses for it.
  learn('the due paperwork', '2026-03-10', '2026-01-05')
  learn('the new paperwork', null, '2026-03-08')
  // The 300 others were made a year earlier. Odd ones are due only in 2027 and even ones have no
  // date, so neither a near date nor a recent one speaks for them.
  for (let i = 0; i < 300; i++) learn(`the annual report ${i}`, i % 2 ? '2027-01-10' : null, '2025-03-10')
  // "annual" occurs in all 300 unwanted promises, while "paperwork" is not said at all. A choice
  // by shared words alone would fill the list with the wrong ones.
  await hold('now', 9, ['Me', 'I sent you the signed forms before the annual party'])
  for (const what of ['due', 'new'])
    expect(prompts.at(-1)).toMatch(new RegExp(`^C\\d+ .*${what} paperwork`, 'm'))
})

test('marked as done, a promise takes in older ones of its kind, but none that follow', async () => {
  const { ctx, hold, promises, itemId } = await follow()
  const promised = ['Anna Berg', 'I will send a revised proposal', ...sends('revised proposal')] as const
  // The second meeting is read first and its promise completed. The first meeting, read
  // afterwards, is older and must not open the promise again; the third is later than the
  // completed one and must.
  await hold('two', 2, promised)
  updateItem(ctx, { id: itemId('revised proposal'), patch: { status: 'completed' } })
  await hold('one', 1, promised)
  expect(promises()).toEqual(['revised proposal done'])
  await hold('three', 3, promised)
  expect(promises()).toEqual(['revised proposal done', 'revised proposal open'])
})

test.each([[[0, 1, 2]], [[2, 1, 0]]])(
  'a promise that is made again after its delivery is a new one, in the reading order %j',
  async order => {
    const { hold, readAgain, promises, summaries } = await follow()
    const said: Said[] = [
      ['Anna Berg', 'I will send the offer', ...sends('the offer')],
      [
        'Anna Berg',
        'The offer is in your mail',
        'completions',
        { statement: 'The offer', owner: 'Anna Berg' },
      ],
      ['Anna Berg', 'You get the offer for the rest, too', ...sends('the offer')],
    ]
    // Read backwards, the delivery of day 2 arrives before the promise of day 1 that it fulfils,
    // and after the promise of day 3 that it must leave alone.
    for (const i of order) await hold(`m${i}`, i + 1, said[i]!)
    // Both are still open because the completion is only proposed, and nothing here accepts it.
    expect(promises()).toEqual(['the offer open', 'the offer open'])
    expect(summaries()).toEqual(['Mark done: Anna Berg will send the offer'])

    const delivery = { commitment: 'C1', statement: 'It is in the mail', owner: 'Anna Berg' }
    await readAgain('m1', ['Anna Berg', 'The offer is in your mail', 'completions', delivery])
    // Reading the delivery again under another statement and then renaming the promise to "a
    // quotation" must neither lose the proposal nor add a second one.
    await readAgain('m0', ['Anna Berg', 'I will send the offer', ...sends('a quotation')])
    expect(summaries()).toEqual([expect.stringContaining('Mark done')])
  },
)

test('a wrong statement takes no other with it that only the names make alike', async () => {
  const { ctx, hold, items, itemId } = await follow()
  // The two statements differ only in the role, as in "Anna Berg is the lawyer" and "Anna Berg is
  // the chef". The name makes up most of the shared words, so likeness has to be judged without
  // it.
  const role = (value: string): Said => [
    'Anna Berg',
    `Anna Berg, ${value}`,
    ...fact('Anna Berg', 'role', value, { statement: `Anna Berg is the ${value}` }),
  ]
  await hold('m', 1, role('lawyer'), role('chef'))
  retractItem(ctx, { id: itemId('lawyer'), reason: 'wrong' })
  // Reads the meeting again with the same reply: the retracted role is offered once more and has
  // to stay out, while the other one survives.
  await runExtract(ctx, 'm')
  expect(items()).toEqual([`${ANNA} role chef`])
})

test('a correction that is deleted takes along what was corrected', async () => {
  const { ctx, hold, items, itemId } = await follow()
  await hold('m', 1, ['Anna Berg', 'I like tea', ...fact('Anna Berg', 'interest', 'tea')])
  // The id is taken before the edit, since `itemId` searches by object text and would not find
  // "tea" once it says "coffee".
  const id = itemId('tea')
  updateItem(ctx, { id, patch: { objectText: 'coffee' } })
  deleteItem(ctx, id)
  // The reply still says "tea", which is no longer the text of the deleted item. It must be
  // recognised all the same, or the corrected statement would come back.
  await runExtract(ctx, 'm')
  expect(items()).toEqual([])
})

test('a line whose statement was deleted gives it back only by an undo, and keeps the others', async () => {
  const { ctx, hold, replies, items, itemId } = await follow()
  const line = 'I like tea and chess'
  // Replaces the reply for the same meeting. All interests quote the one line, so the quote alone
  // can't tell which of them was deleted; `fact(...)[1]` takes just the reported result without
  // its list name.
  const read = (...interests: string[]) => {
    const evidence = [{ u: 1, quote: line }]
    const found = interests.map(value => ({ ...fact('Anna Berg', 'interest', value)[1], evidence }))
    replies.set('m', JSON.stringify({ items: found }))
    return runExtract(ctx, 'm')
  }
  await hold('m', 1, ['Anna Berg', line])
  await read('tea', 'chess')
  const undoable = deleteItem(ctx, itemId('tea'))
  // Both interests come back in other words. "green tea" is held back as the deleted one, while
  // "playing chess" takes the place of "chess".
  await read('green tea', 'playing chess')
  expect(items()).toEqual([`${ANNA} interest playing chess`])
  await undo(ctx, undoable)
  // After the undo the same line may yield both interests again, in the words of the latest
  // reading.
  await read('tea', 'chess')
  expect(items()).toEqual([`${ANNA} interest chess`, `${ANNA} interest tea`])
})

test('the price before the one that was deleted does not return when everything is read again', async () => {
  const { ctx, hold, items, decide, itemId } = await follow()
  const price = (value: string) => fact('self', 'price:retainer', value)
  await hold('one', 1, ['Me', 'The retainer is 4,000 euros', ...price('4,000 euros')])
  await hold('two', 2, ['Me', 'Make it 3,500 euros', ...price('3,500 euros')])
  // Accepting the change leaves 3,500 as the valid price and 4,000 as its predecessor. Once 3,500
  // is deleted, reading the first meeting again would bring 4,000 back if that history were
  // forgotten.
  await decide('supersede_item')
  deleteItem(ctx, itemId('3,500 euros'))
  for (const id of ['one', 'two']) await runExtract(ctx, id)
  expect(items()).toEqual([])
})

test('a price that returns is proposed like any other change', async () => {
  const { hold, items, summaries, decide } = await follow()
  const retainer = (value: string) => fact('self', 'price:retainer', value)
  await hold('one', 1, ['Me', 'The retainer is 4,000 euros', ...retainer('4,000 euros')])
  await hold('two', 2, ['Me', 'Make it 3,500 euros', ...retainer('3,500 euros')])
  await decide('supersede_item')
  // The value equals the first price, which has been replaced by now. That must not count as
  // already known: the proposal is made against 3,500, the price valid at this time.
  await hold('three', 3, ['Me', '4,000 euros a month again', ...retainer('4,000 euros a month again')])
  expect(items()).toEqual(['person:self price:retainer 3,500 euros'])
  expect(summaries()).toEqual([expect.stringContaining('4,000 euros a month again (was 3,500 euros)')])
  await decide('supersede_item')
  expect(items()).toEqual(['person:self price:retainer 4,000 euros a month again'])
})

// In both rows the model names the known price as what is being changed. For `price:month` that
// leads to a question, for a deadline to none, as a date can't replace a price.
test.each([
  ['price:month', '3,500 euros', ['Ada Lovelace price retainer: no longer 4,000 euros (now 3,500 euros)']],
  ['deadline:offer', '2026-04-01', []],
])('taken for the known price, %s stays whatever the user answers', async (predicate, value, asked) => {
  const { hold, items, summaries, decide } = await follow()
  await hold('one', 1, ['Me', 'The retainer is 4,000', ...fact('self', 'price:retainer', '4,000 euros')])
  const known = { known: '4,000 euros' }
  await hold('two', 2, ['Anna Berg', `Then it is ${value}`, ...fact('Anna Berg', predicate, value, known)])
  expect(summaries()).toEqual(asked)
  // The new value is kept as an item of its own beside the old price, even before the user
  // answers. Rejecting the proposal therefore leaves both.
  expect(items()).toHaveLength(2)
  // The deadline row has no pending proposal, so there is nothing to reject.
  if (asked.length === 0) return
  await decide('supersede_item', { action: 'reject' })
  expect(items()).toHaveLength(2)
})

test('the fee of one meeting is the price of another', async () => {
  const { hold, items, decide } = await follow()
  await hold('one', 1, ['Me', 'The price is 4,000', ...fact('self', 'price:retainer', '4,000')])
  // `fee` and `price` differ as predicates but share the part after the colon, and accepting the
  // change leaves only the newer one.
  await hold('two', 2, ['Me', 'My fee is 3,500', ...fact('self', 'fee:retainer', '3,500')])
  await decide('supersede_item')
  expect(items()).toEqual(['person:self fee:retainer 3,500'])
})

test('a date that moves twice before the user reviews is one, also when it is told under another word', async () => {
  const { hold, items, decide } = await follow()
  const launch = (date: string) => fact('self', 'deadline:launch', date)
  // Refers to 5 May although 12 May has been mentioned since, because the first move is still
  // waiting for the user. After both changes are accepted one item is left, with the new date
  // under the old word `launch`.
  const goLive = fact('self', 'deadline:go_live', '20 May', { known: '5 May' })
  await hold('one', 1, ['Me', 'We launch on 5 May', ...launch('5 May')])
  await hold('two', 2, ['Me', 'The launch moves by a week', ...launch('12 May')])
  await hold('three', 3, ['Me', 'We only go live on 20 May', ...goLive])
  for (let change = 0; change < 2; change++) await decide('supersede_item')
  expect(items()).toEqual(['person:self deadline:launch 20 May'])
})

// The last two columns are the items kept and the proposals made. "31 March" said on 10 January
// 2027 differs from 31 March 2026 and is asked about, but said on 10 May 2026 it means the same
// day and is not. Budgets for two named years stand side by side, giving 2 and 0, while an amount
// without a year changes the known one, giving 1 and 1.
test.each([
  ['deadline:report', 'due on 31 March 2026', '2027-01-10', 'due on 31 March', 1, 1],
  ['deadline:report', 'due on 31 March', '2027-01-10', 'due on 31 March 2027', 1, 1],
  ['deadline:report', 'due on 31 March 2026', '2026-05-10', 'due on 31 March', 1, 0],
  ['deadline:launch', 'planned for 2026', '2026-11-10', 'planned for 2027', 1, 1],
  ['budget:fair', 'The budget for 2026 is 5,000', '2026-11-10', 'The budget for 2027 is 5,000', 2, 0],
  [
    'budget:fair',
    'Das Budget für 2026: 5.000',
    '2026-11-10',
    'Das Budget für das Geschäftsjahr 2027: 6.000',
    2,
    0,
  ],
  ['fee:stand', '2026年度の料金は5万円', '2026-11-10', '2027年度の料金は6万円', 2, 0],
  ['budget:fair', 'The budget for 2026 is 5,000', '2026-11-10', 'The budget is 6,000 now', 1, 1],
])(
  '%s: "%s", and on %s "%s" are %i, with %i to ask about',
  async (predicate, first, day, then, count, asked) => {
    const { hold, items, summaries } = await follow()
    const told = (statement: string) => {
      // A deadline is its whole statement. Otherwise the object is the last number, because the
      // lookahead allows no digit after it: "The budget for 2026 is 5,000" gives "5,000" and not
      // the year.
      const object = predicate.startsWith('deadline') ? statement : /[\d.,]+(?=\D*$)/.exec(statement)![0]
      return ['Me', statement, ...fact('self', predicate, object, { statement })] as const
    }
    await hold('one', '2026-01-15', told(first))
    await hold('two', day, told(then))
    expect([items().length, summaries().length]).toEqual([count, asked])
  },
)

test('a price that returned before its change was accepted stays', async () => {
  const { hold, items, decide } = await follow()
  const retainer = (value: string) => fact('self', 'price:retainer', value)
  await hold('one', 1, ['Me', 'The retainer is 4,000 euros', ...retainer('4,000 euros')])
  await hold('two', 2, ['Me', 'Make it 3,500 euros', ...retainer('3,500 euros')])
  // The old price is repeated in another notation before the change to 3,500 is decided. Accepting
  // that change afterwards must not end a price confirmed on a later day, and the item keeps its
  // first wording, "4,000 euros".
  await hold('three', 3, ['Me', 'Back to 4,000', ...retainer('€4000')])
  await decide('supersede_item')
  expect(items()).toEqual(['person:self price:retainer 4,000 euros'])
})

// Both statements in a row have the same object, so that alone must not join them. "The logo is
// approved" and "The print run is approved" are 2, but the logo and "Anna Berg approved the new
// logo" are 1. Numbers count as well: invoices 10233 and 10234 stay apart.
test.each([
  ['decision', 'approved', 'The logo is approved', 'The print run is approved', 2],
  ['decision', 'approved', 'Anna Berg approved the logo', 'Anna Berg has approved the print run', 2],
  ['preference', 'by email', 'Ada prefers invoices by email', 'Ada prefers urgent matters by email', 2],
  ['decision', 'Approved', 'Logo approved', 'Print run approved', 2],
  ['decision', '承認', 'ロゴが承認された', '印刷部数が承認された', 2],
  ['decision', 'approved', 'The logo is approved', 'Anna Berg approved the new logo', 1],
  ['decision', 'approved', 'Invoice 10233 was approved', 'Invoice 10234 was approved', 2],
  ['decision', 'English', 'The website will be in English', 'The contract will be in English', 2],
  ['decision', 'Friday', 'Deliveries come on Friday', 'Invoices go out on Friday', 2],
  ['decision', 'genehmigt', 'Das Logo ist genehmigt', 'Die Auflage ist genehmigt', 2],
  ['decision', 'genehmigt', 'Der Vertrag ist genehmigt', 'Der Vertragsentwurf ist genehmigt', 2],
  ['decision', 'approved', 'The form is approved', 'The delivery is approved', 2],
  ['decision', 'Thursday', 'The rehearsal is on Thursday', 'The newsletter is moved to Thursday', 2],
  ['decision', 'Anna Berg', 'Anna Berg is responsible for the roof', 'Anna Berg handles the bar', 2],
  ['preference', 'email', 'Ada prefers email', 'Ada wants to be contacted by email', 1],
])('%s "%s": "%s" and "%s" are %i', async (kind, value, first, second, count) => {
  // The count must not depend on whether items are stored at once or wait for the user, so each
  // row runs with both settings.
  for (const autoApply of [true, false]) {
    const { ctx, hold, items, pending, decide } = await follow()
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
    ctx.settings = { ...ctx.settings, autoApplyLowRisk: autoApply }
    const told = (statement: string, more = {}) => fact('self', kind, value, { kind, statement, ...more })
    await hold('one', 1, ['Me', 'So much for that', ...told(first)], ['Me', 'And this too', ...told(second)])
    // Asks for the pending list again after each answer and goes on until it is empty, however
    // many proposals the setting has left.
    while (pending().length > 0) await decide('create_item')
    expect(items()).toHaveLength(count)
    // A later meeting points to the first statement through `known` in quite different words. It
    // must add neither an item nor a proposal.
    await hold('two', 2, ['Me', 'As we said', ...told('It stays so', { known: first })])
    expect([items().length, pending()]).toEqual([count, []])
  }
})

test('a decision that returns to what it was is asked about again, but not for an older meeting', async () => {
  const { hold, readAgain, items, summaries, decide } = await follow()
  const menu = (value: string, known?: string) =>
    [
      'Me',
      `The menu is ${value} now`,
      ...fact('self', 'decision', value, { kind: 'decision', known }),
    ] as const
  await hold('one', 1, menu('German'))
  await hold('two', 3, menu('bilingual', 'German'))
  await decide('supersede_item')
  // Dated day 2, this lies before the change of day 3, so "German" is no return to the old menu
  // but its state at that time. The same holds for meeting `one`, read again next.
  await hold('older', 2, menu('German', 'bilingual'))
  await readAgain('one', menu('German', 'bilingual'))
  expect([items(), summaries()]).toEqual([['person:self decision bilingual'], []])
  // Day 4 is later than the change, so the same reply now leads to a proposal.
  await hold('three', 4, menu('German', 'bilingual'))
  expect(summaries()).toEqual([expect.stringContaining('no longer bilingual (now German)')])
  await decide('supersede_item')
  expect(items()).toEqual(['person:self decision German'])
})

test('a decimal point is no thousands separator', async () => {
  const { hold, summaries } = await follow()
  const budget = (value: string) => fact('self', 'budget:launch', value)
  await hold('one', 1, ['Me', 'We have 1.5 million euros', ...budget('1.5 million euros')])
  await hold('two', 2, ['Me', 'We have 15 million euros', ...budget('15 million euros')])
  // If the point were dropped like a separator, 1.5 would become 15, the two budgets would look
  // equal and no change would be proposed.
  expect(summaries()).toEqual([expect.stringContaining('15 million euros (was 1.5 million euros)')])
})

test("the user's word holds when the model finds other words", async () => {
  const { ctx, hold, readAgain, promises, items, itemId } = await follow()
  await hold(
    'm',
    1,
    ['Anna Berg', 'You get the signed contract', ...sends('signed contract')],
    ['Anna Berg', 'I moved to Oslo', ...fact('Anna Berg', 'location', 'Oslo')],
    ['Anna Berg', 'I like green tea', ...fact('Anna Berg', 'interest', 'green tea')],
  )
  updateItem(ctx, { id: itemId('signed contract'), patch: { status: 'completed' } })
  retractItem(ctx, { id: itemId('Oslo'), reason: 'wrong' })
  // The same three lines return with new wording. The completed promise keeps its words and status
  // and the retracted place stays out, but the interest, which the user never touched, takes the
  // new words.
  await readAgain(
    'm',
    ['Anna Berg', 'You get the signed contract', ...sends('a countersigned copy of the agreement')],
    ['Anna Berg', 'I moved to Oslo', ...fact('Anna Berg', 'location', 'the city of Oslo')],
    ['Anna Berg', 'I like green tea', ...fact('Anna Berg', 'interest', 'tea, the green kind')],
  )
  expect(promises()).toEqual(['signed contract done'])
  expect(items()).toEqual([`${ANNA} interest tea, the green kind`])
})

test('accepting a change still does something after its promise was read again', async () => {
  const { ctx, hold, readAgain, promises, decide, library } = await follow()
  const line = 'I will send the contract'
  await hold('one', 1, ['Speaker 2', line, ...sends('the contract', undefined, 'Speaker 2')])
  await hold('two', 2, ['Me', 'The contract has come', 'completions', { statement: 'The contract arrived' }])
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  // Ties the speaker at index 1 to a person, so the next reading gives the promise a different
  // owner as well as different words. The completion proposed earlier still has to reach it.
  library.get('one')!.metadata.speakers[1]!.entityId = ANNA
  await readAgain('one', ['Speaker 2', line, ...sends('the signed paper', undefined, 'Anna Berg')])
  expect(promises()).toEqual(['the signed paper open'])
  await decide('complete_item')
  expect(promises()).toEqual(['the signed paper done'])
})

test('accepting a new price ends the old one, which was learned before its project was accepted', async () => {
  const { ctx, hold, readAgain, items, decide, pending } = await follow()
  const price = (value: string) => fact('Atlas Rollout', 'price:licence', value, { project: 'Atlas Rollout' })
  const first = ['Me', 'The Atlas Rollout licence is 900', ...price('900 euros')] as const
  await hold('one', 1, first, ['Anna Berg', 'Atlas Rollout it is', 'projects', { name: 'Atlas Rollout' }])
  await hold('two', 2, ['Me', 'The Atlas Rollout licence is 700', ...price('700 euros')])
  // The first price was learned while the project was only a proposal. Reading that meeting again
  // after acceptance words the price anew, and the pending change must still find it.
  await decide('create_entity')
  await readAgain('one', ['Me', first[1], ...price('EUR 900 in all')])
  // Accepts as many price changes as there are, since the second reading may leave more than one.
  while (pending().some(({ action }) => action === 'supersede_item')) await decide('supersede_item')
  expect(items()).toEqual(['project:atlas-rollout price:licence 700 euros'])
  expect(ctx.identity.store.entities['project:atlas-rollout']).toBeDefined()
})

test('the delivery of one thing is no delivery of another between the same people', async () => {
  const { hold, promises, summaries } = await follow()
  await hold('one', 1, [
    'Anna Berg',
    'I will send the signed contract',
    ...promise('Anna Berg', 'Anna Berg will send Ada Lovelace the signed contract', {
      object: 'the signed contract',
      counterparty: 'self',
    }),
  ])
  // The spoken line mentions the contract, yet the reported delivery is of the guidelines and
  // names no commitment. Owner and recipient agree with the open promise, and that must not be
  // enough to complete it.
  await hold('two', 2, [
    'Anna Berg',
    'I sent you the brand guidelines; the contract is still with legal',
    'completions',
    { statement: 'Anna Berg sent Ada Lovelace the brand guidelines', owner: 'Anna Berg', commitment: null },
  ])
  expect([promises(), summaries()]).toEqual([['the signed contract open'], []])
})

test('what the model reports holds, whatever words it was said in', async () => {
  const { ctx, db, hold, summaries } = await follow()
  // Both organisations exist beforehand, so the relations can be stored as active without a
  // proposal to accept first.
  await ctx.identity.applyOps(
    ['Brightwater Foods', '青葉商事'].map(name => ({ op: 'upsertEntity', kind: 'org', name })),
  )
  await hold('one', 1, ['Anna Berg', 'I will send the proposal', ...sends('the proposal')])
  // None of these lines repeats what is reported: the first says only "it" and is linked through
  // `C1`, and the others describe a job without saying "works at".
  await hold(
    'two',
    2,
    [
      'Anna Berg',
      'I emailed you it',
      'completions',
      { commitment: 'C1', statement: 'The proposal was emailed' },
    ],
    [
      'Anna Berg',
      'Anna from Brightwater Foods, I look after finance',
      'relations',
      { from: 'Anna Berg', to: 'Brightwater Foods', type: 'works_at' },
    ],
    [
      '佐藤健',
      '青葉商事で経理を担当しております',
      'relations',
      { from: '佐藤健', to: '青葉商事', type: 'works_at' },
    ],
  )
  expect(summaries()).toEqual(['Mark done: Anna Berg will send the proposal'])
  expect(db.column('SELECT status FROM relations')).toEqual(['active', 'active'])
})

test('a gist goes to the speaker whose number the prompt shows', async () => {
  const { ctx, db, clock, prompts, replies, saveMeeting, runJobs } = await follow()
  clock.ms = Date.parse('2026-03-04T10:00:00.000Z')
  const speakers = ['Me', 'Anna Berg', 'Tom Okafor']
  saveMeeting({ id: 'm', date: nowIso(), lines: speakers.map(name => [name, 'Hello']) })
  // The empty reply serves only to produce the prompt, from which the speaker numbers are then
  // read.
  replies.set('m', '{}')
  await runJobs()
  // Reads the number in brackets at the end of a speaker's line. A label that is not found gives
  // `NaN`, which becomes `null` in the JSON reply.
  const numberOf = (label: string) =>
    Number(new RegExp(`^- ${label} = .*\\[(\\d+)\\]$`, 'm').exec(prompts[0]!)?.[1])
  expect(prompts[0]).toContain('on 2026-03-04\nWEEKDAY: Wednesday\n')
  const gists = speakers.map(label => ({ speaker: numberOf(label), gist: `Of ${label}` }))
  replies.set('m', JSON.stringify({ gists }))
  await runExtract(ctx, 'm')
  // A gist is sent for all three speakers, but only those of the two others are expected in the
  // table, not the user's own.
  expect(db.column('SELECT gist FROM meeting_entities WHERE gist IS NOT NULL ORDER BY entity_id')).toEqual([
    'Of Anna Berg',
    'Of Tom Okafor',
  ])
})

// The order 1, 2, 0 is the hardest: when the new date is read, the only known budget belongs to
// the other person. The date has to wait for the promise of its own speaker.
test.each([[[0, 1, 2]], [[2, 1, 0]], [[1, 2, 0]]])(
  'when two people owe the same thing, a new date is only for the one who gave it (%j)',
  async order => {
    const { ctx, hold, promises } = await follow()
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Ben Lee' }])
    const said: Said[][] = [
      [['Ben Lee', 'You get the budget', ...sends('his budget', '2026-11-06', 'Ben Lee')]],
      [['Anna Berg', 'You get the budget', ...sends('her budget', '2026-11-13')]],
      [['Ben Lee', 'Later', 'reminders', { statement: 'The budget', owner: 'Ben Lee', due: '2026-12-18' }]],
    ]
    for (const i of order) await hold(`m${i}`, i + 1, ...said[i]!)
    expect(promises()).toEqual(['his budget open 2026-12-18', 'her budget open 2026-11-13'])
  },
)

test('a promise that is moved keeps its latest date, whatever is read again', async () => {
  const { ctx, db, hold, promises, itemId, summaries, decide } = await follow()
  const moved = (words: string, due: string) =>
    ['Anna Berg', words, 'reminders', { commitment: 'C1', statement: 'The contract moves', due }] as const
  await hold('one', 1, ['Anna Berg', 'I will send the contract', ...sends('the contract', '2026-11-06')])
  await hold('two', 2, moved('It moves to December 18', '2026-12-18'))
  expect(promises()).toEqual(['the contract open 2026-12-18'])
  await hold('three', 3, moved('It moves to January 8', '2027-01-08'))
  // The first two meetings still report 6 November and 18 December. Reading them again must not
  // set the date back from 8 January, which comes from the latest meeting.
  for (const id of ['one', 'two', 'three']) await runExtract(ctx, id)
  expect(promises()).toEqual(['the contract open 2027-01-08'])

  // From here on the date is the user's own, so a later meeting may only propose a new one instead
  // of setting it.
  updateItem(ctx, { id: itemId('the contract'), patch: { dueDate: '2027-01-11' } })
  await hold('four', 4, moved('It moves to February 1', '2027-02-01'))
  expect(promises()).toEqual(['the contract open 2027-01-11'])
  expect(summaries()).toEqual(['Anna Berg will send the contract: due 2027-02-01 (was 2027-01-11)'])
  await decide('supersede_item')
  expect(promises()).toEqual(['the contract open 2027-02-01'])
  // The highest token belongs to the latest step, the accepted change. Undoing it returns to the
  // user's date and not to one from a meeting.
  await undo(ctx, { undoToken: db.scalar('SELECT MAX(token) FROM undo')! })
  expect(promises()).toEqual(['the contract open 2027-01-11'])
})

test.each([[[0, 1, 2]], [[2, 1, 0]]])(
  'a promise that is moved stays one, also when it is listed as a commitment too (%j)',
  async order => {
    const { hold, promises } = await follow()
    // Read backwards, the move comes before the promise it concerns, so no `C1` exists yet and the
    // reminder has to be matched by its words.
    const moves = { commitment: order[0] === 0 ? 'C1' : null, statement: 'The contract', due: '2026-12-18' }
    const said: Said[][] = [
      [['Anna Berg', 'I will send the contract', ...sends('the contract', '2026-11-06')]],
      [
        ['Anna Berg', 'You get the contract on December 18', 'reminders', moves],
        ['Anna Berg', 'You get the contract on December 18', ...sends('the contract', '2026-12-18')],
      ],
      [['Me', 'I still wait for the contract', 'reminders', { statement: 'Waiting for the contract' }]],
    ]
    // The last meeting's reminder has no date. It must neither clear 18 December nor, when read
    // first, leave a second promise behind.
    for (const i of order) await hold(`m${i}`, i + 1, ...said[i]!)
    expect(promises()).toEqual(['the contract open 2026-12-18'])
  },
)

test.each([false, true])(
  'where people work is an organisation, in any order (reversed: %s)',
  async reversed => {
    const { ctx, db, hold, pending, decide } = await follow()
    const said: Said[] = [
      [
        'Me',
        'Brightwater Foods is our client',
        'relations',
        { from: 'Brightwater Foods', to: 'self', type: 'client_of' },
      ],
      [
        'Anna Berg',
        'I work at Brightwater Foods',
        'relations',
        { from: 'Anna Berg', to: 'Brightwater Foods', type: 'works_at' },
      ],
    ]
    // Being a client doesn't tell whether a name is a person or an organisation, but being a
    // workplace does. The kind must come out the same whichever line is first.
    await hold('m', 1, ...(reversed ? said.reverse() : said))
    expect(pending().map(({ summary }) => summary)).toContain('New organization: Brightwater Foods')
    // The list is fetched once, before the first answer, and each proposal in it is then accepted
    // by its action.
    for (const { action } of pending()) await decide(action)
    expect(Object.keys(ctx.identity.store.entities)).toContain('org:brightwater-foods')
    expect(db.column(`SELECT from_id || ' ' || type || ' ' || to_id FROM relations ORDER BY type`)).toEqual([
      'org:brightwater-foods client_of person:self',
      `${ANNA} works_at org:brightwater-foods`,
    ])
  },
)

test('a note that changes what the user entered only proposes, and takes that along when it is deleted', async () => {
  const { ctx, replies, items, summaries } = await follow()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  const item = { kind: 'fact', epistemic: 'fact', subjectId: ANNA, predicate: 'role' } as const
  await createItem(ctx, { item: { ...item, statement: 'Anna is an analyst', objectText: 'Analyst' } })
  const evidence = [{ u: 1, quote: 'is CFO' }]
  // The reply calls the subject "she"; the expected proposal shows that it is resolved to the
  // person the note is attached to.
  replies.set('note_extraction', JSON.stringify({ items: [{ ...fact('she', 'role', 'CFO')[1], evidence }] }))
  const { note } = await submitNote(ctx, { entityId: ANNA, text: 'She is CFO now.' })
  // The role entered by the user stays as it is, and the note's value appears only as a proposal
  // against it.
  expect([items(), summaries()]).toEqual([[`${ANNA} role Analyst`], ['Anna Berg role: CFO (was Analyst)']])
  const undoable = deleteNote(ctx, note.id)
  expect(summaries()).toEqual([])
  await undo(ctx, undoable)
  expect(summaries()).toHaveLength(1)
})
