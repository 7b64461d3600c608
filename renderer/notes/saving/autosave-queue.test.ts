/*
 * Runs the autosave queue on fake time against a send that takes 100 ms and can be told to fail.
 * Each test types through one draft, moves the clock, then compares what was sent with what is
 * still kept as unsaved.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NoteDetail } from '../../../common/memory/notes.ts'
import { NoteAutosaveQueue } from './autosave-queue.ts'
import { type NoteDraft, newNoteDraft } from './draft.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** A save takes 100 ms. */
function setUp() {
  const state = { error: '', sent: [] as NoteDraft[], kept: [] as NoteDraft[] }
  const queue = new NoteAutosaveQueue({
    async send(draft) {
      // push returns the new length, so the first save is stamped v1 and the second v2.
      const updatedAt = `v${state.sent.push(draft)}`
      await new Promise(resolve => setTimeout(resolve, 100))
      return state.error
        ? { success: false, error: state.error }
        : { success: true, data: { id: 'note_1', updatedAt } as NoteDetail }
    },
    persist: drafts => void Object.assign(state, { kept: drafts }),
  })
  const draft = newNoteDraft(null)
  return { queue, state, type: (markdown: string) => queue.schedule({ ...draft, markdown }, 800) }
}

test('typing during the first save updates that note instead of making a second', async () => {
  const { state, type } = setUp()
  type('a')
  await pass(799)
  type('ab')
  expect(state).toMatchObject({ sent: [], kept: [{ markdown: 'ab' }] })
  // The edit at 799 ms restarted the 800 ms wait, so the save runs from 1,599 to 1,699 ms. This
  // stops at 1,649, in the middle of it.
  await pass(850)
  type('abc')
  await pass(1_000)
  expect(state).toMatchObject({
    sent: [{ markdown: 'ab' }, { id: 'note_1', baseUpdatedAt: 'v1', markdown: 'abc' }],
    kept: [],
  })
})

test('typing without a pause is saved all the same', async () => {
  const { state, type } = setUp()
  // Keys come every 100 ms, so the 800 ms pause never happens and only the 2,000 ms limit can
  // start a save.
  for (let i = 0; i < 100; i++) {
    type('a'.repeat(i))
    await pass(100)
  }
  expect(state.sent.length).toBeGreaterThan(3)
})

test('a failed save is tried again until it succeeds, but not while paused', async () => {
  const { queue, state, type } = setUp()
  state.error = 'not-ready'
  type('a')
  await pass(6_000)
  queue.pause()
  await pass(60_000)
  // Sends start at 800 and 5,900 ms; the pause at 6,000 drops the next retry.
  expect(state.sent).toHaveLength(2)
  state.error = ''
  queue.resume()
  await pass(60_000)
  expect(state).toMatchObject({ sent: { length: 3 }, kept: [] })
})

test('a draft that is too large is kept, and waits for an edit', async () => {
  const { queue, state, type } = setUp()
  state.error = 'note-too-large'
  type('a')
  await pass(60_000)
  // Even an explicit flush passes over a draft that was refused as too large.
  await queue.flush()
  expect(state.sent).toHaveLength(1)
  type('ab')
  await pass(60_000)
  expect(state).toMatchObject({ sent: { length: 2 }, kept: [{ markdown: 'ab' }] })
})
