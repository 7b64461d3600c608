import { isRecord, messageOf } from '../../../common/values.ts'
import { readJsonFile, replaceFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import type { PartChanges } from './part-versions.ts'

export interface PendingChange {
  kind: 'edit' | 'delete'
  /** In milliseconds. */
  at: number
  parts?: PartChanges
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
            const { at, parts } = entry
            const kind = entry.kind === 'delete' ? 'delete' : 'edit'
            // an older build didn't say which parts
            this.#entries.set(id, { kind, at, parts: isRecord(parts) ? (parts as PartChanges) : { '*': at } })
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
  async mark(
    meetingId: string,
    kind: PendingChange['kind'],
    at: number,
    changes: PartChanges = {},
  ): Promise<PendingChange> {
    await this.loaded
    const before = this.get(meetingId)
    // what was changed before a deletion went with it
    const parts: Record<string, number> = before?.kind === 'delete' ? {} : { ...before?.parts }
    for (const [part, time] of Object.entries(changes)) parts[part] = Math.max(time, (parts[part] ?? 0) + 1)
    const entry = { kind, at: Math.max(at, (before?.at ?? 0) + 1), parts: kind === 'delete' ? {} : parts }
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

  /**
   * A full disk must not stop the change itself, least of all a deletion. Every edit waits for this, and offline the
   * file grows, so it isn't read again each time.
   */
  #save(): Promise<void> {
    const write = () =>
      replaceFile(this.#path, JSON.stringify(Object.fromEntries(this.#entries)), {
        mode: 0o600,
        backup: true,
        flush: false,
      })
    return this.#writes
      .run(this.#path, write)
      .catch(error => console.warn('[Sync] could not save the pending changes:', messageOf(error)))
  }
}
