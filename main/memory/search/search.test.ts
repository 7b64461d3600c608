/*
 * Puts whole questions to small test memories through `searchDetailed` and checks which meetings
 * answer, in what order and with what status. The usual path is to add contacts and meetings, run
 * the jobs that index them, and only then ask. Tests that only ask share one memory, while those
 * that add, delete or close something open their own. One table compares spellings of names
 * directly, without a memory.
 */
import { describe, expect, test } from 'vitest'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { SearchRequest, SearchResult } from '../../../common/memory/search.ts'
import {
  learnedItem,
  openTestMemory,
  TEST_NOW,
  type TestMeeting,
  type TestMemoryOptions,
} from '../../../tests/support/memory.ts'
import { addDays } from '../db/times.ts'
import { addEvidence } from '../rows/evidence.ts'
import { insertItem } from '../rows/items.ts'
import { memoryStatus } from '../service/status.ts'
import { isNameVariant } from './names/name-variants.ts'
import { searchDetailed } from './search.ts'

const daysAgo = (days: number) => addDays(TEST_NOW, -days)
/**
 * The wording carries the cases: the full-width "Ｑ３" with two spaces has to be found as “q3 plan”,
 * and "secret" stands only in the meeting that is excluded below. Five meetings with one excluded
 * give the counts 5, 4 and 1 that a later test expects.
 */
const MEETINGS: TestMeeting[] = [
  { id: 'kickoff', date: daysAgo(200), lines: [['Anna Berg', 'Our pricing starts at 500 a month.']] },
  {
    id: 'review',
    date: daysAgo(9),
    lines: [['Anna Schmidt', 'The pricing is too high for the Ｑ３  Plan.']],
  },
  { id: 'tokyo', date: daysAgo(2), lines: [['Me', '来月の見積もりを確認しました。']] },
  { id: 'lunch', date: daysAgo(1), lines: [['Me', 'The café near the harbour has a new menu.']] },
  { id: 'private', date: daysAgo(1), lines: [['Me', 'My secret pricing.']] },
]

async function memoryWithMeetings(options?: TestMemoryOptions) {
  const memory = await openTestMemory(options)
  await memory.ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Anna Berg' },
    { op: 'upsertEntity', kind: 'person', name: 'Anna Schmidt' },
    { op: 'setMeetingExcludedFromVault', meetingId: 'private', excluded: true },
  ])
  MEETINGS.forEach(memory.saveMeeting)
  // The jobs index the meetings. Without this run, a search that finds nothing would answer
  // incomplete instead of nothing_found.
  await memory.runJobs()
  const ask = (query: string, more?: Partial<SearchRequest>) => searchDetailed(memory.ctx, { query, ...more })
  return { ...memory, ask }
}

const meetingsOf = ({ passages }: SearchResult) => passages.map(({ meetingId }) => meetingId)
/**
 * Used only by tests that ask and change nothing. Saving or deleting a meeting here would alter
 * the counts and orders that the others expect.
 */
const shared = await memoryWithMeetings()

// Whole lists are compared, so rank counts: a first-time question puts kickoff, 200 days old,
// before review, 9 days old, but lunch leads once the "new menu" is asked about. "Last week" in
// the wording doesn't hide the older meeting, and the private one stays out even when `meetingIds`
// names it.
test.each<[string, string[], Partial<SearchRequest>?]>([
  ['When did we first discuss pricing?', ['kickoff', 'review']],
  ['When did we first discuss the new menu pricing?', ['lunch', 'kickoff', 'review']],
  ['What did Anna Berg say about pricing?', ['kickoff', 'review']],
  ['What did Anna say about pricing?', ['review', 'kickoff'], { preferEntityIds: ['person:anna-schmidt'] }],
  ['What was said about pricing last week?', ['review', 'kickoff']],
  ['When did we first discuss pricing last week?', ['kickoff', 'review'], { timeRange: null }],
  ['pricing', ['kickoff'], { excludeMeetingId: 'review' }],
  ['pricing', ['kickoff'], { meetingIds: ['kickoff', 'private'] }],
  ['Who said “q3 plan”?', ['review']],
  ['見積もりについて', ['tokyo']],
  ['見積もりについて教えてください', ['tokyo']],
  ['見積もりはいくらでしたか？', ['tokyo']],
  ['How much is the menu?', ['lunch']],
  ["Isn't there a harbour?", ['lunch']],
  ['How much is the submarine?', []],
  ['Café', ['lunch']],
  ['secret', []],
  ['submarine', []],
  ['', []],
])('"%s" finds %j', async (query, meetings, more) => {
  const result = await shared.ask(query, more)
  expect(meetingsOf(result)).toEqual(meetings)
  expect(result.status).toBe(meetings.length ? 'found' : 'nothing_found')
})

