/*
 * Derives, wraps and checks an account's keys with Web Crypto. Password and email address are
 * stretched into one seed, from which `hkdf` draws a login password and a wrapping key. `seal` and
 * `open` share one text form, and the label given to both must be equal or opening fails.
 */
import { sameAddress } from '../../../common/auth.ts'
import {
  AAD_HANDOFF_PREFIX,
  AAD_MK_PASSWORD,
  HKDF_INFO_AUTH,
  HKDF_INFO_ENC,
  HKDF_INFO_MK_FINGERPRINT,
  KDF_SALT_PREFIX,
  MK_CHECK_MESSAGE,
  PBKDF2_ITERATIONS,
} from '../../../common/key-labels.ts'

// The keys of an account as the web site handles them: in the browser only, so that neither the typed password
// nor an end-to-end encrypted master key ever reaches a server.

export type Bytes = Uint8Array<ArrayBuffer>

const utf8 = (text: string): Bytes => new TextEncoder().encode(text)

export function toBase64Url(bytes: ArrayBuffer | Bytes): string {
  const text = btoa(String.fromCharCode(...new Uint8Array(bytes)))
  // The padding carries no information: 32 bytes give 44 characters with one "=", so 43 remain.
  // `atob` accepts the text without it.
  return text.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
}

export function fromBase64Url(text: string): Bytes {
  return Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), char => char.charCodeAt(0))
}

export const newMasterKey = (): Bytes => crypto.getRandomValues(new Uint8Array(32))

/** What the backend knows as the password, and the key that wraps the master key. */
export async function deriveAuthKeys(email: string, password: string) {
  // The salt comes from the address, so it needs no request to the server, but the same password
  // under another address gives other keys.
  const salt = await crypto.subtle.digest('SHA-256', utf8(KDF_SALT_PREFIX + sameAddress(email)))
  const seed = await stretchPassword(password, salt, PBKDF2_ITERATIONS)
  // Different info labels make the two outputs independent: knowing `authPassword` does not help
  // to compute `encKey`.
  return {
    authPassword: toBase64Url(await hkdf(seed, HKDF_INFO_AUTH, 32)),
    encKey: await hkdf(seed, HKDF_INFO_ENC, 32),
  }
}

export async function stretchPassword(
  password: string,
  salt: BufferSource,
  iterations: number,
): Promise<Bytes> {
  const typed = await crypto.subtle.importKey('raw', utf8(password), 'PBKDF2', false, ['deriveBits'])
  const how = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations }
  return new Uint8Array(await crypto.subtle.deriveBits(how, typed, 256))
}

export const wrapForPassword = (encKey: Bytes, masterKey: Bytes) => seal(encKey, masterKey, AAD_MK_PASSWORD)
export const openWithPassword = (encKey: Bytes, wrapped: string) => open(encKey, wrapped, AAD_MK_PASSWORD)
/**
 * With `state` in the label, the wrapped key opens only for the sign-in that has the same `state`.
 */
export const wrapForApp = (kx: Bytes, masterKey: Bytes, state: string) =>
  seal(kx, masterKey, AAD_HANDOFF_PREFIX + state)

export async function fingerprint(masterKey: Bytes): Promise<string> {
  return toBase64Url(await hkdf(masterKey, HKDF_INFO_MK_FINGERPRINT, 16))
}

/** Proves to the application that the key belongs to this user. */
export async function masterKeyCheck(masterKey: Bytes, userId: string): Promise<string> {
  // The master key is the HMAC key and the user id is part of the message, so another key or
  // another user gives a different result.
  const key = await crypto.subtle.importKey('raw', masterKey, { name: 'HMAC', hash: 'SHA-256' }, false, [
    'sign',
  ])
  return toBase64Url(await crypto.subtle.sign('HMAC', key, utf8(MK_CHECK_MESSAGE + userId)))
}

export async function hkdf(secret: Bytes, info: string, length: number): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveBits'])
  const how = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(), info: utf8(info) }
  // `length` counts bytes and `deriveBits` wants bits: 32 becomes 256.
  return new Uint8Array(await crypto.subtle.deriveBits(how, key, length * 8))
}

async function seal(key: Bytes, value: Bytes, label: string): Promise<string> {
  // A fresh value for each call, because AES-GCM loses its protection when a key meets the same iv
  // twice.
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const aes = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt'])
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv, additionalData: utf8(label) }, aes, value)
  // For a 32-byte master key the iv takes 16 characters and the ciphertext with its 16-byte tag
  // 64, so the whole text has 84.
  return `v1.${toBase64Url(iv)}.${toBase64Url(sealed)}`
}

export async function open(key: Bytes, sealed: string, label: string): Promise<Bytes> {
  // A text without a body yields an empty one, which is too short to hold the tag, so `decrypt`
  // rejects. It rejects likewise for a wrong key or label.
  const [, iv = '', body = ''] = sealed.split('.')
  const aes = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt'])
  const how = { name: 'AES-GCM', iv: fromBase64Url(iv), additionalData: utf8(label) }
  return new Uint8Array(await crypto.subtle.decrypt(how, aes, fromBase64Url(body)))
}
