import type { CaptureProgram, OpenCapture } from './capture-program.ts'
import { SystemAudioSupervisor } from './system-audio-supervisor.ts'

interface SystemAudioNeeds {
  /** Null where the page hears the computer by itself. */
  openCapture: OpenCapture | null
  displaySleep: { hold: () => void; release: () => void }
}

interface SystemAudioListener {
  data: (chunk: Uint8Array, output?: string) => void
  /** It ended and could not be brought back for now. */
  failed: () => void
}

/**
 * What the computer plays, the other side of a call with it. A capture runs from `start` to `stop`; when its
 * program ends in between it is started again. Whatever a replaced program still says is ignored.
 */
export class SystemAudio {
  readonly #openCapture: OpenCapture | null
  readonly #displaySleep: SystemAudioNeeds['displaySleep']
  readonly #supervisor: SystemAudioSupervisor
  #listener: SystemAudioListener | null = null
  #program: CaptureProgram | null = null
  #generation = 0

  constructor({ openCapture, displaySleep }: SystemAudioNeeds) {
    this.#openCapture = openCapture
    this.#displaySleep = displaySleep
    this.#supervisor = new SystemAudioSupervisor(
      () => this.#startPlatformCapture(),
      () => this.#listener?.failed(),
    )
  }

  /** The display stays awake from here on. A start that fails leaves nothing behind. */
  async startSystemAudio(listener: SystemAudioListener): Promise<void> {
    if (!this.#openCapture) throw new Error('main-process system audio is macOS/Linux only')
    this.#listener = listener
    this.#displaySleep.hold()
    this.#supervisor.reset()
    try {
      await this.#startPlatformCapture()
    } catch (error) {
      this.stopSystemAudio()
      throw error
    }
  }

  /** Safe at any time: also a lost page and the end of the application call it. */
  stopSystemAudio(): void {
    this.#supervisor.reset()
    this.#displaySleep.release()
    this.#generation++
    this.#program?.stop()
    this.#program = null
    if (this.#listener) console.log('[SystemAudio] stopped')
    this.#listener = null
  }

  /** A program that slept with the computer, or that listens to the previous output, hears nothing any more. */
  async restartSystemAudioAfterResume(): Promise<void> {
    if (!this.#listener) return
    console.log('[SystemAudio] Power resume — restarting system audio capture')
    this.#supervisor.reset()
    await this.#startPlatformCapture().catch(() => this.#supervisor.report('respawn-failed'))
  }

  async #startPlatformCapture(): Promise<void> {
    const generation = ++this.#generation
    const isCurrent = () => generation === this.#generation
    this.#program?.stop()
    this.#program = this.#openCapture!({
      data: (chunk, output) => {
        if (isCurrent()) this.#listener?.data(chunk, output)
      },
      ended: reason => {
        if (isCurrent()) this.#supervisor.report(reason)
      },
    })
    await this.#program.started.catch(error => {
      // replaced or stopped while it started: its successor speaks for it
      if (!isCurrent()) return
      console.error(`[SystemAudio] ${error.message}`)
      throw error
    })
  }
}
