import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { messageOf } from '../common/values.ts'

interface KeyRingEntry {
  getPassword: () => Promise<string | null | undefined>
  setPassword: (value: string) => Promise<unknown>
}

/**
 * Seals small secrets with a key that only the system's key ring holds, so that a copied profile folder is
 * worth nothing. Where there is no key ring, `isAvailable` is false and callers keep their files private.
 */
export class SecureStorage {
  readonly #openEntry: () => Promise<KeyRingEntry>
  #key: Promise<Buffer | null> | undefined

  constructor(openEntry: () => Promise<KeyRingEntry>) {
    this.#openEntry = openEntry
  }

  async isAvailable(): Promise<boolean> {
    return (await this.#loadKey()) !== null
  }

  async seal(text: string): Promise<string> {
    const key = await this.#loadKey()
    if (!key) throw new Error('This system has no secure storage.')
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64url')
  }

  /** Fails when the value was sealed on another system or changed since. */
  async open(sealed: string): Promise<string> {
    const key = await this.#loadKey()
    if (!key) throw new Error('This system has no secure storage.')
    const bytes = Buffer.from(sealed, 'base64url')
    const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
    decipher.setAuthTag(bytes.subarray(12, 28))
    return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8')
  }

  #loadKey(): Promise<Buffer | null> {
    this.#key ??= this.#readKey().catch(error => {
      console.warn('[SecureStorage] not available on this system:', messageOf(error))
      return null
    })
    return this.#key
  }

  async #readKey(): Promise<Buffer> {
    const entry = await this.#openEntry()
    const stored = await entry.getPassword()
    if (stored) return Buffer.from(stored, 'base64url')
    const key = randomBytes(32)
    await entry.setPassword(key.toString('base64url'))
    // some systems take the value and keep nothing; a key that is gone tomorrow loses what it sealed
    if ((await entry.getPassword()) !== key.toString('base64url'))
      throw new Error('the key ring does not keep values')
    return key
  }
}

/** The key ring of macOS, Windows or the Linux desktop. The package is loaded on first use only. */
export async function systemKeyRing(service: string, account: string): Promise<KeyRingEntry> {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  return new AsyncEntry(service, account)
}
