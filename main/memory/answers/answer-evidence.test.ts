/*
 * Checks which evidence reaches the prompt of a home question: passages from meetings, learned
 * items, contacts and dates. Most tests fill a test memory with three fixed meetings, add their
 * own contacts, items or meetings, let the jobs run, and then ask through a scripted model whose
 * received prompt is what they inspect. Those about changes over time use scripted extraction
 * instead: they hold meetings one after another, decide on the waiting changes, and look at the
 * gathered evidence directly. Many add hundreds of rival records, so that a fact has to win its
 * place in a limited prompt.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { homeAnswer } from '../../../local-services/language-model/replies/home-answer/answer.ts'
import { learnedItem, learnedRelation, openTestMemory, TEST_NOW } from '../../../tests/support/memory.ts'
import { fact, promise, scripted } from '../../../tests/support/scripted-extraction.ts'
import { scriptedModel } from '../../../tests/support/scripted-model.ts'
import { splitLegacyOps } from '../../identity/model/split-ops.ts'
import { addDays } from '../db/times.ts'
import { memoryItemLines } from '../prompts/evidence-blocks.ts'
import { decideProposal } from '../review/proposals.ts'
import { addEvidence } from '../rows/evidence.ts'
import { updateItemRow } from '../rows/items.ts'
import { insertProposal } from '../rows/proposals.ts'
import { proposedItemOf } from '../rows/record-views.ts'
import { newChange } from '../rows/waiting-changes.ts'
import { applyLegacyMemoryOps } from '../vault/apply-ops.ts'
import { gatherAnswerEvidence } from './answer-evidence.ts'
import { answerHomeQuestion } from './home-answer.ts'

/**
 * Entities come before the relations that name them. The two relations form a chain, from a person
 * to her company and from that company to the user, while the last company has attributes but no
 * relation at all.
 */
const RECORDED: VaultOp[] = [
  {
    op: 'upsertEntity',
    kind: 'person',
    name: 'Dana Whitlock',
    attributes: { role: 'CFO', email: 'dana@norvale.com' },
  },
  { op: 'upsertEntity', kind: 'org', name: 'Norvale' },
  { op: 'upsertEntity', kind: 'org', name: 'Lumo', attributes: { industry: 'logistics software' } },
  { op: 'addRelationship', from: 'Dana Whitlock', to: 'Norvale', type: 'works_at' },
  { op: 'addRelationship', from: 'Norvale', to: 'self', type: 'client_of' },
]

/**
 * The model gives the same reply to whatever it is asked, so the citations in a result show which
 * meeting stands behind passage S1, and so which one was put first.
 */
async function openHome() {
  const model = scriptedModel({ home_answer: () => 'Yes [S1].' })
  const memory = await openTestMemory({ llm: model.llm })
  const meeting = (id: string, title: string, date: string, line: string) =>
    memory.saveMeeting({ id, title, date, lines: [['Ben', line]] })
  meeting('m1', 'Pricing', '2026-03-05T09:00:00Z', 'The retainer is 4,000 a month.')
  // Late on 9 March in UTC, which is already 10 March further east; the test of the user's clock
  // depends on this hour.
  meeting('m2', 'Offsite', '2026-03-09T23:30:00Z', 'We travel to Lisbon.')
  // An old meeting that shares "happened" and "across" with a question about this week. It is the
  // bait for a search that goes by words and forgets the time.
  meeting('m3', 'Harbour', '2026-01-09T09:00:00Z', 'We sell the boat, whatever happened across the harbour.')
  // The jobs have to finish before the first question, so tests that save more meetings later run
  // them again.
  await memory.runJobs()
  const ask = async (question: string, ...earlier: string[]) => {
    const messages = earlier.map(content => ({ role: 'user', content }) as const)
    const request = { requestId: 'r1', question, messages }
    const { extras } = await answerHomeQuestion(memory.ctx, request, () => {}, new AbortController().signal)
    // The last call is the one that belongs to this question, since one memory can be asked
    // several times.
    return { prompt: String(model.asked('home_answer').at(-1)!.system), extras }
  }
  return { ...memory, ask }
}

