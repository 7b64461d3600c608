/*
 * Applies the user's edits to relations between entities: create or replace, end, and delete.
 * Relations that are jobs have side effects on other rows, so each path also calls startJob,
 * leaveJob or removeJob and keeps what that returns as roles in the undo record. Row changes,
 * tombstones and the audit entry share one transaction, and both ends of the relation are
 * announced afterwards. Ending and forgetting are split into exported helpers that take a bare db
 * and leave the transaction to their caller.
 */
import type { Undoable } from '../../../common/memory/edits.ts'
import { relationTargetKind } from '../../../common/memory/predicates.ts'
import type { ProposedRelation } from '../../../common/memory/proposals.ts'
import type { MemoryRelation } from '../../../common/memory/records.ts'
import { isOver } from '../../../common/memory/validity.ts'
import { ensureEntityByName } from '../contacts/ensure-entity.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { RelationRow } from '../db/row-types.ts'
import { today } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import { evidenceForTarget } from '../rows/evidence.ts'
import { leaveJob, removeJob, startJob } from '../rows/jobs.ts'
import { relationView } from '../rows/record-views.ts'
import {
  currentEmployment,
  deleteRelationRows,
  getRelationRow,
  insertRelation,
  updateRelationRow,
} from '../rows/relations.ts'
import { closeLines, relationTombstoneRef, tombstoneRelation } from '../rows/tombstones.ts'
import { relationText } from '../views/entity-page.ts'
import { USER_STATED } from './stated.ts'

/** Creates a relation or, with an id, replaces it. */
export async function setRelation(
  ctx: MemoryContext,
  { id, relation }: { id?: string; relation: ProposedRelation },
): Promise<MemoryRelation> {
  const { db } = ctx
  const { fromId, toName, type } = relation
  if (!fromId || !(relation.toId || toName)) throw new Error('relation-endpoints-required')
  if (type === 'custom' && !relation.label?.trim()) throw new Error('label-required')
  const toId =
    relation.toId || (await ensureEntityByName(ctx, toName!, relation.toKind ?? relationTargetKind(type)))
  // A replacement is complete, not a merge: a role, context or date left out of the request
  // becomes null on the existing row too. An end date that is already over makes the relation
  // ended, and one still ahead leaves it active.
  const fields = {
    ...USER_STATED,
    fromId,
    toId,
    type,
    label: relation.label ?? null,
    role: relation.role || null,
    contextId: relation.contextId || null,
    validFrom: relation.validFrom || null,
    validTo: relation.validTo || null,
    status: isOver(relation.validTo) ? 'ended' : 'active',
    confidence: 0.99,
  } as const

  const row = db.tx(() => {
    const before = id ? existingRelation(db, id) : undefined
    const { validTo } = fields
    // Read before the row is written, because afterwards the new job could itself be the current
    // employment and the former one would be lost to startJob.
    const former = currentEmployment(db, fromId)
    // Only an existing relation that now has an end date can count as a job being left. If that
    // yields nothing, the row is handed to startJob instead, so one edit doesn't do both.
    const left = before && validTo && leaveJob(db, before, { endedOn: validTo })
    const row = before
      ? updateRelationRow(db, before.id, fields)!
      : insertRelation(db, { ...fields, createdBy: 'user' })
    const roles = left || startJob(db, row, former)
    // When the edit changes what the tombstone reference is built from, the old relation no longer
    // exists in any row. A tombstone for it keeps it from being learned again; an edit that leaves
    // the reference the same needs none.
    if (before && relationTombstoneRef(before) !== relationTombstoneRef(row)) tombstoneRelation(db, before)
    insertAudit(db, {
      ...relationAudit(row, before ? 'update_relation' : 'create_relation'),
      before,
      after: relation,
      summary: relationText(ctx.names(), row),
      undo: before
        ? { kind: 'restore_relation', payload: { row: before, roles } }
        : { kind: 'delete_relation', payload: { id: row.id, roles } },
    })
    return row
  })
  return announced(ctx, row)
}

export async function endRelation(
  ctx: MemoryContext,
  { id, validTo }: { id: string; validTo?: string | null },
): Promise<MemoryRelation & Undoable> {
  const { db } = ctx
  const before = existingRelation(db, id)
  const { row, undoToken } = db.tx(() => endRelationRow(db, before, validTo))
  return { ...announced(ctx, row), undoToken }
}

/** On the user's word. */
export function endRelationRow(
  db: MemoryDb,
  before: RelationRow,
  validTo?: string | null,
  lineIds?: readonly string[],
): { row: RelationRow } & Undoable {
  // Without a date the relation ends today and is marked ended directly, without asking isOver
  // about today. With a date next month it stays active and carries that validTo.
  const status = !validTo || isOver(validTo) ? 'ended' : 'active'
  const end = { ...USER_STATED, status, validTo: validTo || today() } as const
  closeLines(db, before)
  // Works from the row as it was before the end, so it runs ahead of the update. The roles it
  // returns go into the undo record to be reversed with the relation.
  const roles = leaveJob(db, before, { endedOn: end.validTo, lineIds })
  const row = updateRelationRow(db, before.id, end)!
  const { undoToken } = insertAudit(db, {
    ...relationAudit(row, 'end_relation'),
    before,
    after: { validTo: row.valid_to },
    summary: `${row.type} ended`,
    undo: { kind: 'restore_relation', payload: { row: before, roles } },
  })
  return { row, undoToken }
}

export async function deleteRelation(ctx: MemoryContext, id: string): Promise<Undoable> {
  const { db } = ctx
  const row = existingRelation(db, id)
  const { undoToken } = db.tx(() => {
    // Evidence and job roles are collected while the relation still exists, since forgetRelation
    // deletes it and undo needs both to restore it.
    const evidence = evidenceForTarget(db, 'relation', id)
    const roles = removeJob(db, row)
    forgetRelation(db, row)
    return insertAudit(db, {
      ...relationAudit(row, 'delete_relation'),
      before: row,
      summary: row.type,
      undo: { kind: 'restore_deleted_relation', payload: { row, evidence, roles } },
    })
  })
  ctx.emitChanged([row.from_id, row.to_id])
  return { undoToken }
}

/** Deletes a relation so that it isn't learned again. */
export function forgetRelation(db: MemoryDb, row: RelationRow): void {
  // The tombstone is written in the same call as the deletion, so callers should wrap this in a
  // transaction; with just one of the two done, the relation could be learned again or be barred
  // while still present.
  tombstoneRelation(db, row)
  deleteRelationRows(db, [row.id])
}

function existingRelation(db: MemoryDb, id: string): RelationRow {
  const row = getRelationRow(db, id)
  if (!row) throw new Error('relation-not-found')
  return row
}

export function relationAudit(row: RelationRow, op: string) {
  return { op, targetType: 'relation', targetId: row.id }
}

function announced(ctx: MemoryContext, row: RelationRow): MemoryRelation {
  ctx.emitChanged([row.from_id, row.to_id])
  return relationView(ctx.db, row, ctx.names())
}
