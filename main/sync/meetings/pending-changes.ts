import { isRecord, messageOf } from '../../../common/values.ts'
import { StoredEntries } from '../../basics/stored-entries.ts'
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
  readonly #entries: StoredEntries<PendingChange>

  constructor(path: string) {
    this.#entries = new StoredEntries(path, parseChange, { backup: true, flush: false })
  }

  /** Wait for it before reading. */
  async load(): Promise<void> {
    await this.#entries
      .read()
      .catch(error => console.warn('[Sync] could not read the pending changes:', messageOf(error)))
  }

  get(meetingId: string): PendingChange | undefined {
    return this.#entries.get(meetingId)
  }

  entries(): Array<[meetingId: string, change: PendingChange]> {
    return this.#entries.all()
  }

  /** Times of one meeting only ever rise, whatever the clock does. */
  async mark(
    meetingId: string,
    kind: PendingChange['kind'],
    at: number,
    changes: PartChanges = {},
  ): Promise<PendingChange> {
    await this.load()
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
    this.#entries.set(meetingId, undefined)
    await this.#save()
  }

  /** A full disk must not stop the change itself, least of all a deletion. */
  async #save(): Promise<void> {
    await this.#entries
      .save()
      .catch(error => console.warn('[Sync] could not save the pending changes:', messageOf(error)))
  }
}

function parseChange(stored: unknown): PendingChange | null {
  if (!isRecord(stored) || typeof stored.at !== 'number') return null
  const { kind, at, parts } = stored
  return {
    kind: kind === 'delete' ? 'delete' : 'edit',
    at,
    // an older build didn't say which parts
    parts: isRecord(parts) ? (parts as PartChanges) : { '*': at },
  }
}
