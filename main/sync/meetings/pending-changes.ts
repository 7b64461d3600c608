import { isRecord, messageOf } from '../../../common/values.ts'
import { readJsonFile, replaceFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'

export interface PendingChange {
  kind: 'edit' | 'delete'
  /** In milliseconds; only a row that is newer than this replaces the change. */
  at: number
}

/**
 * The meetings of one account whose latest change the cloud hasn't confirmed. An entry is on disk before its
 * change is, so quitting, a crash, locked keys or a long time offline delay a push but never lose it.
 */
export class PendingChanges {
  readonly #path: string
  readonly #writes = new KeyedLock()
  readonly #entries = new Map<string, PendingChange>()
  /** Wait for it before reading. */
  readonly loaded: Promise<void>

  constructor(path: string) {
    this.#path = path
    this.loaded = readJsonFile(path, isRecord).then(
      stored => {
        for (const [id, entry] of Object.entries(stored ?? {})) {
          if (isRecord(entry) && typeof entry.at === 'number') {
            this.#entries.set(id, { kind: entry.kind === 'delete' ? 'delete' : 'edit', at: entry.at })
          }
        }
      },
      error => console.warn('[Sync] could not read the pending changes:', messageOf(error)),
    )
  }

  get(meetingId: string): PendingChange | undefined {
    return this.#entries.get(meetingId)
  }

  entries(): Array<[meetingId: string, change: PendingChange]> {
    return [...this.#entries]
  }

  /** Times of one meeting only ever rise, whatever the clock does. */
  async mark(meetingId: string, kind: PendingChange['kind'], at: number): Promise<PendingChange> {
    await this.loaded
    const entry = { kind, at: Math.max(at, (this.get(meetingId)?.at ?? 0) + 1) }
    this.#entries.set(meetingId, entry)
    await this.#save()
    return entry
  }

  /** Does nothing when the meeting has changed again since. */
  async clear(meetingId: string, entry: PendingChange | undefined): Promise<void> {
    if (!entry || this.get(meetingId) !== entry) return
    this.#entries.delete(meetingId)
    await this.#save()
  }

  /** A full disk must not stop the change itself, least of all a deletion. */
  #save(): Promise<void> {
    const write = () =>
      replaceFile(this.#path, JSON.stringify(Object.fromEntries(this.#entries)), {
        mode: 0o600,
        flush: false,
      })
    return this.#writes
      .run(this.#path, write)
      .catch(error => console.warn('[Sync] could not save the pending changes:', messageOf(error)))
  }
}
