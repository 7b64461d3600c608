/*
 * Puts `RealtimeSttClient` on sockets that the test works by hand: nothing opens, answers or
 * closes unless the test says so or the client ends the connection. `meeting` collects a socket
 * for each attempt, the lines, and the other events as short texts in one list, so that their
 * order can be compared. Time is fake and `Math.random` gives 0, which makes the waits between
 * attempts exact. A test calls `connect` first and then opens `newest()`, because the socket
 * exists only from then on.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { Utterance } from '../../common/meeting.ts'
import { RealtimeSttClient } from './realtime-client.ts'

class FakeSocket extends EventEmitter {
  key = ''
  readyState: number = WebSocket.CONNECTING
  readonly sent: (string | Uint8Array)[] = []

  send(data: string | Uint8Array): void {
    this.sent.push(data)
  }

  opens(): this {
    this.readyState = WebSocket.OPEN
    this.emit('open')
    return this
  }

  says(reply: object): void {
    this.emit('message', Buffer.from(JSON.stringify(reply)))
  }

  closes(code: number): void {
    this.readyState = WebSocket.CLOSED
    this.emit('close', code, Buffer.from(''))
  }

  /**
   * Giving up a socket that never opened gives an error before the close, as in `ws`, so the
   * client has to cope with both.
   */
  terminate(): void {
    if (this.readyState === WebSocket.CONNECTING) this.emit('error', new Error('never opened'))
    this.closes(1006)
  }

  close(): void {
    this.closes(1000)
  }

  /**
   * A second of one lane is 32,000 bytes; configuration and keepalive are strings and count as
   * nothing.
   */
  get heardSec(): number {
    return this.sent.reduce((sum, data) => sum + (typeof data === 'string' ? 0 : data.length / 32_000), 0)
  }
}

function meeting(refusals = 0) {
  const sockets: FakeSocket[] = []
  const client = new RealtimeSttClient({
    url: '',
    model: '',
    languageHints: () => undefined,
    inPerson: () => false,
    refusals,
    openSocket: (_, key) => {
      sockets.push(Object.assign(new FakeSocket(), { key }))
      return sockets.at(-1) as unknown as WebSocket
    },
  })
  const lines: Utterance[] = []
  const events: string[] = []
  client.on('transcript', line => lines.push(line))
  client.on('error', error => events.push(error.message))
  client.on('fatal', ({ code }) => events.push(`fatal ${code}`))
  client.on('resumed', () => events.push('resumed'))
  client.on('audio_dropped', ({ skippedSec }) => events.push(`dropped ${skippedSec}`))
  // 8000 bytes of two lanes are 1/8 s, which goes out as 4000 bytes. No fake time passes while
  // they are fed.
  const hear = (seconds: number) => {
    for (let i = 0; i < seconds * 8; i++) client.sendAudio(new Uint8Array(8000))
  }
  return { client, lines, events, hear, sockets, newest: () => sockets.at(-1)! }
}

/**
 * Times are seconds on the clock of the connection, which starts anew with each socket.
 */
function word(text: string, startSec: number, endSec: number) {
  return { text, start_ms: startSec * 1000, end_ms: endSec * 1000, speaker: '1', is_final: true }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(Math, 'random').mockReturnValue(0)
  for (const output of ['log', 'warn', 'error'] as const) vi.spyOn(console, output).mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a new connection hears again what nobody wrote down yet, on the clock of the meeting', async () => {
  const { client, lines, events, hear, newest, sockets } = meeting()
  void client.connect('key')
  newest().opens()
  hear(10)
  // 10 s were heard but text is final only up to 8, so 2 s must be sent again.
  newest().says({ tokens: [word('One', 1, 8)], total_audio_proc_ms: 9000, final_audio_proc_ms: 8000 })
  newest().closes(1006)
  expect(lines.at(-1)).toMatchObject({ text: 'One', is_final: true })

  hear(0.5)
  await vi.advanceTimersByTimeAsync(999)
  expect(sockets).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  // The 2 s without text and the 0.5 s that came during the wait.
  expect(newest().opens().heardSec).toBe(2.5)
  // This connection begins at second 8 of the meeting, so its 0.5 is 8.5 there.
  newest().says({ tokens: [word('two', 0.5, 1)] })
  expect(lines.at(-1)).toMatchObject({ text: 'two', start: 8.5, end: 9 })
  expect(events).toEqual([])
})