// Vitest awaits this callback while it collects the tests, so the memory is complete before the
// questions are asked.
describe('names, dates and wording never hide a passage that holds the answer', async () => {
  const memory = await openTestMemory()
  const say = (id: string, days: number, ...lines: Array<[string, string]>) =>
    memory.saveMeeting({ id, date: daysAgo(days), lines })
  say('atlas', 3, ['Me', 'Atlas slips by two weeks.'])
  say('hire', 9, ['Me', 'We should hire Omar for the harbour team.'])
  say('priya', 8, ['Priya', 'Shipping by sea takes too long.'])
  say(
    'budget',
    1,
    ['Me', 'The marketing budget in 2027 is forty thousand euros.'],
    ['Me', 'Launch is in March.'],
  )
  say('audit', 200, ['Me', 'This may delay the audit.'])
  say('closing', 30, ['Me', 'The warehouse is closing.'])
  say('retainer', 20, ['Me', 'The retainer is now 5,000 a month.'])
  say('paint', 5, ['Me', 'We agreed to paint the office green.'])
  say('phone', 6, ['田中', '取引先に電話しました。'], ['Me', '田中さんが見積もりを送ると言いました。'])
  say('move', 7, ['Me', '引っ越しは来月の三日です。'], ['Me', '備品の貸し出しは来週までです。'])
  say('zurich', 12, ['Jean-Luc', 'The Zürich résumé is ready.'])
  await memory.runJobs()
  // contacts that appear only after these meetings were indexed
  await memory.ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'project', name: 'Atlas' },
    ...['Omar Haddad', 'Priya Nair', 'Mark Stone', 'Jean-Luc Petit', '田中'].map(
      name => ({ op: 'upsertEntity', kind: 'person', name }) as const,
    ),
  ])
  // Three hundred lines by Omar, of about a thousand characters each, compete with the one short
  // line that names him in hire, which "What did we say about Omar?" still has to find.
  const said = Array.from(
    { length: 300 },
    () => ['Omar Haddad', 'Let me see the next slide. '.repeat(40)] as const,
  )
  memory.saveMeeting({ id: 'omar', date: daysAgo(1), lines: said })
  memory.saveMeeting({ id: 'mark', date: daysAgo(2), lines: [['Mark Stone', 'Good morning.']] })
  await memory.runJobs()
  // Puts a decision into the memory, so that "What did we decide about the zeppelin?" meets one
  // about something else and still has to end in nothing_found.
  learnedItem(
    memory.ctx,
    { subjectId: SELF_ID, kind: 'decision', statement: 'Paint the office green' },
    'paint',
  )

  // Several words can be misread: "March" and "2027" belong to what was said and don't tell when,
  // "may" is a verb, and so is "mark", although Mark Stone is a contact. Taken for a date or a
  // speaker, such a word could hide the meeting expected here.
  test.each([
    ['What did we say about Atlas?', 'atlas'],
    ['What did we say about Omar?', 'hire'],
    ['What did Priya say?', 'priya'],
    ['What did Priya say about shipping?', 'priya'],
    ['What are the concerns of Priya?', 'priya'],
    ['What did Jean-Luc say?', 'zurich'],
    ['田中さんは何と言いましたか？', 'phone'],
    ['田中さんは何を送りますか？', 'phone'],
    ['What is the marketing budget in 2027?', 'budget'],
    ['Who said the launch is in March?', 'budget'],
    ['Who thinks this may delay the audit?', 'audit'],
    ['Did we mark the warehouse as closing?', 'closing'],
    ['did we mark the warehouse as closing?', 'closing'],
    ['How did the retainer change?', 'retainer'],
    ['Give me the timeline of the retainer', 'retainer'],
    ['誰が電話しましたか', 'phone'],
    ['電話したのは誰？', 'phone'],
    ['引っ越しの日程は？', 'move'],
    ['Is the Zurich resume ready?', 'zurich'],
    ['貸し出しの期限は？', 'move'],
  ])('%s', async (query, meeting) => {
    const result = await searchDetailed(memory.ctx, { query })
    expect(meetingsOf(result)).toContain(meeting)
    expect(result.status).toBe('found')
  })

  test('what a person was never asked about is still looked for among what they said', async () => {
    const result = await searchDetailed(memory.ctx, { query: 'What did Mark say about the audit?' })
    // Neither passage has both: mark has the speaker but not the word, audit the word but another
    // speaker. Both are shown, his own first.
    expect(meetingsOf(result)).toEqual(['mark', 'audit'])
  })

  test.each(['Summarize the zeppelin', 'What did we decide about the zeppelin?', '潜水艦を確認しましたか？'])(
    '%s (nothing)',
    async query => {
      expect((await searchDetailed(memory.ctx, { query })).status).toBe('nothing_found')
    },
  )
})

