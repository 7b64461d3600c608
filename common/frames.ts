/**
 * What pages and the main process say to each other over one socket a page: JSON texts, each followed by
 * the byte arrays it mentions as binary frames of their own, so that bytes are neither copied nor escaped.
 * Large arrays are uploaded ahead of their text instead, in parts, between which other frames may pass.
 */

export type Frame =
  | { t: 'request'; id: number; channel: string; args: unknown[] }
  | { t: 'answer'; id: number; value?: unknown; failed?: string }
  | { t: 'send'; channel: string; args: unknown[] }
  | { t: 'push'; channel: string; payload?: unknown }
  | { t: 'window'; event: 'focus' | 'blur' }
  /** The page wanted a window of its own for this address. */
  | { t: 'link'; url: string }
  /** One part of an upload has been taken. */
  | { t: 'ack' }

type Bytes = Uint8Array | Int16Array | Float32Array
const arrayTypes = { u8: Uint8Array, i16: Int16Array, f32: Float32Array }
type ArrayType = keyof typeof arrayTypes

/** Stands in the JSON where a byte array was; no record of the application has this key. */
const MARK = '\u0000bytes'

/** With a size after it, a text of its own: the binary frames that no text waits for fill an array of this size. */
export const UPLOAD = '+'
/** Before the text of a frame whose byte arrays were uploaded. */
export const UPLOADED = '='

const LONG_TEXT_RECORDS = 4000

interface EncodedFrame {
  text: string
  blobs: Bytes[]
}

export function encodeFrame(frame: Frame): EncodedFrame {
  const blobs: Bytes[] = []
  if (!holdsBytes(frame)) return { text: JSON.stringify(frame), blobs }
  const text = JSON.stringify(liftBytes(frame, blobs))
  return { text: `${blobs.length} ${text}`, blobs }
}

/** Whether it has so many records, as the words of a long transcript are, that it should be written in slices. */
export function isLongText(frame: Frame): boolean {
  let left = LONG_TEXT_RECORDS
  const exceeds = (value: unknown): boolean =>
    typeof value === 'object' &&
    value !== null &&
    !ArrayBuffer.isView(value) &&
    (--left < 0 || (Array.isArray(value) ? value : Object.values(value)).some(exceeds))
  return exceeds(frame) && !holdsBytes(frame)
}

/** Most messages hold none, and some are long lists: look before building anything. */
function holdsBytes(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return true
  if (Array.isArray(value)) return value.some(holdsBytes)
  for (const key in value) if (holdsBytes((value as Record<string, unknown>)[key])) return true
  return false
}

function liftBytes(value: unknown, blobs: Bytes[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Int16Array) return { [MARK]: ['i16', blobs.push(value) - 1] }
  if (value instanceof Float32Array) return { [MARK]: ['f32', blobs.push(value) - 1] }
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    return { [MARK]: ['u8', blobs.push(bytes) - 1] }
  }
  if (value instanceof ArrayBuffer) return { [MARK]: ['u8', blobs.push(new Uint8Array(value)) - 1] }
  if (Array.isArray(value)) return value.map(item => liftBytes(item, blobs))
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, liftBytes(item, blobs)]))
}

function sinkBytes(value: unknown, blobs: Uint8Array[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(item => sinkBytes(item, blobs))
  const mark = (value as Record<string, unknown>)[MARK]
  if (Array.isArray(mark)) return arrayOf(mark[0] as ArrayType, blobs[mark[1] as number])
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, sinkBytes(item, blobs)]))
}

function arrayOf(type: ArrayType, bytes: Uint8Array | undefined): Bytes | null {
  if (!Object.hasOwn(arrayTypes, type) || !bytes) return null
  const Type = arrayTypes[type]
  const size = Type.BYTES_PER_ELEMENT
  // samples must begin at a multiple of their size; a copy does
  const aligned = bytes.byteOffset % size === 0 ? bytes : new Uint8Array(bytes)
  return new Type(aligned.buffer as ArrayBuffer, aligned.byteOffset, Math.floor(aligned.byteLength / size))
}

/** Puts texts and binary frames back together; a frame is handed on when its last byte array is here. */
export class FrameReader {
  #text = ''
  #missing = 0
  #blobs: Uint8Array[] = []
  /** Filled as the parts come: joining hundreds of megabytes at the end would hold up the process. */
  #uploads: Array<{ bytes: Uint8Array; filled: number }> = []
  readonly #deliver: (frame: Frame) => void
  readonly #acknowledge: (() => void) | undefined

  constructor(deliver: (frame: Frame) => void, acknowledge?: () => void) {
    this.#deliver = deliver
    this.#acknowledge = acknowledge
  }

  text(message: string): void {
    if (message.startsWith(UPLOAD)) {
      this.#uploads.push({ bytes: new Uint8Array(Number(message.slice(UPLOAD.length))), filled: 0 })
      return
    }
    const start = message.indexOf('{')
    const isUploaded = message.startsWith(UPLOADED)
    this.#text = message.slice(start)
    this.#missing = start > 0 && !isUploaded ? Number.parseInt(message, 10) : 0
    this.#blobs = isUploaded ? this.#uploads.splice(0).map(({ bytes }) => bytes) : []
    this.#finish()
  }

  bytes(blob: Uint8Array): void {
    if (this.#missing === 0) return this.#takePart(blob)
    this.#blobs.push(blob)
    this.#missing -= 1
    this.#finish()
  }

  #takePart(part: Uint8Array): void {
    this.#acknowledge?.()
    const upload = this.#uploads.at(-1)
    if (!upload) return
    upload.bytes.set(part, upload.filled)
    upload.filled += part.length
  }

  #finish(): void {
    if (this.#missing > 0) return
    const frame = JSON.parse(this.#text) as Frame
    this.#text = ''
    this.#deliver(this.#blobs.length ? (sinkBytes(frame, this.#blobs) as Frame) : frame)
    this.#blobs = []
  }
}
