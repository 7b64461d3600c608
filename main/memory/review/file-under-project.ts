import type { EvidenceRef } from '../../../common/memory/records.ts'
import { distinctValues, listOf, parseJson } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingProjectRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { entityNames } from '../rows/entities.ts'
import { updateItemRow } from '../rows/items.ts'
import { editWaitingChanges } from '../rows/waiting-changes.ts'
import { nameKeyWithoutHonorific } from '../search/names/name-variants.ts'
import { withoutDue } from './accept-items.ts'

/** The score of a link to a meeting that spoke of a project before it was one. */
export const SPOKEN_OF = 0

/**
 * On the user's word; a link that was only guessed keeps its score. A "rejected" one keeps later readings from linking
 * the meeting again.
 */
export function decideProjectLink(
  db: MemoryDb,
  meetingId: string,
  projectId: string,
  status: MeetingProjectRow['status'],
): void {
  db.run(
    `INSERT INTO meeting_projects (meeting_id, project_id, score, origin, status) VALUES (?, ?, 1, 'user', ?)
     ON CONFLICT DO UPDATE SET origin = 'user', status = excluded.status, score = IIF(score = ${SPOKEN_OF}, 1, score)`,
    meetingId,
    projectId,
    status,
  )
}

/** For good: nothing is guessed about it any more. */
export function linkToProject(db: MemoryDb, meetingId: string, projectId: string): void {
  decideProjectLink(db, meetingId, projectId, 'active')
  db.run(
    'UPDATE meeting_projects SET score = 1 WHERE meeting_id = ? AND project_id = ?',
    meetingId,
    projectId,
  )
}

/** Gives a project that was only a name until now the meetings, and the items from the lines, that spoke of it. */
export function fileUnderProject(db: MemoryDb, projectId: string, said: readonly EvidenceRef[] = []): void {
  const evidence = [...said, ...rememberedLines(db, projectId)]
  for (const meetingId of distinctValues(evidence.map(line => line.meetingId))) {
    db.run(
      `INSERT INTO meeting_projects (meeting_id, project_id, score, origin, status) VALUES (?, ?, ${SPOKEN_OF}, 'user', 'active')
       ON CONFLICT DO UPDATE SET score = IIF(origin = 'user', score, excluded.score), origin = 'user', status = 'active'`,
      meetingId,
      projectId,
    )
    const lines = new Set(evidence.filter(line => line.meetingId === meetingId).map(line => line.utteranceId))
    for (const utteranceId of lines)
      db.run(
        `UPDATE items SET context_project_id = ?, updated_at = ? WHERE context_project_id IS NULL AND id IN (
           SELECT target_id FROM evidence WHERE target_type = 'item' AND meeting_id = ? AND utterance_id = ?)`,
        projectId,
        nowIso(),
        meetingId,
        utteranceId,
      )
    fileWaitingChanges(
      db,
      projectId,
      meetingId,
      line => line.meetingId === meetingId && lines.has(line.utteranceId),
    )
  }
  for (const noteId of distinctValues(evidence.map(line => line.noteId))) {
    // a task may have got another date since
    const quotes = new Set(
      evidence.filter(line => line.noteId === noteId).map(({ quote }) => withoutDue(quote)),
    )
    const told = db.all<{ id: string; quote: string }>(
      `SELECT i.id, e.quote FROM evidence e JOIN items i ON i.id = e.target_id
       WHERE e.target_type = 'item' AND e.note_id = ? AND i.context_project_id IS NULL`,
      noteId,
    )
    for (const { id, quote } of told)
      if (quotes.has(withoutDue(quote))) updateItemRow(db, id, { contextProjectId: projectId })
    fileWaitingChanges(
      db,
      projectId,
      noteId,
      line => line.noteId === noteId && quotes.has(withoutDue(line.quote)),
    )
  }
}

function fileWaitingChanges(
  db: MemoryDb,
  projectId: string,
  sourceId: string,
  isFiled: (line: EvidenceRef) => boolean,
): void {
  editWaitingChanges(db, JSON.stringify(sourceId), change => {
    if (!change.item || change.item.contextProjectId || !change.evidence.some(isFiled)) return change
    return { ...change, item: { ...change.item, contextProjectId: projectId } }
  })
}

/** From meetings that named the project before it was worth proposing, but for those that the user took out of it. */
function rememberedLines(db: MemoryDb, projectId: string): EvidenceRef[] {
  return db
    .column(
      `SELECT evidence_json FROM entity_candidates WHERE kind = 'project' AND name_key IN ${ID_LIST}
       AND meeting_id NOT IN (SELECT meeting_id FROM meeting_projects WHERE project_id = ? AND status = 'rejected')`,
      idList(entityNames(db, projectId).map(nameKeyWithoutHonorific)),
      projectId,
    )
    .flatMap(json => listOf(parseJson(json)) as EvidenceRef[])
}
