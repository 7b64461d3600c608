import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { decodeSound, mixedToMono } from './decode.ts'
import type { RecordingReply, RecordingSource, RecordingTask, Stretch } from './recording.worker.ts'
import RecordingWorker from './recording.worker.ts?worker'
import { WorkerThread } from './worker-thread.ts'

/** The resampler fades out at the end of a piece, so its last samples are taken from the next one. */
const SEAM_SAMPLES = 160
/** The samples of a working day take 1.8 GB. */
const MAX_SECONDS = 28_800

type UnreadableReason = 'format' | 'length'

export class UnreadableRecording extends Error {
  readonly reason: UnreadableReason

  constructor(reason: UnreadableReason, message: string) {
    super(message)
    this.reason = reason
  }
}

type Recording = WorkerThread<RecordingTask, RecordingReply>

/**
 * A recording of any length as mono samples at 16 kHz, half a minute at a time: handing over an hour at once stops the
 * page for most of a second, and takes gigabytes. Throws for what the browser can't decode.
 */
export async function* decodeInPieces(source: RecordingSource): AsyncGenerator<Float32Array> {
  const recording = await open(source)
  try {
    yield* samplesOf(recording)
  } finally {
    recording.close('The recording was closed.')
  }
}

/** All samples at once. */
export async function decodeWhole(source: RecordingSource): Promise<Float32Array> {
  const recording = await open(source)
  try {
    const { seconds = 0 } = await recording.ask({ task: 'length' })
    if (seconds > MAX_SECONDS)
      throw new UnreadableRecording(
        'length',
        `${Math.round(seconds / 60)} min are too long to decode at once`,
      )
    // the last frame may be longer than what is played of it
    const samples = new Float32Array(Math.ceil((Math.max(0, seconds) + 1) * SAMPLE_RATE))
    let length = 0
    for await (const piece of samplesOf(recording)) {
      const fitting = piece.subarray(0, samples.length - length)
      samples.set(fitting, length)
      length += fitting.length
    }
    return samples.subarray(0, length)
  } finally {
    recording.close('The recording was closed.')
  }
}

/** These stretches of a recording alone, joined, and where each of them is in the joined samples. */
export async function decodeStretches<T extends Stretch>(
  source: RecordingSource,
  stretches: readonly T[],
): Promise<{ samples: Float32Array; placed: T[] }> {
  const recording = await open(source)
  try {
    const pieces: Float32Array[] = []
    const placed: T[] = []
    let length = 0
    for (const stretch of stretches) {
      const start = length / SAMPLE_RATE
      for await (const piece of samplesOf(recording, stretch)) {
        pieces.push(piece)
        length += piece.length
      }
      placed.push({ ...stretch, start, end: length / SAMPLE_RATE })
    }
    const samples = new Float32Array(length)
    for (const piece of pieces.reverse()) {
      length -= piece.length
      samples.set(piece, length)
    }
    return { samples, placed }
  } finally {
    recording.close('The recording was closed.')
  }
}

/** How long a recording plays, even one that the browser can't decode; null when its kind is unknown. */
export async function recordingSeconds(source: RecordingSource): Promise<number | null> {
  const recording: Recording = new WorkerThread(new RecordingWorker())
  try {
    await recording.ask({ task: 'open', source })
    return (await recording.ask({ task: 'length' })).seconds ?? null
  } catch (error) {
    console.warn('[Import] the length is unknown:', error)
    return null
  } finally {
    recording.close('The recording was closed.')
  }
}

async function open(source: RecordingSource): Promise<Recording> {
  const recording: Recording = new WorkerThread(new RecordingWorker())
  try {
    const { unreadable } = await recording.ask({ task: 'open', source })
    if (unreadable !== undefined) throw new UnreadableRecording('format', unreadable)
    return recording
  } catch (error) {
    recording.close('The recording was closed.')
    throw error
  }
}

async function* samplesOf(recording: Recording, stretch?: Stretch): AsyncGenerator<Float32Array> {
  const decode = async (file: ArrayBuffer) => mixedToMono(await decodeSound(file))
  const next = () => {
    const reply = recording.ask({ task: 'next' })
    // nobody may wait for it any more
    reply.catch(() => {})
    return reply
  }
  await recording.ask({ task: 'begin', stretch })
  let coming = next()
  for (;;) {
    const { piece } = await coming
    if (!piece) return
    // read while this one is decoded
    if (!piece.isLast) coming = next()
    const samples = await decode(piece.file)
    const start = piece.leadIn ? Math.max(0, (await decode(piece.leadIn)).length - SEAM_SAMPLES) : 0
    yield samples.subarray(start, piece.isLast ? undefined : -SEAM_SAMPLES)
    if (piece.isLast) return
  }
}