test('words that the service had not settled on are left to the next connection', async () => {
  const { client, lines, hear, newest } = meeting()
  void client.connect('key')
  newest().opens()
  hear(10)
  const guess = (text: string, start: number) => ({ ...word(text, start, start + 1), is_final: false })
  // Only "We" is final. The line is closed with it, and both guesses are dropped, because their
  // sound goes to the next connection.
  newest().says({ tokens: [word('We', 1, 2), guess(' need', 2), guess(' mo', 3)], total_audio_proc_ms: 4000 })
  newest().closes(1006)
  expect(lines.at(-1)).toMatchObject({ text: 'We', is_final: true })

  await vi.advanceTimersByTimeAsync(1000)
  newest()
    .opens()
    .says({ tokens: [guess('Good', 0), guess(' bye', 1)] })
  const ended = client.close()
  await vi.advanceTimersByTimeAsync(8000)
  // the stretch without confirmed words is reported, and what was being said stays on the page as it is
  expect(await ended).toBeGreaterThan(1)
  // No later connection can settle this guess, yet it must not vanish.
  expect(lines.at(-1)).toMatchObject({ text: 'Good bye', is_final: false })
})

test('a service that does not finish takes no word from the screen', async () => {
  const { client, lines, hear, newest } = meeting()
  void client.connect('key')
  newest().opens()
  hear(4)
  newest().says({ tokens: [word('See', 0, 1), { ...word(' you', 1, 2), is_final: false }] })
  expect(lines.at(-1)).toMatchObject({ text: 'See you', is_final: false })
  const ended = client.close()
  await vi.advanceTimersByTimeAsync(8000)
  // 4 s were heard and the guess that was kept ends at 2, so 2 s have no text.
  expect(await ended).toBe(2)
  // The same id shows that the line on the page was completed and no second one added.
  expect(lines.at(-1)).toMatchObject({ id: lines[0]?.id, text: 'See you', is_final: true })
})

test('after a long outage the next line tells how much is missing, however many attempts it took', async () => {
  const { client, lines, events, hear, newest } = meeting()
  void client.connect('key')
  newest().opens().closes(1006)
  hear(20)
  await vi.advanceTimersByTimeAsync(1000)
  // Of 20 s only the last 3 are sent again; 17 are given up.
  expect(newest().opens().heardSec).toBe(3)
  newest().closes(1006)
  // The 3 s sent before got no text either, so 23 s wait now and 20 more are given up. The new
  // connection starts at 17 + 20 = 37, which is also the gap that the line reports.
  hear(20)
  await vi.advanceTimersByTimeAsync(1000)
  newest()
    .opens()
    .says({ tokens: [word('Back', 0, 1), word('again', 4, 5)] })
  await client.abandon()
  expect(events).toEqual(['dropped 17', 'dropped 20'])
  expect(lines.find(line => line.is_final)).toMatchObject({ text: 'Back', start: 37, gapBefore: 37 })
})

test('a stop tells how much of the end has no text', async () => {
  const lost = meeting()
  void lost.client.connect('key')
  lost.newest().opens().closes(1006)
  lost.hear(20)
  // Nothing is connected that could still answer, so this resolves without moving the clock.
  expect(await lost.client.close()).toBe(20)

  const finished = meeting()
  void finished.client.connect('key')
  finished.newest().opens()
  finished.hear(20)
  const missing = finished.client.close()
  // The service has heard everything and found no words: silence does not count as missing text.
  finished.newest().says({ tokens: [], finished: true })
  expect(await missing).toBe(0)
})

test('attempts that fail come less and less often, each with a new key if there is one', async () => {
  const { client, newest, sockets } = meeting()
  const keys = ['second', 'third']
  const renewAccess = async () => {
    const key = keys.shift()
    return key ? { key, url: '' } : Promise.reject(new Error('no key'))
  }
  // The first failure rejects the promise, but the attempts go on behind it.
  const first = client.connect('first', { renewAccess }).catch(error => error.code)
  newest().terminate()
  expect(await first).toBe('unreachable')
  const waits = []
  // Each wait is 1.3 times the one before. The 14th would be 1000 * 1.3 ** 13, about 30,288 ms,
  // and is the first to meet the limit of 30 s.
  for (let i = 0; i < 14; i++) {
    const before = performance.now()
    await vi.advanceTimersToNextTimerAsync()
    waits.push(Math.round(performance.now() - before))
    newest().terminate()
  }
  expect(waits.slice(0, 3)).toEqual([1000, 1300, 1690])
  expect(waits.at(-1)).toBe(30_000)
  expect(sockets).toHaveLength(15)
  await vi.advanceTimersToNextTimerAsync()
  // No key is left after the third, and a failed renewal must not end the attempts: the last key
  // is used again.
  expect(newest().key).toBe('third')
})