// None of the three meetings mentions these contacts, so the expected words have to come from what
// was recorded of them.
test.each([
  ["What is Dana Whitlock's email?", 'email: dana@norvale.com'],
  ['Who is Dana Whitlock?', 'CFO'],
  ['Who works at Norvale?', 'Dana Whitlock (works at Norvale)'],
  ['Who are our clients?', 'client of the user'],
  ['What does Lumo do?', 'industry: logistics software'],
])('"%s" is answered from the contacts', async (question, fact) => {
  const { ctx, ask } = await openHome()
  const { identityOps, memoryOps } = splitLegacyOps(ctx.identity.store, RECORDED)
  // The identity ops are awaited inside the argument list, so they are applied before the memory
  // ops, which are handed their result.
  applyLegacyMemoryOps(ctx, await ctx.identity.applyOps(identityOps, 'chat'), memoryOps, 'chat')
  const { prompt, extras } = await ask(question)
  expect(prompt).toContain(fact)
  expect(extras.resultStatus).toBe('found')
})

// The project's name stands in the title of one meeting but not in its spoken line, and the other
// meeting also tells a cost. A match on "cost" alone would bring up the fence.
test('a project that a question names is what it is about, not who said it', async () => {
  const { ctx, ask, saveMeeting, runJobs } = await openHome()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Harvest Portal' }])
  const meeting = (id: string, title: string, line: string) =>
    saveMeeting({ id, title, date: '2026-03-08T09:00:00Z', lines: [['Ben', line]] })
  meeting('m4', 'Harvest Portal weekly', 'All in all we are at 9,000 euros.')
  meeting('m5', 'Garden', 'The new fence costs 700 euros.')
  await runJobs()
  const user = 'How much does Harvest Portal cost?'
  const { prompt: system } = await ask(user)
  // The line breaks on both sides demand a bare line: the project is marked as one, and nothing
  // else is claimed about it.
  expect(system).toContain('\n- Harvest Portal (project)\n')
  const answer = homeAnswer.reply({ stream: true, system, user })
  // The pattern is anchored at both ends, so the answer must be this single quote, without the
  // fence beside it.
  expect(answer).toMatch(/^- Ben: "All in all we are at 9,000 euros." \[S\d\]$/)
})

// The questions name a time but hardly a topic, in English and Japanese. The citation of m2 shows
// that the newest meeting of the period comes first.
test.each([
  ['What happened this week across my meetings?', ['Lisbon', 'retainer']],
  ['今週の会議ではどんなことがあった？', ['Lisbon', 'retainer']],
  ['今週のまとめ', ['Lisbon', 'retainer']],
  ['今週は誰と会いましたか？', ['Lisbon', 'retainer']],
  ['今週は何を話しましたか', ['Lisbon', 'retainer']],
  ['Catch me up on this week', ['Lisbon', 'retainer']],
  ['Summarize my last meeting', ['Lisbon']],
])('"%s" is answered from the meetings of that time', async (question, words) => {
  const { ask } = await openHome()
  const { prompt, extras } = await ask(question)
  // The filter keeps the order of its own list, so this tests which words are present, and above
  // all that the boat is absent, not their order in the prompt.
  expect(['Lisbon', 'retainer', 'boat'].filter(word => prompt.includes(word))).toEqual(words)
  expect(extras).toMatchObject({ resultStatus: 'found', citations: [{ meetingId: 'm2' }] })
})

