/*
 * Runs whole research tasks on a test memory with a scripted model, and checks the stored status,
 * answer and citations as well as the prompts that the model got. Most tests go through
 * openResearch, which saves three meetings, runs the pending jobs and returns `start` and
 * `reaches`; a test replaces only the model replies it cares about. The queue tests hold model
 * calls open to look at tasks midway. The tests outside the describe blocks call the parsers
 * directly.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ResearchStartRequest, ResearchStatus } from '../../../common/memory/research.ts'
import type { Passage } from '../../../common/memory/search.ts'
import { openTestMemory } from '../../../tests/support/memory.ts'
import { type Script, scriptedModel, untilAborted } from '../../../tests/support/scripted-model.ts'
import { CodedError } from '../../basics/requests.ts'
import { setMeta } from '../db/meta.ts'
import { IN_MEMORY, openMemoryDb } from '../db/open.ts'
import { researchRunner } from './research.ts'
import { parseResearchClaims } from './run/claims.ts'
import { fallbackResearchPlan, parseResearchPlan } from './run/plan.ts'
import { stripQuestionPreamble } from './run/question-preamble.ts'

/**
 * Three outcomes of claim parsing: the first claim keeps its quote, the second loses its quote and
 * the unknown S8, and the third falls away because S9 is its only key.
 */
const CLAIMS = [
  { claim: 'It began at 3,000', keys: ['S1'], quote: 'retainer is 3,000' },
  { claim: 'It rose', keys: ['S2', 'S8'], quote: 'words that nobody said' },
  { claim: 'Made up', keys: ['S9'] },
]

/**
 * By default the plan reply is no JSON, so a run also has to manage without a plan from the model.
 * A test that reopens a memory passes a file path.
 */
async function openResearch(script: Script = {}, path = IN_MEMORY) {
  const model = scriptedModel({
    research_plan: () => 'no JSON',
    research_read: () => JSON.stringify({ claims: CLAIMS }),
    // Opens with a remark about the question and cites the unknown S9; neither may reach the
    // stored answer.
    research_synthesis: () => "The question doesn't name a meeting. It rose [S1][S2][S9].",
    ...script,
  })
  const memory = await openTestMemory({ llm: model.llm, db: openMemoryDb(path) })
  onTestFinished(() => memory.ctx.close())
  // Saved before the older meeting, so `first` can become S1 only through sorting by date.
  memory.saveMeeting({
    id: 'later',
    date: '2026-03-05T09:00:00Z',
    lines: [['Ben', 'The retainer is 4,000 from now on.']],
  })
  memory.saveMeeting({
    id: 'first',
    date: '2026-01-05T09:00:00Z',
    lines: [['Ben', 'The retainer is 3,000.']],
  })
  memory.saveMeeting({
    id: 'other',
    title: 'Offsite',
    date: '2026-03-09T09:00:00Z',
    lines: [['Cy', 'We travel to Lisbon.']],
  })
  await memory.runJobs()
  const runner = researchRunner(memory.ctx)
  const start = (more?: Partial<ResearchStartRequest>) =>
    runner.start({ question: 'What is the retainer?', origin: 'home', ...more }).id
  // Polls every 5 ms, so a short-lived status could be missed. Tests that wait for "planning" or
  // "reading" therefore hold that model call open with untilAborted.
  const reaches = (id: string, status: ResearchStatus) =>
    vi.waitFor(
      () => {
        expect(runner.get(id)?.status).toBe(status)
        return runner.get(id)!
      },
      { timeout: 10_000, interval: 5 },
    )
  return { ...memory, ...model, runner, start, reaches }
}

// The outer array of a row is its argument list: the first reply is a list with one claim, the
// second a bare claim object. Keys may come as one string with clocks in it or in lower case.
test.each([[[{ claim: 'It rose', keys: '[S2 12:05], S9' }]], [{ claim: 'It rose', keys: ['s2'] }]])(
  'claims are read from %j',
  reply => {
    const passages = new Map([['S2', { text: '' } as Passage]])
    expect(parseResearchClaims(JSON.stringify(reply), passages)).toMatchObject([
      { claim: 'It rose', keys: ['S2'] },
    ])
  },
)

