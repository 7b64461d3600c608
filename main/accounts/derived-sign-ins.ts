import { createHash } from 'node:crypto'
import { sameAddress } from '../../common/auth.ts'
import { listOf } from '../../common/values.ts'
import { readPrivateJson, writePrivateFile } from '../basics/private-file.ts'

/** The addresses, as hashes, for which the backend is known to have the derived password and must never get the typed one. */
export class DerivedSignIns {
  readonly #file: string

  constructor(file: string) {
    this.#file = file
  }

  has(email: string): boolean {
    return this.#read().includes(hashOf(email))
  }

  add(email: string): void {
    if (this.has(email)) return
    try {
      writePrivateFile(this.#file, JSON.stringify([...this.#read(), hashOf(email)]))
    } catch (error) {
      console.error('[Auth] this sign-in could not be remembered:', error)
    }
  }

  #read(): unknown[] {
    const stored = readPrivateJson(this.#file)
    return listOf(stored)
  }
}

const hashOf = (email: string) => createHash('sha256').update(sameAddress(email)).digest('base64url')
