/*
 * Records the video of a meeting together with its sound and hands it to the main process in
 * chunks of a second. start() takes the source from video-source.ts, pause() and resume() keep
 * recorder and clock in step, and finish() stops everything and returns the path. A failure on the
 * way goes through #stopEarly, which freezes the video's length while the meeting's clock runs on.
 * finish() compares the two and tells the user if too much is missing.
 */
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { withTimeout } from '../../common/timers.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { stopRecorder } from '../kit/stop-recorder.ts'
import { showToast } from '../kit/toast.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'
import { formatCaptureDuration, isVideoShortfall, videoCoverage } from './coverage.ts'
import { cancelPreStartScreenCapture, videoSourceFor } from './video-source.ts'

/**
 * In order of preference: the first type that the browser supports is used.
 */
const TYPES = [
  'video/webm;codecs=vp9',
  'video/webm;codecs=vp8',
  'video/webm',
  'video/mp4;codecs=avc1.42E01E,mp4a.40.2',
]
const BITS_PER_SECOND = 2_500_000
const SLICE_MS = 1000
const WATCHDOG_MS = 2000
const STOP_MS = 10_000
const LAST_CHUNKS_MS = 2000

type EarlyStop = 'RecorderStopped' | 'SourceEnded' | 'ShareEnded' | 'RecorderError'

export interface RecordedVideo {
  path: string | null
  videoSeconds: number
}

/**
 * The result when no recorder ever started.
 */
export const NO_VIDEO: RecordedVideo = { path: null, videoSeconds: 0 }

/**
 * 'camera-screen' shows the bubble whatever cameraEnabled says, 'fullscreen' only with it. The
 * other two modes never do.
 */
function wantsCameraBubble({ mode, cameraEnabled }: ScreenCaptureConfig): boolean {
  return mode === 'camera-screen' || (cameraEnabled && mode !== 'camera-only' && mode !== 'window')
}

/** The video of one meeting. Whatever goes wrong with it, the user is told once and the sound goes on. */
export class VideoRecorder {
  #recorder: MediaRecorder | null = null
  #watchdog: ReturnType<typeof setInterval> | undefined
  /** In a chain, so that no chunk overtakes another. */
  #sent: Promise<void> = Promise.resolve()
  /** Recorded time, without the pauses. */
  #pastMs = 0
  #runningSince: number | null = null
  /**
   * Null while nothing has gone wrong. 0 is a real value, for a video that never began, hence the
   * checks against null.
   */
  #stoppedEarlyAt: number | null = null

