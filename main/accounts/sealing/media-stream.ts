import { createCipheriv, createDecipheriv, type KeyObject } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { aadMedia, type MediaKind } from '../../../common/key-labels.ts'
import { ByteQueue } from './byte-queue.ts'
import { utf8Encode } from './encodings.ts'
import { secureRandomBytes } from './key-derivation.ts'
import { DECRYPTION_FAILED, importAesKey, NONCE_BYTES, TAG_BYTES } from './sealed.ts'

// A recording leaves the computer as a row of frames, each sealed for its place in this one object:
//   "TVE1" | sequence number, 4 bytes | nonce, 12 bytes | ciphertext length, 4 bytes | ciphertext and tag
// A frame without content ends the stream, so that a cut one is never taken for whole.

const MEDIA_STREAM_MAGIC = Buffer.from('TVE1', 'latin1')
const MEDIA_FRAME_HEADER_BYTES = 24
export const MEDIA_CHUNK_BYTES = 4 * 1024 * 1024
const MAX_SEQ = 0xffff_ffff
const PIECE_BYTES = 256 * 1024
const SLICE_MS = 4

/** Stands behind the plain file's name on an encrypted object. */
export const ENCRYPTED_MEDIA_EXT = '.tve'

/** The meeting's id, or the share's for shared media. */
export interface MediaReference {
  id: string
  kind: MediaKind
}

type ByteSource = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

/**
 * Yields the frames of a recording while it is being read; the result is the next free sequence number, with
 * which another call can continue a stream that was left open by `writeEnd` false.
 */
export async function* encryptMediaStream(
  key: Uint8Array,
  reference: MediaReference,
  source: ByteSource,
  startSeq = 0,
  writeEnd = true,
): AsyncGenerator<Uint8Array, number, undefined> {
  const aesKey = importAesKey(key)
  const queue = new ByteQueue()
  let seq = checkedStart(startSeq)
  for await (const chunk of source) {
    queue.push(chunk)
    while (queue.length >= MEDIA_CHUNK_BYTES) {
      yield sealFrame(aesKey, reference, seq++, queue.take(MEDIA_CHUNK_BYTES))
    }
  }
  if (queue.length > 0) yield sealFrame(aesKey, reference, seq++, queue.take(queue.length))
  if (writeEnd) yield sealFrame(aesKey, reference, seq++, [])
  return seq
}

/**
 * Yields the recording piece by piece as its frames arrive, cut anywhere. What was yielded is genuine, but only
 * the end of the sequence says that it is complete: whoever must not keep a part of it waits for that.
 */
export async function* decryptMediaStream(
  key: Uint8Array,
  reference: MediaReference,
  source: ByteSource,
  startSeq = 0,
): AsyncGenerator<Uint8Array, number, undefined> {
  const aesKey = importAesKey(key)
  const queue = new ByteQueue()
  let expected = checkedStart(startSeq)
  let ended = false
  for await (const chunk of source) {
    queue.push(chunk)
    while (queue.length >= MEDIA_FRAME_HEADER_BYTES) {
      if (ended) throw new Error('e2ee: TVE1 bytes after the end-of-stream marker')
      // checked before the body arrives: a foreign file fails at once
      const header = readHeader(queue.peek(MEDIA_FRAME_HEADER_BYTES), expected)
      if (queue.length < MEDIA_FRAME_HEADER_BYTES + header.length) break
      queue.take(MEDIA_FRAME_HEADER_BYTES)
      const body = queue.take(header.length - TAG_BYTES)
      const tag = Buffer.concat(queue.take(TAG_BYTES))
      const plaintext = await openFrame(
        aesKey,
        aadMedia(reference.id, reference.kind, expected),
        header.nonce,
        body,
        tag,
      )
      expected++
      if (plaintext.length > 0) yield plaintext
      else ended = true
    }
  }
  if (queue.length > 0) {
    throw new Error(
      ended
        ? 'e2ee: TVE1 bytes after the end-of-stream marker'
        : 'e2ee: TVE1 stream truncated (partial frame at end)',
    )
  }
  if (!ended) throw new Error('e2ee: TVE1 stream truncated (missing end-of-stream marker)')
  return expected
}

