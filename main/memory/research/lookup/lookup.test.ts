/*
 * Runs lookups against a real test memory with a scripted model, then checks the meeting reads,
 * refs and transcript rules directly. openLookup builds the shared meetings and gives access to
 * the pushed updates and to the messages that the model received. Since start() returns before the
 * work is done, tests wait for end() or for a first model call before they look at results.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LookupRequest, LookupUpdate } from '../../../../common/memory/lookup.ts'
import { openTestMemory } from '../../../../tests/support/memory.ts'
import { type Script, scriptedModel, untilAborted } from '../../../../tests/support/scripted-model.ts'
import { lookupAgent } from './lookup-agent.ts'
import { listMeetingsForLookup, openableMeetings, readMeetingLines } from './meeting-reads.ts'
import { MeetingRefs, rewriteLookupCitations, separateCitations } from './meeting-refs.ts'
import { fitLines, keywordLines, linesAround, parseClockTime, queryKeywords } from './transcript-lines.ts'

/**
 * No participants are given, so Ben has to be found from the question. The meeting 'now' isn't
 * stored; its single line exists in the request alone.
 */
const REQUEST: LookupRequest = {
  requestId: 'r1',
  meetingId: 'now',
  question: 'What did ben ask for?',
  instantAnswer: '',
  recentLines: [],
  currentLines: ['[0:05] Me: We could pay 5,000.'],
  participantEntityIds: [],
  hints: [],
}

async function openLookup(lookup: Script['lookup']) {
  const model = scriptedModel({ lookup })
  const memory = await openTestMemory({ llm: model.llm })
  onTestFinished(() => memory.ctx.close())
  // The exclusion is set before the meeting 'secret' is saved, and the jobs run after both.
  await memory.ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Ben Ito' },
    { op: 'setMeetingExcludedFromVault', meetingId: 'secret', excluded: true },
  ])
  // Lines lie ten seconds apart, so twelve of small talk put Ben's sentence at 2:00.
  const talk = Array.from({ length: 12 }, (_, i) => ['Me', `Small talk ${i}.`] as const)
  // Half a second before midnight UTC, this date catches a 'to' filter that stops at the last
  // whole second of its day.
  memory.saveMeeting({
    id: 'm1',
    title: 'Pricing',
    date: '2026-03-02T23:59:59.500Z',
    lines: [...talk, ['Ben Ito', 'The retainer is 4,000.']],
  })
  // A single line makes this shorter than a minute: it can be listed, but openableMeetings leaves
  // it out.
  memory.saveMeeting({ id: 'short', date: '2026-03-03T09:00:00Z', lines: [['Cy', 'Hi']] })
  memory.saveMeeting({ id: 'secret', lines: [...talk, ['Ben Ito', 'The retainer is secret.']] })
  await memory.runJobs()
  const updates = () =>
    memory.pushed.filter(([channel]) => channel === 'chat:lookup').map(([, update]) => update as LookupUpdate)
  // Waits for the first update that isn't running, whether done, failed or cancelled.
  const end = () =>
    vi.waitUntil(() => updates().find(({ status }) => status !== 'running'), { timeout: 10_000, interval: 5 })
  return { ...memory, updates, end, messages: () => model.asked('lookup').map(({ user }) => user) }
}

test('the model searches, reads and answers with sources; faulty replies are corrected', async () => {
  // In order: a search without a query, which doesn't parse; a ref that was never given out; a
  // good search; a fenced reply with a lower-case ref; and the answer. That makes the five calls
  // in the cost.
  const replies = [
    '{"action":"search"}',
    '{"action":"read","meeting":"M7"}',
    '{"action":"search","query":"retainer 5000"}',
    '```json\n{"action":"read","meeting":"m1","at":"2:00"}\n```',
    '{"action":"answer","answer":"He asked for 4,000 [M1 2:00 to 2:09], you offered more [M0 0:05]. [M7]"}',
  ]
  const { ctx, end, updates, messages } = await openLookup(() => replies.shift()!)
  lookupAgent(ctx).start(REQUEST)
  // The cited range is shown by its start alone, and the unknown [M7] disappears. The current
  // meeting is named in the text but isn't among the sources. The quote's three lines are those at
  // 1:40, 1:50 and 2:00, as the window begins 20 seconds before the citation.
  expect(await end()).toMatchObject({
    status: 'done',
    answer: 'He asked for 4,000 (Pricing, 2026-03-02, 2:00), you offered more (this meeting, 0:05).',
    sources: [{ meetingId: 'm1', atSec: 120, quote: expect.stringMatching(/^\[01:40\].*\n.*\n.*4,000\.$/) }],
    cost: { calls: 5 },
  })
  // Neither the faulty search nor the read of M7 reports a step; the closing null belongs to the
  // final update.
  expect(updates().map(({ step }) => step)).toEqual(['start', 'search:retainer 5000', 'read:Pricing', null])
  // Each message after the first answers the reply before it, so the second one holds the
  // correction of the first reply.
  const [first, notJson, unknownRef, found] = messages()
  expect(first).toContain(
    '- Ben Ito\n  Meetings with them: M1 | 2026-03-02 | Pricing | 2 min | with Me, Ben Ito\n',
  )
  expect(notJson).toContain('not one JSON action')
  expect(unknownRef).toContain('There is no M7.')
  // "5000" finds "5,000", so digit grouping doesn't matter. Ben's line appears once, although both
  // his meeting's transcript and the search passages can supply it.
  expect(found).toBe(
    'SEARCH RESULTS:\nM0 (this meeting) [0:05] Me: We could pay 5,000.\nM1 (Pricing, 2026-03-02) [02:00] Ben Ito: The retainer is 4,000.',
  )
})

