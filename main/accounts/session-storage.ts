import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, messageOf, parseJson } from '../../common/values.ts'
import { readPrivateJson, writePrivateFile } from '../basics/private-file.ts'

export function authSessionPath(userData: string): string {
  return join(userData, 'auth-session.bin')
}

/** A stored sign-in has this name. */
const NAME = 'pellwyn-auth'

/**
 * Keeps the sign-in between starts, in a file of its own. Anything unreadable there means signed out; when it
 * can't be written, the sign-in lasts for this run. One made with another backend waits there for the next start with
 * that one. Older versions know only the top level, which is the sign-in that was used last.
 */
export class SessionFileStorage {
  readonly #file: string
  readonly #backendId: string
  /** By backend. */
  #sessions: Map<string, unknown> | undefined

  constructor(file: string, backendId: string) {
    this.#file = file
    this.#backendId = backendId
  }

  read(): string | null {
    const session = this.#load().get(this.#backendId)
    return typeof session === 'string' ? session : null
  }

  write(session: string): void {
    this.#load().set(this.#backendId, session)
    this.#save()
  }

  remove(): void {
    if (!this.#load().delete(this.#backendId)) return
    if (this.#load().size > 0) return this.#save()
    try {
      rmSync(this.#file, { force: true })
    } catch {
      // the session has ended at the backend too, so what is left there opens nothing
    }
  }

  #load(): Map<string, unknown> {
    if (this.#sessions) return this.#sessions
    const { backend = this.#backendId, others, [NAME]: last } = fieldsOf(readPrivateJson(this.#file))
    this.#sessions = new Map(
      Object.entries(fieldsOf(parseJson(String(others)))).map(([id, values]) => [id, fieldsOf(values)[NAME]]),
    )
    if (last !== undefined) this.#sessions.set(String(backend), last)
    return this.#sessions
  }

  #save(): void {
    const { [this.#backendId]: own, ...others } = Object.fromEntries(
      [...this.#load()].map(([id, session]) => [id, { [NAME]: session }]),
    )
    const kept = Object.keys(others).length > 0 && { others: JSON.stringify(others) }
    try {
      writePrivateFile(this.#file, JSON.stringify({ ...own, backend: this.#backendId, ...kept }))
    } catch (error) {
      console.warn('[Auth] failed to persist session:', messageOf(error))
    }
  }
}
