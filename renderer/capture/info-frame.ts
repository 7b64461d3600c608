import { joinBytes } from '../../common/bytes.ts'

/** At 128 kbit/s and 16,000 samples a second every frame is this long, and holds 36 ms. */
const FRAME_BYTES = 576

/** MPEG-2, Layer III, 128 kbit/s, 16 kHz, one channel, the original. */
const FRAME_HEADER = 0xfff3c8c4
const FRAME_AND_BYTE_COUNT = 3

/** The silent first frame of a recording; from it players know the exact length at once. */
function buildInfoFrame(frameCount: number, totalBytes: number): Uint8Array<ArrayBuffer> {
  const frame = new Uint8Array(FRAME_BYTES)
  const view = new DataView(frame.buffer)
  view.setUint32(0, FRAME_HEADER)
  frame.set(new TextEncoder().encode('Info'), 13)
  view.setUint32(17, FRAME_AND_BYTE_COUNT)
  view.setUint32(21, frameCount)
  view.setUint32(25, totalBytes)
  return frame
}

/** The encoder's pieces as one file, with the first frame where the stream allows one. */
export function joinMp3(pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const size = pieces.reduce((sum, piece) => sum + piece.length, 0)
  const isEven = size > 0 && size % FRAME_BYTES === 0
  return joinBytes(isEven ? [buildInfoFrame(size / FRAME_BYTES, size + FRAME_BYTES), ...pieces] : pieces)
}
