import { webmClusterStarts } from '../../common/webm-duration.ts'
import {
  decodeAudioMono16k,
  decodeSound,
  fetchFile,
  fitsInMemory,
  mixedToMono,
  sniffAudioContainer,
} from './decode.ts'
import { FRAME_BYTES, isOwnMp3 } from './info-frame.ts'

/** About half a minute. */
const PIECE_BYTES = 2 ** 19
/** A decoder needs some sound before it gets things right. */
const LEAD_IN_FRAMES = 8
/** The resampler fades out at the end of a piece, so its last samples are taken from the next one. */
const SEAM_SAMPLES = 160

/** A file's header, and the places at which one of its stretches may be cut. */
interface Layout {
  header: Blob
  cutsIn: (bytes: Uint8Array) => number[]
}

/**
 * A recording as mono samples at 16 kHz. The formats that the application records come in pieces: handing over
 * an hour at once stops the page for most of a second. Yields nothing for a file that can't be decoded whole, and
 * throws for a piece that can't.
 */
export async function* decodeInPieces(address: string): AsyncGenerator<Float32Array> {
  const file = await fetchFile(address)
  const layout = file.size > PIECE_BYTES ? await layoutOf(file) : null
  if (!layout) {
    const samples = await decodeAudioMono16k(file)
    if (samples) yield samples
    return
  }
  const decode = async (...parts: Blob[]) =>
    mixedToMono(await decodeSound(await new Blob([layout.header, ...parts]).arrayBuffer()))

  let leadIn: Blob | null = null
  for (let from = layout.header.size; from < file.size; ) {
    const bytes = await file.slice(from, from + PIECE_BYTES).bytes()
    const [leadInAt = 0, end = 0] = from + bytes.length < file.size ? layout.cutsIn(bytes).slice(-2) : []
    // what can't be cut is the last piece
    const piece = end ? file.slice(from, from + end) : file.slice(from)
    if (!fitsInMemory('webm', piece.size).fits) throw new Error('too long to decode in one piece')
    const samples = await (leadIn ? decode(leadIn, piece) : decode(piece))
    const start = leadIn ? Math.max(0, (await decode(leadIn)).length - SEAM_SAMPLES) : 0
    yield samples.subarray(start, end ? -SEAM_SAMPLES : undefined)
    leadIn = piece.slice(leadInAt)
    from += piece.size
  }
}

async function layoutOf(file: Blob): Promise<Layout | null> {
  const start = await file.slice(0, 8 * FRAME_BYTES).bytes()
  if (isOwnMp3(start, file.size)) {
    const cutsIn = ({ length }: Uint8Array) =>
      [LEAD_IN_FRAMES, 0].map(back => (Math.floor(length / FRAME_BYTES) - back) * FRAME_BYTES)
    return { header: new Blob(), cutsIn }
  }
  const [firstCluster] = sniffAudioContainer(start) === 'webm' ? webmClusterStarts(start) : []
  return firstCluster ? { header: file.slice(0, firstCluster), cutsIn: webmClusterStarts } : null
}
