/*
 * Exercises KeyEventQueue with a real file, a scripted backend and a timer that never fires, so
 * events leave only when a test calls flush. Each event's "at" holds its number, which makes order
 * and losses visible in what was sent and what was kept.
 */
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type KeyEvent, KeyEventQueue } from './key-events.ts'

type Answer = 'stored' | 'retry' | 'drop'

/**
 * The answers are used up one per batch; after the last one every batch counts as stored.
 */
function queue(answers: Answer[] = []) {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
  const file = join(folder, 'key-events-queue.json')
  const sent: string[][] = []
  const delays: number[] = []
  const events = new KeyEventQueue({
    folder,
    api: {
      sendEvents: async batch => {
        sent.push(batch.map(({ at }) => at))
        return answers.shift() ?? 'stored'
      },
    },
    setTimer: ((_: unknown, delay: number) => {
      delays.push(delay)
      return { unref: () => {} }
    }) as unknown as typeof setTimeout,
  })
  return { events, file, sent, delays, kept: (): KeyEvent[] => JSON.parse(readFileSync(file, 'utf8')) }
}
const event = (n: number): KeyEvent => ({
  metric: 'unlock_source',
  source: 'cache',
  client: 'c',
  at: String(n),
})

test('events made offline wait, at most 200, and go in order in batches of 20', async () => {
  const { events, file, sent, delays, kept } = queue()
  // A file that can't be parsed counts as an empty queue and must not stop new events.
  writeFileSync(file, 'spoiled')
  await Promise.all(Array.from({ length: 250 }, (_, n) => events.emit(event(n))))
  // Of 250 events the oldest 50 give way, so the first one kept is number 50. There is one delay
  // only, because a waiting timer isn't set again.
  expect([kept().length, kept()[0]?.at, delays]).toEqual([200, '50', [2000]])
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(await events.flush()).toBe('stored')
  expect(sent.map(batch => batch.length)).toEqual(Array(10).fill(20))
  expect(sent.flat()).toEqual(Array.from({ length: 200 }, (_, n) => String(n + 50)))
  expect([kept(), await events.flush()]).toEqual([[], 'empty'])
})

test('refused events are dropped, a failed sending stops and is tried again', async () => {
  const { events, sent, kept } = queue(['drop', 'retry'])
  for (let n = 0; n < 45; n++) await events.emit(event(n))
  expect(await events.flush()).toBe('retry')
  // The first 20 of 45 are refused for good and leave the file. The next 20 meet "retry" and stay
  // with the last 5, which makes 25.
  expect([sent.length, kept().length]).toEqual([2, 25])
  expect(await events.flush()).toBe('stored')
  expect(kept()).toEqual([])
})
