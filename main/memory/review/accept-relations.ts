import type { ProposedRelation } from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { isOver, lastDayOf } from '../../../common/memory/validity.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingProjectRow, RelationRow } from '../db/row-types.ts'
import { dayOf, nowIso, today } from '../db/times.ts'
import { addRelationEvidence } from '../rows/add-evidence.ts'
import { leaveJob, startJob } from '../rows/jobs.ts'
import {
  currentEmployment,
  getRelationRow,
  insertRelation,
  type RelationRowPatch,
  updateRelationRow,
} from '../rows/relations.ts'
import { auditDecision, confirmedByUser, type Decided, firstEntityIdByName } from './decision.ts'
import { decideProjectLink, linkToProject } from './file-under-project.ts'

/** What a known relation lacks and the proposed one has. */
export function gapsFilled(
  known: RelationRow,
  { validFrom, role, contextId }: ProposedRelation,
): RelationRowPatch {
  return {
    validFrom: (!known.valid_from && validFrom) || undefined,
    role: (!known.role && role) || undefined,
    contextId: (!known.context_id && contextId) || undefined,
  }
}

const toldOn = (evidence: readonly EvidenceRef[]) => evidence[0]?.meetingDate
const lastToldOn = (evidence: readonly EvidenceRef[]) =>
  evidence.reduce((last, { meetingDate }) => (meetingDate && meetingDate > last ? meetingDate : last), '') ||
  nowIso()

/** Several things that were said of the same two may have waited: what was said last holds, however they are accepted. */
export function acceptCreateRelation(decided: Decided): void {
  const { db, result, change } = decided
  const { relation, evidence } = change
  if (!relation) return
  const { fromId, toName, toKind, type, validTo } = relation
  const toId = relation.toId ?? firstEntityIdByName(db, toName, toKind) ?? firstEntityIdByName(db, toName)
  if (!fromId || !toId || fromId === toId) return
  const alike = db.all<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND to_id = ? AND type = ? AND status IN ('active', 'ended') ORDER BY valid_to`,
    fromId,
    toId,
    type,
  )
  const open = alike.find(({ status }) => status === 'active')
  if (validTo && open && (open.valid_from ?? '') <= validTo) return end(decided, open)
  const known = validTo
    ? alike.find(({ status }) => status === 'ended')
    : spokenOf(db, alike, lastToldOn(evidence))
  const former = currentEmployment(db, fromId)
  const ownWord = decided.decision.action === 'edit' && relation.label ? { label: relation.label } : {}
  const row = known
    ? updateRelationRow(db, known.id, {
        ...gapsFilled(known, relation),
        ...ownWord,
        origin: 'user_stated',
        sticky: true,
      })!
    : insertRelation(db, {
        ...relation,
        ...confirmedByUser(decided),
        toId,
        status: isOver(validTo) ? 'ended' : 'active',
        confidence: 0.95,
      })
  const { id } = row
  addRelationEvidence(db, id, evidence)
  const toldAt = toldOn(evidence)
  const other = former?.to_id === toId ? undefined : former
  const roles = startJob(db, { ...row, role: relation.role ?? row.role }, other, { toldAt, evidence })
  result.appliedRelationIds.push(id)
  result.touched.add(fromId).add(toId)
  if (!known)
    auditDecision(decided, {
      targetType: 'relation',
      targetId: id,
      undo: { kind: 'delete_relation', payload: { id, roles } },
    })
}

/** Of the times that something held, the one that was spoken of then. Who left and is back since was there twice. */
function spokenOf(db: MemoryDb, alike: RelationRow[], toldAt: string): RelationRow | undefined {
  const ended = alike.filter(({ status }) => status === 'ended')
  return (
    ended.find(({ valid_to }) => dayOf(toldAt) <= lastDayOf(valid_to ?? '')) ??
    alike.find(({ status }) => status === 'active') ??
    ended.find(({ id }) => heardAfter(db, id, toldAt).length > 0)
  )
}

const heardAfter = (db: MemoryDb, id: string, time: string) =>
  db.column<string>(
    `SELECT quote FROM evidence e JOIN meetings m ON m.id = e.meeting_id
     WHERE target_type = 'relation' AND target_id = ? AND m.date > ?`,
    id,
    time,
  )

export function acceptEndRelation(decided: Decided): void {
  const relation = getRelationRow(decided.db, decided.change.targetRelationId ?? '')
  if (relation) end(decided, relation)
}

function end(decided: Decided, relation: RelationRow): void {
  const { db, change, result } = decided
  const proposedEnd = change.relation?.validTo || today()
  const validTo = relation.valid_to && relation.valid_to < proposedEnd ? relation.valid_to : proposedEnd
  const status = isOver(validTo) ? 'ended' : relation.status
  const roles = leaveJob(db, relation, { endedOn: validTo, toldAt: toldOn(change.evidence) })
  updateRelationRow(db, relation.id, { status, validTo, sticky: true })
  addRelationEvidence(db, relation.id, change.evidence)
  result.appliedRelationIds.push(relation.id)
  result.touched.add(relation.from_id)
  auditDecision(decided, {
    targetType: 'relation',
    targetId: relation.id,
    before: { status: relation.status, validTo: relation.valid_to },
    after: { status, validTo },
    undo: { kind: 'restore_relation', payload: { row: relation, roles } },
  })
}

export function acceptProjectLink(decided: Decided): void {
  const { meetingId, projectId } = decided.change
  if (!meetingId || !projectId) return
  linkToProject(decided.db, meetingId, projectId)
  decided.result.touched.add(projectId)
  auditDecision(decided, { targetType: 'meeting_link', targetId: meetingId })
}

export function rejectProjectLink({ db, change: { meetingId, projectId }, result }: Decided): void {
  const links = db.all<MeetingProjectRow>(
    'SELECT * FROM meeting_projects WHERE meeting_id = ? AND project_id = ?',
    meetingId,
    projectId,
  )
  result.rejected.projectLinks.push(...links)
  for (const { meeting_id, project_id } of links) decideProjectLink(db, meeting_id, project_id, 'rejected')
}
