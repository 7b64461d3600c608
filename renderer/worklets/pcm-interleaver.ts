import { toPcm16 } from '../../common/sound/pcm.ts'

/** 128 ms of sound at 16,000 samples a second. */
const BATCH_FRAMES = 2048

interface LaneTotals {
  micCount: number
  sysCount: number
  desyncCount: number
}

export type InterleaverMessage =
  | ArrayBuffer
  | ({ type: 'counts'; reason: InterleaverCommand } & LaneTotals)
  | ({ type: 'desync'; micLen: number; sysLen: number } & LaneTotals)

export type InterleaverCommand = 'report' | 'reset'

/**
 * Joins the microphone (lane 0) and the system sound (lane 1) sample by sample and hands them on in batches. When the
 * lanes lose step, what is gathered is dropped, so that a batch always begins with a sample of the microphone.
 */
export class PCMInterleaver {
  readonly #post: (message: InterleaverMessage, transfer?: Transferable[]) => void
  #pending = new Int16Array(2 * BATCH_FRAMES)
  #pendingFrames = 0
  readonly #totals: LaneTotals = { micCount: 0, sysCount: 0, desyncCount: 0 }
  #isDesyncReported = false

  constructor(post: (message: InterleaverMessage, transfer?: Transferable[]) => void) {
    this.#post = post
  }

  process(inputs: readonly (readonly Float32Array[])[]): true {
    const lanes = inputs[0]
    if (!lanes?.length) return true
    const [mic, sys] = lanes
    const micLen = mic?.length ?? 0
    const sysLen = sys?.length ?? 0
    this.#totals.micCount += micLen
    this.#totals.sysCount += sysLen
    if (sys && micLen !== sysLen) this.#lostStep(micLen, sysLen)
    else this.#isDesyncReported = false
    if (mic && sys) this.#append(mic, sys, Math.min(micLen, sysLen))
    return true
  }

  command(message: unknown): void {
    const reason = (message as { cmd?: unknown } | null)?.cmd
    if (reason !== 'reset' && reason !== 'report') return
    if (reason === 'reset') this.#pendingFrames = 0
    this.#post({ type: 'counts', reason, ...this.#totals })
  }

  #lostStep(micLen: number, sysLen: number): void {
    this.#totals.desyncCount += 1
    this.#pendingFrames = 0
    if (this.#isDesyncReported) return
    this.#isDesyncReported = true
    this.#post({ type: 'desync', ...this.#totals, micLen, sysLen })
  }

  #append(mic: Float32Array, sys: Float32Array, frames: number): void {
    let at = 2 * this.#pendingFrames
    this.#pendingFrames += frames
    if (2 * this.#pendingFrames > this.#pending.length) {
      const grown = new Int16Array(2 * this.#pendingFrames)
      grown.set(this.#pending)
      this.#pending = grown
    }
    for (let i = 0; i < frames; i++) {
      this.#pending[at++] = toPcm16(mic[i] as number)
      this.#pending[at++] = toPcm16(sys[i] as number)
    }
    if (this.#pendingFrames < BATCH_FRAMES) return
    const { buffer } = this.#pending.slice(0, at)
    this.#pendingFrames = 0
    this.#post(buffer, [buffer])
  }
}