// Today is Tuesday, 10 March 2026, so last week ends on Sunday the 8th. The offsite of Monday the
// 9th falls just outside it, and the pricing talk of the 5th inside.
test('last week is the one from Monday to Sunday', async () => {
  const { ask } = await openHome()
  const { prompt } = await ask('What happened last week?')
  expect(prompt).toContain('Date range searched: 2026-03-02 to 2026-03-08')
  expect(['Lisbon', 'retainer', 'boat'].filter(word => prompt.includes(word))).toEqual(['retainer'])
})

// 5 March was a Thursday, and on Friday the 6th somebody speaks of the coming one. An open
// question about Thursday needs both, with the past day first; one about last Thursday must leave
// the coming one out.
test.each([
  ["What time is Thursday's call?", ['retainer', 'noon'], false],
  ['木曜日に何がある？', ['retainer', '展示会'], false],
  ["Who attended Thursday's call?", ['retainer', 'noon'], false],
  ['What was said last Thursday?', ['retainer'], true],
  ['前の木曜日は何を話した？', ['retainer'], true],
])('"%s" has what was said on that day first, and of the next one', async (question, words, isLimited) => {
  const { ask, saveMeeting, runJobs } = await openHome()
  saveMeeting({
    id: 'm4',
    date: '2026-03-06T09:00:00Z',
    lines: [
      ['Ben', "Thursday's call is at noon."],
      ['Ben', '木曜日に展示会があります。'],
    ],
  })
  await runJobs()
  const { prompt } = await ask(question)
  const places = words.map(word => prompt.indexOf(word))
  // A word that is missing has place -1 and is filtered out on the right, so the lists differ. The
  // comparison thus demands that all the words are there and in the given order.
  expect(places).toEqual(places.filter(place => place > 0).sort((a, b) => a - b))
  expect(prompt.includes('noon')).toBe(!isLimited)
  expect(prompt.includes('Date range searched')).toBe(isLimited)
})

// "Who was there?" names no time of its own, so the period has to be taken from the earlier
// question.
test('a follow-up still has the meetings of the time that was asked about', async () => {
  const { ask } = await openHome()
  const { prompt } = await ask('Who was there?', 'Summarize my last meeting')
  expect(prompt).toContain('We travel to Lisbon.')
})

// Only "retainer" ties the question to a meeting. The prompt says that no match is sure, yet the
// result counts as found once the reply cites a passage.
test('a question without a sure match is answered from the nearest passages, if they do answer it', async () => {
  const { ask } = await openHome()
  const { prompt, extras } = await ask('Is the retainer an affordable bargain?')
  expect(prompt).toContain('Status: no sure match.')
  expect(prompt).toContain('The retainer is 4,000')
  expect(extras).toMatchObject({ resultStatus: 'found', citations: [{ meetingId: 'm1' }] })
})

test('open promises of both sides are at hand for any question, with the lines where they were made', async () => {
  const { ctx, ask } = await openHome()
  const own = { subjectId: SELF_ID, kind: 'commitment' } as const
  // The user's own promise is old and has no due date, while 300 overdue ones are owed by somebody
  // else. Neither side may crowd the other out.
  const { id } = learnedItem(ctx, { ...own, statement: 'Sell the boat', observedAt: '2026-01-09' })
  // The evidence ties the item to the start of m3. Without such a place, the prompt could not say
  // in which passage it was made.
  addEvidence(ctx.db, 'item', id, { meetingId: 'm3', startSec: 0, quote: 'We sell the boat' }, id)
  const owed = { subjectId: 'person:ben', counterpartyId: SELF_ID, kind: 'commitment' } as const
  for (let i = 0; i < 300; i++)
    learnedItem(ctx, { ...owed, statement: `Bring paddle ${i}`, dueDate: '2026-03-01' }, 'm3')
  // Open promises are added whatever the wording, so the German and the Japanese question must get
  // them just as the English one does.
  for (const question of ["What's on my plate?", 'Was muss ich noch tun?', 'やることは何ですか？']) {
    const { prompt, extras } = await ask(question)
    expect(prompt).toMatch(/Sell the boat .* said in \[S1\]/)
    expect(prompt).toMatch(/Bring paddle .* to Ada/)
    expect(extras).toMatchObject({ resultStatus: 'found', citations: [{ meetingId: 'm3' }] })
    // the answers without a key read the same prompt
    if (question.startsWith('What'))
      expect(homeAnswer.reply({ stream: true, system: prompt, user: question })).toContain('Sell the boat')
  }
})

