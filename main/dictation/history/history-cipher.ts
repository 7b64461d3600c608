import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { SecureStorage } from '../../../platform/secure-storage.ts'
import { replaceFile } from '../../basics/atomic-file.ts'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** AES-256-GCM: nonce, ciphertext, tag. */
export class HistoryCipher {
  readonly #key: Uint8Array

  constructor(key: Uint8Array) {
    if (key.length !== KEY_BYTES) throw new Error('history key must be 32 bytes')
    this.#key = key
  }

  encrypt(plain: Uint8Array): Buffer {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', this.#key, nonce)
    return Buffer.concat([nonce, cipher.update(plain), cipher.final(), cipher.getAuthTag()])
  }

  decrypt(sealed: Uint8Array): Buffer {
    const decipher = createDecipheriv('aes-256-gcm', this.#key, sealed.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    })
    decipher.setAuthTag(sealed.subarray(-TAG_BYTES))
    return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()])
  }
}

/** The installation's key, made on first use. Null where the system has no secure storage. */
export async function loadHistoryCipher(
  keyFile: string,
  storage: SecureStorage,
): Promise<HistoryCipher | null> {
  if (!(await storage.isAvailable())) return null
  if (!existsSync(keyFile)) {
    const sealed = await storage.seal(randomBytes(KEY_BYTES).toString('base64'))
    await replaceFile(keyFile, sealed, { mode: 0o600 })
  }
  return new HistoryCipher(Buffer.from(await storage.open(await readFile(keyFile, 'utf8')), 'base64'))
}
