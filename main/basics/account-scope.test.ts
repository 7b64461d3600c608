import { expect, test, vi } from 'vitest'
import { AccountTracker } from './account-scope.ts'

test('followers switch in order once per user, and the work of the earlier user is aborted first', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const tracker = new AccountTracker()
  const anna = { userId: 'anna', email: 'anna@example.com' }
  tracker.set(anna)
  const first = tracker.current()
  const calls: unknown[] = []
  tracker.follow(({ userId }) => {
    calls.push(['library', userId, first.signal.aborted])
    throw new Error('disk full')
  })
  tracker.follow(({ userId }) => calls.push(['keys', userId]))

  tracker.set({ ...anna })
  expect([calls, first.signal.aborted]).toEqual([[], false])
  tracker.set({ userId: null, email: null })
  expect(calls).toEqual([
    ['library', null, true],
    ['keys', null],
  ])
  tracker.set(anna)
  expect([first.signal.aborted, tracker.current().signal.aborted]).toEqual([true, false])
})