// A month can be when something was said or what it was about. Ten meetings held in September 2025
// compete with one held 20 days ago that names the month, and with a limit of 5 that one has to
// come second.
test.each([
  ['Who is away in September?', 'Colm is away today.', "I'm away in September."],
  ['9月に誰が休みますか', '今日は休みます。', '9月は休みます。'],
])('"%s" may be about the next one', async (query, lastYear, planned) => {
  const memory = await openTestMemory()
  for (let day = 10; day < 20; day++)
    memory.saveMeeting({ id: `${day}`, date: `2025-09-${day}T09:00:00Z`, lines: [['Me', lastYear]] })
  memory.saveMeeting({ id: 'planned', date: daysAgo(20), lines: [['Me', planned]] })
  await memory.runJobs()
  const found = meetingsOf(await searchDetailed(memory.ctx, { query, limit: 5 }))
  expect(found).toHaveLength(5)
  expect(found.indexOf('planned')).toBe(1)
})

// Covers full-text operators, SQL, wildcards, a lone surrogate, a null character, names that plain
// objects inherit, and over ten thousand characters. The search must not throw, and the counts
// must stay the same; what it finds isn't checked.
test.each([
  '" OR * NEAR( -x ^ tok:',
  `'; DROP TABLE segments; --`,
  '100% _ \\',
  '😀 "😀😀" \ud800',
  '"a\0b"',
  'constructor __proto__',
  '"ab" 見積 word'.repeat(900),
])('an odd question is only a question (%#)', async query => {
  expect((await shared.ask(query)).coverage).toMatchObject({
    totalMeetings: 5,
    meetingsInScope: 4,
    excludedMeetings: 1,
  })
})

test('a first name that two contacts share is reported as ambiguous', async () => {
  const { resolvedEntities } = await shared.ask('what did anna promise')
  expect(resolvedEntities).toMatchObject([
    { name: 'Anna', status: 'ambiguous', candidates: [{ name: 'Anna Schmidt' }, { name: 'Anna Berg' }] },
  ])
})

test.each(['Will Smith', 'Will'])('%s is named only where the word is written as a name', async name => {
  const { ctx, ask } = await memoryWithMeetings()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  // A capital at the start of a sentence proves nothing, so neither "Will" nor "will" is taken for
  // the contact here. In "What did Will say?" the capital stands inside the sentence and counts.
  expect(await ask('Will we discuss pricing, and when will we?')).toMatchObject({
    status: 'found',
    resolvedEntities: [],
  })
  expect((await ask('What did Will say?')).resolvedEntities).toMatchObject([
    { name: 'Will', status: 'unique' },
  ])
})

