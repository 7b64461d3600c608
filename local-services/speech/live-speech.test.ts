import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { Router } from '../router.ts'
import type { SpeechFault } from './faults.ts'
import type { Token } from './recognition.ts'
import { speechService } from './routes.ts'
import type { ScriptedWords } from './scripted-words.ts'

const CONFIGURATION = {
  audio_format: 'pcm_s16le',
  sample_rate: 16_000,
  num_channels: 1,
}

interface Reply {
  tokens?: Token[]
  total_audio_proc_ms?: number
  final_audio_proc_ms?: number
  finished?: boolean
  error_code?: number
}

let router: Router
let port: number

beforeAll(async () => {
  const { routes, sockets } = speechService(true)
  router = new Router(routes, sockets, true)
  port = await router.listen()
})
afterAll(() => router.close())

async function connect(first: object = CONFIGURATION) {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/speech/transcribe-websocket`)
  const replies: Reply[] = []
  socket.on('message', text => replies.push(JSON.parse(String(text))))
  const closed = once(socket, 'close').then(([code, reason]) => `${code} ${reason}`.trim())
  await once(socket, 'open')
  socket.send(JSON.stringify(first))
  return { socket, replies, closed }
}

async function order(what: string, body: ScriptedWords[] | SpeechFault): Promise<void> {
  await fetch(`http://127.0.0.1:${port}/control/${what}`, { method: 'POST', body: JSON.stringify(body) })
}

function silence(ms: number): Buffer {
  return Buffer.alloc(ms * 32)
}

function spoken(voice: string, text: string): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'speech-'))
  const file = join(folder, 'spoken.wav')
  execFileSync('flite', ['-voice', voice, '-t', text, '-o', file])
  const sound = readFileSync(file).subarray(44)
  rmSync(folder, { recursive: true })
  return sound
}

test('what people say is written down, each voice with its own number', async () => {
  const { socket, replies, closed } = await connect()
  socket.send(spoken('rms', 'We should wait until the new product is ready.'))
  socket.send(silence(800))
  socket.send(spoken('slt', 'Then let us take a short break.'))
  socket.send('')
  expect(await closed).toBe('1000')

  const final = replies.flatMap(({ tokens = [] }) => tokens).filter(token => token.is_final)
  const said = (speaker: string) =>
    final
      .filter(token => token.speaker === speaker)
      .map(token => token.text)
      .join('')
  expect(said('1')).toBe(' We should wait until the new product is ready.')
  expect(said('2')).toBe(' Then let us take a short break.')
  expect(final.every((token, i) => token.start_ms >= (final[i - 1]?.end_ms ?? 0))).toBe(true)
  expect(replies.some(({ tokens = [] }) => tokens.length > 2 && !tokens[0]!.is_final)).toBe(true)
  expect(replies.at(-1)).toMatchObject({ finished: true })
})

test('scripted words leave when as much sound has come in', async () => {
  await order('speech-scripts', [
    { text: 'Hello Ana.', startMs: 200, endMs: 800 },
    { text: 'はい。', startMs: 1000, endMs: 1400, speaker: '2', language: 'ja' },
  ])
  const { socket, replies, closed } = await connect()
  for (const ms of [500, 500, 500]) socket.send(silence(ms))
  socket.send(JSON.stringify({ type: 'keepalive' }))
  socket.send('')
  await closed

  const written = replies.map(({ tokens = [], total_audio_proc_ms, final_audio_proc_ms }) => [
    total_audio_proc_ms,
    final_audio_proc_ms,
    tokens.map(({ text, is_final }) => `${text}${is_final ? '' : '?'}`).join(''),
  ])
  expect(written).toEqual([
    [500, 200, ' Hello?'],
    [1000, 500, ' Hello Ana.?'],
    [1500, 1000, ' Ana.はい。?'],
    [1500, 1500, 'はい。'],
    [undefined, undefined, ''],
  ])
  const answer = await fetch(`http://127.0.0.1:${port}/control/speech-connections`)
  expect((await answer.json()).at(-1)).toMatchObject({
    configuration: { sample_rate: 16_000 },
    audioBytes: 48_000,
    keepalives: 1,
    isEnded: true,
  })
})

test.each([
  ['a key in the message', { ...CONFIGURATION, api_key: 'secret' }, 400],
  ['another sample rate', { ...CONFIGURATION, sample_rate: 44_100 }, 400],
  ['no configuration', { type: 'keepalive' }, 400],
])('a connection with %s is refused', async (_, first, code) => {
  const { replies, closed } = await connect(first)
  expect(await closed).toMatch(/^1008 /)
  expect(replies).toMatchObject([{ error_code: code }])
})

const faults: [string, SpeechFault, { replies: object[]; closed: string }][] = [
  ['closes', { close: { code: 4001, reason: 'away' } }, { replies: [], closed: '4001 away' }],
  [
    'refuses to go on',
    { error: { code: 429, message: 'Enough.' }, close: { code: 1011 } },
    { replies: [{ error_code: 429, error_message: 'Enough.' }], closed: '1011' },
  ],
  ['falls silent', { silent: true }, { replies: [], closed: '1000' }],
  [
    'falls behind',
    { behindSec: 2 },
    { replies: [{ total_audio_proc_ms: 1000 }, { total_audio_proc_ms: 2000 }], closed: '1000' },
  ],
]

test.each(faults)('a service that %s, from the start or in the middle', async (_, fault, expected) => {
  for (const when of [{ times: 1 }, { now: true }]) {
    await order('speech-scripts', [])
    if (when.times) await order('speech-faults', { ...fault, ...when })
    const { socket, replies, closed } = await connect()
    if (when.now) await order('speech-faults', { ...fault, ...when })
    for (let i = 0; i < 4; i++) socket.send(silence(1000))
    socket.ping()
    await Promise.race([once(socket, 'pong'), closed])
    expect(replies).toEqual(expected.replies.map(reply => expect.objectContaining(reply)))
    socket.send('')
    expect(await closed).toBe(expected.closed)
  }
})
