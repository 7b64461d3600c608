/*
 * Records the sound of a meeting, with the screen as video if wanted, and turns the result into
 * bytes to save. Two module variables hold the recorders; pausing and stopping act on what they
 * hold and pass over null. On stopping, the sound becomes the MP3 made meanwhile, a fresh
 * encoding, the recorder's own blob with its duration written in, or null for the copy on disk.
 */
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { encodeWav } from '../../common/sound/wav.ts'
import { webmStartWithDuration } from '../../common/sound/webm-duration.ts'
import { withTimeout } from '../../common/timers.ts'
import { readSetting } from '../bridge/setting.ts'
import { NO_VIDEO, type RecordedVideo, VideoRecorder } from '../screen/video-recorder.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { RunningCapture } from './running-capture.ts'
import { planAudioSave } from './save-plan.ts'
import { decodeSound } from './sound-files/decode.ts'
import { encodeBlobToMp3 } from './sound-files/mp3.ts'

export interface CaptureResult {
  /** The sound to save; null when the copy on disk is to be taken. */
  audioData: Uint8Array | null
  /** Where the screen video lies. */
  videoData: string | null
  videoSeconds: number
  /** How long the sound is that was recorded; null where only a clock knows. */
  soundSeconds: number | null
}

const ENCODE_MS = 60_000
/**
 * 128 kbit/s are 16,000 bytes a second.
 */
const MP3_BYTES_PER_MS = 16

let running: RunningCapture | null = null
let video: VideoRecorder | null = null

type Ended = Awaited<ReturnType<RunningCapture['end']>>

/** Records one meeting at a time. Fails only when nothing at all could be recorded. */
export async function startCapture(microphoneId: string, screen?: ScreenCaptureConfig): Promise<void> {
  // A capture that still runs is ended first, and its sound is not returned to anyone.
  await endRunning()
  try {
    running = new RunningCapture()
    await running.start(microphoneId)
  } catch (error) {
    // Clears `running` and the store's flag before the caller gets the error.
    await endRunning()
    throw error
  }
  const { meetingId, setRecordingAudio, setRecordingScreen } = useMeetingStore.getState()
  setRecordingAudio(true)
  if (!screen) return
  video = new VideoRecorder()
  await video.start(screen, running.mix, meetingId)
  setRecordingScreen(true)
}

export async function stopCapture(): Promise<CaptureResult> {
  // The video ends before the sound, since it was started with the mix of the running capture.
  const { path, videoSeconds } = await endVideo()
  const sound = await endRunning()
  const audioData = sound && (await soundToSave(sound))
  return { audioData, videoData: path, videoSeconds, soundSeconds: mp3Seconds(audioData) }
}

export function pauseCapture(): void {
  running?.pause()
  video?.pause()
}

export function resumeCapture(): void {
  running?.resume()
  video?.resume()
}

async function endVideo(): Promise<RecordedVideo> {
  const ended = video
  video = null
  useMeetingStore.getState().setRecordingScreen(false)
  return (await ended?.finish()) ?? NO_VIDEO
}

async function endRunning(): Promise<Ended | null> {
  // Cleared before the wait, so that a second call meanwhile finds nothing to end and gets null.
  const ended = running
  running = null
  useMeetingStore.getState().setRecordingAudio(false)
  return (await ended?.end()) ?? null
}

async function soundToSave({ blob, mp3, recordedMs, diskBytes }: Ended): Promise<Uint8Array | null> {
  if (!blob) return mp3
  const plan = planAudioSave({ recordedMs, blobBytes: blob.size, diskBytes })
  const format = await readSetting('audioFormat')
  // A format that was never chosen is undefined and is treated as MP3. The MP3 made meanwhile is
  // taken if it is long enough: for 600,000 ms recorded it must exceed 0.98 * 600,000 - 1000 =
  // 587,000 ms, which is 9,392,000 bytes.
  if (plan === 'encode' && format !== 'webm') {
    // the recorder heard more than the encoder did when that one began late or stopped early
    if (format !== 'wav' && mp3 && mp3.length / MP3_BYTES_PER_MS > 0.98 * recordedMs - 1000) return mp3
    try {
      return await withTimeout(
        ENCODE_MS,
        format === 'wav' ? encodeBlobToWav(blob) : encodeBlobToMp3(blob),
        'MP3 encoding timed out after 60s',
      )
    } catch (error) {
      // Not thrown on: the plan is still 'encode', so the last line returns the recorder's blob
      // instead.
      console.warn('[Capture] saved as it was recorded:', error)
    }
  } else console.info(`[Capture] ${Math.round(recordedMs / 60_000)} min, ${blob.size} bytes: ${plan}`)
  return plan === 'disk' ? null : withLength(blob, recordedMs)
}

/** Our own MP3 has a constant bitrate. */
function mp3Seconds(sound: Uint8Array | null): number | null {
  // The first byte tells an MP3 frame from WebM (0x1a) and WAV ('R'), which give null. 1,920,000
  // bytes / 16 / 1000 = 120 seconds.
  return sound?.[0] === 0xff ? sound.length / MP3_BYTES_PER_MS / 1000 : null
}

async function encodeBlobToWav(blob: Blob): Promise<Uint8Array> {
  const sound = await decodeSound(await blob.arrayBuffer())
  // Only the first channel reaches the file.
  return encodeWav(sound.getChannelData(0), sound.sampleRate)
}

async function withLength(blob: Blob, recordedMs: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(await blob.arrayBuffer())
  // The first 1000 bytes are enough to look for the header; without a mended start the bytes are
  // returned as they were.
  const mended = webmStartWithDuration(bytes.subarray(0, 1000), recordedMs)
  if (!mended) return bytes
  // The new start may differ in length from the `replaces` bytes it stands for, so the file is
  // joined anew.
  return new Uint8Array(await new Blob([mended.start, bytes.subarray(mended.replaces)]).arrayBuffer())
}
