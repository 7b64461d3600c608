/*
 * Records a stream in slices that stay in memory and, when there is a meeting, are also sent to
 * the main process one after another. A clock beside the recorder counts the time without its
 * pauses. `stop` reads that clock, has the slices made into one blob, and then finishes the copy
 * on disk to learn its size. Failures of the copy are logged, and the recording in memory goes on
 * without it.
 */
import { withTimeout } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { stopRecorder } from '../kit/stop-recorder.ts'

/** A crash loses no more than this. */
const SLICE_MS = 1000
const BITS_PER_SECOND = 128_000
const LAST_SLICES_MS = 2000

export interface RecordedSound {
  blob: Blob | null
  recordedMs: number
  /** The size of the copy on disk; null when there is none. */
  diskBytes: number | null
}

/** Records the mixed sound, and sends every slice of it to the main process, whose copy outlives a crash. */
export class SoundRecorder {
  readonly #recorder: MediaRecorder
  readonly #chunks: Blob[] = []
  #isMirrored = false
  /**
   * The tail of a chain of sends; each link catches its own error, so one failed slice doesn't
   * keep the next from being sent.
   */
  #mirror: Promise<void> = Promise.resolve()
  #earlierMs = 0
  #runningSince: number | null = null

  constructor(sound: MediaStream) {
    this.#recorder = newRecorder(sound)
    this.#recorder.ondataavailable = ({ data }) => this.#keep(data)
    this.#recorder.onerror = event => console.error('[Recorder] audio failed:', event)
  }

  get state(): RecordingState {
    return this.#recorder.state
  }

  start(meetingId: string | null): void {
    if (meetingId) {
      this.#isMirrored = true
      bridge()
        ?.audioTemp.startTemp(meetingId)
        .then(result => {
          if (!result.success) throw new Error(result.error)
        })
        .catch(error => console.error('[Recorder] the recording is not crash-safe:', error))
    } else console.error('[Recorder] the recording is not crash-safe: it has no meeting')
    this.#recorder.start(SLICE_MS)
    this.#runningSince = performance.now()
  }

  pause(): void {
    if (this.#recorder.state !== 'recording') return
    this.#recorder.pause()
    // Must come before `#runningSince` is cleared, or the stretch just recorded would be lost.
    // After 10 s, a pause and 5 s more, the sum is 15 s.
    this.#earlierMs = this.#recordedMs()
    this.#runningSince = null
  }

  resume(): void {
    if (this.#recorder.state !== 'paused') return
    this.#recorder.resume()
    this.#runningSince = performance.now()
  }

  /** Never fails: it returns what there is. */
  async stop(context: () => string): Promise<RecordedSound> {
    // Read first, so that waiting for the recorder to stop doesn't count as recorded time.
    const recordedMs = this.#recordedMs()
    const blob = await stopRecorder(this.#recorder, this.#chunks, 'audio', { context })
    this.#chunks.length = 0
    return { blob, recordedMs, diskBytes: this.#isMirrored ? await this.#finishMirror() : null }
  }

  #recordedMs(): number {
    return this.#earlierMs + (this.#runningSince === null ? 0 : performance.now() - this.#runningSince)
  }

  #keep(slice: Blob): void {
    if (slice.size === 0) return
    this.#chunks.push(slice)
    if (!this.#isMirrored) return
    // one after the other: reading one may take longer than reading the next
    this.#mirror = this.#mirror
      .then(async () => bridge()?.audioTemp.sendChunk(await slice.arrayBuffer()))
      .catch(error => console.error('[Recorder] a slice was not copied to disk:', error))
  }

  async #finishMirror(): Promise<number | null> {
    try {
      // A timeout or error here is only a warning: the copy is still finalized with the slices
      // that arrived.
      await withTimeout(LAST_SLICES_MS, this.#mirror, 'the last slices were not sent in time').catch(
        console.warn,
      )
      return (await bridge()?.audioTemp.finalize())?.bytes ?? null
    } catch (error) {
      console.error('[Recorder] the copy on disk was not finished:', error)
      return null
    }
  }
}

function newRecorder(sound: MediaStream): MediaRecorder {
  try {
    return new MediaRecorder(sound, {
      mimeType: 'audio/webm;codecs=opus',
      audioBitsPerSecond: BITS_PER_SECOND,
    })
  } catch {
    // The constructor throws for a type the browser doesn't support; without options it picks its
    // own format and bit rate.
    return new MediaRecorder(sound)
  }
}