// Three groups of 300 compete with five tasks of today. All five must be told, and each other
// group needs at least one, so that no group fills the whole space.
test('of hundreds of tasks, those of today are at hand with some that are overdue, still to come or without a date', async () => {
  const { ctx, ask } = await openHome()
  const learn = (statement: string, dueDate: string | null, observedAt = '2025-05-01T09:00:00Z') =>
    learnedItem(ctx, {
      kind: 'commitment',
      subjectId: SELF_ID,
      ownerId: SELF_ID,
      statement,
      dueDate,
      observedAt,
    })
  for (let i = 0; i < 300; i++) {
    learn(`Overdue ${i}`, '2026-03-09')
    learn(`Coming ${i}`, '2026-03-11', '2026-03-09T09:00:00Z')
    learn(`Undated ${i}`, null)
  }
  for (let i = 0; i < 5; i++) learn(`Today ${i}`, '2026-03-10')
  const { prompt } = await ask('What is due today?')
  // Counts different tasks, not mentions, because the prompt may name the same one twice.
  const told = (what: string) => new Set(prompt.match(new RegExp(`${what} \\d+`, 'g'))).size
  expect(told('Today')).toBe(5)
  for (const what of ['Overdue', 'Coming', 'Undated']) expect(told(what)).toBeGreaterThan(0)
})

test('all tasks that are due this week are at hand, however many have no date', async () => {
  const { ctx, ask } = await openHome()
  const own = { subjectId: SELF_ID, ownerId: SELF_ID, kind: 'commitment' } as const
  for (let i = 0; i < 300; i++) learnedItem(ctx, { ...own, statement: `Undated ${i}` })
  // The days run from 10 to 14 March, three tasks on each: i = 7 gives 7 % 5 = 2, so 12 March. All
  // lie within the current week.
  for (let i = 0; i < 15; i++)
    learnedItem(ctx, { ...own, statement: `This week ${i}`, dueDate: `2026-03-1${i % 5}` })
  const { prompt } = await ask('What are my open tasks?')
  expect(new Set(prompt.match(/This week \d+/g)).size).toBe(15)
})

// Each question leads to the meeting m4 in its own way: through the person who spoke there,
// through the company she works for, or through its date in February.
test.each(['What did I promise Clara?', 'What did we promise Lumo?', 'What did I promise in February?'])(
  '"%s" has the promise that it asks for, though others are more pressing',
  async question => {
    const { ctx, ask, saveMeeting, runJobs } = await openHome()
    await ctx.identity.applyOps([
      { op: 'upsertEntity', kind: 'person', name: 'Clara' },
      { op: 'upsertEntity', kind: 'org', name: 'Lumo' },
    ])
    // This relation is the only link between the company and m4, where its name is never spoken.
    learnedRelation(ctx, { fromId: 'person:clara', toId: 'org:lumo', type: 'works_at' })
    saveMeeting({ id: 'm4', date: '2026-02-03T09:00:00Z', lines: [['Clara', 'The boat is dry.']] })
    await runJobs()
    const own = { subjectId: SELF_ID, ownerId: SELF_ID, kind: 'commitment' } as const
    learnedItem(ctx, { ...own, statement: 'Paint the hull' }, 'm4')
    // These are overdue and come from another meeting, so a choice by urgency alone would leave
    // the hull out.
    for (let i = 0; i < 300; i++)
      learnedItem(ctx, { ...own, statement: `Buy rope ${i}`, dueDate: '2026-03-01' }, 'm3')
    // A promise that was kept has to appear too, marked as done, or an answer could miss it or
    // call it open.
    learnedItem(ctx, { ...own, statement: 'Wash the sails', status: 'completed' }, 'm3')
    const { prompt } = await ask(question)
    expect(prompt).toContain('Paint the hull')
    expect(prompt).toMatch(/Wash the sails .*done/)
  },
)

