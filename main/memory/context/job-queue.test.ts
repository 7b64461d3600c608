/*
 * Runs the job queue against an in-memory database with a fake clock, checking when jobs run,
 * wait, are retried or given up. Each test builds its own queue through one helper, which records
 * every job before running the test's own handler. Most steps move the clock and then wait for the
 * queue to become idle, so the expectations see a settled state.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DailyBackgroundLimitError } from '../../ai/llm-client.ts'
import { IN_MEMORY, openMemoryDb } from '../db/open.ts'
import type { Job } from './job-kinds.ts'
import { JobQueue, type JobQueueDeps } from './job-queue.ts'

const MINUTE = 60_000

// Only the clock and setTimeout are faked, so the real socket traffic in the network test still
// proceeds. The start lies 50 minutes before midnight UTC, which the daily limit test relies on.
beforeEach(() =>
  vi.useFakeTimers({
    now: Date.parse('2026-03-10T23:10:00Z'),
    toFake: ['Date', 'setTimeout', 'clearTimeout'],
  }),
)
afterEach(() => vi.useRealTimers())

function queueWith({ run, ...deps }: Partial<JobQueueDeps> = {}) {
  const db = openMemoryDb(IN_MEMORY)
  const ran: Job[] = []
  const queue = new JobQueue({
    db,
    isRecording: () => false,
    allowNetwork: () => true,
    onChange: () => {},
    onError: () => {},
    // The job is recorded before the handler runs, so inside a handler ran.length is 1 during the
    // first run.
    async run(job) {
      ran.push(job)
      await run?.(job)
    },
    ...deps,
  })
  const row = () =>
    db.get<{ state: string; priority: number; next_run_at: string; last_error: string; attempts: number }>(
      'SELECT * FROM jobs',
    )!
  const dueIn = () => Date.parse(row().next_run_at) - Date.now()
  const pass = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    await queue.idle()
  }
  return { db, queue, ran, row, dueIn, pass }
}

test('asking twice gives one job with the newest payload, and postpones it only with debounce', () => {
  const { queue, row, dueIn } = queueWith()
  queue.enqueue('index', 'key', { meetingId: 'first' }, 10, 1_000)
  // The second request brings the new payload but neither lowers the urgency nor delays the job:
  // priority stays at 10, the smaller number, and the due time at 1,000 ms.
  queue.enqueue('index', 'key', { meetingId: 'second' }, 20, 5_000)
  expect([queue.pendingCount(), queue.payloadOf('key'), row().priority, dueIn()]).toEqual([
    1,
    { meetingId: 'second' },
    10,
    1_000,
  ])
  queue.enqueue('index', 'key', { meetingId: 'third' }, 5, 5_000, { debounce: true })
  expect([row().priority, dueIn()]).toEqual([5, 5_000])
})

test('a job that is asked for while it runs runs once more', async () => {
  const { queue, ran } = queueWith({
    async run() {
      if (ran.length === 1) queue.enqueue('embed', 'key', { meetingId: 'again' }, 1)
    },
  })
  queue.enqueue('embed', 'key', { meetingId: 'first' }, 1)
  expect(await queue.drain()).toBe(2)
  expect([ran[1]?.payload, queue.pendingCount()]).toEqual([{ meetingId: 'again' }, 0])
})

test('a failing job is retried ever later, gives up at the fifth failure, and revives when asked for', async () => {
  const { queue, ran, row, dueIn, pass } = queueWith({
    run: () => Promise.reject(new Error('x'.repeat(400))),
  })
  queue.enqueue('reconcile', 'key', {}, 1)
  queue.start()
  await pass(0)
  // Four failures are followed by these growing delays; the run after the 60 minutes is the fifth
  // and last. The 400-character message is stored with 300.
  for (const minutes of [1, 4, 15, 60]) {
    expect(dueIn()).toBe(minutes * MINUTE)
    await pass(minutes * MINUTE)
  }
  expect([ran.length, row().state, row().last_error.length, queue.pendingCount()]).toEqual([
    5,
    'failed',
    300,
    0,
  ])
  queue.enqueue('reconcile', 'key', {}, 1)
  expect(row()).toMatchObject({ state: 'queued', attempts: 0 })
})

test('what needs the network waits while there is none, and is given up when connections keep breaking', async () => {
  // The server accepts the connection and drops it at the first data, which counts as a failure,
  // unlike a refused connection, which counts as being offline.
  const server = createServer(socket => socket.once('data', () => socket.destroy())).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  let isOffline = true
  const { queue, ran, row, dueIn, pass } = queueWith({
    // nothing listens on the first port
    run: async () => void (await fetch(`http://127.0.0.1:${isOffline ? 2 : port}`)),
  })
  queue.enqueue('extract', 'key', { meetingId: 'a' }, 1)
  queue.start()
  await pass(0)
  // Offline runs leave attempts at 0 and come back every five minutes, however often they fail.
  for (let tries = 0; tries < 20; tries++) {
    expect([dueIn(), row().state, row().attempts]).toEqual([5 * MINUTE, 'queued', 0])
    await pass(5 * MINUTE)
  }
  isOffline = false
  for (const minutes of [5, 1, 4, 15, 60]) await pass(minutes * MINUTE)
  // One first run and 20 repeats were offline, which makes 21; the five runs with broken
  // connections bring it to 26 and use up the attempts.
  expect([ran.length, row().state]).toEqual([26, 'failed'])
  server.close()
})

test('the daily limit holds network jobs until midnight, however many, and no others', async () => {
  let isLimited = true
  const { queue, ran, pass } = queueWith({
    async run({ kind }) {
      if (kind === 'extract' && isLimited) throw new DailyBackgroundLimitError()
    },
  })
  for (let i = 0; i < 120; i++) queue.enqueue('extract', `extract:${i}`, { meetingId: `${i}` }, 10)
  queue.enqueue('retention-sweep', 'sweep', {}, 90)
  queue.start()
  await pass(0)
  // The first extract job meets the limit and holds the other 119 without running them, while the
  // sweep still runs despite its later place.
  expect(ran.map(job => job.kind)).toEqual(['extract', 'retention-sweep'])
  expect(queue.pausedUntil).toBe('2026-03-11T00:00:00.000Z')
  isLimited = false
  await pass(50 * MINUTE)
  expect([queue.pendingCount(), queue.pausedUntil]).toEqual([0, null])
})

test('during a recording only purges run', async () => {
  let isRecording = true
  const { queue, ran, pass } = queueWith({ isRecording: () => isRecording })
  // The index job has the more urgent priority, 0 against 1, so it is the recording and not the
  // order that holds it back.
  queue.enqueue('index', 'index', { meetingId: 'a' }, 0)
  queue.enqueue('purge-meeting', 'purge', { meetingId: 'b' }, 1)
  queue.start()
  await pass(0)
  isRecording = false
  expect(ran.map(job => job.kind)).toEqual(['purge-meeting'])
  await pass(30_000)
  expect(queue.pendingCount()).toBe(0)
})

test('a job whose end could not be written is run again later', async () => {
  const onError = vi.fn()
  const { db, queue, ran, pass } = queueWith({
    onError,
    // The first run makes the database read-only, so the job itself succeeds but its end can't be
    // stored. The second run switches writing on again.
    run: async () => db.exec(`PRAGMA query_only = ${ran.length === 1}`),
  })
  queue.enqueue('reconcile', 'key', {}, 1)
  queue.start()
  await pass(0)
  await vi.waitFor(() => expect(onError).toHaveBeenCalledOnce())
  db.exec('PRAGMA query_only = false')
  await pass(MINUTE)
  expect([ran.length, queue.pendingCount()]).toEqual([2, 0])
})
