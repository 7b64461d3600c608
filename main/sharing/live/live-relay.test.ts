/*
 * Drives a LiveRelayManager against a stubbed fetch under fake timers, and checks which requests
 * went out, when, and with how many lines. The relay helper starts a meeting at time zero and
 * records each request before answering it, so a refused or hanging request is counted too. A test
 * picks answers by route and time through its reply function, where undefined stands for an
 * enabled session.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../../common/meeting.ts'
import { backendWith } from '../../../tests/support/backend.ts'
import { LiveRelayManager } from './relay-manager.ts'

interface Sent {
  route: string
  at: number
  body: { lines?: Array<{ id: string }>; speakers?: unknown[] }
}
type Reply = [status: number, body?: object, headers?: Record<string, string>] | 'hang' | undefined

// The clock starts at 0, so a request's time reads as milliseconds since the meeting began.
beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  // Takes the random part out of the backoff, so that retry times can be compared exactly.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => void vi.useRealTimers())

function relay(reply: (request: Sent) => Reply = () => undefined) {
  const sent: Sent[] = []
  // Read anew at each call through the closures below, so a test can switch the account in the
  // middle of a meeting.
  const account = { userId: 'ann' as string | null }
  const send: typeof fetch = async (url, init) => {
    const request = {
      route: String(url).split('/').at(-1) ?? '',
      at: Date.now(),
      body: JSON.parse(String(init?.body ?? '{}')),
    }
    sent.push(request)
    const answer = reply(request) ?? [200, { enabled: true, sessionId: 's' }]
    return answer === 'hang'
      ? new Promise(() => {})
      : Response.json(answer[1] ?? {}, { status: answer[0], headers: answer[2] })
  }
  const deps = {
    backend: backendWith('', send),
    getToken: async () => account.userId,
  }
  const manager = new LiveRelayManager(deps, () => account.userId)
  manager.start({ meetingId: 'm', startedAt: 'now' })
  manager.setContext('m', { speakers: [{ id: 0, label: 'Ann' }] })
  let said = 0
  // Ids go on counting across calls, because the queue refuses an id that it has seen.
  const say = (count: number, text = 'Hello') => {
    for (let i = 0; i < count; i++) {
      manager.pushUtterance('m', {
        id: String(said++),
        speaker_id: 0,
        channel: 0,
        text,
        is_final: true,
      } as Utterance)
    }
  }
  const to = (route: string) => sent.filter(request => request.route === route)
  return { manager, account, sent, say, to, batches: () => to('lines').map(({ body }) => body.lines?.length) }
}

/**
 * The async variant lets promises settle between timers; the relay awaits each reply before it
 * sets its next timer.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('lines go in bounded batches and once, then heartbeats, and the rest at the stop', async () => {
  const { manager, say, batches, sent } = relay()
  say(250)
  await pass(6000)
  say(10, 'x'.repeat(4500))
  manager.pushUtterance('m', { id: '0', text: 'An edit', is_final: true } as Utterance)
  await pass(40_000)
  say(1)
  manager.stop('m')
  await pass(60_000)
  expect(batches()).toEqual([200, 50, 7, 3, 0, 1])
  expect(sent.at(-1)?.route).toBe('end')
})

test('no name and no line is sent before the backend has said that the relay is on', async () => {
  const { say, sent, to } = relay(({ at }) => (at < 100_000 ? [200, { enabled: false }] : undefined))
  say(3)
  await pass(119_000)
  expect(sent.map(({ route, at }) => `${route} ${at}`)).toEqual(['start 0', 'start 60000'])
  expect(JSON.stringify(sent)).not.toMatch(/Ann|Hello/)
  await pass(5000)
  expect(to('speakers')).toMatchObject([{ body: { speakers: [{ id: 0, label: 'Ann', isSelf: true }] } }])
})

test('failures back off, honour Retry-After and read as paused', async () => {
  const { manager, to } = relay(({ route, at }) =>
    route === 'start' ? [503, {}, { 'Retry-After': at === 61_000 ? '120' : '0' }] : undefined,
  )
  await pass(200_000)
  // The waits double from 1 s to 16 s and are then capped at 30 s, hence 61 and not 63. The answer
  // at 61 s asks for 120 s, which outweighs the cap.
  expect(to('start').map(({ at }) => at / 1000)).toEqual([0, 1, 3, 7, 15, 31, 61, 181])
  expect(await manager.status()).toEqual({ signedIn: true, enabled: true, state: 'paused' })
})

test('a batch that is too large is halved, and a single such line dropped', async () => {
  const { say, batches } = relay(({ body }) => (body.lines?.some(({ id }) => id === '0') ? [413] : undefined))
  say(4)
  await pass(20_000)
  expect(batches()).toEqual([4, 2, 1, 1, 1, 1])
})

test('a lost session is opened again twice, and then only after a wait', async () => {
  const { say, to, sent } = relay(({ route, at }) => (route === 'lines' && at < 2500 ? [404] : undefined))
  await pass(100)
  say(1)
  await pass(2300)
  // The first send at 2100 and its two resends each get a 404. The third counts as a failure, so
  // the next try comes one second later, at 3100.
  expect([to('start').length, to('lines').length]).toEqual([3, 3])
  await pass(5000)
  expect(sent.at(-1)).toMatchObject({ route: 'lines', at: 3100 })
})

test.each<[string, Reply]>([
  ['is refused', [410]],
  ['is full', [429, { error: 'session_full' }]],
  ['hangs', 'hang'],
])('nothing more is sent to a session that %s', async (_, answer) => {
  const { manager, say, batches } = relay(({ route }) => (route === 'lines' ? answer : undefined))
  say(1)
  await pass(3000)
  say(1)
  manager.stop()
  await pass(60_000)
  expect(batches()).toEqual([1])
})

test("a meeting never reaches the next account's assistant, and ends by itself after twelve hours", async () => {
  const { account, say, sent } = relay()
  await pass(1000)
  account.userId = 'ben'
  const before = sent.length
  say(1)
  await pass(60_000)
  expect(sent).toHaveLength(before)
  account.userId = 'ann'
  // Twelve hours are 43,200,000 ms, so this passes the limit with a little to spare.
  await pass(43_300_000)
  expect(sent.at(-1)?.route).toBe('end')
})