// The user is on neither side of these promises, so they can't come in as the user's own tasks;
// the project has to lead to them.
test('what others promised each other in a project is at hand for a question about it', async () => {
  const { ctx, ask } = await openHome()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Atlas' }])
  const theirs = { subjectId: 'person:ben', counterpartyId: 'person:clara', kind: 'commitment' } as const
  for (let i = 0; i < 60; i++) {
    // Every third one belongs to the project: i = 0, 3, up to 57, which makes 20 of the 60. The
    // other 40 are the same kind of promise without a project and must stay out.
    const contextProjectId = i % 3 ? null : 'project:atlas'
    learnedItem(
      ctx,
      { ...theirs, statement: `Order ${i % 3 ? 'rope' : 'paint'} ${i}`, contextProjectId },
      'm3',
    )
  }
  const { prompt } = await ask('What is open in Atlas?')
  expect(new Set(prompt.match(/Order paint \d+/g)).size).toBe(20)
  expect(prompt).not.toContain('Order rope')
})

// Either the replacement was accepted and is part of the item, or it still waits as a proposal. In
// both cases the old price must point to the newest one.
test.each([
  [true, 'replaced by'],
  [false, 'has not confirmed yet, by'],
])(
  'an outdated value that is said in a passage has the newest beside it (accepted: %s)',
  async (isAccepted, mark) => {
    const { ctx, ask } = await openHome()
    const price = (statement: string, meetingId: string, more = {}) => {
      const item = learnedItem(ctx, { subjectId: 'org:norvale', kind: 'price', statement, ...more })
      addEvidence(ctx.db, 'item', item.id, { meetingId, startSec: 0, quote: statement }, item.id)
      return item
    }
    // Created first because the older prices refer to its id. Its words share nothing with the
    // question, so it has to be reached from the old price.
    const newest = price('They take five from May', 'm3')
    // The middle of the chain: when accepted, the old price leads here and this one to the newest.
    // The prompt must follow both steps and not stop at "It goes up".
    const between = price('It goes up', 'm2', {
      status: 'superseded',
      validTo: '2026-03-05',
      supersededBy: newest.id,
    })
    const ended = { status: 'superseded', validTo: '2026-03-03', supersededBy: between.id } as const
    const old = price('It costs 4,000', 'm1', isAccepted ? ended : {})
    const change = { action: 'supersede_item', summary: '', reason: '', targetItemId: old.id } as const
    const changes = [newChange({ ...change, item: proposedItemOf(newest), byItemId: newest.id })]
    if (!isAccepted) insertProposal(ctx.db, { source: 'meeting', sourceRef: 'm3', title: '', changes })
    const { prompt } = await ask('What is the retainer?')
    // The key is read from the old price's line and then looked up as a line of its own. If
    // nothing matches, the key is undefined and the next check fails, so a missing link can't pass
    // unnoticed.
    const [, key] = prompt.match(new RegExp(`It costs 4,000 .*${mark} \\[(I\\d+)\\]`)) ?? []
    expect(prompt).toMatch(new RegExp(`\\[${key}\\] .*They take five from May .* said in \\[S\\d\\]`))
  },
)