test('an attempt without an answer ends after 6 s', async () => {
  const { client } = meeting()
  const failed = client.connect('key').catch(error => error.message)
  await vi.advanceTimersByTimeAsync(6000)
  expect(await failed).toBe('Live transcription connection timed out after 6 seconds')
})

test('a service that goes silent is replaced at once', async () => {
  const { client, hear, newest, sockets } = meeting()
  void client.connect('key')
  newest().opens()
  // The silence counts because sound was sent and nothing came back.
  hear(1)
  await vi.advanceTimersByTimeAsync(7999)
  expect(sockets).toHaveLength(1)
  // Just past 8 s there is a new socket, without the 1 s wait that follows a lost connection.
  await vi.advanceTimersByTimeAsync(2)
  expect(sockets).toHaveLength(2)
  expect(newest().opens().heardSec).toBe(1)
})

test('a connection that nobody speaks on is kept alive', async () => {
  const { client, newest, sockets } = meeting()
  void client.connect('key')
  newest().opens()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(sockets).toHaveLength(1)
  // One in 10 s over 600 s, after the configuration. An idle connection must not be taken for a
  // silent service.
  expect(newest().sent.slice(1)).toEqual(Array(60).fill('{"type":"keepalive"}'))
})

test('three refusals pause the live text; a try each minute brings it back', async () => {
  const { client, events, newest, sockets } = meeting()
  void client.connect('key')
  newest().opens().closes(4001)
  await vi.advanceTimersByTimeAsync(1000)
  // An error reply and the close after it are one refusal, although the close code is a normal
  // one.
  newest().opens().says({ error_code: 503, error_message: 'busy' })
  newest().closes(1000)
  await vi.advanceTimersByTimeAsync(1000)
  newest().opens().closes(1011)
  expect(events).toEqual(['busy', 'fatal 1011'])

  await vi.advanceTimersByTimeAsync(60_000)
  expect(sockets).toHaveLength(3)
  // The minute is followed by the usual 1 s, so the fourth socket appears after 61 s.
  await vi.advanceTimersByTimeAsync(1000)
  // A failed try during the pause is not reported again: `fatal` stays in the list once.
  newest().opens().closes(1008)
  await vi.advanceTimersByTimeAsync(61_000)
  expect(sockets).toHaveLength(5)
  newest()
    .opens()
    .says({ tokens: [word('Back', 0, 1)] })
  // More text does not repeat `resumed`.
  newest().says({ tokens: [word('again', 1, 2)] })
  expect(events).toEqual(['busy', 'fatal 1011', 'resumed'])
  expect(client.refusals).toBe(0)
})

// Two refusals carried over and one new make the three that pause the text.
test('a service that refused to the end of one meeting pauses the next at its first refusal', () => {
  const { client, events, newest } = meeting(2)
  void client.connect('key')
  newest().opens().closes(1008)
  expect(events).toEqual(['fatal 1008'])
})

test('the stop waits for the last words, and for at most 8 s', async () => {
  const { client, lines, hear, newest } = meeting()
  void client.connect('key')
  newest().opens()
  const socket = newest()
  const closed = client.close()
  // Sound that comes after the stop is not sent: the end mark stays the last frame.
  hear(1)
  expect(socket.sent.slice(1)).toEqual([''])
  socket.says({ tokens: [word('Bye', 0, 1)], finished: true })
  await closed
  expect(lines.at(-1)).toMatchObject({ text: 'Bye', is_final: true })

  const silent = meeting()
  void silent.client.connect('key')
  silent.newest().opens()
  const ended = vi.fn()
  void silent.client.close().then(ended)
  await vi.advanceTimersByTimeAsync(7999)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toHaveBeenCalled()
})

test.each([
  ['a stop', (client: RealtimeSttClient) => client.close()],
  ['leaving it', (client: RealtimeSttClient) => client.abandon()],
])('%s ends every attempt to connect again', async (_name, end) => {
  const { client, newest, sockets } = meeting()
  void client.connect('key')
  // Leaves an attempt waiting for its timer, which both ways of ending have to cancel.
  newest().opens().closes(1006)
  await end(client)
  // Long enough for the 1 s wait and for the try each minute.
  await vi.advanceTimersByTimeAsync(120_000)
  expect(sockets).toHaveLength(1)
})

test('leaving a meeting does not wait for a stop that is under way', async () => {
  const { client, newest } = meeting()
  void client.connect('key')
  const socket = newest().opens()
  const stopped = client.close()
  client.abandon()
  // The service never answers and the clock stands still, so this returns only if `abandon`
  // releases the waiting stop.
  await stopped
  expect(socket.readyState).toBe(WebSocket.CLOSED)
})
