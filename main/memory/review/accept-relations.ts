import type { ProposalChange, ProposedRelation } from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { isOver } from '../../../common/memory/validity.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { MeetingProjectRow, RelationRow } from '../db/row-types.ts'
import { nowIso, today } from '../db/times.ts'
import { addRelationEvidence } from '../rows/add-evidence.ts'
import { evidenceForTarget, evidenceViews } from '../rows/evidence.ts'
import { endToldOn, leaveEndedJobs, leaveJob, startJob } from '../rows/jobs.ts'
import { changesOf, getProposalRow } from '../rows/proposals.ts'
import {
  areOnOtherProjects,
  currentEmployment,
  getRelationRow,
  heardIn,
  insertRelation,
  knownSince,
  type RelationRowPatch,
  updateRelationRow,
} from '../rows/relations.ts'
import { soundsLikePastJob } from '../rules/employment-tense.ts'
import { auditDecision, confirmedByUser, type Decided, firstEntityIdByName, toldAt } from './decision.ts'
import { decideProjectLink, linkToProject } from './file-under-project.ts'

/** What a known relation lacks and the proposed one has. */
export function gapsFilled(
  known: RelationRow,
  { validFrom, role, contextId }: ProposedRelation,
): RelationRowPatch {
  return {
    validFrom: (!known.valid_from && validFrom) || undefined,
    role: (!known.role && role) || undefined,
    // a client who left has left every project
    contextId:
      (!known.context_id && !(known.type === 'client_of' && known.status === 'ended') && contextId) ||
      undefined,
  }
}

const toldOn = (evidence: readonly EvidenceRef[]) => evidence[0]?.meetingDate
/** A note is told when it is accepted. */
const lastToldOn = (evidence: readonly EvidenceRef[]) =>
  evidence
    .flatMap(({ meetingDate }) => meetingDate ?? [])
    .sort()
    .at(-1) ?? nowIso()

/** Several things that were said of the same two may have waited: what was said last holds, whichever is accepted last. */
export function acceptCreateRelation(decided: Decided): void {
  const { db, result, change } = decided
  const { relation, evidence } = change
  if (!relation) return
  const { fromId, toName, toKind, type, validTo } = relation
  const toId = relation.toId ?? firstEntityIdByName(db, toName, toKind) ?? firstEntityIdByName(db, toName)
  if (!fromId || !toId || fromId === toId) return
  const alike = db
    .all<RelationRow>(
      `SELECT * FROM relations WHERE from_id = ? AND to_id = ? AND type = ? AND status IN ('active', 'ended') ORDER BY valid_to`,
      fromId,
      toId,
      type,
    )
    .filter(row => !areOnOtherProjects({ type, contextId: row.context_id }, relation))
  const open = alike.find(({ status }) => status === 'active')
  if (validTo && open && (open.valid_from ?? '') <= validTo) return endRelation(decided, open)
  // after somebody left, others may still name the employer: they count only as the first who told of the job
  const told = evidence.filter((line, i) => i === 0 || type !== 'works_at' || line.speakerEntityId === fromId)
  const known = validTo
    ? alike.find(({ status }) => status === 'ended')
    : spokenOf(db, alike, lastToldOn(told))
  const past =
    !known && alike.find(({ valid_to }) => relation.validFrom && relation.validFrom <= (valid_to ?? ''))
  if (past) updateRelationRow(db, past.id, gapsFilled(past, { ...relation, role: null }))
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
        ...(past && { validFrom: null }),
        ...confirmedByUser(decided),
        toId,
        status: isOver(validTo) ? 'ended' : 'active',
        confidence: 0.95,
      })
  const { id, valid_to: endedOn } = row
  addRelationEvidence(db, id, evidence)
  const other = former?.to_id === toId ? undefined : former
  const role = relation.role ?? row.role
  const time = evidence.findLast(({ quote }) => role && quote.includes(role))?.meetingDate ?? toldAt(decided)
  const roles = startJob(db, { ...row, role, valid_to: null }, other, { toldAt: time, evidence })
  if (endedOn) roles.push(...leaveJob(db, row, { endedOn, toldAt: endToldOn(db, row) }))
  if (type === 'reports_to') roles.push(...[fromId, toId].flatMap(each => leaveEndedJobs(db, each, [id])))
  // it was only a name until now
  if (!relation.toId && toId.startsWith('project:')) result.projects.set(toId, evidence)
  result.appliedRelationIds.push(id)
  result.touched.add(fromId).add(toId)
  if (!known)
    auditDecision(decided, {
      targetType: 'relation',
      targetId: id,
      undo: { kind: 'delete_relation', payload: { id, roles } },
    })
}

