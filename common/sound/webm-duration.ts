import { joinBytes } from '../bytes.ts'

const SEGMENT = 0x18538067
const INFO = 0x1549a966
const DURATION = 0x4489
const CLUSTER = 0x1f43b675
const TIMECODE = 0xe7
const SIMPLE_BLOCK = 0xa3

/** The size of the element that a mended start ends with. */
export const DURATION_BYTES = 11

/**
 * A browser records WebM without knowing how long it will get, so players can't show its length or seek. Returns a new
 * start for such a recording, and how many of its first bytes that replaces; null when there is nothing to mend.
 * `start` needs to hold the first 1,000 bytes.
 */
export function webmStartWithDuration(
  start: Uint8Array,
  durationMs: number,
): { start: Uint8Array<ArrayBuffer>; replaces: number } | null {
  const header = elementAt(start, 0)
  const segment = header && elementAt(start, header.end)
  if (segment?.id !== SEGMENT || segment.hasSize) return null
  let info = elementAt(start, segment.content)
  while (info && info.id !== INFO) info = elementAt(start, info.end)
  if (!info || info.end > start.length) return null
  for (let at = info.content; at < info.end; ) {
    const element = elementAt(start, at)
    if (!element || element.id === DURATION) return null
    at = element.end
  }

  const duration = webmDurationElement(durationMs)
  const content = start.subarray(info.content, info.end)
  const head = new DataView(new ArrayBuffer(12))
  head.setUint32(0, INFO)
  head.setBigUint64(4, 2n ** 56n + BigInt(content.length + duration.length))
  return {
    start: joinBytes([start.subarray(0, info.at), new Uint8Array(head.buffer), content, duration]),
    replaces: info.end,
  }
}

export function webmDurationElement(durationMs: number): Uint8Array {
  const view = new DataView(new ArrayBuffer(DURATION_BYTES))
  view.setUint16(0, DURATION)
  view.setUint8(2, 0x88)
  // the browser's recorder counts in milliseconds
  view.setFloat64(3, durationMs)
  return new Uint8Array(view.buffer)
}

/** How long such a recording is, told by its last piece of sound; null when it holds none. */
export function webmLengthMs(recording: Uint8Array): number | null {
  for (let at = recording.length - 1; at > 0; at--) {
    const timecode = clusterTimecodeAt(recording, at)
    if (timecode) return unsigned(recording, timecode) + lastBlockOffset(recording, timecode.end)
  }
  return null
}

function clusterTimecodeAt(bytes: Uint8Array, at: number): Element | null {
  const cluster = bytes[at] === 0x1f ? elementAt(bytes, at) : null
  const timecode = cluster?.id === CLUSTER ? elementAt(bytes, cluster.content) : null
  return timecode?.id === TIMECODE ? timecode : null
}

function lastBlockOffset(recording: Uint8Array, from: number): number {
  let offset = 0
  // a crash may have torn the last piece
  for (let block = elementAt(recording, from); block && block.end <= recording.length; ) {
    if (block.id === SIMPLE_BLOCK) {
      offset = ((recording[block.content + 1] as number) << 8) | (recording[block.content + 2] as number)
    }
    block = elementAt(recording, block.end)
  }
  return offset
}

export function unsigned(bytes: Uint8Array, { content, end }: Element): number {
  return bytes.subarray(content, end).reduce((value, byte) => value * 256 + byte, 0)
}

export interface Element {
  id: number
  at: number
  content: number
  end: number
  /** A part that is written while it grows says nothing of its size. */
  hasSize: boolean
}

export function elementAt(bytes: Uint8Array, at: number): Element | null {
  const idLength = Math.clz32(bytes[at] ?? 0) - 23
  const sizeAt = at + idLength
  const sizeLength = Math.clz32(bytes[sizeAt] ?? 0) - 23
  const content = sizeAt + sizeLength
  if (idLength > 4 || sizeLength > 8 || content > bytes.length) return null
  const number = (from: number, to: number, first: number) =>
    bytes.subarray(from + 1, to).reduce((value, byte) => value * 256 + byte, first)
  const id = number(at, sizeAt, bytes[at] as number)
  const largest = 2 ** (7 * sizeLength) - 1
  const size = number(sizeAt, content, (bytes[sizeAt] as number) & (0xff >> sizeLength))
  return { id, at, content, end: content + size, hasSize: size < largest }
}