// The date moves from the 9th to the 19th to the 29th of June and the price goes along. The rows
// vary which former date the third meeting refers to, and which changes were accepted before the
// question, including a jump straight to the last.
test.each([
  ['9 June', []],
  ['19 June', []],
  ['19 June', ['now 19 June', '1,100']],
  ['19 June', ['now 29 June', '1,250']],
])(
  'what changed again after %s has the newest beside it, also after %j was accepted',
  async (known, accepted) => {
    const { ctx, clock, hold, pending } = await scripted()
    clock.ms = Date.parse('2026-03-08T10:00:00Z')
    const told = (words: string, day: string, price: string, more = {}) =>
      [
        ['Greta', words, ...fact('Pier Nine', 'regatta', day, more)],
        [
          'Greta',
          'That is for the whole evening.',
          ...fact('Pier Nine', 'price:hall', price, { kind: 'price' }),
        ],
      ] as const
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'org', name: 'Pier Nine' }])
    await hold('one', 1, ...told('The regatta starts on the 9th.', '9 June', '900'))
    await hold('two', 2, ...told('We had to move it by ten days.', '19 June', '1,100', { known: '9 June' }))
    await hold('three', 3, ...told('And ten days more, sorry.', '29 June', '1,250', { known }))
    for (const words of accepted) {
      // The waiting changes are read anew for each word. If none matches, this throws, so a row
      // can't pass without its decision.
      const { proposalId, changeId } = pending().find(({ summary }) => summary.includes(words))!
      decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
    }
    const request = { requestId: 'r1', question: 'When does the regatta start?', messages: [] }
    const { items } = await gatherAnswerEvidence(ctx, request, new AbortController().signal)
    // Follows the links from item to item until one has no successor among the given items. With
    // 900 replaced by 1,100 and that by 1,250, the result is 1,250. A broken chain would end at a
    // middle value.
    const newestOf = (value: string): string | null => {
      const { supersededBy } = items.find(({ objectText }) => objectText === value)!
      const newer = items.find(({ id }) => id === supersededBy)
      return newer ? newestOf(newer.objectText!) : value
    }
    expect(['9 June', '900'].map(newestOf)).toEqual(['29 June', '1,250'])
  },
)

// Follows one price through three stages: a rival that waits, a rival that was rejected, and a
// later price that is accepted but doesn't hold yet.
test("what waits is nobody's own word, and a price that still holds isn't replaced yet", async () => {
  const { ctx, db, clock, hold, decide } = await scripted()
  clock.ms = Date.parse('2026-03-08T10:00:00Z')
  const told = (value: string, more = {}) =>
    [
      'Henrik',
      `It is ${value}`,
      ...fact('Pier Nine', 'price:total', value, { kind: 'price', ...more }),
    ] as const
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  await hold('one', 1, told('500,000'))
  // After the first meeting there is a single item, so the query needs no condition. It now counts
  // as the user's own word, which the next meeting contradicts.
  updateItemRow(db, db.scalar<string>('SELECT id FROM items')!, {
    ...{ statement: 'It is 512,000', objectText: '512,000', origin: 'user_stated', sticky: true },
  })
  const lines = async () => {
    const request = { requestId: 'r1', question: 'What does Pier Nine cost?', messages: [] }
    return memoryItemLines((await gatherAnswerEvidence(ctx, request, new AbortController().signal)).items)
  }
  await hold('two', 2, told('515,000'))
  // A dot doesn't match a line break, so the rival has to stand on the very next line. It is
  // marked as inferred and pending, although the price it would replace was stated by the user.
  expect(await lines()).toMatch(/512,000 .*user stated.*not confirmed.*\n.*515,000 .*inferred, pending/)
  // With the rival out of the way, the next change of this kind that waits is the one from the
  // third meeting.
  await decide('supersede_item', { action: 'reject' })
  await hold('three', 3, told('600,000', { valid_from: '2099-09-01' }))
  expect(await lines()).toMatch(/512,000 .* to be replaced, according to/)
  await decide('supersede_item')
  // Once accepted, the present price is still listed with the day until which it holds, instead of
  // vanishing in favour of the future one.
  expect(await lines()).toMatch(/512,000 .* until 2099-09-01, to be replaced by/)
})