/** Of the times that something held, the one that was spoken of then: who left may be back since. */
function spokenOf(db: MemoryDb, alike: RelationRow[], toldAt: string): RelationRow | undefined {
  const ended = alike.filter(({ status }) => status === 'ended')
  return (
    ended.find(({ valid_to }) => toldAt < `${valid_to}~`) ??
    alike.find(({ status }) => status === 'active') ??
    ended.find(row => (heardIn(db, row).at(-1) ?? '') >= toldAt)
  )
}

export function acceptEndRelation(decided: Decided): void {
  const relation = getRelationRow(decided.db, decided.change.targetRelationId ?? '')
  if (relation) endRelation(decided, relation)
}

function endRelation(decided: Decided, relation: RelationRow): void {
  const { db, change, result } = decided
  const proposedEnd = change.relation?.validTo || today()
  const validTo = relation.valid_to && relation.valid_to < proposedEnd ? relation.valid_to : proposedEnd
  result.appliedRelationIds.push(relation.id)
  result.touched.add(relation.from_id)
  const heardSince = (row: RelationRow) =>
    heardAgain(decided, row, [lastToldOn(change.evidence), `${validTo}~`])
  const back = relation.valid_to ? [] : heardSince(relation)
  if (back.length > 0) return addFormerTime(decided, relation, validTo, back)
  const status = isOver(validTo) ? 'ended' : relation.status
  // once the end is stored, they would seem to have begun after it
  const copies = copiesOf(db, relation).filter(
    copy =>
      (knownSince(db, copy) < validTo || wasClientBefore(decided, copy)) &&
      heardSince(copy).length === 0 &&
      !areOnOtherProjects({ type: copy.type, contextId: copy.context_id }, change.relation),
  )
  // while one of them holds, the role and the reporting lines would stay
  for (const { id } of copies) updateRelationRow(db, id, { status: 'pending' })
  // a role that a note tells with it was held there, unless the note tells of the next job
  const time = isNextJobTold(decided, relation) ? toldAt(decided) : `${toldAt(decided)}~`
  const roles = leaveJob(db, relation, { endedOn: validTo, toldAt: toldOn(change.evidence) ?? time })
  updateRelationRow(db, relation.id, { ...toldWithEnd(change, relation), status, validTo, sticky: true })
  for (const row of copies) {
    updateRelationRow(db, row.id, { status, validTo, sticky: true })
    roles.push({ kind: 'restore_relation', payload: { row } })
  }
  addRelationEvidence(db, relation.id, change.evidence)
  auditDecision(decided, {
    targetType: 'relation',
    targetId: relation.id,
    before: { status: relation.status, validTo: relation.valid_to },
    after: { status, validTo },
    undo: { kind: 'restore_relation', payload: { row: relation, roles } },
  })
}

/** What only a note told is known since it was accepted, which may be after the end. */
function wasClientBefore(decided: Decided, copy: RelationRow): boolean {
  const { db } = decided
  if (copy.type !== 'client_of' || copy.valid_from || heardIn(db, copy).length > 0) return false
  const told = getProposalRow(db, copy.proposal_id ?? '')?.created_at ?? copy.created_at
  return told <= toldAt(decided)
}

