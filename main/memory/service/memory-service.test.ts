/*
 * Checks how the memory service spaces out its status events, notices a new day while it stays
 * open, and sorts changed ids into entities and projects. Each test opens its own memory and looks
 * at what was pushed or stored.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY_MS } from '../../../common/clock.ts'
import { openTestMemory } from '../../../tests/support/memory.ts'
import { getMeta } from '../db/meta.ts'

test('a burst of progress gives one status event, two seconds after the last, and none after closing', async () => {
  const { ctx, pushed } = await openTestMemory()
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  ctx.emitStatus(true)
  for (let i = 0; i < 5; i++) ctx.emitStatus()
  // The forced event went out at 0 ms, so the five later calls share one timer due at 2,000 ms; at
  // 1,999 ms there is still one event.
  vi.advanceTimersByTime(1_999)
  expect(pushed).toHaveLength(1)
  vi.advanceTimersByTime(5_000)
  expect(pushed).toHaveLength(2)
  ctx.emitStatus()
  ctx.close()
  vi.advanceTimersByTime(5_000)
  expect(pushed).toHaveLength(2)
})

test('a memory that stays open follows the dates of the next day too', async () => {
  const { ctx, db, clock } = await openTestMemory()
  // Must come before `start`, which creates the interval for the daily check.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  onTestFinished(() => ctx.close())
  ctx.start()
  const followed = (day: string) => vi.waitFor(() => expect(getMeta(db, 'dates_followed_until')).toBe(day))
  await followed('2026-03-10')
  // The date moves first, then one interval of 60,000 ms passes, so the next check sees a new day.
  clock.ms += DAY_MS
  vi.advanceTimersByTime(60_000)
  await followed('2026-03-11')
})

test('a change names projects apart from other entities, each once', async () => {
  const { ctx, pushed } = await openTestMemory()
  ctx.emitChanged(['person:ann', 'project:a', null, 'person:ann'], ['project:b', 'project:a'])
  expect(pushed.findLast(([channel]) => channel === 'memory:changed')?.[1]).toEqual({
    entityIds: ['person:ann'],
    projectIds: ['project:b', 'project:a'],
    proposals: 0,
  })
})
