/*
 * Drives `LiveTranscription` over real WebSocket connections to a server on the local machine,
 * which records the frames of each connection and answers the end of the sound through the
 * replaceable `finish`. `live` builds a session with stubs for settings, backend and language
 * model, and a `push` that records what the page would get. The clock is real here, so the tests
 * wait for a condition instead of moving time.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { labelerOf } from '../speakers/live/live-labels.ts'
import { type LiveEngineDeps, LiveSpeakerEngine } from '../speakers/live/live-speaker-engine.ts'
import { LiveTranscription } from './live-transcription.ts'

let service: WebSocketServer
/** Everything the service received, a list for each connection. */
let upgrades: string[]
/**
 * In the order of connecting; the first frame of a connection is its configuration.
 */
let received: (string | Buffer)[][]
/** What it answers to the end of the sound. */
let finish: (socket: WebSocket) => void

beforeEach(async () => {
  received = []
  upgrades = []
  // Set anew for each test, because some replace it.
  finish = socket => socket.send(JSON.stringify({ finished: true }))
  service = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await once(service, 'listening')
  service.on('connection', (socket, { url, headers }) => {
    upgrades.push(`${url} ${headers.authorization}`)
    const frames: (string | Buffer)[] = []
    received.push(frames)
    socket.on('message', (data: Buffer, isBinary) => {
      frames.push(isBinary ? data : data.toString())
      // An empty frame is how the client says that no more sound follows.
      if (data.length === 0) finish(socket)
    })
  })
  for (const output of ['log', 'warn', 'error'] as const) vi.spyOn(console, output).mockReturnValue()
})
afterEach(() => {
  for (const socket of service.clients) socket.terminate()
  service.close()
  vi.restoreAllMocks()
})

function live(options: { key?: string; token?: () => Promise<string>; url?: string } = {}) {
  // The settings stub below reads `options.key` at each call, so a test can change the key while
  // the meeting runs.
  const fetchSttToken = vi.fn(options.token ?? (async () => 'token'))
  const pushed: [string, unknown?][] = []
  const session = new LiveTranscription({
    url: options.url ?? `ws://127.0.0.1:${(service.address() as AddressInfo).port}/`,
    model: 'stt-rt-v6',
    ownKeyUrl: `ws://127.0.0.1:${(service.address() as AddressInfo).port}/own`,
    languageHints: () => ['ja', 'en'],
    settings: { getApiKey: async () => options.key ?? null, get: vi.fn(), set: vi.fn() },
    backend: { proxyAvailable: () => true, fetchSttToken, fetchSttBackupAuth: vi.fn() },
    backupModel: 'backup',
    speakerLabeler: labelerOf(new LiveSpeakerEngine({ isSwitchedOn: () => false } as LiveEngineDeps)),
    llm: { complete: async () => ({ text: '[1] Test', usage: null as never }) },
  })
  return { session, fetchSttToken, pushed, push: (...event: [string, unknown?]) => void pushed.push(event) }
}

test('the service hears one lane of sound after the configuration, and its lines reach the page', async () => {
  // Kana labelled as Chinese, which has to reach the page as Japanese.
  finish = socket => {
    const tokens = [{ text: 'テスト', start_ms: 0, end_ms: 100, language: 'zh', is_final: true }]
    socket.send(JSON.stringify({ tokens, finished: true }))
  }
  const { session, pushed, push } = live()
  await session.start(push)
  // Four pairs of microphone and system sound. Halves go up, so 150.5 becomes 151 and -1.5 becomes
  // -1, and the pairs at both limits must not overflow.
  session.sendAudio(Buffer.from(new Int16Array([100, 201, -3, 0, 32_767, 32_767, -32_768, -32_768]).buffer))
  await session.stop()

  const [config, sound, end] = received[0]!
  expect(JSON.parse(String(config))).toEqual({
    model: 'stt-rt-v6',
    audio_format: 'pcm_s16le',
    sample_rate: 16000,
    num_channels: 1,
    enable_speaker_diarization: true,
    enable_language_identification: true,
    enable_endpoint_detection: false,
    context: { terms: ['Tavrine'] },
    language_hints: ['ja', 'en'],
  })
  expect([0, 2, 4, 6].map(at => (sound as Buffer).readInt16LE(at))).toEqual([151, -1, 32_767, -32_768])
  expect(end).toBe('')
  // The disconnected status comes before the translation because `stop` closes the client first
  // and drains the translator last.
  expect(pushed.map(([channel]) => channel)).toEqual([
    'stt:speakerEngine',
    'stt:translationTarget',
    'stt:status',
    'stt:transcript',
    'stt:transcript',
    'stt:status',
    'stt:translation',
  ])
  const line = { is_final: true, text: 'テスト', language: 'ja', words: [{ language: 'ja' }] }
  expect(pushed[4]![1]).toMatchObject({ type: 'transcript', utterance: line })
})

