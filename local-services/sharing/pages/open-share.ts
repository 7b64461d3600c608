/*
 * Decrypts the parts of a share in the browser: the wrapped share key, the JSON payload and the
 * media. Where a password guards the share, `unwrapShareKey` comes first, and the key it yields
 * opens the other two.
 */
import {
  aadMedia,
  aadShare,
  aadSharePassword,
  HKDF_INFO_SHARE_MEDIA,
  type MediaKind,
} from '../../../common/key-labels.ts'
import type { SharePasswordWrap } from '../../../common/share.ts'
import { type Bytes, fromBase64Url, hkdf, open, stretchPassword } from '../../accounts/pages/web-keys.ts'

const FRAME_HEADER_BYTES = 24
/** The envelope names the rounds, and a hostile one could keep the browser busy for hours. */
const MAX_ITERATIONS = 5_000_000

const utf8 = (text: string) => new TextEncoder().encode(text)

export async function unwrapShareKey(
  shareId: string,
  { salt, iter, wrapped_sk }: SharePasswordWrap,
  password: string,
): Promise<Bytes> {
  // Capping the rounds yields a different key, so an envelope that asks for more than the limit
  // fails to open.
  const key = await stretchPassword(password, fromBase64Url(salt), Math.min(iter, MAX_ITERATIONS))
  return open(key, wrapped_sk, aadSharePassword(shareId))
}

export async function openPayload(shareId: string, key: Bytes, sealed: string): Promise<unknown> {
  return JSON.parse(new TextDecoder().decode(await open(key, sealed, aadShare(shareId))))
}

/** Fails unless the stream ends with its empty frame. */
export async function openMedia(
  shareId: string,
  shareKey: Bytes,
  kind: MediaKind,
  object: ArrayBuffer,
): Promise<Blob> {
  const key = await crypto.subtle.importKey(
    'raw',
    await hkdf(shareKey, HKDF_INFO_SHARE_MEDIA, 32),
    'AES-GCM',
    false,
    ['decrypt'],
  )
  const pieces: ArrayBuffer[] = []
  for (let at = 0; ; ) {
    // A frame holds a 12-byte IV at offset 8, the big-endian ciphertext length at 20 and the
    // ciphertext from 24. With a length of 1,000 the next frame starts 1,024 bytes on. If the
    // stream is cut before its empty frame, this read passes the end of the buffer and throws.
    const length = new DataView(object).getUint32(at + 20)
    // The count of pieces so far goes into the label, which ties each frame to its position.
    const how = {
      name: 'AES-GCM',
      iv: new Uint8Array(object, at + 8, 12),
      additionalData: utf8(aadMedia(shareId, kind, pieces.length)),
    }
    const piece = await crypto.subtle.decrypt(
      how,
      key,
      new Uint8Array(object, at + FRAME_HEADER_BYTES, length),
    )
    if (piece.byteLength === 0) return new Blob(pieces)
    pieces.push(piece)
    at += FRAME_HEADER_BYTES + length
  }
}
