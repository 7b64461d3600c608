/*
 * Decides which rows a pull fetches, which meetings need another push and how long a retry waits.
 * Apart from one switch in the environment, the rules work on what they are handed and change
 * nothing. A pull first drops the rows it can't decrypt, then holds the rest against one snapshot
 * of local times, once for newer rows and once for older ones.
 */
import { DAY_MS } from '../../../common/clock.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { isUntitledTitle } from '../../../common/meeting-title.ts'
import type { CloudMeeting } from '../../library/cloud-copies.ts'
import type { ListedRow } from './meeting-table.ts'

export const PUSH_DEBOUNCE_MS = 2000
export const PUSH_ATTEMPTS = 3
const STRANDED_WINDOW_MS = 14 * DAY_MS
const STRANDED_MAX_PER_PASS = 20

type Time = string | null | undefined

export function cloudSyncDisabled(): boolean {
  return process.env.PELLWYN_DISABLE_MEETING_CLOUD_SYNC === '1'
}

/**
 * Attempts count from 1. The first waits 1 to 3 seconds, the third 2.25 to 6.75, and none more
 * than 30.
 */
export function pushRetryDelay(attempt: number, random = Math.random): number {
  return Math.round(Math.min((1000 + random() * 2000) * 1.5 ** (attempt - 1), 30_000))
}

/** Compares instants: the database spells a time differently from how it was sent. */
export function isNewerTimestamp(rowTime: Time, localTime: Time): boolean {
  // A missing or unreadable time parses to NaN. Such a row is never newer, while any readable row
  // time beats such a local one.
  const [row, local] = [Date.parse(rowTime ?? ''), Date.parse(localTime ?? '')]
  return !Number.isNaN(row) && (Number.isNaN(local) || row > local)
}

/**
 * Two missing times are not the same instant, since NaN never equals itself.
 */
export function isSameInstant(rowTime: Time, localTime: Time): boolean {
  return Date.parse(rowTime ?? '') === Date.parse(localTime ?? '')
}

export function fetchableRows(rows: ListedRow[], hasMasterKey: boolean): ListedRow[] {
  // A row without a version counts as version 1, which needs no key.
  return hasMasterKey ? rows : rows.filter(({ v }) => (v ?? 1) < 2)
}

export interface LocalVersions {
  /** The "synced_at" of every local meeting. */
  syncedAt: ReadonlyMap<string, Time>
  /** The "ghost_checked_at" of the untouched empty ones. */
  ghosts: ReadonlyMap<string, Time>
}

export function rowsToFetch(rows: ListedRow[], { syncedAt, ghosts }: LocalVersions): string[] {
  const isWanted = ({ id, updated_at }: ListedRow) => {
    if (!syncedAt.has(id)) return true
    // For a ghost any other time will do, even an older one. One that was never checked gives NaN
    // and is always fetched.
    if (ghosts.has(id)) return Date.parse(updated_at ?? '') !== Date.parse(ghosts.get(id) ?? '')
    return updated_at !== syncedAt.get(id) && isNewerTimestamp(updated_at, syncedAt.get(id))
  }
  return rows.filter(isWanted).map(({ id }) => id)
}

/** Rows that a late request has set back behind the version that this device saw there. */
export function rowsSetBack(rows: ListedRow[], { syncedAt, ghosts }: LocalVersions): string[] {
  // The arguments are swapped on purpose: here the local time must be the newer one. Without a
  // local time nothing is set back.
  const isSetBack = ({ id, updated_at }: ListedRow) =>
    updated_at !== syncedAt.get(id) && !ghosts.has(id) && isNewerTimestamp(syncedAt.get(id), updated_at)
  return rows.filter(isSetBack).map(({ id }) => id)
}

export function hasContent({ utterances, title, summary }: CloudMeeting): boolean {
  return Boolean(utterances?.length || !isUntitledTitle(title) || summary?.trim())
}

export function missingIds(ids: Iterable<string>, present: ReadonlySet<string>): string[] {
  return [...ids].filter(id => !present.has(id))
}

/** Meetings that the cloud has lost, and young or found ones that may never have reached it. */
export function strandedCandidates(
  local: MeetingIndexEntry[],
  isKnown: (id: string) => boolean,
  wasSynced: (id: string) => boolean,
  now: number,
): string[] {
  // A meeting 15 days old needs to be found or synced before; one of 10 days qualifies by age
  // alone. The cut to 20 comes after the filter, so known meetings don't use up places.
  return local
    .filter(
      ({ id, created_at, date, found }) =>
        !isKnown(id) &&
        (found || wasSynced(id) || now - Date.parse(created_at ?? date) <= STRANDED_WINDOW_MS),
    )
    .slice(0, STRANDED_MAX_PER_PASS)
    .map(({ id }) => id)
}