test('whoever told of a former job is there with the present one, among any number of contacts', async () => {
  const { ctx, hold, decide } = await scripted()
  // These stand before the contact in question, and each has an email address to be listed with,
  // so taking contacts in their order until the space is full would miss the right one.
  const others = Array.from({ length: 200 }, (_, i) => ({ name: `Contact ${i}`, kind: 'person' }) as const)
  const names = [
    ...others,
    { name: 'Kiefer', kind: 'org' } as const,
    { name: 'Uri Katz', kind: 'person' } as const,
  ]
  await ctx.identity.applyOps(
    names.map(contact => ({
      ...contact,
      op: 'upsertEntity',
      attributes: { email: `${contact.name}@example.com` },
    })),
  )
  const works = (to: string) => ['relations', { from: 'Uri Katz', to, type: 'works_at' }] as const
  await hold('one', 1, ['Uri Katz', 'I buy paper for Kiefer, nice to meet you.', ...works('Kiefer')])
  await hold('two', 2, ['Uri Katz', 'I am with the Silva hotels since Monday.', ...works('Silva')])
  // The change of job waits as two decisions, one that ends the old relation and one that creates
  // the new.
  for (const action of ['end_relation', 'create_relation'] as const) await decide(action)
  const request = { requestId: 'r1', question: 'Who do we know at Kiefer?', messages: [] }
  const { contactsBlock } = await gatherAnswerEvidence(ctx, request, new AbortController().signal)
  // The question names the former employer, but the contact must come with the present one, or the
  // answer would send the user to the wrong company.
  expect(contactsBlock).toContain('works at Silva')
})

// The question fits the first meeting, where the old day was named. The second speaks only of two
// more weeks, so the item has to lead to it, with its due date moved from the 13th to the 27th.
test('a promise that was moved stands beside the line that tells its former day', async () => {
  const { ctx, hold } = await scripted()
  const drawings = { object: 'the drawings', due: '2026-03-13' }
  const moved = { commitment: 'C1', owner: 'Greta', statement: 'The drawings', due: '2026-03-27' }
  await hold('one', 1, [
    'Greta',
    'You get the site plan on the thirteenth.',
    ...promise('Greta', 'Draw it', drawings),
  ])
  await hold('two', 2, ['Greta', 'I am ill, so it takes two more weeks.', 'reminders', moved])
  const request = { requestId: 'r1', question: 'What happens on the thirteenth?', messages: [] }
  const { items, passages } = await gatherAnswerEvidence(ctx, request, new AbortController().signal)
  expect(items).toMatchObject([{ dueDate: '2026-03-27' }])
  expect(passages.map(({ meetingId }) => meetingId)).toEqual(['one', 'two'])
})

// The passage still says 4,000 after the user corrected the item. A retracted item is therefore
// shown as wrong and not dropped, since the spoken figure would otherwise stand unopposed.
test.each([
  [{ statement: 'It costs 4,500', origin: 'user_stated' }, /It costs 4,500 .*user stated/],
  [{ status: 'retracted' }, /It costs 4,000 .*wrong according to the user/],
] as const)('what the user corrected stands beside the passage: %j', async (correction, told) => {
  const { ctx, ask } = await openHome()
  const item = learnedItem(ctx, { subjectId: 'org:norvale', kind: 'price', statement: 'It costs 4,000' })
  addEvidence(ctx.db, 'item', item.id, { meetingId: 'm1', startSec: 0, quote: '4,000' }, item.id)
  updateItemRow(ctx.db, item.id, correction)
  expect((await ask('What is the retainer?')).prompt).toMatch(told)
})

test('the lines from the own microphone are the user, also when nobody named that speaker', async () => {
  const { ask, saveMeeting, library, runJobs } = await openHome()
  saveMeeting({ id: 'fair', title: 'Fair', lines: [['Me', 'I bring the samples to the fair.']] })
  // The label is changed before the jobs run, so they meet a speaker without a real name and can't
  // recognise the user by it.
  library.get('fair')!.metadata.speakers[0]!.label = 'Speaker 1'
  await runJobs()
  for (const question of ['Who brings the samples?', 'What happened today?'])
    expect((await ask(question)).prompt).toContain('(the user): I bring the samples')
})