  /** `sound` is the meeting's mix. Never fails. */
  async start(config: ScreenCaptureConfig, sound: MediaStream, meetingId: string | null): Promise<void> {
    const source = await videoSourceFor(config)
    const [track] = source?.stream.getVideoTracks() ?? []
    if (!source || !track) return this.#stopEarly('SourceEnded')
    try {
      const file = await resultOf(bridge()?.video.startTemp(meetingId ?? ''))
      if (!file.success) console.error('[Video] its file did not open:', file.error)
      const recorder = createRecorder(new MediaStream([track, ...sound.getAudioTracks()]))
      recorder.ondataavailable = ({ data }) => this.#send(data)
      recorder.onerror = () => this.#stopEarly('RecorderError')
      // The browser fires this when the source ends by itself, not when our own code stops the
      // track, so finish() doesn't set it off.
      track.onended = () => this.#stopEarly(source.kind === 'screen' ? 'ShareEnded' : 'SourceEnded')
      recorder.start(SLICE_MS)
      // Set only after start() succeeded: finish() takes a null recorder to mean that there is no
      // file to finalize.
      this.#recorder = recorder
      this.#runningSince = performance.now()
      // A second way to notice an end for which no event arrived.
      this.#watchdog = setInterval(() => {
        if (recorder.state === 'inactive') this.#stopEarly('RecorderStopped')
        else if (track.readyState === 'ended') this.#stopEarly('SourceEnded')
      }, WATCHDOG_MS)
      if (wantsCameraBubble(config)) void resultOf(bridge()?.camera.show(source.displayId))
    } catch (error) {
      console.error('[Video] the recorder did not start:', error)
      this.#stopEarly('RecorderError')
    }
  }

  pause(): void {
    if (this.#recorder?.state === 'recording') this.#recorder.pause()
    // Must come before the next line, as #seconds() still needs the running stretch. 10 s, a break
    // of 5 s and another 20 s make 30 s. A second pause adds nothing.
    this.#pastMs = this.#seconds() * 1000
    this.#runningSince = null
  }

  resume(): void {
    if (this.#recorder?.state === 'paused') this.#recorder.resume()
    // Keeps an earlier start, so resuming twice loses no time.
    this.#runningSince ??= performance.now()
  }

  /** Releases the source and closes the file. Never fails. */
  async finish(): Promise<RecordedVideo> {
    // Both lengths are read before the waiting below, which would otherwise count as meeting time.
    const meetingSeconds = Math.round(this.#seconds())
    const videoSeconds = Math.round(this.#stoppedEarlyAt ?? meetingSeconds)
    // Before the recorder stops, or the watchdog could find it inactive and report an early stop.
    clearInterval(this.#watchdog)
    void resultOf(bridge()?.camera.hide())
    await stopRecorder(this.#recorder, [], 'video', { timeoutMs: STOP_MS })
    cancelPreStartScreenCapture()
    if (!this.#recorder) return resultOf(bridge()?.video.cancel()).then(() => NO_VIDEO)

    // Stopping yields a last chunk, so the queue is awaited only now. If it takes too long, the
    // file is closed with what has arrived.
    await withTimeout(LAST_CHUNKS_MS, this.#sent, 'the last video chunks are late').catch(console.warn)
    const file = await resultOf(bridge()?.video.finalize())
    const path = file.success ? file.data : null
    const kept = path ? videoSeconds : 0
    if (isVideoShortfall(videoCoverage(kept, meetingSeconds))) {
      console.warn(`[Video] ${kept} s of video for a meeting of ${meetingSeconds} s`)
      const lengths = { video: formatCaptureDuration(kept), meeting: formatCaptureDuration(meetingSeconds) }
      // the live screen, which shows notices, is gone by now
      showToast(translateNow('capture.videoShort', lengths), 'error')
    }
    return { path, videoSeconds: kept }
  }

  #seconds(): number {
    return (this.#pastMs + (this.#runningSince === null ? 0 : performance.now() - this.#runningSince)) / 1000
  }

  #send(chunk: Blob): void {
    if (chunk.size === 0) return
    // Reading a blob takes time, hence the queue. The catch keeps one failed chunk from blocking
    // those after it.
    this.#sent = this.#sent
      .then(async () => bridge()?.video.sendChunk(await chunk.arrayBuffer()))
      .catch(error => console.error('[Video] a chunk was lost:', error))
  }

  #stopEarly(why: EarlyStop): void {
    // One failure can arrive by several ways, such as the track's event and the watchdog; the
    // first one sets the time and the notice.
    if (this.#stoppedEarlyAt !== null) return
    this.#stoppedEarlyAt = this.#seconds()
    clearInterval(this.#watchdog)
    if (this.#recorder && this.#recorder.state !== 'inactive') this.#recorder.stop()
    console.warn(`[Video] stopped early after ${Math.round(this.#stoppedEarlyAt)} s: ${why}`)
    const facts = {
      duration: formatCaptureDuration(this.#stoppedEarlyAt),
      reason: translateNow(`capture.reason${why}`),
    }
    useMeetingStore.getState().setNotice(translateNow('capture.videoStopped', facts))
  }
}

function createRecorder(stream: MediaStream): MediaRecorder {
  try {
    // Without a supported type this is undefined, and the browser chooses.
    const mimeType = TYPES.find(type => MediaRecorder.isTypeSupported(type))
    return new MediaRecorder(stream, { mimeType, videoBitsPerSecond: BITS_PER_SECOND })
  } catch {
    return new MediaRecorder(stream)
  }
}
