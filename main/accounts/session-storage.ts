import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, messageOf, parseJson } from '../../common/values.ts'
import { readPrivateJson, writePrivateFile } from '../basics/private-file.ts'

export function authSessionPath(userData: string): string {
  return join(userData, 'auth-session.bin')
}

type Values = Record<string, string>

/**
 * Keeps the sign-in between starts, in a file of its own. Anything unreadable there means signed out; when it
 * can't be written, the sign-in lasts for this run. One made with another backend waits there for the next start with
 * that one. Older versions know only the top level, which is the sign-in that was used last.
 */
export class SessionFileStorage {
  readonly #file: string
  readonly #backendId: string
  #values: Values | null = null
  #others: Record<string, Values> = {}

  constructor(file: string, backendId: string) {
    this.#file = file
    this.#backendId = backendId
  }

  getItem(key: string): string | null {
    return this.#load()[key] ?? null
  }

  setItem(key: string, value: string): void {
    this.#load()[key] = value
    this.#save()
  }

  removeItem(key: string): void {
    const values = this.#load()
    if (!Object.hasOwn(values, key)) return
    delete values[key]
    if (Object.keys({ ...values, ...this.#others }).length) return this.#save()
    try {
      rmSync(this.#file, { force: true })
    } catch {
      // the session has ended at the backend too, so what is left there opens nothing
    }
  }

  #load(): Values {
    if (this.#values) return this.#values
    const { backend = this.#backendId, others = '{}', ...last } = textsOf(readPrivateJson(this.#file))
    const all = { ...textsByName(others), ...(Object.keys(last).length ? { [backend]: last } : {}) }
    const { [this.#backendId]: own = {}, ...rest } = all
    this.#others = rest
    this.#values = own
    return own
  }

  #save(): void {
    const others = Object.keys(this.#others).length ? { others: JSON.stringify(this.#others) } : {}
    try {
      writePrivateFile(this.#file, JSON.stringify({ ...this.#load(), backend: this.#backendId, ...others }))
    } catch (error) {
      console.warn('[Auth] failed to persist session:', messageOf(error))
    }
  }
}

function textsByName(text: string): Record<string, Values> {
  const stored = parseJson(text)
  if (!isRecord(stored)) return {}
  return Object.fromEntries(Object.entries(stored).map(([name, values]) => [name, textsOf(values)]))
}

function textsOf(stored: unknown): Values {
  if (!isRecord(stored)) return {}
  return Object.fromEntries(
    Object.entries(stored).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  )
}
