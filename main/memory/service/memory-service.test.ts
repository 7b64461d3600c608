import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestMemory } from '../../../tests/support/memory.ts'

test('a burst of progress gives one status event, two seconds after the last, and none after closing', async () => {
  const { ctx, pushed } = await openTestMemory()
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  ctx.emitStatus(true)
  for (let i = 0; i < 5; i++) ctx.emitStatus()
  vi.advanceTimersByTime(1_999)
  expect(pushed).toHaveLength(1)
  vi.advanceTimersByTime(5_000)
  expect(pushed).toHaveLength(2)
  ctx.emitStatus()
  ctx.close()
  vi.advanceTimersByTime(5_000)
  expect(pushed).toHaveLength(2)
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
