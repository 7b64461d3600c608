/*
 * Keeps the state of a migration as plain JSON data, changed by functions that leave their input
 * alone and return the journal to go on with. A meeting is pending until it is in done, whether or
 * not it has failed before. Clean-up entries are tracked apart from that, since replacing an
 * object and deleting the old one can fail separately. A failure or a clean-up entry that is left
 * keeps the journal from counting as complete.
 */
import type { MediaKind } from '../../../common/key-labels.ts'
import { isRecord } from '../../../common/values.ts'

export interface Cleanup {
  kinds: MediaKind[]
  /** The readable objects that are still to be deleted. */
  urls: string[]
}

export interface MigrationJournal {
  v: 1
  userId: string
  startedAt: string
  done: Record<string, string>
  failed: Record<string, { error: string; at: string }>
  cleanup?: Record<string, Cleanup>
  completedAt?: string
}

const now = () => new Date().toISOString()

/**
 * The default covers a journal that has no cleanup field yet.
 */
function without<T>(entries: Record<string, T> = {}, id: string): Record<string, T> {
  const { [id]: _, ...others } = entries
  return others
}

export function newJournal(userId: string): MigrationJournal {
  return { v: 1, userId, startedAt: now(), done: {}, failed: {} }
}

/**
 * Checks the version, the owner and the outer shape, but not the entries inside done and failed.
 */
export function isJournalOf(value: unknown, userId: string): value is MigrationJournal {
  return (
    isRecord(value) &&
    value.v === 1 &&
    value.userId === userId &&
    isRecord(value.done) &&
    isRecord(value.failed)
  )
}

/** A clean-up entry outlives this: only the deletion of its objects removes it. */
export function markDone(journal: MigrationJournal, id: string): MigrationJournal {
  return { ...journal, done: { ...journal.done, [id]: now() }, failed: without(journal.failed, id) }
}

export function markFailed(journal: MigrationJournal, id: string, error: string): MigrationJournal {
  return { ...journal, failed: { ...journal.failed, [id]: { error, at: now() } } }
}

/** Adds to the entry: an earlier run may have replaced one medium and failed on the other. */
export function addCleanup(
  journal: MigrationJournal,
  id: string,
  { kinds, urls }: Cleanup,
): MigrationJournal {
  // The sets drop duplicates, so a retry that finds the same urls doesn't let the entry grow:
  // audio joined with audio and video gives audio and video.
  const before = journal.cleanup?.[id]
  const entry = {
    kinds: [...new Set([...(before?.kinds ?? []), ...kinds])],
    urls: [...new Set([...(before?.urls ?? []), ...urls])],
  }
  return { ...journal, cleanup: { ...journal.cleanup, [id]: entry } }
}

export function clearCleanup(journal: MigrationJournal, id: string): MigrationJournal {
  return { ...journal, cleanup: without(journal.cleanup, id) }
}

/** Failures of meetings that are gone, or were migrated elsewhere, count as done. */
export function pruneFailures(journal: MigrationJournal, candidateIds: string[]): MigrationJournal {
  // With nothing to prune, reduce returns the very object it was given, and the migration relies
  // on that identity to tell that nothing changed.
  return Object.keys(journal.failed)
    .filter(id => !candidateIds.includes(id))
    .reduce(markDone, journal)
}

export function hasLeftovers(journal: MigrationJournal): boolean {
  return Object.keys({ ...journal.failed, ...journal.cleanup }).length > 0
}

/**
 * With leftovers this also clears the time of an earlier completion, and JSON omits the undefined
 * field.
 */
export function complete(journal: MigrationJournal): MigrationJournal {
  return { ...journal, completedAt: hasLeftovers(journal) ? undefined : now() }
}

/**
 * A failed meeting isn't in done, so the next run tries it again.
 */
export function pendingMigrationIds(journal: MigrationJournal, candidateIds: string[]): string[] {
  return candidateIds.filter(id => !Object.hasOwn(journal.done, id))
}