function checkedStart(seq: number): number {
  if (!Number.isInteger(seq) || seq < 0 || seq > MAX_SEQ) {
    throw new Error('e2ee: TVE1 startSeq must be a uint32')
  }
  return seq
}

async function sealFrame(
  key: KeyObject,
  { id, kind }: MediaReference,
  seq: number,
  plaintext: Uint8Array[],
): Promise<Uint8Array> {
  if (seq > MAX_SEQ) throw new Error('e2ee: TVE1 seq overflow')
  const nonce = secureRandomBytes(NONCE_BYTES)
  const length = byteLength(plaintext) + TAG_BYTES
  const frame = Buffer.allocUnsafeSlow(MEDIA_FRAME_HEADER_BYTES + length)
  frame.set(MEDIA_STREAM_MAGIC)
  frame.writeUInt32BE(seq, 4)
  frame.set(nonce, 8)
  frame.writeUInt32BE(length, 20)
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(utf8Encode(aadMedia(id, kind, seq)))
  const end = await convert(cipher, plaintext, frame, MEDIA_FRAME_HEADER_BYTES)
  cipher.final()
  frame.set(cipher.getAuthTag(), end)
  return frame
}

function readHeader(header: Buffer, expected: number): { nonce: Uint8Array; length: number } {
  if (!header.subarray(0, 4).equals(MEDIA_STREAM_MAGIC)) {
    throw new Error('e2ee: TVE1 bad magic (not an TVE1 stream)')
  }
  const length = header.readUInt32BE(20)
  if (length < TAG_BYTES || length > MEDIA_CHUNK_BYTES + TAG_BYTES) {
    throw new Error('e2ee: TVE1 invalid frame length')
  }
  const seq = header.readUInt32BE(4)
  if (seq !== expected) {
    throw new Error(`e2ee: TVE1 out-of-order frame (expected seq ${expected}, got ${seq})`)
  }
  return { nonce: header.subarray(8, 20), length }
}

async function openFrame(
  key: KeyObject,
  label: string,
  nonce: Uint8Array,
  body: Uint8Array[],
  tag: Uint8Array,
): Promise<Uint8Array> {
  const plaintext = Buffer.allocUnsafeSlow(byteLength(body))
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
  decipher.setAAD(utf8Encode(label)).setAuthTag(tag)
  await convert(decipher, body, plaintext, 0)
  try {
    decipher.final()
  } catch {
    throw new Error(DECRYPTION_FAILED)
  }
  return plaintext
}

/** With a turn of the main loop after the first piece, and whenever a slice of time is used up. */
async function convert(
  cipher: { update: (data: Uint8Array) => Uint8Array },
  input: Uint8Array[],
  output: Uint8Array,
  start: number,
): Promise<number> {
  let at = start
  let sliceEnd = 0
  for (const piece of input) {
    for (let from = 0; from < piece.length; from += PIECE_BYTES) {
      const converted = cipher.update(piece.subarray(from, from + PIECE_BYTES))
      output.set(converted, at)
      at += converted.length
      freeBytes(converted)
      if (performance.now() < sliceEnd) continue
      await setImmediate()
      sliceEnd = performance.now() + SLICE_MS
    }
  }
  return at
}

/**
 * Gives the memory of a frame or chunk back at once. Left to itself the engine lets about 100 MB of them gather,
 * so whoever streams a long recording to disk calls this once a piece is written.
 */
export function freeBytes(bytes: Uint8Array): void {
  // a view of something larger is not ours to free
  if (bytes.byteLength === bytes.buffer.byteLength) (bytes.buffer as ArrayBuffer).transfer(0)
}

function byteLength(pieces: Uint8Array[]): number {
  return pieces.reduce((sum, piece) => sum + piece.length, 0)
}
