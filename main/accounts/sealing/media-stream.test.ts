/*
 * Seals recordings with `encryptMediaStream`, opens them with `decryptMediaStream` and checks what
 * comes back or which error is thrown. Both directions run through `collect`, which drains a
 * generator and keeps its chunks, their joined bytes and the returned sequence number. Round trips
 * and continued streams come first; after them genuine frames are damaged, moved or cut and must
 * be refused.
 */
import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import {
  decryptMediaStream,
  encryptMediaStream,
  MEDIA_CHUNK_BYTES,
  type MediaReference,
} from './media-stream.ts'

const KEY = randomBytes(32)
const AUDIO: MediaReference = { id: 'm1', kind: 'audio' }
/**
 * A header of 24 bytes and a tag of 16, with no ciphertext between them.
 */
const MARKER_BYTES = 40

/**
 * Calls `next` by hand because `for await` drops a generator's return value, which here is the
 * next free sequence number.
 */
async function collect(stream: AsyncGenerator<Uint8Array, number>) {
  const chunks: Uint8Array[] = []
  for (;;) {
    const { done, value } = await stream.next()
    if (done) return { chunks, bytes: Buffer.concat(chunks), next: value }
    chunks.push(value)
  }
}

function cut(bytes: Uint8Array, size: number): Uint8Array[] {
  const pieces: Uint8Array[] = []
  for (let from = 0; from < bytes.length; from += size) pieces.push(bytes.subarray(from, from + size))
  return pieces
}

const seal = (bytes: Uint8Array, startSeq?: number) =>
  collect(encryptMediaStream(KEY, AUDIO, [bytes], startSeq))
const open = (pieces: Uint8Array[], reference = AUDIO, startSeq?: number) =>
  collect(decryptMediaStream(KEY, reference, pieces, startSeq))

test.each<[size: number, frames: number[]]>([
  [0, []],
  [1, [1]],
  [MEDIA_CHUNK_BYTES, [MEDIA_CHUNK_BYTES]],
  [MEDIA_CHUNK_BYTES + 1, [MEDIA_CHUNK_BYTES, 1]],
])('%i bytes, however they are cut', async (size, frames) => {
  const plain = randomBytes(size)
  for (const pieces of [[plain], cut(plain, 70_001), [new Uint8Array(0), ...cut(plain, 5 * 2 ** 20)]]) {
    const sealed = await collect(encryptMediaStream(KEY, AUDIO, pieces))
    expect(sealed.chunks.map(frame => frame.length)).toEqual([...frames.map(n => n + 40), MARKER_BYTES])
    // The marker uses up a number too: two content frames take 0 and 1, the marker takes 2, and 3
    // comes back.
    expect(sealed.next).toBe(frames.length + 1)
    for (const way of [sealed.chunks, [sealed.bytes], cut(sealed.bytes, 99_991)]) {
      const opened = await open(way)
      expect(opened.bytes.equals(plain)).toBe(true)
      expect(opened.next).toBe(frames.length + 1)
    }
  }
})

test('a stream can be continued, and opens only from its own start', async () => {
  // Left open: 'one' takes number 7 and `next` is 8, so the second call writes 'two' as 8 and the
  // marker as 9.
  const first = await collect(encryptMediaStream(KEY, AUDIO, [Buffer.from('one')], 7, false))
  const second = await seal(Buffer.from('two'), first.next)
  const whole = [...first.chunks, ...second.chunks]
  expect((await open(whole, AUDIO, 7)).bytes.toString()).toBe('onetwo')
  await expect(open(whole)).rejects.toThrow('out-of-order frame (expected seq 0, got 7)')
  for (const wrong of [-1, 1.5, 2 ** 32]) {
    await expect(seal(KEY, wrong)).rejects.toThrow('startSeq must be a uint32')
    await expect(open(whole, AUDIO, wrong)).rejects.toThrow('startSeq must be a uint32')
  }
  // The start itself is allowed and the content frame takes this last number; the marker would
  // need 2 ** 32, which four bytes can't hold.
  await expect(seal(KEY, 2 ** 32 - 1)).rejects.toThrow('seq overflow')
})

test('a stream that was changed, cut, reordered or moved is refused', async () => {
  const { chunks, bytes } = await seal(randomBytes(MEDIA_CHUNK_BYTES + 100))
  const [full, rest, marker] = chunks as [Uint8Array, Uint8Array, Uint8Array]
  const changed = (at: number, xor = 1) => {
    const copy = Buffer.from(bytes)
    copy[at] = (copy[at] ?? 0) ^ xor
    return [copy]
  }
  // Offset 12 lies in the nonce (bytes 8 to 19), 1000 in the ciphertext, `full.length - 1` in the
  // tag. A single byte after the marker is too short for a header and is caught when the source
  // ends, a second marker already inside the loop.
  const cases: Array<[pieces: Uint8Array[], message: string, reference?: MediaReference]> = [
    [[rest, full, marker], 'out-of-order frame (expected seq 0, got 1)'],
    [changed(0), 'bad magic'],
    [changed(12), 'decryption failed'],
    [changed(1000), 'decryption failed'],
    [changed(full.length - 1), 'decryption failed'],
    [[bytes], 'decryption failed', { ...AUDIO, id: 'm2' }],
    [[bytes], 'decryption failed', { ...AUDIO, kind: 'video' }],
    [[full, rest.subarray(0, 60)], 'truncated (partial frame at end)'],
    [[full, rest], 'truncated (missing end-of-stream marker)'],
    [[], 'truncated (missing end-of-stream marker)'],
    [[bytes, Buffer.from([0])], 'bytes after the end-of-stream marker'],
    [[bytes, marker], 'bytes after the end-of-stream marker'],
  ]
  for (const [pieces, message, reference] of cases) {
    await expect(open(pieces, reference)).rejects.toThrow(message)
  }
})

test('a wrong length is refused before the body arrives', async () => {
  const header = Buffer.from((await seal(KEY)).bytes.subarray(0, 24))
  // One below a lone tag, and one above a full chunk with its tag.
  for (const length of [15, MEDIA_CHUNK_BYTES + 17]) {
    header.writeUInt32BE(length, 20)
    // Throws when asked for a second piece, so the expected message proves that the header alone
    // was enough.
    const endless = (async function* () {
      yield header
      throw new Error('read on')
    })()
    await expect(collect(decryptMediaStream(KEY, AUDIO, endless))).rejects.toThrow('invalid frame length')
  }
})
