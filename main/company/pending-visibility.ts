import { join } from 'node:path'
import { isCategoryId } from '../../common/company/ids.ts'
import { count, list, text } from '../../common/company/readers.ts'
import { normalizeVisibilityChoice, type VisibilityChoice } from '../../common/company/visibility.ts'
import { fieldsOf, isRecord } from '../../common/values.ts'
import { logError } from '../basics/error-log.ts'
import { StoredEntries } from '../basics/stored-entries.ts'

export interface PendingVisibilityEntry {
  userId: string
  choice: VisibilityChoice
  /** When it was queued. */
  at: number
  /**
   * `choice` only stands in: for the member's default or, of a merged meeting, for what its parts have in common.
   * `promised` is the default that the pages showed, which may have changed elsewhere since they read it.
   */
  undecided?: { mergedFrom: string[]; promised?: VisibilityChoice }
  /** The restricted category that a merged meeting takes over. */
  category?: string
}

/** The choices that wait for their meeting to reach the backend, for every account of this computer. */
export class PendingVisibilityFile {
  readonly #entries: StoredEntries<PendingVisibilityEntry>
  readonly #onChange: (meetingId: string) => void

  constructor(userData: string, onChange: (meetingId: string) => void = () => {}) {
    this.#entries = new StoredEntries(join(userData, 'pending-visibility.json'), parseEntry)
    this.#onChange = onChange
  }

  /** One account's entries by meeting id. */
  async of(userId: string | null): Promise<Map<string, PendingVisibilityEntry>> {
    const entries = await this.#load()
    return new Map(entries.all().filter(([, entry]) => entry.userId === userId))
  }

  async belongsToAnother(meetingId: string, userId: string): Promise<boolean> {
    return ((await this.#load()).get(meetingId)?.userId ?? userId) !== userId
  }

  /** Leaves out the meetings for which the account has an entry already. */
  async add(wanted: Array<[meetingId: string, PendingVisibilityEntry]>): Promise<void> {
    const entries = await this.#load()
    await this.#change(wanted.filter(([id, { userId }]) => entries.get(id)?.userId !== userId))
  }

  /** Entries that can't be written still hold until the application quits. */
  async set(wanted: Array<[meetingId: string, PendingVisibilityEntry]>): Promise<void> {
    await this.#load()
    await this.#change(wanted)
  }

  /** Does nothing when a newer entry has taken the place of `entry`. */
  async replace(
    meetingId: string,
    entry: PendingVisibilityEntry,
    next?: PendingVisibilityEntry,
  ): Promise<void> {
    const entries = await this.#load()
    if (entries.get(meetingId) === entry) await this.#change([[meetingId, next]])
  }

  async #load(): Promise<StoredEntries<PendingVisibilityEntry>> {
    await this.#entries
      .read()
      .catch(error => logError('company', 'the pending visibility choices could not be read', error))
    return this.#entries
  }

  async #change(changes: Array<[meetingId: string, PendingVisibilityEntry | undefined]>): Promise<void> {
    if (changes.length === 0) return
    for (const [id, entry] of changes) this.#entries.set(id, entry)
    for (const [id] of changes) this.#onChange(id)
    await this.#entries
      .save()
      .catch(error => logError('company', 'the pending visibility choices could not be saved', error))
  }
}

function parseEntry(stored: unknown): PendingVisibilityEntry | null {
  const { userId, choice: chosen, at, undecided, category } = fieldsOf(stored)
  const choice = normalizeVisibilityChoice(chosen)
  if (!choice) return null
  return {
    userId: text(userId),
    choice,
    at: count(at),
    ...(isRecord(undecided) && {
      undecided: {
        mergedFrom: list(text)(undecided.mergedFrom),
        promised: normalizeVisibilityChoice(undecided.promised) ?? undefined,
      },
    }),
    ...(isCategoryId(category) && { category }),
  }
}