describe('a run', () => {
  test('cites passages in date order and uses only founded claims', async () => {
    const { start, reaches, asked } = await openResearch()
    // The three calls are plan, reading and synthesis. "Offsite" counts in the total but has no
    // matching passage, so two of three meetings are read.
    expect(await reaches(start(), 'done')).toMatchObject({
      answer: 'It rose [S1][S2].',
      citations: [{ meetingId: 'first' }, { meetingId: 'later' }],
      resultStatus: 'found',
      progress: { step: 'done', meetingsTotal: 3, meetingsRead: 2, passagesFound: 2 },
      cost: { calls: 3, usd: 0.3, aiUses: 1 },
    })
    // The blank line at the end of the expected text proves that the list stops after two claims.
    expect(asked('research_synthesis')[0]?.user).toContain(
      '- It began at 3,000 [S1] quote: "retainer is 3,000"\n- It rose [S2]\n\n',
    )
  })

  test('reads the meeting of the chat though no word matches', async () => {
    const { start, reaches, asked } = await openResearch()
    // "Offsite" shares no word with the question about the retainer, so only its role as the
    // chat's meeting brings it in.
    await reaches(start({ origin: 'meeting_chat', originMeetingId: 'other' }), 'done')
    expect(asked('research_read')[0]?.user).toMatch(/CURRENT MEETING .*"Offsite" on 2026-03-09[\s\S]*Lisbon/)
  })

  test('reads the meetings of a period when nothing else is asked for', async () => {
    const { start, reaches, asked } = await openResearch()
    const question = 'Summarize everything from my meetings this week'
    expect((await reaches(start({ question }), 'done')).resultStatus).toBe('found')
    // The pattern also checks the order: the older meeting is read first, although the meetings of
    // a period are picked newest first.
    expect(asked('research_read')[0]?.user).toMatch(/4,000 from now on[\s\S]*Lisbon/)
  })

  test.each([
    [CLAIMS, 'found'],
    [[], 'nothing_found'],
  ])('without a sure match, the nearest passages are read for %j', async (claims, resultStatus) => {
    const { start, reaches, asked } = await openResearch({ research_read: () => JSON.stringify({ claims }) })
    // No meeting says "affordable", so no search is sure and the nearest passages are read.
    // Whether that counts as found then depends on the claims.
    const question = 'Is the retainer affordable?'
    expect(await reaches(start({ question }), 'done')).toMatchObject({ resultStatus })
    expect(asked('research_read')[0]?.user).toContain('4,000 from now on')
  })

  test('reads what was said so far in a meeting that is still being recorded', async () => {
    const { start, reaches, asked } = await openResearch({
      // S1 and S2 are the two saved retainer passages. The live meeting is later than both, so S3
      // is its first line.
      research_synthesis: () => 'It is 5,000 now [S3].',
    })
    const live = {
      origin: 'live_chat',
      originMeetingId: 'now',
      originMeetingTitle: 'Today',
      originMeetingDate: '2026-03-10T11:00:00Z',
      originLines: ['[0:05] Me: Hello.', '[1:10] Ben: Let us say 5,000 now.'],
    } as const
    const { citations } = await reaches(start({ ...live, originLines: [...live.originLines] }), 'done')
    expect(asked('research_read')[0]?.user).toMatch(/"Today" on 2026-03-10 \(still[\s\S]*say 5,000 now/)
    expect(citations).toMatchObject([{ meetingId: 'now' }])
    // With no lines yet there is nothing of the live meeting to read, and the synthesis prompt has
    // to say so.
    await reaches(start({ ...live, originLines: [] }), 'done')
    expect(asked('research_synthesis')[1]?.user).toContain('not searchable yet')
  })

  // Only a failed synthesis fails the task. The cost shows two calls in each row because the
  // failed one is not counted: without the plan, for example, reading and synthesis remain.
  test.each([
    ['research_plan', 'fetch failed', { status: 'done', resultStatus: 'found' }],
    ['research_read', 'fetch failed', { status: 'done', resultStatus: 'incomplete' }],
    ['research_synthesis', 'LLM error 429: slow down', { status: 'failed', error: 'busy' }],
  ] as const)('when %s fails with "%s"', async (task, message, outcome) => {
    const { start, reaches } = await openResearch({ [task]: () => Promise.reject(new Error(message)) })
    expect(await reaches(start(), outcome.status)).toMatchObject({ ...outcome, cost: { calls: 2 } })
  })

  test('a part that was not read makes the result incomplete and tells the reason', async () => {
    // Replies are used up in order, one for each reading call: good claims, an empty reply and a
    // thrown error.
    const replies = [CLAIMS, null, 'LLM error'].map(claims => () => {
      if (claims === null) return ''
      if (typeof claims === 'string') throw new CodedError('llm_unavailable', claims)
      return JSON.stringify({ claims })
    })
    const { start, reaches, asked, saveMeeting, runJobs } = await openResearch({
      research_read: () => replies.shift()!(),
    })
    // About 2,200 characters for each meeting, some 53,000 in all, so that reading takes more than
    // one call.
    const words = 'The retainer is discussed at length. '.repeat(60)
    for (let i = 0; i < 24; i++)
      saveMeeting({ id: `long${i}`, date: '2026-03-06T09:00:00Z', lines: [['Ben', `${words}${i}`]] })
    await runJobs()
    const task = await reaches(start(), 'done')
    expect(task).toMatchObject({
      resultStatus: 'incomplete',
      coverage: { unread: { passages: expect.any(Number), reason: 'llm_incomplete' } },
    })
    expect(asked('research_synthesis')[0]?.user).toMatch(/SEARCH INCOMPLETE[\s\S]*Found but not read/)
  })

  test('a provider without credit is named as the reason', async () => {
    const { start, reaches } = await openResearch({
      // A coded error keeps its own code as the reason, while the plain 429 message in the table
      // above becomes "busy".
      research_synthesis: () => Promise.reject(new CodedError('llm_no_credit', 'LLM error 402: limit')),
    })
    expect((await reaches(start(), 'failed')).error).toBe('llm_no_credit')
  })

  test.each(['planning', 'searching', 'reading', 'writing'] as const)(
    'can be cancelled while %s',
    async step => {
      const { start, reaches, runner, ctx } = await openResearch()
      const id = start()
      // Cancelling inside the push stops the run at exactly this step, which polling from outside
      // could miss.
      vi.spyOn(ctx, 'push').mockImplementation(() => {
        if (runner.get(id)?.status === step) runner.cancel(id)
      })
      expect(await reaches(id, 'cancelled')).toMatchObject({ answer: null, progress: { step } })
      // The task has already ended, so a second cancel has nothing to do.
      expect(runner.cancel(id)).toBe(false)
    },
  )

  test('stores no answer about somebody who was deleted for good meanwhile', async () => {
    const { start, reaches, db } = await openResearch({
      // Marks the row while the synthesis is running, after the task began and before its answer
      // is stored. One row changes, so the reply cites S1, a passage that exists, and only the
      // mark can keep the answer out.
      research_synthesis: () => `Ben [S${db.run('UPDATE research_tasks SET redacted = 1').changes}]`,
    })
    await reaches(start(), 'done')
    expect(db.get('SELECT answer, citations_json FROM research_tasks')).toEqual({
      answer: null,
      citations_json: null,
    })
  })
})

describe('the queue', () => {
  test('runs three at a time, and takes twelve an hour also when some were removed', async () => {
    // The plan call hangs until it is aborted, so the first three tasks hold their places and the
    // other nine wait.
    const { start, reaches, runner, clock } = await openResearch({ research_plan: untilAborted })
    const ids = Array.from({ length: 12 }, () => start())
    await reaches(ids[2]!, 'planning')
    expect(runner.list({ status: 'queued' })).toHaveLength(9)
    runner.cancel(ids[3]!)
    // Removing a running task frees a place. The fourth task was cancelled while it waited, so the
    // fifth is next.
    runner.remove(ids[0]!)
    await reaches(ids[4]!, 'planning')
    runner.pin(ids[1]!, true)
    expect([
      runner.get(ids[0]!),
      runner.get(ids[3]!)?.status,
      runner.list({ limit: 0 }).map(({ id }) => id),
    ]).toEqual([null, 'cancelled', [ids[1]]])
    // The thirteenth start within the hour is refused, although one task was removed and another
    // cancelled.
    expect(() => start()).toThrow('rate-limited')
    // One millisecond past the hour, so the earlier starts no longer count.
    clock.ms += 3_600_001
    expect(() => start({ question: ' ' })).toThrow('question-required')
    expect(runner.get(start())).not.toBeNull()
  })

  test('resumes a task after a quit once, and never that of another device', async () => {
    // A real file, since the tasks have to outlive the closing of the memory.
    const folder = mkdtempSync(join(tmpdir(), 'tavrine-research-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const open = () => openResearch({ research_read: untilAborted }, join(folder, 'memory.sqlite'))
    const first = await open()
    // Started before the device id is set, so its row does not carry "this-device" and it counts
    // as foreign afterwards.
    const foreign = first.start()
    setMeta(first.db, 'sync_device_id', 'this-device')
    const own = first.start()
    await first.reaches(own, 'reading')
    // Closes while the task is still reading, as a quit would.
    first.ctx.close()

    const second = await open()
    second.runner.recover()
    await second.reaches(own, 'reading')
    expect(second.runner.get(foreign)?.status).toBe('interrupted')
    second.ctx.close()

    // The task was resumed once already, so this time it ends as interrupted.
    const third = await open()
    third.runner.recover()
    expect(third.runner.get(own)?.status).toBe('interrupted')
  })
})

test('a plan takes only what is well formed', () => {
  // An unknown intent falls back, "March" becomes null while the valid end date stays, and the
  // number among the phrases goes. Of eight subqueries two are malformed, and the other six are
  // cut to four.
  const reply = {
    intent: 'guess',
    time: { from: 'March', to: '2026-03-31' },
    subqueries: [7, {}, ...Array(6).fill({ en: 'fee' })],
    phrases: ['flat fee', 3],
  }
  expect(parseResearchPlan(fallbackResearchPlan('Who said "flat fee"?'), reply)).toMatchObject({
    intent: fallbackResearchPlan('Who said "flat fee"?').intent,
    time: { from: null, to: '2026-03-31' },
    subqueries: { length: 4 },
    phrases: ['flat fee'],
  })
})

// A remark about the question goes only when it comes first and an answer follows. The dot in
// "v1.2" must not pass for the end of a sentence.
test.each([
  ['Since your question does not specify v1.2 of it: the fee rose.', 'the fee rose.'],
  ['ご質問では会議が特定されていません。料金は上がりました。', '料金は上がりました。'],
  ["The question doesn't name a meeting.", "The question doesn't name a meeting."],
  ["It rose. The question doesn't name a meeting.", "It rose. The question doesn't name a meeting."],
])('the answer "%s" begins with the answer', (reply, answer) => {
  expect(stripQuestionPreamble(reply)).toBe(answer)
})
