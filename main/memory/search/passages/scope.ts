/*
 * Decides which meetings a search may read, and counts how much of them is ready to be searched.
 * The meeting rows and the active project links are read through the memo; the request's own
 * limits are then applied to the rows in memory. Meetings that aren't indexed yet come from a
 * separate list and enter the counts, but not the maps. The signals use the maps to restrict their
 * queries, and the counts later decide whether an empty result is final.
 */
import type { SearchCoverage, SearchRequest, TimeRange } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { Flag, MeetingProjectRow, MeetingRow } from '../../db/row-types.ts'
import { unindexedMeetingIds } from '../../rows/meetings.ts'

export type ScopedMeeting = Pick<MeetingRow, 'id' | 'title' | 'date' | 'excluded'> & {
  /**
   * Null when one of the two hashes is missing, since SQL compares with NULL to NULL. The counts
   * take that for "no", like 0.
   */
  indexed: Flag | null
  embedded: Flag | null
}

/** The meetings that a search may look into. */
export interface Scope {
  /**
   * Excluded meetings and those outside the range are in here too, so look up facts here, but take
   * permission from `meetings`.
   */
  all: ReadonlyMap<string, ScopedMeeting>
  meetings: ReadonlyMap<string, ScopedMeeting>
  /** The active project links of every meeting. */
  projectsOf: ReadonlyMap<string, readonly string[]>
  counts: Omit<SearchCoverage, 'droppedForBudget' | 'semantic'>
}

export async function readScope(
  db: MemoryDb,
  request: SearchRequest,
  firmRange: TimeRange | null,
): Promise<Scope> {
  // A deleted meeting's purge may wait behind a long job; until then it counts as excluded.
  const rows = await db.memo('search:meetings', () =>
    db.allAsync<ScopedMeeting>(
      `SELECT id, title, date, indexed_hash = content_hash AS "indexed", embedded_hash = content_hash AS embedded,
         excluded OR EXISTS (SELECT 1 FROM jobs WHERE key = 'purge:' || meetings.id) AS excluded
       FROM meetings`,
    ),
  )
  // The memo key names no request, so whatever depends on the request has to be filtered after the
  // read. A missing or empty `meetingIds` sets no limit.
  const only = new Set(request.meetingIds)
  const isAsked = (id: string) => id !== request.excludeMeetingId && (only.size === 0 || only.has(id))
  const inScope = rows.filter(
    ({ id, date, excluded }) => !excluded && isAsked(id) && dateInRange(date, firmRange),
  )
  // Their dates aren't known yet, so any of them may hold the answer.
  const unindexed = unindexedMeetingIds(db)
  const byId = (meetings: ScopedMeeting[]) => new Map(meetings.map(meeting => [meeting.id, meeting]))
  return {
    all: byId(rows),
    meetings: byId(inScope),
    projectsOf: db.memo('search:meeting-projects', () => activeProjectLinks(db)),
    counts: {
      totalMeetings: rows.length + unindexed.length,
      meetingsInScope: inScope.length + unindexed.filter(isAsked).length,
      indexedInScope: inScope.filter(({ indexed }) => indexed).length,
      embeddedInScope: inScope.filter(({ embedded }) => embedded).length,
      excludedMeetings: rows.filter(({ excluded }) => excluded).length,
    },
  }
}

/**
 * A meeting without an active link gets no entry, so readers must expect undefined.
 */
function activeProjectLinks(db: MemoryDb): Map<string, string[]> {
  const links = db.all<MeetingProjectRow>(
    `SELECT meeting_id, project_id FROM meeting_projects WHERE status = 'active'`,
  )
  const byMeeting = Map.groupBy(links, link => link.meeting_id)
  return new Map([...byMeeting].map(([id, rows]) => [id, rows.map(row => row.project_id)]))
}