const isNextJobTold = ({ proposal }: Decided, { from_id, to_id }: RelationRow) =>
  changesOf(proposal).some(
    ({ relation }) =>
      relation?.type === 'works_at' &&
      relation.fromId === from_id &&
      relation.toId !== to_id &&
      !relation.validTo,
  )

/** Of merged contacts, of an update that was accepted on two computers, or of a client's projects. Another role is another job. */
const copiesOf = (db: MemoryDb, { id, from_id, to_id, type, label, role }: RelationRow) =>
  db.all<RelationRow>(
    `SELECT * FROM relations WHERE id <> ? AND from_id = ? AND to_id = ? AND type = ? AND label IS ?
     AND (role IS ? OR type = 'client_of')
     AND status = 'active' AND valid_to IS NULL`,
    ...[id, from_id, to_id, type, label, role],
  )

/** It was told last, but doesn't replace what the user entered. */
function toldWithEnd({ action, relation }: ProposalChange, known?: RelationRow): RelationRowPatch {
  if (action !== 'create_relation' || !relation) return {}
  if (known && !known.proposal_id) return gapsFilled(known, relation)
  const { role, validFrom } = relation
  return { ...(role && { role }), ...(validFrom && { validFrom }) }
}

const linesOf = (db: MemoryDb, { id }: RelationRow) =>
  evidenceViews(db, evidenceForTarget(db, 'relation', id))
const toldBefore = (lines: readonly EvidenceRef[], day: string) =>
  lines.filter(({ meetingDate }) => meetingDate && meetingDate < `${day}~`)

/** What meetings after all these times said of a relation, as one that holds. */
function heardAgain({ db, names }: Decided, row: RelationRow, times: string[]): EvidenceRef[] {
  return linesOf(db, row).filter(
    ({ meetingDate, speakerEntityId, quote }) =>
      (row.type !== 'works_at' || speakerEntityId === row.from_id) &&
      times.every(time => (meetingDate ?? '') > time) &&
      !soundsLikePastJob([quote], names.name(row.to_id)),
  )
}

/** Who left and came back keeps the new job. */
function addFormerTime(decided: Decided, row: RelationRow, validTo: string, back: EvidenceRef[]): void {
  const { db, change } = decided
  const { id, from_id: fromId, to_id: toId, type, label, valid_from: since } = row
  const beganBefore = since && since <= validTo
  const other = currentEmployment(db, fromId)
  const former = insertRelation(db, {
    ...{ fromId, toId, type, label, validTo, validFrom: beganBefore ? since : null, ...toldWithEnd(change) },
    ...confirmedByUser(decided),
    status: 'ended',
    confidence: 0.95,
  })
  addRelationEvidence(db, former.id, [...change.evidence, ...toldBefore(linesOf(db, row), validTo)])
  const now = updateRelationRow(db, id, { sticky: true, validFrom: beganBefore ? null : since })!
  const roles =
    other?.id === id ? [] : startJob(db, now, other, { toldAt: back[0]!.meetingDate, evidence: back })
  auditDecision(decided, {
    targetType: 'relation',
    targetId: former.id,
    undo: {
      kind: 'delete_relation',
      payload: { id: former.id, roles: [{ kind: 'restore_relation', payload: { row } }, ...roles] },
    },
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
  // another device may have asked, which keeps the link to itself until this is decided
  db.run(`INSERT OR IGNORE INTO meeting_projects VALUES (?, ?, 0, 'auto', 'pending')`, meetingId, projectId)
  const links = db.all<MeetingProjectRow>(
    'SELECT * FROM meeting_projects WHERE meeting_id = ? AND project_id = ?',
    meetingId,
    projectId,
  )
  result.rejected.projectLinks.push(...links)
  for (const { meeting_id, project_id } of links) decideProjectLink(db, meeting_id, project_id, 'rejected')
}
