import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, messageOf } from '../../common/values.ts'
import { writePrivateFile } from './private-file.ts'

export function authSessionPath(userData: string): string {
  return join(userData, 'auth-session.bin')
}

/**
 * Keeps the sign-in between starts, in a file of its own. Anything unreadable there means signed out; when it
 * can't be written, the sign-in lasts for this run.
 */
export class SessionFileStorage {
  readonly #file: string
  #values: Map<string, string> | null = null

  constructor(file: string) {
    this.#file = file
  }

  getItem(key: string): string | null {
    return this.#load().get(key) ?? null
  }

  setItem(key: string, value: string): void {
    this.#load().set(key, value)
    this.#save()
  }

  removeItem(key: string): void {
    const values = this.#load()
    if (!values.delete(key)) return
    if (values.size) return this.#save()
    try {
      rmSync(this.#file, { force: true })
    } catch {
      // the session has ended at the backend too, so what is left there opens nothing
    }
  }

  #load(): Map<string, string> {
    this.#values ??= new Map(readTexts(this.#file))
    return this.#values
  }

  #save(): void {
    try {
      writePrivateFile(this.#file, JSON.stringify(Object.fromEntries(this.#load())))
    } catch (error) {
      console.warn('[Auth] failed to persist session:', messageOf(error))
    }
  }
}

function readTexts(file: string): Array<[string, string]> {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
    if (!isRecord(stored)) return []
    return Object.entries(stored).filter((entry): entry is [string, string] => typeof entry[1] === 'string')
  } catch {
    return []
  }
}