test('in a sentence with capitals, a first name without one is a name only if nothing else is asked about', async () => {
  const names = async (query: string) => (await shared.ask(query)).resolvedEntities.map(({ name }) => name)
  expect(await names('Who is anna?')).toEqual(['Anna'])
  expect(await names('Did we anna the harbour menu?')).toEqual([])
})

test('meetings that wait for their index make a search incomplete; a deleted one is left out at once', async () => {
  const { ctx, ask, saveMeeting } = await memoryWithMeetings()
  saveMeeting({ id: 'new', lines: [['Me', 'The submarine is late.']] })
  // No job has run since `new` was saved, so 4 of the 5 meetings in scope are indexed.
  // `searchStatus` then gives incomplete, as the word might stand in the fifth.
  expect(await ask('submarine')).toMatchObject({
    status: 'incomplete',
    coverage: { totalMeetings: 6, meetingsInScope: 5, indexedInScope: 4 },
  })
  // The excluded meeting is counted here too, which makes 5 indexed against 4 in scope.
  expect(memoryStatus(ctx)).toMatchObject({ totalMeetings: 6, indexedMeetings: 5 })
  ctx.onMeetingEvent('deleted', 'lunch')
  expect(meetingsOf(await ask('harbour'))).toEqual([])
})

test('a thousand better matches outside the dates asked for do not hide one inside', async () => {
  const { ask, saveMeeting, runJobs } = await memoryWithMeetings()
  // Each of the 1,001 lines repeats the word 80 times, where lunch has it once. Taking the best
  // thousand first and checking dates afterwards could leave lunch out, for the plain word and the
  // quoted phrase alike.
  saveMeeting({ id: 'long', date: daysAgo(90), lines: Array(1_001).fill(['Me', 'harbour '.repeat(80)]) })
  await runJobs()
  for (const query of ['harbour yesterday', '"harbour" yesterday'])
    expect(meetingsOf(await ask(query))[0]).toBe('lunch')
})

test('a vague date favours passages without ruling any out', async () => {
  const { passages } = await shared.ask('pricing recently')
  expect(passages.map(({ meetingId, signals }) => [meetingId, signals.includes('date')])).toEqual([
    ['review', true],
    ['kickoff', false],
  ])
})

test('meaning finds what words miss; without the embedding the search admits that it is incomplete', async () => {
  const asked: string[] = []
  const { ask } = await memoryWithMeetings({
    llm: {
      // Texts about food or a menu point one way and all others at a right angle to it, so "food"
      // is as close as can be to lunch and has nothing in common with the rest. Only the text
      // "submarine" fails, which leaves the indexing of these meetings untouched.
      async embed(texts, ref) {
        if (ref === 'query') asked.push(...texts)
        if (texts[0] === 'submarine') throw new Error('offline')
        return {
          model: 'a',
          dims: 2,
          vectors: texts.map(text =>
            /menu|food/.test(text) ? Float32Array.of(1, 0) : Float32Array.of(0, 1),
          ),
        }
      },
    },
  })
  await ask('food')
  expect(await ask('food')).toMatchObject({
    passages: [{ meetingId: 'lunch', signals: ['semantic'] }],
    coverage: { semantic: 'complete' },
  })
  // Asked twice but embedded once: the second search has to reuse the vector of the first.
  expect(asked).toEqual(['food'])
  expect(await ask('submarine')).toMatchObject({ status: 'incomplete', coverage: { semantic: 'partial' } })
})

