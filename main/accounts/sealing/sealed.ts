/*
 * Seals values with AES-256-GCM into short texts and opens them again. Sealing draws a nonce,
 * encrypts under a label and joins version, nonce and ciphertext with dots; opening parses that
 * text strictly before it decrypts. Keys, JSON and memory records are layers over these two steps,
 * each adding its own checks, while `sealJson` drives the cipher itself to work in slices. The
 * label is authenticated but not stored, so the opener has to supply exactly the one used for
 * sealing.
 */
import { createCipheriv, createDecipheriv, createSecretKey, type KeyObject } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { jsonSlices } from '../../../common/json-slices.ts'
import { aadMemoryRecord } from '../../../common/key-labels.ts'
import { base64UrlDecode, base64UrlEncode, utf8Decode, utf8Encode } from './encodings.ts'
import { KEY_BYTES, secureRandomBytes } from './key-derivation.ts'

export const NONCE_BYTES = 12
export const TAG_BYTES = 16
/**
 * Counts the JSON in UTF-8 before sealing. A record at the limit becomes 2,796,244 characters,
 * since the tag, base64url and a prefix of 20 are added.
 */
export const MEMORY_RECORD_MAX_BYTES = 2 * 1024 * 1024
/**
 * One text for all causes, because a failed GCM tag doesn't tell which of them it was.
 */
export const DECRYPTION_FAILED = 'e2ee: decryption failed (wrong key, wrong AAD, or tampered ciphertext)'
const SEALED_VERSION = 'v1'

/**
 * "v1.", the nonce, "." and the ciphertext with its tag. Every value that leaves the computer travels as one.
 * The label that it was sealed with is not in the text: only who knows what the value is for can open it.
 */
export type SealedString = string

export function importAesKey(key: Uint8Array): KeyObject {
  if (key.length !== KEY_BYTES) throw new Error('e2ee: key must be 32 bytes')
  return createSecretKey(key)
}

/**
 * The caller must bring a fresh nonce for each call with the same key. The result is the
 * ciphertext with the tag behind it, as `aesGcmDecrypt` expects.
 */
export function aesGcmEncrypt(
  key: KeyObject,
  nonce: Uint8Array,
  plaintext: Uint8Array,
  label: string,
): Buffer {
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(utf8Encode(label))
  // The tag exists only after `final`, so the order of these calls matters.
  return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()])
}

export function aesGcmDecrypt(
  key: KeyObject,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  label: string,
): Buffer {
  // Needs at least the 16 bytes of a tag, otherwise this is negative and `subarray` counts from
  // the end; `parseSealed` refuses shorter input beforehand.
  const body = ciphertext.length - TAG_BYTES
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
    decipher.setAAD(utf8Encode(label)).setAuthTag(ciphertext.subarray(body))
    // `update` returns plaintext that isn't verified yet. `final` throws when the tag doesn't
    // match, so nothing unverified leaves this function.
    return Buffer.concat([decipher.update(ciphertext.subarray(0, body)), decipher.final()])
  } catch {
    throw new Error(DECRYPTION_FAILED)
  }
}

export async function sealBytes(
  key: Uint8Array,
  plaintext: Uint8Array,
  label: string,
): Promise<SealedString> {
  const nonce = secureRandomBytes(NONCE_BYTES)
  return sealedString(nonce, aesGcmEncrypt(importAesKey(key), nonce, plaintext, label))
}

function sealedString(nonce: Uint8Array, ciphertext: Uint8Array): SealedString {
  return `${SEALED_VERSION}.${base64UrlEncode(nonce)}.${base64UrlEncode(ciphertext)}`
}

export async function openSealedBytes(
  key: Uint8Array,
  sealed: SealedString,
  label: string,
): Promise<Uint8Array> {
  const { nonce, ciphertext } = parseSealed(sealed)
  return aesGcmDecrypt(importAesKey(key), nonce, ciphertext, label)
}

