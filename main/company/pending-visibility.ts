import { join } from 'node:path'
import { isCategoryId } from '../../common/company/ids.ts'
import { count, list, text } from '../../common/company/readers.ts'
import { normalizeVisibilityChoice, type VisibilityChoice } from '../../common/company/visibility.ts'
import { isRecord } from '../../common/values.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'
import { logError } from '../basics/error-log.ts'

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
  readonly #path: string
  readonly #onChange: (meetingId: string) => void
  #entries: Promise<Map<string, PendingVisibilityEntry>> | undefined

  constructor(userData: string, onChange: (meetingId: string) => void = () => {}) {
    this.#path = join(userData, 'pending-visibility.json')
    this.#onChange = onChange
  }

  /** One account's entries by meeting id. */
  async of(userId: string | null): Promise<Map<string, PendingVisibilityEntry>> {
    return new Map([...(await this.#load())].filter(([, entry]) => entry.userId === userId))
  }

  async belongsToAnother(meetingId: string, userId: string): Promise<boolean> {
    return ((await this.#load()).get(meetingId)?.userId ?? userId) !== userId
  }

  /** Leaves out the meetings for which the account has an entry already. */
  async add(wanted: Array<[meetingId: string, PendingVisibilityEntry]>): Promise<void> {
    const entries = await this.#load()
    const added = wanted.filter(([id, { userId }]) => entries.get(id)?.userId !== userId)
    for (const [id, entry] of added) entries.set(id, entry)
    const ids = added.map(([id]) => id)
    if (ids.length > 0) await this.#changed(ids, entries)
  }

  /** An entry that can't be written still holds until the application quits. */
  async set(meetingId: string, entry: PendingVisibilityEntry): Promise<void> {
    const entries = await this.#load()
    entries.set(meetingId, entry)
    await this.#changed([meetingId], entries)
  }

  /** Does nothing when a newer entry has taken the place of `entry`. */
  async replace(
    meetingId: string,
    entry: PendingVisibilityEntry,
    next?: PendingVisibilityEntry,
  ): Promise<void> {
    const entries = await this.#load()
    if (entries.get(meetingId) !== entry) return
    if (next) entries.set(meetingId, next)
    else entries.delete(meetingId)
    await this.#changed([meetingId], entries)
  }

  #load(): Promise<Map<string, PendingVisibilityEntry>> {
    this.#entries ??= readJsonFile(this.#path, isRecord).then(parseEntries, () => new Map())
    return this.#entries
  }

  async #changed(meetingIds: string[], entries: Map<string, PendingVisibilityEntry>): Promise<void> {
    for (const id of meetingIds) this.#onChange(id)
    const toStore = () => Object.fromEntries(entries)
    await changeJsonFile(this.#path, isRecord, toStore, { compact: true }).catch(error =>
      logError('company', 'the pending visibility choices could not be saved', error),
    )
  }
}

function parseEntries(stored: Record<string, unknown> | null): Map<string, PendingVisibilityEntry> {
  const entries = new Map<string, PendingVisibilityEntry>()
  for (const [meetingId, entry] of Object.entries(stored ?? {})) {
    if (!isRecord(entry)) continue
    const choice = normalizeVisibilityChoice(entry.choice)
    if (!choice) continue
    const { undecided, category } = entry
    entries.set(meetingId, {
      userId: text(entry.userId),
      choice,
      at: count(entry.at),
      ...(isRecord(undecided) && {
        undecided: {
          mergedFrom: list(text)(undecided.mergedFrom),
          promised: normalizeVisibilityChoice(undecided.promised) ?? undefined,
        },
      }),
      ...(isCategoryId(category) && { category }),
    })
  }
  return entries
}