test('"what did I promise" lists the open promises, overdue first, with the passages they came from', async () => {
  const { db, ask } = await memoryWithMeetings()
  // The later due date is inserted first, so the expected order can't come from insertion. The
  // statements don't occur in the meetings' lines, so the passages have to be reached through the
  // evidence. Hush must stay out, as its only evidence is in the private meeting.
  for (const [statement, dueDate, meetingId] of [
    ['Book a table', '2026-04-01', 'lunch'],
    ['Send the quote', '2026-03-09', 'tokyo'],
    ['Hush', null, 'private'],
  ] as const) {
    const fields = {
      kind: 'commitment',
      epistemic: 'fact',
      origin: 'ai_inferred',
      status: 'active',
      sticky: false,
    } as const
    const { id } = insertItem(db, {
      ...fields,
      subjectId: SELF_ID,
      predicate: 'deliverable',
      statement,
      dueDate,
      observedAt: TEST_NOW,
      confidence: 0.8,
      createdBy: 'test',
    })
    addEvidence(db, 'item', id, { meetingId, startSec: 0, quote: statement }, id)
  }
  const result = await ask('What did I promise?')
  expect(result.items.map(({ statement }) => statement)).toEqual(['Send the quote', 'Book a table'])
  expect(meetingsOf(result).sort()).toEqual(['lunch', 'tokyo'])
  expect(result.status).toBe('found')
})

test('a search that spans a change of account fails as such', async () => {
  const { db, ask } = await memoryWithMeetings()
  // Kept without await, so that the database is closed while the search is under way. The search
  // has to reject with its own error and not with that of a closed database.
  const searching = ask('pricing')
  db.close()
  await expect(searching).rejects.toThrow('account-changed')
})

// A changed number or plan letter makes another name, while a spelling such as Mayer and Meier
// doesn't. Anna and Anne, single words, stay apart. "Chan" after a hyphen is dropped like "san",
// but as a separate word it is part of the name.
test.each([
  ['Jon Smith', 'John Smith', true],
  ['Tanaka-san', 'Tanaka', true],
  ['Anna', 'Anne', false],
  ['Jean-Luc', 'Jean Luc', false],
  ['Katherine', 'Catherine', false],
  ['Phase 1', 'Phase 2', false],
  ['Pilot 27', 'Pilot 28', false],
  ['Harbor Relaunch', 'Harbor Relaunch 2', false],
  ['Harbor Relaunch 2', 'Harbour Relaunch 2', true],
  ['Phase II', 'Phase III', false],
  ['Plan A', 'Plan B', false],
  ['プロジェクト第一', 'プロジェクト第二', false],
  ['Nguyen Thi Mai', 'Nguyen Thi Lan', false],
  ['Harbor North', 'Harbor South', false],
  ['Jon Smith', 'John Smyth', true],
  ['Stephen Clark', 'Steven Clark', true],
  ['Anna Berg', 'Anna B. Berg', true],
  ['Amy Chan', 'Amy', false],
  ['Yui-Chan', 'Yui', true],
  ['Thomas Mayer', 'Thomas Meier', true],
])('%s and %s are spellings of one name: %s', (a, b, same) => {
  expect(isNameVariant(a, b)).toBe(same)
})

