import type { EncodedPacket, Input, InputAudioTrack } from 'mediabunny'
import { SAMPLE_RATE } from '../../common/pcm.ts'
import { decodeSound, mixedToMono } from './decode.ts'

const PIECE_SECONDS = 30
/** A decoder needs some sound before it gets things right. */
const LEAD_IN_PACKETS = 8
/** The resampler fades out at the end of a piece, so its last samples are taken from the next one. */
const SEAM_SAMPLES = 160
/** The samples of a working day take 1.8 GB. */
const MAX_SECONDS = 28_800

export type UnreadableReason = 'format' | 'length'

export class UnreadableRecording extends Error {
  readonly reason: UnreadableReason

  constructor(reason: UnreadableReason, message: string) {
    super(message)
    this.reason = reason
  }
}

/** An address, or the file itself. */
export type RecordingSource = string | Uint8Array | Blob

export interface Stretch {
  /** In seconds. */
  start: number
  end: number
}

/**
 * A recording of any length as mono samples at 16 kHz, half a minute at a time: handing over an hour at once stops the
 * page for most of a second, and takes gigabytes. Throws for what the browser can't decode.
 */
export async function* decodeInPieces(source: RecordingSource): AsyncGenerator<Float32Array> {
  const recording = await open(source)
  try {
    yield* samplesOf(recording.track)
  } finally {
    recording.input.dispose()
  }
}

/** All samples at once. */
export async function decodeWhole(source: RecordingSource): Promise<Float32Array> {
  const { input, track } = await open(source)
  try {
    const seconds = await track.computeDuration({ metadataOnly: true })
    if (seconds > MAX_SECONDS)
      throw new UnreadableRecording(
        'length',
        `${Math.round(seconds / 60)} min are too long to decode at once`,
      )
    // the last frame may be longer than what is played of it
    const samples = new Float32Array(Math.ceil((Math.max(0, seconds) + 1) * SAMPLE_RATE))
    let length = 0
    for await (const piece of samplesOf(track)) {
      const fitting = piece.subarray(0, samples.length - length)
      samples.set(fitting, length)
      length += fitting.length
    }
    return samples.subarray(0, length)
  } finally {
    input.dispose()
  }
}

/** These stretches of a recording alone, joined, and where each of them is in the joined samples. */
export async function decodeStretches<T extends Stretch>(
  source: RecordingSource,
  stretches: readonly T[],
): Promise<{ samples: Float32Array; placed: T[] }> {
  const { input, track } = await open(source)
  try {
    const pieces: Float32Array[] = []
    const placed: T[] = []
    let length = 0
    for (const stretch of stretches) {
      const start = length / SAMPLE_RATE
      for await (const piece of samplesOf(track, stretch)) {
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
    input.dispose()
  }
}

async function open(source: RecordingSource): Promise<{ input: Input; track: InputAudioTrack }> {
  const media = await import('./media-formats.ts')
  const input = media.openInput(source)
  try {
    if (!(await input.canRead())) throw new UnreadableRecording('format', 'an unknown kind of file')
    const track = await input.getPrimaryAudioTrack()
    if (!track) throw new UnreadableRecording('format', 'no sound in the file')
    if (!(await track.canDecode()))
      throw new UnreadableRecording('format', `the browser can't decode ${(await track.getCodec()) ?? 'it'}`)
    return { input, track }
  } catch (error) {
    input.dispose()
    throw error
  }
}

async function* samplesOf(track: InputAudioTrack, stretch?: Stretch): AsyncGenerator<Float32Array> {
  const { packetsOf, fileOf } = await import('./media-formats.ts')
  const decode = async (packets: readonly EncodedPacket[]) =>
    mixedToMono(await decodeSound(await fileOf(track, packets)))

  let leadIn: EncodedPacket[] = []
  let packets: EncodedPacket[] = []
  async function piece(isLast: boolean): Promise<Float32Array> {
    const samples = await decode([...leadIn, ...packets])
    const start = leadIn.length ? Math.max(0, (await decode(leadIn)).length - SEAM_SAMPLES) : 0
    leadIn = packets.slice(-LEAD_IN_PACKETS)
    packets = []
    return samples.subarray(start, isLast ? undefined : -SEAM_SAMPLES)
  }
  for await (const packet of packetsOf(track, stretch)) {
    if (packets[0] && packet.timestamp - packets[0].timestamp >= PIECE_SECONDS) yield await piece(false)
    packets.push(packet)
  }
  if (packets.length) yield await piece(true)
}
