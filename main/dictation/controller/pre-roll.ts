import type { ControllerPorts } from './ports.ts'

export interface Frame {
  pcm: Buffer
  rms?: number
  at?: number
  late?: number
  recvAt: number
}

/** A key held this long is no longer a press, and the microphone must not stay open without the pill. */
const MAX_MS = 5000

/**
 * A modifier key counts only at its release, but people speak from its press. What they say in between waits
 * here, in memory, and is dropped when the key turns out to be part of a shortcut.
 */
export class PreRoll {
  readonly #capture: ControllerPorts['capture']
  #open: { since: number; frames: Frame[] } | null = null

  constructor(capture: ControllerPorts['capture']) {
    this.#capture = capture
  }

  get isOpen(): boolean {
    return this.#open !== null
  }

  start(): void {
    this.#open = { since: Date.now(), frames: [] }
    this.#capture.start()
  }

  /** A frame that nobody wants closes the microphone. */
  add(frame: Frame): void {
    if (this.#open && frame.recvAt - this.#open.since <= MAX_MS) this.#open.frames.push(frame)
    else if (!this.drop()) this.#capture.stop(0)
  }

  /** Hands the open microphone over to a dictation. */
  take(): { since: number; frames: Frame[] } {
    const taken = this.#open ?? { since: Date.now(), frames: [] }
    this.#open = null
    return taken
  }

  /** Returns whether it was recording. */
  drop(): boolean {
    if (!this.#open) return false
    this.#open = null
    this.#capture.stop(0)
    return true
  }
}
