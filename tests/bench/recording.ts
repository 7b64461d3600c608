import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { TranscriptFile } from '../../common/meeting.ts'
import { LONG_MS } from '../../renderer/capture/save-plan.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp, root } from '../support/launch.ts'
import { VirtualSound } from '../support/virtual-sound.ts'
import { type Measure, middle } from './measure.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore
/** What the application made for its recording; through these an hour passes in a minute. */
declare const recording: { node: AudioWorkletNode; recorder: MediaRecorder }

const MAX_LATENCY_MS = 128 + 60
const MAX_GROWTH_MB = 50
const FIRST_LINES_MINUTE = 0.25
/** The page holds the MP3 of a meeting up to a certain length: now it is as large as it ever gets. */
const LARGEST_MP3_MINUTE = LONG_MS / 60_000 - 1
const MP3_BYTES_PER_MS = 16
const SLICE_BYTES = 16_384
const LINES_PER_HOUR = 700
const WORDS_PER_LINE = 13
const WORD_MS = 3_600_000 / LINES_PER_HOUR / WORDS_PER_LINE
/** The clock of `sayTheTime` begins anew after so many milliseconds. */
const CLOCK_MS = 16_384

/** A speech service that hears three people talk without a pause; each word comes as a guess first. */
class Talk {
  heardMs = 0
  /** How old the first sample of each piece of sound was when it arrived. */
  readonly latencies: number[] = []
  #words = 0

  hear(sound: Buffer, reply: (message: object) => void): void {
    this.latencies.push((Date.now() - sound.readInt16LE(0) + CLOCK_MS) % CLOCK_MS)
    this.heardMs += sound.length / 32
    for (; (this.#words + 1) * WORD_MS < this.heardMs; this.#words++) {
      const settled = this.#words ? [this.#word(this.#words - 1, true)] : []
      reply({ tokens: [...settled, this.#word(this.#words, false)], total_audio_proc_ms: this.heardMs })
    }
  }

  #word(n: number, is_final: boolean) {
    const [start_ms, end_ms] = [n * WORD_MS, (n + 0.9) * WORD_MS]
    const speaker = String(1 + (Math.floor(n / WORDS_PER_LINE) % 3))
    return { text: ` harbour${n}`, start_ms, end_ms, confidence: 0.97, speaker, language: 'en', is_final }
  }
}

/** Runs on the audio thread: what the microphone hears there is the time, in milliseconds. */
function sayTheTime(): void {
  const scope = globalThis as unknown as {
    registerProcessor: (name: string, type: new () => { process(inputs: Float32Array[][]): boolean }) => void
  }
  const register = scope.registerProcessor
  scope.registerProcessor = (name, Processor) =>
    register(
      name,
      class extends Processor {
        override process(): boolean {
          // the service hears both sides mixed, each at half its loudness
          const time = new Float32Array(128).fill(((Date.now() % 16_384) + 0.25) / 16_384)
          return super.process([[time, new Float32Array(128)]])
        }
      },
    )
}

/** From now on the page's recordings can be reached from outside. The page is a new one after this. */
async function openRecordings(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page)
  // the pages' policy lets nobody else bring a script for the audio thread
  await devtools.send('Page.setBypassCSP', { enabled: true })
  await page.reload()
  await page.evaluate(clock => {
    const { addModule } = AudioWorklet.prototype
    AudioWorklet.prototype.addModule = async function (address) {
      await addModule.call(this, URL.createObjectURL(new Blob([clock], { type: 'text/javascript' })))
      await addModule.call(this, address)
    }
    const made: Partial<typeof recording> = {}
    const note = <Type extends object>(type: Type, as: keyof typeof recording) =>
      new Proxy(type, {
        construct: (type, options) =>
          Object.assign(made, { [as]: Reflect.construct(type as never, options) })[as] as object,
      })
    Object.assign(globalThis, {
      recording: made,
      AudioWorkletNode: note(AudioWorkletNode, 'node'),
      MediaRecorder: note(MediaRecorder, 'recorder'),
    })
  }, `(${sayTheTime})()`)
}

/** In the page: noisy speech and its recording up to that minute, as fast as the words come back. */
async function playUntil(minute: number, sliceBytes: number): Promise<void> {
  const noise = Int16Array.from({ length: 3 * 4096 }, () => (Math.random() - 0.5) * 10_000)
  const slice = crypto.getRandomValues(new Uint8Array(sliceBytes))
  const writtenSeconds = () => __meetingStore.getState().utterances.at(-1)?.end ?? 0
  let played = writtenSeconds()
  while (played < minute * 60) {
    for (let i = 0; i < 8; i++) {
      const from = 2 * Math.floor(Math.random() * 4096)
      const data = noise.slice(from, from + 4096).buffer
      recording.node.port.dispatchEvent(new MessageEvent('message', { data }))
    }
    recording.recorder.dispatchEvent(new BlobEvent('dataavailable', { data: new Blob([slice]) }))
    played += 8 * 0.128
    do await new Promise(resolve => setTimeout(resolve, 5))
    while (writtenSeconds() < played - 10)
  }
}

/** Resident memory of the main process and of the page, in MB, with as little rubbish in it as possible. */
async function memory({ process: main, browser, page }: App): Promise<{ main: number; page: number }> {
  const devtools = await page.context().newCDPSession(page)
  const workers: string[] = []
  devtools.on('Target.attachedToTarget', ({ sessionId }) => workers.push(sessionId))
  await devtools.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false })
  const message = JSON.stringify({ id: 1, method: 'HeapProfiler.collectGarbage' })
  // what one round frees may have held more
  for (let round = 0; round < 3; round++) {
    main.kill('SIGUSR2')
    await devtools.send('HeapProfiler.collectGarbage')
    for (const sessionId of workers) await devtools.send('Target.sendMessageToTarget', { sessionId, message })
    await sleep(500)
  }
  await devtools.detach()
  await sleep(2000)
  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo')
  const resident = (pid = 0) =>
    Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024
  const pages = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => resident(id))
  // the browser keeps a spare one at hand
  return { main: resident(main.pid), page: Math.max(...pages) }
}

