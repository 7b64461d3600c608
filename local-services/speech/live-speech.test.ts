/*
 * Talks to the real-time speech service as an application would, over WebSockets to one router
 * that all tests share. `connect` sends the configuration and gathers the replies. A test then
 * sends speech made by flite, or silence, mostly ends with an empty text, and looks at the replies
 * once the socket has closed. Scripts and faults are ordered over HTTP on the same port, and two
 * tests call the speech detector directly, without a connection.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { Router } from '../router.ts'
import type { SpeechFault } from './faults.ts'
import { speechDetector, WINDOW } from './recogniser/model.ts'
import type { Token } from './recognition.ts'
import { speechService } from './routes.ts'
import type { ScriptedWords } from './scripted-words.ts'

const CONFIGURATION = {
  audio_format: 'pcm_s16le',
  sample_rate: 16_000,
  num_channels: 1,
}

/**
 * Covers all kinds of reply at once, hence the optional fields: progress has tokens and times, the
 * last reply has `finished`, a refusal has `error_code`.
 */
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
  // Listens before the opening is awaited, so that an early close isn't missed. Gives code and
  // reason as one text, '4001 away', or just '1000' where the reason is empty.
  const closed = once(socket, 'close').then(([code, reason]) => `${code} ${reason}`.trim())
  await once(socket, 'open')
  socket.send(JSON.stringify(first))
  return { socket, replies, closed }
}

async function order(what: string, body: ScriptedWords[] | SpeechFault): Promise<void> {
  await fetch(`http://127.0.0.1:${port}/control/${what}`, { method: 'POST', body: JSON.stringify(body) })
}

function silence(ms: number): Buffer {
  // 16 samples of 2 bytes make a millisecond, so 500 ms are 16,000 bytes.
  return Buffer.alloc(ms * 32)
}

function spoken(voice: string, text: string): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'speech-'))
  const file = join(folder, 'spoken.wav')
  execFileSync('flite', ['-voice', voice, '-t', text, '-o', file])
  // The service expects bare samples and would count the 44 bytes of the WAV header as sound.
  const sound = readFileSync(file).subarray(44)
  rmSync(folder, { recursive: true })
  return sound
}

test('what people say is written down, each voice with its own number', async () => {
  const said = [
    'We should wait until the new product is ready, because the last one came too early.',
    'Then let us take a short break and call the customer in the morning.',
    'Please send me the numbers for the last quarter before you leave the office.',
    'That is no problem and you will have them on your desk this afternoon.',
    'The new office in the city will open in the spring.',
    'Good idea, and after that we can talk about the prices for the summer.',
  ]
  const { socket, replies, closed } = await connect()
  for (const [i, text] of said.entries()) {
    socket.send(spoken(i % 2 ? 'slt' : 'rms', text))
    socket.send(silence(800))
  }
  socket.send('')
  expect(await closed).toBe('1000')

  const final = replies.flatMap(({ tokens = [] }) => tokens).filter(token => token.is_final)
  const text = final.map(token => token.text).join('')
  for (const words of ['the new product is ready', 'call the customer', 'on your desk', 'open in the spring'])
    expect(text).toContain(words)
  // The first final token with the word decides. 'desk' and 'prices' are in the fourth and sixth
  // sentence, said by the second voice, 'spring' is in the fifth, said by the first.
  const speakerOf = (word: string) => final.find(token => token.text.includes(word))?.speaker
  expect(['desk', 'spring', 'prices'].map(speakerOf)).toEqual(['2', '1', '2'])
  // Words may touch but neither overlap nor go back in time; the first is compared with 0.
  expect(final.every((token, i) => token.start_ms >= (final[i - 1]?.end_ms ?? 0))).toBe(true)
  expect(replies.at(-1)).toMatchObject({ finished: true })
})