function parseSealed(sealed: SealedString): { nonce: Uint8Array; ciphertext: Uint8Array } {
  const parts = sealed.split('.')
  const [version, nonceText = '', ciphertextText = ''] = parts
  // The count is checked too, since the destructuring above would silently ignore a fourth part.
  if (parts.length !== 3 || version !== SEALED_VERSION) {
    throw new Error('e2ee: unsupported wire format (expected "v1.<nonce>.<ct>")')
  }
  const nonce = base64UrlDecode(nonceText)
  if (nonce.length !== NONCE_BYTES) throw new Error('e2ee: invalid nonce length')
  const ciphertext = base64UrlDecode(ciphertextText)
  // Exactly 16 bytes is valid: that is a sealed empty value.
  if (ciphertext.length < TAG_BYTES) throw new Error('e2ee: ciphertext shorter than GCM tag')
  return { nonce, ciphertext }
}

export async function wrapKey(
  wrappingKey: Uint8Array,
  key: Uint8Array,
  label: string,
): Promise<SealedString> {
  if (key.length !== KEY_BYTES) throw new Error('e2ee: wrapped key must be 32 bytes')
  return sealBytes(wrappingKey, key, label)
}

export async function unwrapKey(
  wrappingKey: Uint8Array,
  sealed: SealedString,
  label: string,
): Promise<Uint8Array> {
  // A genuine seal may still hold something other than a key, hence the length check after
  // decryption.
  const key = await openSealedBytes(wrappingKey, sealed, label)
  if (key.length !== KEY_BYTES) throw new Error('e2ee: unwrapped key is not 32 bytes')
  return key
}

/** In slices, since the value may be the transcript of hours. */
export async function sealJson(key: Uint8Array, value: unknown, label: string): Promise<SealedString> {
  const nonce = secureRandomBytes(NONCE_BYTES)
  const cipher = createCipheriv('aes-256-gcm', importAesKey(key), nonce).setAAD(utf8Encode(label))
  const slices: Uint8Array[] = []
  for (const slice of jsonSlices(value)) {
    slices.push(cipher.update(slice, 'utf8'))
    // Lets other work on the main thread run between slices. The cipher carries its state along,
    // so the result is the same as from one pass.
    await setImmediate()
  }
  const sealed = sealedString(nonce, Buffer.concat([...slices, cipher.final(), cipher.getAuthTag()]))
  // the request that carries it copies it twice more
  await setImmediate()
  return sealed
}

/**
 * Decrypts and parses in one go, unlike `sealJson`. `T` is the caller's claim and isn't checked; a
 * genuine value that isn't JSON fails with the error of `JSON.parse`.
 */
export async function openSealedJson<T = unknown>(
  key: Uint8Array,
  sealed: SealedString,
  label: string,
): Promise<T> {
  return JSON.parse(utf8Decode(await openSealedBytes(key, sealed, label)))
}

/** `wireId` is the id under which the server keeps the record, see `blindRecordId`. */
export async function sealMemoryRecord(
  memoryKey: Uint8Array,
  kind: string,
  wireId: string,
  body: unknown,
): Promise<SealedString> {
  // Built first, so a bad kind or an empty id is refused before the body is turned into JSON.
  const label = aadMemoryRecord(kind, wireId)
  const bytes = utf8Encode(jsonOf(body))
  if (bytes.length > MEMORY_RECORD_MAX_BYTES) throw new Error('e2ee: memory record too large')
  return sealBytes(memoryKey, bytes, label)
}

export async function openMemoryRecord<T = unknown>(
  memoryKey: Uint8Array,
  kind: string,
  wireId: string,
  sealed: SealedString,
): Promise<T> {
  return openSealedJson(memoryKey, sealed, aadMemoryRecord(kind, wireId))
}

function jsonOf(body: unknown): string {
  try {
    // Gives `undefined` for `undefined`, functions and symbols, and throws for circular values and
    // BigInts; both ways lead to the error at the end. `null` is fine and becomes "null".
    const text = JSON.stringify(body)
    if (text !== undefined) return text
  } catch {
    // a circular value has no JSON form either
  }
  throw new Error('e2ee: memory record payload is not JSON')
}