test('with a key of their own, users need no token', async () => {
  const { session, fetchSttToken, push } = live({ key: 'own' })
  await session.start(push)
  await session.stop()
  expect(upgrades).toEqual(['/own Bearer own'])
  expect(fetchSttToken).not.toHaveBeenCalled()
})

test('a key that is entered during the meeting is used from the next connection on', async () => {
  const options: { key?: string } = {}
  const { session, push } = live(options)
  await session.start(push)
  // The running session sees this only when it renews its access for a new connection, which the
  // resume below forces.
  options.key = 'own'
  session.resumeLiveTranscription()
  await vi.waitFor(() => expect(upgrades).toEqual(['/ Bearer token', '/own Bearer own']))
  session.abandon()
})

test('a refused token says why; a lost network leaves the words to the page', async () => {
  const refused = live({ token: () => Promise.reject(new Error('Please sign in again.')) })
  await expect(refused.session.start(refused.push)).rejects.toThrow('Please sign in again.')
  // `fetch` reports a lost network as a TypeError, which becomes a coded error without a message;
  // the refusal above passes unchanged.
  const offline = live({ token: () => Promise.reject(new TypeError('fetch failed')) })
  await expect(offline.session.start(offline.push)).rejects.toMatchObject({
    code: 'unreachable',
    message: '',
  })
  const unreachable = live({ url: 'ws://127.0.0.1:1/' })
  await expect(unreachable.session.start(unreachable.push)).rejects.toMatchObject({ code: 'unreachable' })
  // A start that failed to connect goes on trying, so it has to be ended here.
  unreachable.session.abandon()
  expect(received).toEqual([])
})

test('a meeting begins when the one before has ended, with a connection of its own', async () => {
  // The server holds back its last answer until the test calls this, which keeps the first meeting
  // in its ending state.
  let end = () => {}
  finish = socket => {
    end = () => socket.send(JSON.stringify({ finished: true }))
  }
  const { session, push } = live()
  await session.start(push)
  const stopped = session.stop()
  const started = session.start(push)
  // The end of the sound has arrived but is unanswered, so the second start must still be waiting
  // and there is one connection.
  await vi.waitFor(() => expect(received[0]).toContain(''))
  expect(received).toHaveLength(1)
  end()
  await Promise.all([stopped, started])
  expect(received).toHaveLength(2)
  expect(session.isConnected).toBe(true)
  session.abandon()
  expect(session.isConnected).toBe(false)
})

test('a meeting that ends while its token is being fetched never connects', async () => {
  const token = Promise.withResolvers<string>()
  const { session, push } = live({ token: () => token.promise })
  // The handler is attached at once, so that the rejection is never unhandled; `started` then
  // yields the message.
  const started = session.start(push).catch(error => error.message)
  // One round of the event loop brings `start` as far as the pending token request.
  await new Promise(setImmediate)
  session.abandon()
  token.resolve('late')
  expect(await started).toContain('ended')
  expect(received).toEqual([])
})

test('after the computer slept, a new connection takes over at once', async () => {
  const { session, fetchSttToken, push } = live()
  await session.start(push)
  // 8192 bytes of two lanes are 4096 bytes of one. Nobody has written them down, so the second
  // connection gets them again after its configuration.
  session.sendAudio(new Uint8Array(8192))
  session.resumeLiveTranscription()
  await vi.waitFor(() => expect(received[1]).toHaveLength(2))
  expect(received[1]![1]).toEqual(Buffer.alloc(4096))
  // The new connection asks for a token of its own.
  expect(fetchSttToken).toHaveBeenCalledTimes(2)
  session.abandon()
})