// The scripted reply cites S1 here as well, yet the status stays at nothing found. The meeting is
// offered by date and title, so that it can still be opened.
test('a question of a period that no passage answers can open its meetings', async () => {
  const { ask } = await openHome()
  const { prompt, extras } = await ask('Did zebras come up in January 2026?')
  expect(prompt).toContain('- 2026-01-09 | Harbour')
  expect(extras.resultStatus).toBe('nothing_found')
})

// The total of 403 is the 400 daily meetings plus the three that are there from the start. October
// has one a day, so 31; days 130, 140, 150 and 160 before today fall into it and are Clara's, so
// 4. The oldest is from February 2025, which leaves none for July 2024.
test.each<[what: string, answers: Record<string, string>]>([
  [
    'the newest and the oldest word on a topic',
    {
      'What is the latest on the canteen?': 'It closes in summer',
      'Where do we stand with the canteen?': 'It closes in summer',
      'When was the canteen first mentioned?': 'It might open one day',
      'When did we first talk about the canteen?': 'It might open one day',
    },
  ],
  [
    'the meetings of the asked days and people',
    {
      'How many meetings did I have in October?': 'Meetings in scope: 31 of 403',
      'How many meetings did I have with Clara in October?': 'Meetings in scope: 4 of 403',
      'How many meetings did I have in July 2024?': 'Meetings in scope: 0 of 403',
      'Summarize my last meeting with Clara': 'Nobody ordered the chairs.',
      'What did Clara say about the budget in our last meeting?': 'Nobody ordered the chairs.',
    },
  ],
])('hundreds of meetings do not hide %s', async (_, answers) => {
  const { ctx, ask, saveMeeting, runJobs } = await openHome()
  await ctx.identity.applyOps(['Ben', 'Clara'].map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  for (let i = 1; i <= 400; i++) {
    const speaker = i % 10 ? 'Ben' : 'Clara'
    const inPassing = `By the way, the canteen. It ${i === 1 ? 'closes in summer' : 'might open one day'}.`
    // The newest and the oldest meeting mention the canteen once, in passing, while the others
    // name it twice. A ranking by words alone would prefer those in between.
    const words = i === 1 || i === 400 ? inPassing : `The canteen is the canteen, dish ${i}.`
    // The tenth day back is the latest meeting with Clara, so this sentence shows that exactly
    // that one was read, also when the question asks about a budget that nobody mentioned.
    const more = i === 10 ? 'Nobody ordered the chairs.' : 'Let us talk about the many other things.'
    const lines = [words, more].map(text => [speaker, text] as const)
    saveMeeting({ id: `day${i}`, date: addDays(TEST_NOW, -i), lines })
  }
  await runJobs()
  for (const [question, answer] of Object.entries(answers))
    expect((await ask(question)).prompt, question).toContain(answer)
})

test("meetings are dated by the user's clock", async () => {
  const zone = process.env.TZ
  // Has to be set before the memory is opened and asked. In Tokyo, nine hours ahead, 23:30 UTC on
  // 9 March is 08:30 on the 10th, so the offsite counts as today.
  process.env.TZ = 'Asia/Tokyo'
  onTestFinished(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so one that
    // wasn't set has to be deleted.
    if (zone === undefined) delete process.env.TZ
    else process.env.TZ = zone
  })
  const { ask } = await openHome()
  const { prompt } = await ask('What happened today?')
  expect(prompt).toContain('TODAY IS Tuesday, 2026-03-10')
  expect(prompt).toContain('[S1] 2026-03-10 (Tuesday) | Offsite')
  expect(prompt).not.toContain('retainer')
})