// Only the first place is checked. The meeting `know` is a decoy: it holds "know", "where", "move"
// and "boxes" from several questions and answers none. Anna Berg speaks every line, so Priya can
// be found only through her name in the text.
test.each([
  ['What colour is the kitchen?', 'kitchen'],
  ['How heavy is the tent?', 'tent'],
  ['Welche Farbe hat die Küche?', 'küche'],
  ["What is priya's role?", 'priya'],
  ['Where does Priya move to?', 'priya'],
  ['What do we know about Priya?', 'priya'],
  ['When did we last meet Priya Nair?', 'priya'],
  ['What was said in the harbour review?', 'flights'],
  ['What came of the "Harbour Review"?', 'flights'],
  ['What came of R&D?', 'samples'],
  ['R&Dはどうなりましたか？', 'samples'],
  ['What does Brightline charge?', 'rates'],
  ['What does Brightline GmbH charge?', 'rates'],
  ['Which boxes are from Ostra?', 'boxes'],
  ['What did Priya say of the samples on Friday?', 'priya'],
])('"%s" is answered in other words', async (query, found) => {
  const { ctx, saveMeeting, runJobs } = await openTestMemory()
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Priya Nair' },
    { op: 'upsertEntity', kind: 'org', name: 'Brightline GmbH' },
    { op: 'upsertEntity', kind: 'org', name: 'Ostra Ltd' },
  ])
  // Some questions meet their answer only in the title: the line of rates doesn't name Brightline,
  // and that of flights doesn't mention a review. `weighPassages` looks for terms in title and
  // text together.
  const titles = new Map([
    ['rates', 'Call with Brightline'],
    ['flights', 'Harbour review'],
    ['samples', 'R&D'],
    ['know', 'Call with Ostra'],
  ])
  for (const [id, line] of Object.entries({
    kitchen: 'We will paint the kitchen yellow.',
    tent: 'The tent weighs four kilos and holds six people.',
    küche: 'Die Küche wird gelb gestrichen.',
    priya: 'Priya Nair is our new head of finance, and goes to Leipzig.',
    flights: 'The flights are booked.',
    samples: 'The samples arrive on Friday.',
    rates: 'It is ninety euros an hour.',
    boxes: 'Ostra has the blue boxes.',
    know: 'Do you know where the others move their boxes?',
  }))
    saveMeeting({ id, title: titles.get(id) ?? 'Weekly', lines: [['Anna Berg', line]] })
  await runJobs()
  expect(meetingsOf(await searchDetailed(ctx, { query }))[0]).toBe(found)
})

test('who names a day is answered by what was said on it, and not by all that names it', async () => {
  const { ctx, saveMeeting, runJobs } = await openTestMemory()
  // Thirty meetings share "new" and "Wednesday" with the first question, while the answer shares
  // "power" and names no day. Rare terms tell more in `questionShare`: among 31 passages, a term
  // held by 30 weighs ln(1 + 31/30), about 0.71, and one held by a single passage ln 32, about
  // 3.47.
  for (let days = 10; days < 40; days++)
    saveMeeting({ id: `${days}`, date: daysAgo(days), lines: [['Me', 'The new boxes come on Wednesday.']] })
  saveMeeting({ id: 'power', date: daysAgo(6), lines: [['Me', 'For power we pay 31 cents.']] })
  await runJobs()
  const ask = (query: string) => searchDetailed(ctx, { query })
  const { passages, evidenceHits } = await ask('What was the new price for power on Wednesday?')
  expect([passages[0]?.meetingId, evidenceHits]).toEqual(['power', 1])
  const { status, passages: near } = await ask('What did we decide about the helicopter on Wednesday?')
  // Passages are still shown, but none is evidence about a helicopter, so the status doesn't
  // follow from the length of the list.
  expect([status, near.length > 0]).toEqual(['nothing_found', true])
  expect((await ask('What happens on Wednesday?')).status).toBe('found')
})

test('who asks about a project hears of the firm of that name, too', async () => {
  const { ctx } = await openTestMemory()
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'project', name: 'Tessaly' },
    { op: 'upsertEntity', kind: 'org', name: 'Tessaly Ltd' },
    { op: 'upsertEntity', kind: 'org', name: 'Tessaly Foods' },
  ])
  learnedItem(ctx, { subjectId: 'project:tessaly', statement: 'Starts in May' })
  learnedItem(ctx, { subjectId: 'org:tessaly-ltd', statement: 'Pays late' })
  learnedItem(ctx, { subjectId: 'org:tessaly-foods', statement: 'Makes noodles' })
  // Tessaly Ltd differs from the project only by its legal form and is included, whereas "Foods"
  // makes another name. No meeting is saved, so the answer comes from learned items alone; they
  // are sorted because their order isn't tested.
  const { items } = await searchDetailed(ctx, { query: 'What do we know about Tessaly?' })
  expect(items.map(({ statement }) => statement).sort()).toEqual(['Pays late', 'Starts in May'])
})