test('somebody quiet is written down after somebody loud', async () => {
  const { socket, replies, closed } = await connect()
  const quiet = spoken('rms', 'Please send me the numbers for the last quarter before you leave the office.')
  // Divides each sample by 16 in place, about 24 dB less: a peak of 8000 becomes 500.
  for (let at = 0; at < quiet.length; at += 2) quiet.writeInt16LE(quiet.readInt16LE(at) / 16, at)
  socket.send(spoken('slt', 'We should wait until the new product is ready.'))
  socket.send(quiet)
  socket.send('')
  await closed
  const final = replies.flatMap(({ tokens = [] }) => tokens).filter(token => token.is_final)
  expect(final.map(token => token.text).join('')).toContain(
    'for the last quarter before you leave the office',
  )
})

test('a voice that is far too loud for the microphone is heard to its end', () => {
  const sound = spoken('rms', 'That is no problem and you will have them on your desk this afternoon.')
  // The copy has a buffer of its own with just these samples; `sound.buffer` would still contain
  // the WAV header. Amplified 18 times, a sample of 2000 would be 36,000 and is cut to 32,767.
  const cutOff = Int16Array.from(new Int16Array(new Uint8Array(sound).buffer), sample =>
    Math.min(Math.max(18 * sample, -32_768), 32_767),
  )
  const isSpeech = speechDetector()
  // Only full windows are tried; a shorter rest at the end is left out.
  const windows = Array.from({ length: Math.floor(cutOff.length / WINDOW) }, (_, i) =>
    isSpeech(cutOff.subarray(i * WINDOW, (i + 1) * WINDOW)),
  )
  expect(windows.filter(Boolean).length / windows.length).toBeGreaterThan(0.8)
})

test('where nobody ever pauses, listening costs no more after a minute', () => {
  const text = 'We are on our way home now and will be there in an hour or so'
  // Takes 300 ms off the start and 400 ms off the end, so that the sentence can be repeated
  // without a long silence in between.
  const withoutPauses = spoken('slt', text).subarray(9600, -12_800)
  const samples = new Int16Array(new Uint8Array(withoutPauses).buffer)
  const isSpeech = speechDetector()
  // All eight rounds go through the same detector, so a cost that grows with the sound heard shows
  // in the later ones. CPU time is measured, as the clock would also count the waiting on a busy
  // machine.
  const costs = Array.from({ length: 8 }, () => {
    const before = process.cpuUsage()
    for (let i = 0; i < 312; i++) {
      // Starts over when the sentence is used up, and stays far enough from its end for a full
      // window.
      const at = (i * WINDOW) % (samples.length - WINDOW)
      isSpeech(samples.subarray(at, at + WINDOW))
    }
    const { user, system } = process.cpuUsage(before)
    return user + system
  })
  // If each call went through everything heard so far, the eighth round would cost about 15 times
  // the first: 7.5 rounds lie behind it on average, against half a round. A steady cost stays near
  // the first.
  expect(costs.at(-1)).toBeLessThan(4 * costs[0]!)
})

test('a sentence is shown while it is said, and goes on after a pause for thought', async () => {
  const { socket, replies, closed } = await connect()
  const sound = Buffer.concat([
    spoken('slt', 'I think we should'),
    silence(1200),
    spoken('slt', 'move the meeting to Friday.'),
  ])
  // 3200 bytes are 100 ms, so the sound comes in about as fast as somebody speaks, which leaves
  // time for guesses in between.
  for (let at = 0; at < sound.length; at += 3200) {
    socket.send(sound.subarray(at, at + 3200))
    await sleep(100)
  }
  socket.send(JSON.stringify({ type: 'finalize' }))
  expect(await closed).toBe('1000')
  // One list of tokens for each reply. The `<fin>` that answers "finalize" is final but has no
  // `end_ms`; without that condition it would end up among the words.
  const textOf = (final: boolean) =>
    replies.map(({ tokens = [] }) => tokens.filter(token => token.is_final === final && token.end_ms))
  expect(textOf(false).some(tokens => tokens.length > 1)).toBe(true)
  const final = textOf(true).flat()
  expect(final.map(token => token.text).join('')).toMatch(/^ I think we should move the meeting to Friday\b/)
})

