import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { stopTracks } from '../kit/behaviour/stop-tracks.ts'
import { analyserLevel } from './sound-graph.ts'
import type { SoundSides } from './sound-problem.ts'

/** Chunks that wait longer than this make up for it in the next silence. */
const LATE_SECONDS = 0.25
/** None waits for longer; the page may stand still for twenty seconds while it asks whether it may close. */
const TOO_LATE_SECONDS = 30
const SILENT_PEAK = 0.01
const FIRST_CHUNK_SECONDS = 0.05
const GONE_MS = 2000
/** What is left of the last chunk's loudness each time it is looked at. */
const LEVEL_DECAY = 0.36

/**
 * When a chunk is played, null for never. After a busy moment many come at once: they are played one behind the other,
 * because words on top of each other are lost.
 */
export function timeToPlay(afterLast: number, now: number, peak: number): number | null {
  const late = afterLast - now
  if (late > TOO_LATE_SECONDS || (late > LATE_SECONDS && peak < SILENT_PEAK)) return null
  return Math.max(afterLast, now)
}

/**
 * What the computer plays. On Windows the page hears it by itself; elsewhere the main process does and sends it in
 * chunks, which are played into the lane, those of one output one behind the other.
 */
export class SystemSound {
  readonly #lane: AnalyserNode
  /** Where the last chunk of each output ends. */
  readonly #playedUntil = new Map<string, number>()
  #chunkLevel = 0
  #loopback: MediaStream | null = null
  #unsubscribe: (() => void) | undefined
  /** When the last chunk came. */
  #heardAt: number | null = null
  #hasFailed = false
  #isClosed = false

  constructor(lane: AnalyserNode) {
    this.#lane = lane
  }

  /** Fails when it can't be heard, and leaves nothing behind. */
  async start(): Promise<void> {
    try {
      const platform = bridge()?.platform
      if (platform === 'win32') await this.#captureLoopback()
      else if (platform === 'darwin' || platform === 'linux') await this.#captureChunks()
    } catch (error) {
      this.#hasFailed = true
      this.close()
      throw error
    }
  }

  /** The main process may have begun although the start failed, so it is told in every case. */
  close(): void {
    this.#isClosed = true
    stopTracks(this.#loopback)
    this.#loopback = null
    if (!this.#unsubscribe) return
    this.#unsubscribe()
    this.#unsubscribe = undefined
    bridge()
      ?.systemAudio.stop()
      .catch(error => console.warn('[SystemSound] stop failed:', error))
  }

  /** The computer plays through another device now. */
  async restart(): Promise<void> {
    if (this.#unsubscribe) await bridge()?.systemAudio.restart()
  }

  /** What is wrong with it right now; silence is sound too. */
  get problem(): SoundSides['system'] {
    if (this.#loopback) return this.#loopback.getAudioTracks()[0]?.readyState === 'live' ? null : 'gone'
    // macOS may send nothing while nothing plays
    const isQuiet = bridge()?.platform !== 'darwin' && performance.now() - (this.#heardAt ?? 0) > GONE_MS
    if (!this.#hasFailed && !isQuiet) return null
    return this.#heardAt === null ? 'neverHeard' : 'gone'
  }

  level(): number {
    if (this.#loopback) return analyserLevel(this.#lane)
    const level = this.#chunkLevel
    this.#chunkLevel *= LEVEL_DECAY
    return level
  }

  async #captureChunks(): Promise<void> {
    const ends = [
      bridge()?.systemAudio.onData(({ chunk, output }) => this.#play(chunk, output)),
      bridge()?.systemAudio.onFailed(() => {
        this.#hasFailed = true
      }),
    ]
    this.#unsubscribe = () => {
      for (const end of ends) end?.()
    }
    await bridge()?.systemAudio.start()
  }

  #play(chunk: Uint8Array, output = ''): void {
    const { context } = this.#lane
    this.#heardAt = performance.now()
    this.#hasFailed = false
    const length = chunk.byteLength >> 1
    if (length === 0 || context.state === 'closed') return
    const view = new DataView(chunk.buffer, chunk.byteOffset, chunk.byteLength)
    const samples = new Float32Array(length)
    let peak = 0
    for (let i = 0; i < length; i++) {
      const sample = view.getInt16(2 * i, true) / 32_768
      samples[i] = sample
      peak = Math.max(peak, Math.abs(sample))
    }
    this.#chunkLevel = Math.max(this.#chunkLevel, peak)
    const now = context.currentTime
    const at = timeToPlay(this.#playedUntil.get(output) ?? now + FIRST_CHUNK_SECONDS, now, peak)
    if (at === null) return
    this.#playedUntil.set(output, at + length / SAMPLE_RATE)
    // nothing played is silence too
    if (peak === 0) return
    const buffer = new AudioBuffer({ length, sampleRate: SAMPLE_RATE })
    buffer.copyToChannel(samples, 0)
    const source = new AudioBufferSourceNode(context, { buffer })
    source.connect(this.#lane)
    source.start(at)
  }

  async #captureLoopback(): Promise<void> {
    await bridge()?.loopback.enable()
    try {
      const stream = await navigator.mediaDevices.getDisplayMedia(LOOPBACK)
      for (const track of stream.getVideoTracks()) track.stop()
      if (stream.getAudioTracks().length === 0) throw new Error('loopback stream has no audio track')
      if (this.#isClosed) return stopTracks(stream)
      this.#loopback = stream
      new MediaStreamAudioSourceNode(this.#lane.context as AudioContext, { mediaStream: stream }).connect(
        this.#lane,
      )
    } finally {
      await bridge()
        ?.loopback.disable()
        .catch(() => {})
    }
  }
}

/** The main process has the browser take our own window; the sound that comes with it is the whole system's. */
const LOOPBACK = {
  video: { displaySurface: 'window' },
  audio: { echoCancellation: false, noiseSuppression: false, autoGainControl: false },
  windowAudio: 'system',
  systemAudio: 'include',
}
