import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import type { ProposalRow } from '../../db/row-types.ts'
import { changesOf, quotedId } from '../../rows/proposals.ts'
import type { ApplyRun } from './run.ts'

/** A second reading of a meeting doesn't ask again what the user has answered, or began to answer, for it. */
export function notAskedYet({ db, meeting }: ApplyRun, changes: ProposalChange[]): ProposalChange[] {
  if (!meeting || changes.length === 0) return changes
  const asked = db
    .all<ProposalRow>(
      `SELECT * FROM proposals WHERE source <> 'note_suggestion' AND (source_ref = ? OR instr(changes_json, ?))`,
      meeting.id,
      quotedId(meeting.id),
    )
    .flatMap(row =>
      changesOf(row).filter(
        ({ evidence }) =>
          row.source_ref === meeting.id || evidence.some(entry => entry.meetingId === meeting.id),
      ),
    )
  return changes.filter(change => !asked.some(other => isSameQuestion(change, other)))
}

/** The summary holds the model's words, which are others each time. */
function isSameQuestion(a: ProposalChange, b: ProposalChange): boolean {
  if (a.action !== b.action) return false
  if (a.summary === b.summary) return true
  if (a.action === 'resolve_identity')
    return normalizeNameKey(a.entity?.name ?? '') === normalizeNameKey(b.entity?.name ?? '')
  const target = a.targetItemId ?? a.targetRelationId
  if (target && target === (b.targetItemId ?? b.targetRelationId))
    return a.action === 'complete_item' || shareLine(a, b)
  if (a.action === 'supersede_item' && a.item?.subjectId === b.item?.subjectId)
    return a.item?.predicate === b.item?.predicate && shareLine(a, b)
  return Boolean(
    a.relation &&
      a.relation.type === b.relation?.type &&
      (a.relation.toId ?? a.relation.toName) === (b.relation.toId ?? b.relation.toName) &&
      shareLine(a, b),
  )
}

function shareLine(a: ProposalChange, b: ProposalChange): boolean {
  return a.evidence.some(({ meetingId, utteranceId }) =>
    b.evidence.some(other => other.meetingId === meetingId && other.utteranceId === utteranceId),
  )
}
