import { existsSync } from 'node:fs'
import { readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, isText } from '../../../common/values.ts'
import type { SecureStorage } from '../../../platform/secure-storage.ts'
import { checkedAccountId } from '../../basics/account-scope.ts'
import { readJsonFile, replaceFile, replaceJsonFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { base64UrlEncode } from '../sealing/encodings.ts'
import { KEY_BYTES, keyFromText } from '../sealing/key-derivation.ts'
import type { UserKeysRow } from './keys-row.ts'

/** A keys row on its way to the backend, as it will be stored there. */
export interface PendingUserKeys extends UserKeysRow {
  /** The key service has no copy of the key yet; without one a "standard" row must not be stored. */
  needs_escrow?: true
}

/** No copies beside these files: a removed key has to be gone. */
const PRIVATE = { mode: 0o600 }

/**
 * What the key service keeps of each account on this computer, in files that only the user can read. The master
 * key is sealed by the system's key ring where there is one.
 */
export class KeyFiles {
  readonly #folder: string
  readonly #secureStorage: Pick<SecureStorage, 'isAvailable' | 'seal' | 'open'>
  readonly #order = new KeyedLock()

  constructor(folder: string, secureStorage: Pick<SecureStorage, 'isAvailable' | 'seal' | 'open'>) {
    this.#folder = folder
    this.#secureStorage = secureStorage
  }

  /** Null when there is none, or none that can be read any more. */
  readMasterKey(userId: string): Promise<Uint8Array | null> {
    return this.#order.run(userId, () => this.#readMasterKey(userId))
  }

  writeMasterKey(userId: string, key: Uint8Array): Promise<void> {
    return this.#order.run(userId, async () => {
      const sealed = await this.#secureStorage.isAvailable()
      const content = sealed ? await this.#secureStorage.seal(base64UrlEncode(key)) : key
      await replaceFile(this.#masterKey(userId), content, PRIVATE)
    })
  }

  /** Puts that key out of use without destroying it; a file that holds another key by now stays. */
  setMasterKeyAside(userId: string, key: Uint8Array): Promise<void> {
    return this.#order.run(userId, async () => {
      const stored = await this.#readMasterKey(userId)
      if (!stored || Buffer.compare(stored, key) !== 0) return
      const file = this.#masterKey(userId)
      await rename(file, `${file}.mismatch-${Date.now()}`)
    })
  }

  hasPendingKeys(userId: string): boolean {
    return existsSync(this.#pendingKeys(userId))
  }

  readPendingKeys(userId: string): Promise<PendingUserKeys | null> {
    const isPending = (value: unknown): value is PendingUserKeys =>
      isRecord(value) && value.user_id === userId
    return readJsonFile(this.#pendingKeys(userId), isPending)
  }

  writePendingKeys(pending: PendingUserKeys): Promise<void> {
    return replaceJsonFile(this.#pendingKeys(pending.user_id), pending, PRIVATE)
  }

  deletePendingKeys(userId: string): Promise<void> {
    return rm(this.#pendingKeys(userId), { force: true })
  }

  /** Remembers on disk that mode "e2ee" is being turned on, or with null that this has ended. */
  async markOptIn(userId: string, stage: 'writing' | 'rc-written' | null): Promise<void> {
    const file = this.#optIn(userId)
    if (!stage) return rm(file, { force: true })
    await replaceJsonFile(file, { stage, at: new Date().toISOString() }, PRIVATE)
  }

  isOptInMarked(userId: string): boolean {
    return existsSync(this.#optIn(userId))
  }

  /** The fingerprint of the key with which the account was zero-access on this computer; null when it never was. */
  async readZeroAccessKey(userId: string): Promise<string | null> {
    const isNote = (value: unknown): value is { mkFp: string } => isRecord(value) && isText(value.mkFp)
    return (await readJsonFile(this.#zeroAccess(userId), isNote))?.mkFp ?? null
  }

  writeZeroAccessKey(userId: string, mkFp: string): Promise<void> {
    return replaceJsonFile(this.#zeroAccess(userId), { mkFp }, PRIVATE)
  }

  /** The key service has that key, because the user gave it back. */
  forgetZeroAccessKey(userId: string): Promise<void> {
    return rm(this.#zeroAccess(userId), { force: true })
  }

  async #readMasterKey(userId: string): Promise<Uint8Array | null> {
    try {
      const content = await readFile(this.#masterKey(userId))
      if (content.length === KEY_BYTES) return content
      return keyFromText(await this.#secureStorage.open(content.toString('utf8')))
    } catch {
      return null
    }
  }

  #masterKey = (userId: string) => join(this.#folder, `mk-${checkedAccountId(userId)}.bin`)
  #pendingKeys = (userId: string) => join(this.#folder, `pending-user-keys-${checkedAccountId(userId)}.json`)
  #zeroAccess = (userId: string) => join(this.#folder, `zero-access-${checkedAccountId(userId)}.json`)
  #optIn = (userId: string) => join(this.#folder, `optin-${checkedAccountId(userId)}.json`)
}
