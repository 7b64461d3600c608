import { readdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { webmLengthMs, webmStartWithDuration } from '../../../common/sound/webm-duration.ts'
import { isInside } from '../../basics/inside.ts'
import { checkMeetingId, isValidMeetingId } from '../meeting-id.ts'
import type { ActiveRecording } from './active-recording.ts'
import { GrowingFile } from './growing-file.ts'

/** A recording of at most this many bytes is a header without sound. */
const MIN_TEMP_MEDIA_BYTES = 2048

interface OpenAudio {
  meetingId: string
  file: GrowingFile
}

/**
 * A copy of the running recording on disk, which outlives a crash of the page, of this process and of the
 * computer. Each meeting has a folder; the sound of one meeting at a time is being written.
 */
export class RecordingTemp {
  readonly recordingTempRoot: string
  readonly #active: ActiveRecording
  #audio: OpenAudio | null = null
  #lateChunks = 0

  constructor(userData: string, active: ActiveRecording) {
    this.recordingTempRoot = join(userData, 'recording-temp')
    this.#active = active
  }

  recordingTempDir(meetingId: string): string {
    return join(this.recordingTempRoot, checkMeetingId(meetingId))
  }

  /** `failed` is called once when the copy can't be written; it goes on as soon as it can. */
  async startTemp(meetingId: string, failed = () => {}): Promise<void> {
    await this.#closeAudio()
    this.#lateChunks = 0
    if (!isValidMeetingId(meetingId)) {
      console.error(
        '[AudioChunk] startTemp called with NO meetingId — audio crash-safety is DISABLED for this meeting',
      )
      checkMeetingId(meetingId)
    }
    const path = this.#audioPath(meetingId)
    let isTold = false
    const file = new GrowingFile(path, error => {
      if (isTold) return
      isTold = true
      console.error('[AudioChunk] write error:', error)
      failed()
    })
    this.#audio = { meetingId, file }
    this.#active.setActiveRecordingId(meetingId)
    await file.opened()
    console.log(`[AudioChunk] start meeting=${meetingId} path=${path}`)
  }

  writeChunk(bytes: Uint8Array): Promise<void> {
    if (this.#audio) return this.#audio.file.write(bytes)
    this.#lateChunks += 1
    return Promise.resolve()
  }

  /** The file stays, and the recording counts as running until somebody decides what becomes of it. */
  async finalize(): Promise<{ path: string | null; bytes: number }> {
    const file = await this.#closeAudio()
    if (this.#lateChunks > 0) {
      console.warn(`[AudioChunk] finalize dropped ${this.#lateChunks} late chunk(s) after close`)
      this.#lateChunks = 0
    }
    const result = { path: file?.path ?? null, bytes: file?.size ?? 0 }
    console.log(`[AudioChunk] finalize path=${result.path} bytes=${result.bytes}`)
    return result
  }

  /** The meeting is saved, or thrown away: its copy goes. */
  async discardTemp(meetingId: string): Promise<void> {
    const folder = this.recordingTempDir(meetingId)
    await this.#closeAudio(meetingId)
    this.#active.clearActiveRecordingId(meetingId)
    await rm(folder, { recursive: true, force: true }).catch(() =>
      rm(join(folder, 'audio.webm'), { force: true }).catch(() => {}),
    )
  }

  /** The recording is over, but its copy stays for the next recovery. */
  async releaseActive(meetingId: string): Promise<void> {
    checkMeetingId(meetingId)
    await this.#closeAudio(meetingId)
    this.#active.clearActiveRecordingId(meetingId)
  }

  /** The meeting's sound as far as it was recorded; null when there is as good as none. */
  async readTempAudioForSave(meetingId: string): Promise<Uint8Array | null> {
    if (!isValidMeetingId(meetingId)) return null
    if (this.#audio?.meetingId === meetingId) await this.#audio.file.written()
    const path = this.#audioPath(meetingId)
    try {
      return (await isTempMedia(path)) ? withLength(await readFile(path)) : null
    } catch (error) {
      console.error('[AudioChunk] could not read temp audio for save:', error)
      return null
    }
  }

  /** Every meeting of which a copy is left. */
  async meetingIds(): Promise<string[]> {
    return (await readdir(this.recordingTempRoot).catch(() => [])).filter(isValidMeetingId)
  }

  async findTempVideo(meetingId: string): Promise<string | null> {
    const path = join(this.recordingTempDir(meetingId), 'screen.webm')
    return (await isTempMedia(path)) ? path : null
  }

  /** Whether the path is a file of a recording, wherever links on the way may lead. */
  async isInsideRecordingTemp(path: string): Promise<boolean> {
    try {
      const real = await realpath(path)
      return (await isInside(real, [this.recordingTempRoot])) && (await stat(real)).isFile()
    } catch {
      return false
    }
  }

  #audioPath(meetingId: string): string {
    return join(this.recordingTempDir(meetingId), 'audio.webm')
  }

  /** Later chunks are late from here on; those that came before are still written. */
  async #closeAudio(meetingId = this.#audio?.meetingId): Promise<GrowingFile | null> {
    const audio = this.#audio
    if (!audio || audio.meetingId !== meetingId) return null
    this.#audio = null
    await audio.file.close()
    return audio.file
  }
}

/** A player can then show how long it is, and seek. */
function withLength(recording: Buffer): Buffer {
  const length = webmLengthMs(recording)
  const mended = length === null ? null : webmStartWithDuration(recording.subarray(0, 1000), length)
  return mended ? Buffer.concat([mended.start, recording.subarray(mended.replaces)]) : recording
}

async function isTempMedia(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => null)
  return stats !== null && stats.size > MIN_TEMP_MEDIA_BYTES
}