test.each([
  ['José Ruiz', 'What did Jose ask for?'],
  ['田中 太郎', '田中さんは何と言っていましたか？'],
])('%s is who is meant by "%s"', async (name, question) => {
  // A blank answer isn't a valid action, so this lookup ends as failed; the check needs just the
  // first message.
  const { ctx, end, messages } = await openLookup(() => '{"action":"answer","answer":""}')
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  lookupAgent(ctx).start({ ...REQUEST, question })
  await end()
  expect(messages()[0]).toContain(`- ${name}\n`)
})

test('a model that never answers is told to, then given up', async () => {
  const { ctx, end, messages, updates } = await openLookup(() => '{"action":"meetings"}')
  lookupAgent(ctx).start(REQUEST)
  expect(await end()).toMatchObject({ status: 'failed', error: 'no answer' })
  // Writes one digit per message, 1 where the notice is present: eight free steps, then two forced
  // ones.
  expect(
    messages()
      .map(message => Number(message.includes('No steps left')))
      .join(''),
  ).toBe('0000000011')
  // Eight and not ten, because the actions in the forced steps aren't carried out.
  expect(updates().filter(({ step }) => step === 'meetings:')).toHaveLength(8)
})

test.each(['cancel', 'close'])('a %s ends a lookup that waits for the model', async how => {
  const { ctx, end, messages } = await openLookup(untilAborted)
  const id = lookupAgent(ctx).start(REQUEST)
  // Makes sure that the model call is pending, so the abort interrupts the call itself and not the
  // preparation.
  await vi.waitUntil(() => messages().length > 0)
  if (how === 'cancel') lookupAgent(ctx).cancel(id)
  else ctx.close()
  expect((await end()).status).toBe('cancelled')
})

test('the thirty-first lookup of an hour is refused', async () => {
  const { ctx } = await openLookup(untilAborted)
  // These lookups stay pending, which doesn't matter to the limit: it counts starts, not running
  // lookups.
  for (let i = 0; i < 30; i++) lookupAgent(ctx).start(REQUEST)
  // The refusal is thrown by start() itself and doesn't arrive as a failed update.
  expect(() => lookupAgent(ctx).start(REQUEST)).toThrow('rate-limited')
})

test('meetings are listed by person, title and day, and an excluded one never', async () => {
  const { db } = await openLookup(untilAborted)
  const ids = (filter: object) => listMeetingsForLookup(db, { limit: 9, ...filter }).map(({ id }) => id)
  // A first name in capitals finds its contact, the whole last day is included, and "%" is taken
  // literally, so it matches no title instead of all of them.
  expect([ids({ person: 'BEN' }), ids({ to: '2026-03-02' }), ids({ title: '%' })]).toEqual([
    ['m1'],
    ['m1'],
    [],
  ])
  // 'm1' comes up both as Ben's meeting and among the newest, yet is returned once.
  expect(openableMeetings(db, { entityIds: ['person:ben-ito'], limit: 8 }).map(({ id }) => id)).toEqual([
    'm1',
  ])
  expect(readMeetingLines(db, 'secret')).toBeNull()
})

