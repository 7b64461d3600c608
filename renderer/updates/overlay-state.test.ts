/*
 * Runs lists of events through the reducer from its initial state and checks the state they end
 * in: whether the dialog shows, how far it has got and whether it can be left.
 */
import { expect, test } from 'vitest'
import { initialOverlay, type OverlayAction, updateOverlayReducer } from './overlay-state.ts'

const available = (required: boolean): OverlayAction => ({ type: 'available', version: '2', required })
const downloaded = (required: boolean): OverlayAction => ({ type: 'downloaded', version: '2', required })
/**
 * Half way, so that a reset to 0 can be told from progress that was kept.
 */
const progress: OverlayAction = { type: 'progress', percent: 50, transferred: 5, total: 10 }
const retrying: OverlayAction = { type: 'status', phase: 'retrying', attempt: 2, maxAttempts: 3 }

// After an error, progress still moves the percentage to 50 while the phase stays "error"; that
// case checks both.
test.each<[string, OverlayAction[], object]>([
  [
    'an optional update never shows',
    [available(false), progress, { type: 'error' }, downloaded(false)],
    { phase: 'idle' },
  ],
  [
    'a required one has no way out at first',
    [available(true), progress],
    { phase: 'downloading', canContinue: false },
  ],
  [
    'a retry starts at 0 and offers the way out',
    [available(true), progress, retrying],
    { phase: 'stalled', percent: 0, canContinue: true },
  ],
  [
    'progress does not hide an error',
    [available(true), { type: 'error' }, progress],
    { phase: 'error', percent: 50 },
  ],
  [
    'once left, it stays hidden',
    [available(true), { type: 'continue' }, available(true), progress],
    { phase: 'idle' },
  ],
  [
    'until the download is ready',
    [available(true), { type: 'continue' }, downloaded(true)],
    { phase: 'downloaded', canContinue: true },
  ],
])('%s', (_, actions, expected) => {
  // `reduce` also passes an index and the list, which the reducer ignores. `toMatchObject`
  // compares only the fields a case names.
  expect(actions.reduce(updateOverlayReducer, initialOverlay)).toMatchObject(expected)
})
