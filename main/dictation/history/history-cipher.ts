/*
 * Seals and opens bytes with a key that belongs to the installation. The key lies in a file,
 * itself sealed by the system's secure storage, so loading it takes both.
 */
import { type KeyObject, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { SecureStorage } from '../../../platform/secure-storage.ts'
import { KEY_BYTES } from '../../accounts/sealing/key-derivation.ts'
import { aesGcmDecrypt, aesGcmEncrypt, importAesKey, NONCE_BYTES } from '../../accounts/sealing/sealed.ts'
import { replaceFile } from '../../basics/atomic-file.ts'

/** AES-256-GCM: nonce, ciphertext, tag. */
export class HistoryCipher {
  readonly #key: KeyObject

  constructor(key: Uint8Array) {
    this.#key = importAesKey(key)
  }

  encrypt(plain: Uint8Array): Buffer {
    // Fresh for each message, since GCM loses its protection when a nonce repeats under one key.
    // It is put in front because decrypt needs it.
    const nonce = randomBytes(NONCE_BYTES)
    return Buffer.concat([nonce, aesGcmEncrypt(this.#key, nonce, plain, '')])
  }

  decrypt(sealed: Uint8Array): Buffer {
    return aesGcmDecrypt(this.#key, sealed.subarray(0, NONCE_BYTES), sealed.subarray(NONCE_BYTES), '')
  }
}

/** The installation's key, made on first use. Null where the system has no secure storage. */
export async function loadHistoryCipher(
  keyFile: string,
  storage: SecureStorage,
): Promise<HistoryCipher | null> {
  // Asked first, so no key file is made where nothing could seal it.
  if (!(await storage.isAvailable())) return null
  if (!existsSync(keyFile)) {
    // Sealed as base64 text, which is turned back into bytes after opening.
    const sealed = await storage.seal(randomBytes(KEY_BYTES).toString('base64'))
    await replaceFile(keyFile, sealed, { mode: 0o600 })
  }
  return new HistoryCipher(Buffer.from(await storage.open(await readFile(keyFile, 'utf8')), 'base64'))
}
