import { joinBytes } from '../../common/bytes.ts'
import { type Element, elementAt, unsigned } from '../../common/sound/webm-duration.ts'

const SEGMENT = 0x18538067
const TRACKS = 0x1654ae6b
const TRACK = 0xae
const TRACK_NUMBER = 0xd7
const TRACK_TYPE = 0x83
const CLUSTER = 0x1f43b675
const TIMECODE = 0xe7
const SIMPLE_BLOCK = 0xa3
const OPENED = [SEGMENT, TRACKS, TRACK, CLUSTER]

/** Holds an element's head and as much of its content as is looked at. */
const HEAD_BYTES = 20
/** The size of the element that tells where the index is. */
export const INDEX_PLACE_BYTES = 26

/**
 * Lists the whole pictures of a WebM recording while it grows. A player can start only at one of these, and some
 * freeze when they aren't told where to find them.
 */
export class PictureIndex {
  readonly #entries: Uint8Array[] = []
  #unread = new Uint8Array()
  /** Where `#unread` begins in the file. */
  #position = 0
  /** How much of what follows there belongs to an element that is known already. */
  #skip = 0
  #segment = 0
  #track = 0
  #pictureTrack = 0
  #cluster = 0
  #clusterMs = 0

  /** Takes the file from its beginning on, in pieces of any size. */
  read(piece: Uint8Array): void {
    const bytes = joinBytes([this.#unread, piece])
    let at = this.#skip
    while (bytes.length - at >= HEAD_BYTES) {
      const element = elementAt(bytes, at)
      if (element) this.#note(bytes, element)
      // bytes that can't be read end the list
      at = !element ? Infinity : OPENED.includes(element.id) ? element.content : element.end
    }
    this.#unread = bytes.slice(at)
    this.#skip = Math.max(0, at - bytes.length)
    this.#position += bytes.length - this.#unread.length
  }

  /** The index for the end of the file, and the element that leads there from its start; null without a picture. */
  finish(fileSize: number): { index: Uint8Array; place: Uint8Array } | null {
    if (this.#entries.length === 0) return null
    const entries = joinBytes(this.#entries)
    const head = Buffer.from('1c53bb6b0100000000000000', 'hex')
    head.writeUIntBE(entries.length, 6, 6)
    const place = Buffer.from('114d9b74954dbb9253ab841c53bb6b53ac880000000000000000', 'hex')
    place.writeBigUInt64BE(BigInt(fileSize - this.#segment), 18)
    return { index: joinBytes([head, entries]), place }
  }

  #note(bytes: Uint8Array, element: Element): void {
    const { id, at, content, end } = element
    if (id === SEGMENT) this.#segment = this.#position + content
    else if (id === TRACK_NUMBER) this.#track = bytes[content] as number
    else if (id === TRACK_TYPE && bytes[content] === 1) this.#pictureTrack = this.#track
    else if (id === CLUSTER) this.#cluster = this.#position + at - this.#segment
    else if (id === TIMECODE && end - content <= 8) this.#clusterMs = unsigned(bytes, element)
    else if (id === SIMPLE_BLOCK) {
      const block = new DataView(bytes.buffer, content)
      const isWhole = block.getUint8(3) >= 0x80
      if (isWhole && block.getUint8(0) === 0x80 + this.#pictureTrack)
        this.#entries.push(entryOf(this.#pictureTrack, this.#clusterMs + block.getInt16(1), this.#cluster))
    }
  }
}

function entryOf(track: number, ms: number, cluster: number): Uint8Array {
  const entry = Buffer.from('bb99b3880000000000000000b78df78100f1880000000000000000', 'hex')
  entry.writeBigUInt64BE(BigInt.asUintN(64, BigInt(ms)), 4)
  entry[16] = track
  entry.writeBigUInt64BE(BigInt(cluster), 19)
  return entry
}
