/*
 * Feeds sequences of events through the two reducers that switch the encryption mode and compares
 * the step they end in. Every run starts at idle and passes each result on to the next event, so
 * one expectation covers a whole path, including the events that have to be ignored on the way.
 */
import { expect, test } from 'vitest'
import {
  e2eeOptInReducer,
  e2eeOptOutReducer,
  type OptInEvent,
  type OptInStep,
  type OptOutEvent,
  type OptOutStep,
} from './key-mode-steps.ts'

const optIn = (...events: OptInEvent[]) => events.reduce<OptInStep>(e2eeOptInReducer, { at: 'idle' })
const optOut = (...events: OptOutEvent[]) => events.reduce<OptOutStep>(e2eeOptOutReducer, { at: 'idle' })

test('a switch of the encryption mode skips no step, whatever comes twice or too late', () => {
  const [start, confirm, saved, completed, cancel, close] = (
    ['start', 'confirm', 'saved', 'completed', 'cancel', 'close'] as const
  ).map(type => ({ type })) as [OptInEvent, OptInEvent, OptInEvent, OptInEvent, OptInEvent, OptInEvent]
  const prepared: OptInEvent = { type: 'prepared', code: 'A' }
  const failed: OptInEvent = { type: 'failed', error: 'other' }

  expect(optIn(start, start, confirm, confirm, prepared)).toEqual({ at: 'ceremony', code: 'A' })
  // Cancel counts only at explain and ceremony; while preparing it is ignored.
  expect(optIn(start, confirm, cancel, close)).toEqual({ at: 'preparing' })
  expect(optIn(start, confirm, prepared, completed, failed)).toEqual({ at: 'ceremony', code: 'A' })
  expect(optIn(start, confirm, prepared, cancel, saved, completed)).toEqual({ at: 'idle' })
  // Once saving has begun, cancel comes too late, but a failure still counts.
  expect(optIn(start, confirm, prepared, saved, cancel, failed)).toEqual({ at: 'failed', error: 'other' })
  expect(optIn(start, confirm, prepared, saved, completed, failed, close)).toEqual({ at: 'idle' })

  expect(optOut({ type: 'confirm' }, { type: 'start' }, { type: 'completed' })).toEqual({ at: 'confirm' })
  expect(optOut({ type: 'start' }, { type: 'confirm' }, { type: 'cancel' })).toEqual({ at: 'working' })
})