test('a text that breaks off in mid-sentence ends without a comma', async () => {
  const { socket, replies, closed } = await connect()
  // 43,600 bytes are about 1.36 s, which cuts the sentence off before its second half.
  socket.send(spoken('slt', 'If the price goes up, we will buy it.').subarray(0, 43_600))
  socket.send('')
  await closed
  const text = replies.flatMap(({ tokens = [] }) => tokens.filter(token => token.is_final)).map(t => t.text)
  // A full stop is optional; a comma or a further word fails.
  expect(text.join('')).toMatch(/^ If the price goes up\.?$/)
})

test('a recogniser that is killed ends only its connections, and the next one has another', async () => {
  const speech = spoken('slt', 'Please send me the report.')
  const heard = async ({ socket, replies }: Awaited<ReturnType<typeof connect>>) => {
    socket.send(speech)
    socket.send(silence(3000))
    // Guesses count, too: more than three tokens show that this recogniser is running and at work.
    await expect.poll(() => replies.flatMap(({ tokens = [] }) => tokens).length).toBeGreaterThan(3)
  }
  const first = await connect()
  await heard(first)
  // Only children of this process match, so the recognisers of another test run stay alive.
  const kill = () =>
    execFileSync('pkill', ['-KILL', '-P', String(process.pid), '-f', 'recogniser/program.ts'])
  kill()
  expect(await first.closed).toMatch(/^1012 /)
  const loading = await connect()
  // This recogniser may not have started yet. Until it has, pkill finds nothing and fails, and the
  // kill is tried again.
  await vi.waitFor(kill)
  expect(await loading.closed).toMatch(/^1012 /)
  const next = await connect()
  await heard(next)
  next.socket.send('')
  expect(await next.closed).toBe('1000')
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

  // Each reply becomes the time heard, the time settled and the text, with a question mark after
  // every token that isn't final.
  const written = replies.map(({ tokens = [], total_audio_proc_ms, final_audio_proc_ms }) => [
    total_audio_proc_ms,
    final_audio_proc_ms,
    tokens.map(({ text, is_final }) => `${text}${is_final ? '' : '?'}`).join(''),
  ])
  // A word comes first as a guess, then as final: 'Ana.' is a guess at 1000 ms and final at 1500.
  // The end of the sound makes 'はい。' final, and the closing reply has neither times nor words.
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

// The last of these is a proper object without a key, so it is refused only for its missing sound
// format.
test.each([
  ['a key in the message', { ...CONFIGURATION, api_key: 'secret' }, 400],
  ['another sample rate', { ...CONFIGURATION, sample_rate: 44_100 }, 400],
  ['no configuration', { type: 'keepalive' }, 400],
])('a connection with %s is refused', async (_, first, code) => {
  const { replies, closed } = await connect(first)
  expect(await closed).toMatch(/^1008 /)
  expect(replies).toMatchObject([{ error_code: code }])
})

/**
 * With `behindSec: 2`, four seconds of sound let out the reports up to 2000 ms. The other two
 * leave when the sound ends, after the replies were compared.
 */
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
  // Ordered with `times`, the fault is there before the connection; with `now` it meets one that
  // is already open.
  for (const when of [{ times: 1 }, { now: true }]) {
    await order('speech-scripts', [])
    if (when.times) await order('speech-faults', { ...fault, ...when })
    const { socket, replies, closed } = await connect()
    if (when.now) await order('speech-faults', { ...fault, ...when })
    for (let i = 0; i < 4; i++) socket.send(silence(1000))
    // Frames are handled in order, so the pong tells that the sound before it has arrived. A
    // service that has closed may send none, hence the race.
    socket.ping()
    await Promise.race([once(socket, 'pong'), closed])
    expect(replies).toEqual(expected.replies.map(reply => expect.objectContaining(reply)))
    // Where the fault has closed the socket already, this has no effect: `ws` throws only while a
    // socket is still connecting.
    socket.send('')
    expect(await closed).toBe(expected.closed)
  }
})