test("a person's meetings are nobody's whose name only begins alike", async () => {
  const { ctx, saveMeeting, runJobs } = await openTestMemory()
  await ctx.identity.applyOps(
    ['Joan', 'Joanna Pike'].map(name => ({ op: 'upsertEntity', kind: 'person', name }) as const),
  )
  const date = '2026-03-02T09:00:00Z'
  saveMeeting({ id: 'm1', title: 'Garden plan', date, lines: [['Joanna Pike', 'Roses.']] })
  // Its only speaker is unnamed, so it must not turn up under any of the names below.
  saveMeeting({ id: 'm2', title: 'Guests', date, lines: [['Speaker 2', 'Hello.']] })
  await runJobs()
  const titles = (filter: object) =>
    listMeetingsForLookup(ctx.db, { limit: 9, ...filter }).map(({ title }) => title)
  // "Joan" is a contact without meetings, so her name isn't tried as a speaker's label. "Joann" is
  // no contact and is tried as one, but must not match the beginning of "Joanna".
  expect([
    titles({ person: 'Joan' }),
    titles({ personId: 'person:joan' }),
    titles({ person: 'Joann' }),
  ]).toEqual([[], [], []])
  // A first name is enough here because just one contact has it.
  expect([titles({ person: 'joanna' }), titles({ personId: 'person:joanna-pike' })]).toEqual([
    ['Garden plan'],
    ['Garden plan'],
  ])
})

test.each([
  ['It was 4,000 [M1 1:02:05] [M1].', 'It was 4,000 (1:02:05) .'],
  ['M1で合意しました。', '「Pricing」で合意しました。'],
  ['In M1, he agreed; M9 is a road.', 'In “Pricing”, he agreed; M9 is a road.'],
  ['In M1, Pricing he agreed.', 'In Pricing he agreed.'],
  ['They want the M1 chip. The M1 meeting says so.', 'They want the M1 chip. The “Pricing” meeting says so.'],
])('refs are hidden in "%s"', (answer, shown) => {
  const refs = new MeetingRefs()
  // The first meeting registered becomes M1, so M9 in the cases is unknown and stays as written.
  // "M1 chip" stays too, and a title that already follows its ref isn't repeated.
  refs.refOf({ meetingId: 'm1', title: 'Pricing', date: '2026-03-02' })
  expect(rewriteLookupCitations(answer, refs)).toBe(shown)
})

test.each([
  ['a [M1 0:10, M2 0:00] b', 'a [M1 0:10][M2 0:00] b'],
  ['[M1 0:10, 0:20 to 0:30; M2]', '[M1 0:10][M1 0:20 to 0:30][M2]'],
  ['[M1 0:10] and [M1, as he said]', '[M1 0:10] and [M1, as he said]'],
])('the citations in %j are written one by one', (answer, expected) => {
  // A time without a ref takes the one before it, so "0:20 to 0:30" goes to M1. A bracket that
  // holds other words is left whole.
  expect(separateCitations(answer)).toBe(expected)
})

test('rules over transcript lines', () => {
  const spoken = Array.from({ length: 30 }, (_, i) => `[0:${String(i).padStart(2, '0')}] Me: Yeah.`)
  // Reads the seconds back out of each line, so the chosen lines can be compared as numbers.
  const preview = (second: number) => linesAround(spoken, second, 8).map(line => Number(line.slice(3, 5)))
  // Eight lines around second 20 are three before it, the line itself and four after. A time at
  // either edge stays within the list: 0 begins at the first line, and 99 ends at the last.
  expect([preview(20), preview(0)[0], preview(99).at(-1)]).toEqual([[17, 18, 19, 20, 21, 22, 23, 24], 0, 29])
  // 62:05 is 62 × 60 + 5 = 3,725, the same as 1:02:05 and as plain seconds; four parts are no
  // time.
  expect(['1:02:05', '[62:05]', '3725', '1:1:02:05', ''].map(parseClockTime)).toEqual([
    3725,
    3725,
    3725,
    null,
    null,
  ])
  // Short words and the single character are dropped, the comma goes from the number, and the
  // Japanese word becomes overlapping pairs of characters.
  expect(queryKeywords('a price of 1,500 見積書 円')).toEqual(['price', '1500', '見積', '積書'])
  // The match sits about 900 characters in, so the line is cut on both sides of it while its time
  // and speaker are kept.
  const [line] = keywordLines([`[0:01] Ben: ${'so '.repeat(300)}the price ${'and '.repeat(300)}`], 'price', 1)
  expect(line).toMatch(/^\[0:01\] Ben: ….*the price.*…$/)
  expect(line!.length).toBeLessThanOrEqual(420)
  // Three lines of 15,000 characters fit and a fourth doesn't. Centre 0 keeps the first three, and
  // centre 4 keeps one on each side.
  const long = Array.from({ length: 9 }, (_, i) => String(i).repeat(15_000))
  expect(
    [0, 4].map(centre =>
      fitLines(long, centre)
        .map(text => text[0])
        .join(''),
    ),
  ).toEqual(['012', '345'])
})
