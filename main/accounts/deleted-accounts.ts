import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'

/** Files of an account lie at most this deep in the user-data folder. */
const DEPTH = 3
/** The browser's own profile. */
const SKIPPED = ['windows']

/** A short one would be part of other names. */
const isAccountId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{16,128}$/.test(id)
const isIdList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isAccountId)

/**
 * Removes what an account kept in the user-data folder, all of which has the account's id in its name. Meeting folders
 * don't, and stay. Services may still write while they let go of the account, so the next start removes the rest.
 */
export class DeletedAccounts {
  readonly #folder: string
  readonly #file: string

  constructor(userData: string) {
    this.#folder = userData
    this.#file = join(userData, 'deleted-accounts.json')
  }

  /** Call it once the account is signed out. */
  async remove(userId: string): Promise<void> {
    if (!isAccountId(userId)) return
    const noted = changeJsonFile(this.#file, isIdList, ids => [...new Set(ids).add(userId)])
    // on a full disk they go all the same, which makes room
    await this.#removeFilesOf(await noted.catch(() => [userId]), this.#folder)
  }

  async finish(): Promise<void> {
    const ids = await readJsonFile(this.#file, isIdList)
    if (!ids) return
    await this.#removeFilesOf(ids, this.#folder)
    await rm(this.#file, { force: true })
  }

  async #removeFilesOf(ids: readonly string[], folder: string, depth = 1): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name)
      if (ids.some(id => entry.name.includes(id))) await rm(path, { recursive: true, force: true })
      else if (entry.isDirectory() && depth < DEPTH && !SKIPPED.includes(entry.name))
        await this.#removeFilesOf(ids, path, depth + 1)
    }
  }
}