/** A computer with sound devices, on which somebody is signed in and whose speech service is the given one. */
async function withApp<Answer>(talk: Talk, work: (app: App) => Promise<Answer>): Promise<Answer> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-bench-'))
  const speech = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false })
  speech.on('connection', (socket: WebSocket) => {
    const reply = (message: object) => socket.send(JSON.stringify(message))
    socket.on('message', (data: Buffer, isSound) => {
      if (isSound) talk.hear(data, reply)
      else if (data.length === 0) reply({ finished: true })
    })
  })
  await once(speech, 'listening')
  const program = [join(root, 'local-services', 'main.ts'), '--data', folder]
  const services = spawn(process.execPath, program, { stdio: ['pipe', 'pipe', 'inherit'] })
  const hosts = JSON.parse(String(await once(services.stdout, 'data')))
  const sttLive = `ws://127.0.0.1:${(speech.address() as AddressInfo).port}`
  const hostsFile = join(folder, 'hosts.json')
  writeFileSync(hostsFile, JSON.stringify({ ...hosts, sttLive }))
  const collector = `import v8 from 'node:v8'
    import vm from 'node:vm'
    v8.setFlagsFromString('--expose-gc')
    process.on('SIGUSR2', vm.runInNewContext('gc'))`

  const sound = await VirtualSound.start()
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(collector)}`
  const app = await launchApp({ env: { ...sound.env, NODE_OPTIONS, TAVRINE_HOSTS: hostsFile } })
  try {
    await app.page.evaluate(() => pellwyn.auth.signUp('ada@example.com', 'a long password'))
    return await work(app)
  } finally {
    await app.discard()
    await sound.close()
    services.kill()
    speech.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Stops the meeting and looks whether its lines and its sound are in the library. */
async function checkSaved({ page, profile }: App): Promise<void> {
  await page.getByRole('button', { name: 'Stop' }).click()
  await page.waitForFunction(() => __meetingStore.getState().state === 'idle')
  const library = join(profile, 'Documents', 'Tavrine')
  const folder = join(library, readdirSync(library)[0] ?? 'no meeting')
  const { utterances }: TranscriptFile = JSON.parse(readFileSync(join(folder, 'transcript.json'), 'utf8'))
  const { size } = statSync(join(folder, 'audio.webm'))
  if (utterances.length < LINES_PER_HOUR || size < 3000 * SLICE_BYTES)
    throw new Error(`Of an hour only ${utterances.length} lines and ${size} bytes of sound were saved.`)
}

async function hourOfMeeting() {
  const talk = new Talk()
  return withApp(talk, async app => {
    const { page } = app
    await openRecordings(page)
    await page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
    await page.getByRole('button', { name: 'Pause' }).waitFor()
    // the recorder's own first slice tells the format of all that follows
    await sleep(3000)

    await play(app, talk, FIRST_LINES_MINUTE)
    const first = await ownMemory(app, talk)
    await play(app, talk, LARGEST_MP3_MINUTE)
    const later = await ownMemory(app, talk)
    await play(app, talk, 60)
    talk.latencies.length = 0
    await sleep(20_000)
    const latencies = [...talk.latencies]
    const last = await ownMemory(app, talk)
    await checkSaved(app)
    const growth = [later, last].map(({ main, page }) => ({
      main: main - first.main,
      page: page - first.page,
    }))
    return { latencies, growth }
  })
}

/** Leaves the application alone with itself: a test's driver copies every frame that crosses. */
async function play(app: App, talk: Talk, minute: number): Promise<void> {
  await app.page.evaluate(`void (${playUntil})(${minute}, ${SLICE_BYTES})`)
  await app.browser.close()
  while (talk.heardMs < minute * 60_000) await sleep(100)
  await sleep(3000)
}

/** Without the recording's own bytes: the MP3 that the page holds. */
async function ownMemory(app: App, { heardMs }: Talk): Promise<{ main: number; page: number }> {
  await app.reconnect()
  const { main, page } = await memory(app)
  const mp3 = heardMs < LONG_MS ? (heardMs * MP3_BYTES_PER_MS) / 2 ** 20 : 0
  return { main, page: page - mp3 }
}

let hour: ReturnType<typeof hourOfMeeting> | undefined

async function latency(): Promise<{ ratio: number; detail: string }> {
  hour ??= hourOfMeeting()
  const { latencies } = await hour
  // the middle one of some stretches: what else the machine does may hold up one or the other
  const stretches = Array.from({ length: 8 }, (_, i) => Math.max(...latencies.slice(18 * i, 18 * i + 18)))
  const worst = middle(stretches)
  const detail = `${worst} ms, at worst ${Math.max(...latencies)} ms, mostly ${middle(latencies)} ms`
  return { ratio: worst / MAX_LATENCY_MS, detail }
}

async function growth(): Promise<{ ratio: number; detail: string }> {
  hour ??= hourOfMeeting()
  const { growth } = await hour
  const figures = growth.map(
    ({ main, page }) => `main process ${main.toFixed()} MB, page ${page.toFixed()} MB`,
  )
  return {
    ratio: Math.max(...growth.map(({ main, page }) => main + page)) / MAX_GROWTH_MB,
    detail: `${figures[0]} after ${LARGEST_MP3_MINUTE} minutes; ${figures[1]} after an hour`,
  }
}

export const measures: Measure[] = [
  {
    name: `way of a sample from the audio thread to the speech service / ${MAX_LATENCY_MS} ms`,
    limit: 1,
    run: latency,
  },
  {
    name: `memory that an hour of recording takes beside its MP3 / ${MAX_GROWTH_MB} MB`,
    limit: 1,
    run: growth,
  },
]
