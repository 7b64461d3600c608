import { createHash, createHmac, hkdfSync, pbkdf2, randomBytes } from 'node:crypto'
import { promisify } from 'node:util'
import {
  HKDF_INFO_AUTH,
  HKDF_INFO_ENC,
  HKDF_INFO_MEMORY,
  HKDF_INFO_MEMORY_ID,
  HKDF_INFO_MK_FINGERPRINT,
  HKDF_INFO_SHARE_MEDIA,
  KDF_SALT_PREFIX,
  PBKDF2_ITERATIONS,
} from '../../../common/key-labels.ts'
import { base64UrlDecode, base64UrlEncode } from './encodings.ts'

export const KEY_BYTES = 32
const FINGERPRINT_BYTES = 16
const SHARE_SALT_BYTES = 16

export function secureRandomBytes(length: number): Uint8Array {
  return randomBytes(length)
}

export const newMasterKey = () => secureRandomBytes(KEY_BYTES)
export const newContentKey = () => secureRandomBytes(KEY_BYTES)
export const newShareKey = () => secureRandomBytes(KEY_BYTES)
export const newShareSalt = () => secureRandomBytes(SHARE_SALT_BYTES)

/** Null for a text that is no key. */
export function keyFromText(text = ''): Uint8Array | null {
  try {
    const key = base64UrlDecode(text)
    return key.length === KEY_BYTES ? key : null
  } catch {
    return null
  }
}

export function hkdfSha256(key: Uint8Array, info: string, length = KEY_BYTES): Uint8Array {
  return new Uint8Array(hkdfSync('sha256', key, '', info, length))
}

/** Takes a tenth of a second on a thread of its own, by design: it is what guessing a password costs. */
const stretchPassword = (password: string, salt: Uint8Array): Promise<Uint8Array> =>
  promisify(pbkdf2)(password, salt, PBKDF2_ITERATIONS, KEY_BYTES, 'sha256')

export interface AuthKeys {
  /** What the backend knows as the account's password; the typed one never leaves the computer. */
  authPassword: string
  /** The password key, which wraps the master key and is never sent. */
  encKey: Uint8Array
}

/** The same e-mail and password give the same two values on every client. Call it once a sign-in. */
export async function deriveAuthKeys(email: string, password: string): Promise<AuthKeys> {
  const salt = createHash('sha256')
    .update(KDF_SALT_PREFIX + email.trim().toLowerCase())
    .digest()
  const seed = await stretchPassword(password, salt)
  return {
    authPassword: base64UrlEncode(hkdfSha256(seed, HKDF_INFO_AUTH)),
    encKey: hkdfSha256(seed, HKDF_INFO_ENC),
  }
}

/** Tells master keys apart without giving anything of them away. */
export function masterKeyFingerprint(masterKey: Uint8Array): string {
  return base64UrlEncode(fromMasterKey(masterKey, HKDF_INFO_MK_FINGERPRINT, FINGERPRINT_BYTES))
}

export const deriveMemoryKey = (masterKey: Uint8Array) => fromMasterKey(masterKey, HKDF_INFO_MEMORY)
export const deriveMemoryIdKey = (masterKey: Uint8Array) => fromMasterKey(masterKey, HKDF_INFO_MEMORY_ID)

function fromMasterKey(masterKey: Uint8Array, info: string, length?: number): Uint8Array {
  if (masterKey.length !== KEY_BYTES) throw new Error('e2ee: master key must be 32 bytes')
  return hkdfSha256(masterKey, info, length)
}

/** The id under which the server knows a memory record; the record's own id stays here. */
export function blindRecordId(idKey: Uint8Array, kind: string, id: string): string {
  return createHmac('sha256', idKey).update(`${kind}|${id}`).digest('base64url')
}

export function deriveSharePasswordKey(password: string, salt: Uint8Array): Promise<Uint8Array> {
  return stretchPassword(password, salt)
}

export function deriveShareMediaKey(shareKey: Uint8Array): Uint8Array {
  if (shareKey.length !== KEY_BYTES) throw new Error('e2ee: share key must be 32 bytes')
  return hkdfSha256(shareKey, HKDF_INFO_SHARE_MEDIA)
}
