/*
 * Pins down rules that work on plain data, without rendering: how placeholders become answers,
 * what history the model gets, how times and search coverage read, and when a project has to be
 * chosen.
 */
import { expect, test } from 'vitest'
import type { ResearchTask } from '../../common/memory/research.ts'
import type { SearchCoverage } from '../../common/memory/search.ts'
import { needsProjectChooser } from '../memory/display/live-context.ts'
import { coverageMessage, formatResearchElapsed, formatTurnElapsed } from '../memory/display/texts.ts'
import {
  fillResearchAnswer,
  historyForModel,
  markResearchMissing,
  researchPlaceholder,
} from './chat-messages.ts'

/**
 * Has an answer whatever the status, so the failed case below also proves that such an answer is
 * dropped.
 */
const task = (status: string) =>
  ({ id: 'a', status, answer: 'Yes [S1] [S1234]', citations: [] }) as unknown as ResearchTask

test('a settled task fills its own placeholders, once', () => {
  const waiting = ['a', 'b', 'a'].map(id => researchPlaceholder(id))
  // An interrupted task isn't settled, so its placeholders go on waiting.
  expect(fillResearchAnswer(waiting, task('interrupted'))).toBeNull()
  expect(fillResearchAnswer(waiting, task('failed'))?.[0]).toMatchObject({
    content: '',
    research: { status: 'failed' },
  })

  const filled = fillResearchAnswer(waiting, task('done'))!
  // The middle placeholder belongs to task `b` and must stay untouched.
  expect(filled.map(({ research }) => research?.status)).toEqual(['done', undefined, 'done'])
  expect([fillResearchAnswer(filled, task('done')), markResearchMissing(filled, 'a')]).toEqual([null, null])
  const plain = { role: 'assistant', content: 'So it is [S3], as noted [N1].' } as const
  // Three messages go in and two come out, since the placeholder of `b` has no content. `[S1]` is
  // removed while `[S1234]` stays.
  expect(historyForModel([...filled.slice(0, 2), plain]).map(({ content }) => content)).toEqual([
    'Yes [S1234]',
    'So it is, as noted.',
  ])
})

// 3725 seconds are 62 minutes and 5 seconds: the card turns them into hours and drops the seconds,
// the chat keeps counting minutes.
test.each([
  [59, '59s', '59s'],
  [61, '1m 01s', '1m 01s'],
  [3725, '1h 02m', '62m 05s'],
])('%i seconds read %s on a card and %s in a chat', (seconds, ...texts) => {
  // Without a start time the count runs from the creation, here the epoch, so the second argument
  // is the elapsed time itself.
  const times = { createdAt: new Date(0).toISOString(), startedAt: null, finishedAt: null }
  expect([formatResearchElapsed, formatTurnElapsed].map(format => format(times, seconds * 1000))).toEqual(
    texts,
  )
})

test('a search that could not read everything says why, and one without meetings says nothing', () => {
  const coverage = { totalMeetings: 4, meetingsInScope: 4, indexedInScope: 4 } as SearchCoverage
  const told = (given: Partial<SearchCoverage>) => coverageMessage({ ...coverage, ...given }, 'incomplete')
  expect(told({ unread: { passages: 7, reason: 'llm_no_credit' } })).toMatchObject({
    key: 'memory.coverage.unread',
    params: { n: 7, reason: expect.stringContaining('no credit') },
  })
  expect(told({ totalMeetings: 0, meetingsInScope: 0, indexedInScope: 0 })).toBeNull()
})

test('a project a full tenth ahead needs no chooser', () => {
  // The leads are 0.07 and 0.10. In floating point 0.62 - 0.52 comes out slightly below 0.1, so a
  // bare comparison with 0.1 would fail the second case.
  expect([0.55, 0.52].map(score => needsProjectChooser([{ score: 0.62 }, { score }], null))).toEqual([
    true,
    false,
  ])
})
