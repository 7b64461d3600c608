import type { EvidenceRef } from '../../../common/memory/records.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingProjectRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { editWaitingChanges } from '../rows/waiting-changes.ts'
import { insertRow } from '../rows/write-row.ts'

/** On the user's word. A "rejected" link keeps later readings from linking the meeting again. */
export function linkToProject(
  db: MemoryDb,
  meetingId: string,
  projectId: string,
  status: MeetingProjectRow['status'] = 'active',
): void {
  const link = { meeting_id: meetingId, project_id: projectId, score: 1, origin: 'user', status }
  insertRow(db, 'meeting_projects', link, 'OR REPLACE')
}

/** Gives a project that was only a name until now the meetings, and the items from the lines, that spoke of it. */
export function fileUnderProject(db: MemoryDb, projectId: string, evidence: readonly EvidenceRef[]): void {
  for (const meetingId of distinctValues(evidence.map(line => line.meetingId))) {
    linkToProject(db, meetingId, projectId)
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
    editWaitingChanges(db, JSON.stringify(meetingId), change => {
      const isFiled = change.evidence.some(
        line => line.meetingId === meetingId && lines.has(line.utteranceId),
      )
      if (!isFiled || !change.item || change.item.contextProjectId) return change
      return { ...change, item: { ...change.item, contextProjectId: projectId } }
    })
  }
}
