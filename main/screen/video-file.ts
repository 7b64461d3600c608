import { open } from 'node:fs/promises'
import { join } from 'node:path'
import {
  DURATION_BYTES,
  webmDurationElement,
  webmLengthMs,
  webmStartWithDuration,
} from '../../common/sound/webm-duration.ts'
import { writeWhole } from '../basics/atomic-file.ts'
import { checkMeetingId, isValidMeetingId } from '../library/meeting-id.ts'
import type { ActiveRecording } from '../library/recording/active-recording.ts'
import { GrowingFile } from '../library/recording/growing-file.ts'
import type { RecordingTemp } from '../library/recording/recording-temp.ts'
import { INDEX_PLACE_BYTES, PictureIndex } from './picture-index.ts'

const HEADER_BYTES = 1000
/** Holds the last cluster, which is at most half a minute long. */
const TAIL_BYTES = 16 * 2 ** 20
/** An element that players skip. */
const room = (bytes: number) => Uint8Array.of(0xec, 0x80 + bytes - 2, ...new Uint8Array(bytes - 2))

interface OpenVideo {
  file: GrowingFile
  /** The first bytes, until they hold the whole header. */
  start: Buffer | null
  /** Where the header has room for the length. */
  durationAt?: number
  pictures: PictureIndex
}

/** The video of the running meeting, in its crash-recovery folder. One is open at a time. */
export class VideoFile {
  readonly #temp: Pick<RecordingTemp, 'recordingTempDir'>
  readonly #active: Pick<ActiveRecording, 'setActiveRecordingId'>
  #open: OpenVideo | null = null
  #lateChunks = 0

  constructor(
    temp: Pick<RecordingTemp, 'recordingTempDir'>,
    active: Pick<ActiveRecording, 'setActiveRecordingId'>,
  ) {
    this.#temp = temp
    this.#active = active
  }

  async startTemp(meetingId: string): Promise<void> {
    await this.finalize()
    if (!isValidMeetingId(meetingId)) console.error('[VideoChunk] no meeting id: video crash-safety is off')
    const path = join(this.#temp.recordingTempDir(checkMeetingId(meetingId)), 'screen.webm')
    const file = new GrowingFile(path, error => console.error('[VideoChunk] write error:', error))
    this.#open = { file, start: Buffer.alloc(0), pictures: new PictureIndex() }
    this.#active.setActiveRecordingId(meetingId)
    await file.opened()
  }

  writeChunk(bytes: Uint8Array): void {
    const video = this.#open
    if (!video) {
      this.#lateChunks += 1
      return
    }
    if (!video.start) return write(video, bytes)
    // the recorder's first chunk may be a single byte
    video.start = Buffer.concat([video.start, bytes])
    if (video.start.length >= HEADER_BYTES) writeStart(video)
  }

  /** Closes the file and returns its path; null when none was open. The file stays. */
  async finalize(): Promise<string | null> {
    const video = this.#open
    this.#open = null
    if (video) writeStart(video)
    await video?.file.close()
    if (video?.durationAt)
      await writeLengthAndIndex(video, video.durationAt).catch(error =>
        console.warn('[VideoChunk] no length or index:', error),
      )
    if (this.#lateChunks > 0) console.warn(`[VideoChunk] dropped ${this.#lateChunks} late chunk(s)`)
    this.#lateChunks = 0
    return video?.file.size ? video.file.path : null
  }
}

/** Leaves room for what is known only at the end, when the file is too big to be rewritten. */
function writeStart(video: OpenVideo): void {
  const { start } = video
  video.start = null
  if (!start) return
  const header = webmStartWithDuration(start, 0)
  if (header) {
    video.durationAt = header.start.length - DURATION_BYTES
    header.start.set(room(DURATION_BYTES), video.durationAt)
    write(video, header.start)
    write(video, room(INDEX_PLACE_BYTES))
  }
  write(video, start.subarray(header?.replaces ?? 0))
}

function write({ file, pictures }: OpenVideo, bytes: Uint8Array): void {
  void file.write(bytes)
  pictures.read(bytes)
}

async function writeLengthAndIndex({ file: { path, size }, pictures }: OpenVideo, position: number) {
  await using file = await open(path, 'r+')
  const tail = Buffer.alloc(Math.min(size, TAIL_BYTES))
  await file.read(tail, 0, tail.length, size - tail.length)
  const lengthMs = webmLengthMs(tail)
  if (lengthMs) await file.write(webmDurationElement(lengthMs), 0, DURATION_BYTES, position)
  const written = pictures.finish(size)
  if (!written) return
  await writeWhole(file, written.index, size)
  await file.write(written.place, 0, INDEX_PLACE_BYTES, position + DURATION_BYTES)
}
