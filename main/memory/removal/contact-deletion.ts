/*
 * Previews what deleting a contact would take away, carries out the deletion in one of several
 * scopes, and brings back what was hidden or unlinked. A deletion first reads everything it needs
 * from rows that are about to go, then changes the database through deleteEntityScoped in one
 * transaction, and only then applies the matching ops to the identity store. No single transaction
 * spans both, so when the store fails, the entity index is synced from it again. Bringing back
 * runs the other way round: the store first, the rows after.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { entityById, idsOf } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import {
  DELETION_SCOPES,
  type DeletionPreview,
  type DeletionRequest,
  type DeletionResult,
  type DeletionScope,
} from '../../../common/memory/edits.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import { onMeetingEvent, queueMeetingsOfNewcomers, queueReconcile } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow } from '../db/row-types.ts'
import { insertAudit } from '../rows/audit.ts'
import { getEntityRow, rowAliases, syncEntityIndex } from '../rows/entities.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import type { EntityScopeUndo } from '../rows/undo-records.ts'
import { insertRow } from '../rows/write-row.ts'
import { queueEntitySummary } from '../summaries/entity-summary.ts'
import { deleteEntityScoped } from './entity-scopes.ts'
import {
  entityItemIds,
  entityMeetingIds,
  entityRelationIds,
  itemIdsNaming,
  researchTasksMentioning,
} from './entity-selections.ts'
import { compactAfterErasing } from './erase-history.ts'
import { entitiesToldOf } from './meeting-memory.ts'
import { mentionsOf, namesOf } from './name-mentions.ts'

export function deletionPreview({ db, identity }: MemoryContext, entityId: string): DeletionPreview {
  const entity = existingEntity(db, entityId)
  const { name } = entity
  const mentions = mentionsOf(db, entity, namesOf(db, identity.store, entityId))
  // An item can both involve the contact and name them, so the two selections are merged in a Set:
  // ids a, b and b, c count as 3, not 4.
  const items = (selection: 'ai' | 'user') =>
    new Set([...entityItemIds(db, entityId, selection), ...itemIdsNaming(db, mentions, selection)]).size
  return {
    entityId,
    name,
    meetings: entityMeetingIds(db, entityId).length,
    aiItems: items('ai'),
    userItems: items('user'),
    relations: entityRelationIds(db, entityId, 'all').length,
    notes: db.scalar('SELECT COUNT(*) FROM notes WHERE entity_id = ? AND deleted_at IS NULL', entityId) ?? 0,
    researchTasksMentioning: researchTasksMentioning(db, idsOf(identity.store, entityId), mentions).filter(
      task => !task.removed,
    ).length,
    conversationsMentioning: 0,
    transcriptsKept: true,
  }
}

/**
 * All checks come before the first write, so a rejected request changes nothing. A later failure
 * in the store still rejects, although the database's part is already committed by then.
 */
export async function deleteEntity(ctx: MemoryContext, request: DeletionRequest): Promise<DeletionResult> {
  const { db, identity } = ctx
  const { entityId, scope } = request
  const entity = existingEntity(db, entityId)
  if (entityId === SELF_ID) throw new Error('self-cannot-delete')
  if (!DELETION_SCOPES.includes(scope)) throw new Error('scope-unknown')
  if (scope === 'permanent' && normalizeNameKey(request.confirmName ?? '') !== entity.name_key)
    throw new Error('confirm-name-mismatch')

  // Read now, because the permanent scope takes the entity out of the store, and the history to be
  // erased may still use ids from before a merge.
  const formerIds = entityById(identity.store, entityId)?.mergedFrom?.map(({ id }) => id) ?? []
  // Collected while the row exists; eraseTraces needs the same names after it is gone.
  const names = distinctValues([entity.name, ...rowAliases(entity), ...namesOf(db, identity.store, entityId)])
  // An empty list counts as no choice and selects every meeting linked to the contact. Repeated
  // ids are dropped, so m1, m1, m2 is reported as 2 meetings.
  const meetingIds = request.meetingIds?.length
    ? [...new Set(request.meetingIds)]
    : entityMeetingIds(db, entityId)
  const deletes = scope === 'delete_ai_memories' || scope === 'permanent'
  // This and the next selection must run before deleteEntityScoped, which deletes the summaries,
  // items and relations they are read from.
  const summarised = deletes ? summarisedWith(db, entity, names) : []
  const toldOf = deletes
    ? entitiesToldOf(db, entityItemIds(db, entityId, 'ai'), entityRelationIds(db, entityId, 'all'))
    : []
  const removed = deleteEntityScoped(db, { ...entity, formerIds, names }, { scope, meetingIds })
  try {
    const ops = identityOpsFor(entityId, scope, meetingIds)
    if (ops.length > 0) await identity.applyOps(ops)
    if (scope === 'permanent') {
      await identity.eraseTraces({ id: entityId, names })
      // Has to wait for the commit: it clears what the deletions left behind, and SQLite refuses a
      // checkpoint while the same connection has a write transaction open.
      compactAfterErasing(db)
      queueReconcile(ctx)
    }
  } catch (error) {
    // A contact that is still in the store shows again, also in their meetings, so that the user can try once more.
    syncEntityIndex(db, identity.store)
    if (scope === 'unlink_meetings') for (const id of meetingIds) onMeetingEvent(ctx, 'speakersChanged', id)
    throw error
  } finally {
    // Runs after success and failure alike, since the rows have changed in both cases.
    ctx.emitChanged([entityId, ...summarised, ...toldOf])
    // a change gives no project its first summary, and by now it has none
    for (const id of summarised) queueEntitySummary(ctx, id, 70)
  }
  return removed
}

/** Whose summaries tell of it. */
function summarisedWith(db: MemoryDb, entity: EntityRow, names: string[]): string[] {
  const mentions = mentionsOf(db, entity, names)
  const summaries = db.all<{ entity_id: string; text: string }>(
    'SELECT entity_id, text FROM entity_summaries',
  )
  return summaries.flatMap(({ entity_id, text }) => (mentions.inHistory(text) ? entity_id : []))
}

/** Brings back a hidden contact. */
export async function restoreEntity(ctx: MemoryContext, entityId: string): Promise<boolean> {
  const entity = getEntityRow(ctx.db, entityId)
  // The result tells whether the contact has a row, not whether they were hidden: a visible one
  // also gives true and an audit row.
  if (!entity) return false
  await showAgain(ctx, entityId)
  insertAudit(ctx.db, {
    op: 'restore_entity',
    targetType: 'entity',
    targetId: entityId,
    summary: `Restored ${entity.name}`,
  })
  return true
}

async function showAgain(ctx: MemoryContext, entityId: string): Promise<void> {
  // Taken before the op, as queueMeetingsOfNewcomers is handed the earlier store.
  const before = ctx.identity.store
  await ctx.identity.applyOps([{ op: 'setEntityArchived', entity: entityId, archived: false }])
  queueMeetingsOfNewcomers(ctx, before)
  ctx.emitChanged([entityId])
}

/**
 * If the store rejects the ops, no row has been touched yet and the undo record is still unused
 * here.
 */
export async function reverseEntityScope(ctx: MemoryContext, saved: EntityScopeUndo): Promise<void> {
  const { db } = ctx
  const { entityId } = saved
  if (saved.kind === 'restore_entity') return showAgain(ctx, entityId)
  // where they were only mentioned, nothing was known of their being there
  const attended = saved.meetingEntities.flatMap(row => (row.role === 'attendee' ? row.meeting_id : []))
  // With meetings m1, m2, m3 and an attendee row for m1 alone, m1 is set to true, while m2 and m3
  // get null, which replaces the false that unlinking had set.
  const others = saved.meetingIds.filter(id => !attended.includes(id))
  await ctx.identity.applyOps([
    ...attendanceOps(entityId, attended, true),
    ...attendanceOps(entityId, others, null),
  ])
  db.tx(() => {
    // A meeting deleted since the unlinking is skipped, and a row that has come back meanwhile is
    // replaced instead of causing a conflict.
    for (const row of saved.meetingEntities)
      if (getMeetingRow(db, row.meeting_id)) insertRow(db, 'meeting_entities', row, 'OR REPLACE')
    // Speakers are updated, not inserted, so one that no longer exists is passed over.
    for (const { meeting_id, speaker_id } of saved.meetingSpeakers) {
      const speaker = 'WHERE meeting_id = ? AND speaker_id = ?'
      db.run(`UPDATE meeting_speakers SET entity_id = ? ${speaker}`, entityId, meeting_id, speaker_id)
      db.run(`UPDATE evidence SET speaker_entity_id = ? ${speaker}`, entityId, meeting_id, speaker_id)
    }
  })
  for (const meetingId of saved.meetingIds) onMeetingEvent(ctx, 'speakersChanged', meetingId)
  ctx.emitChanged([entityId])
}

/**
 * Deleting AI memories yields no op, because the contact stays in the store as they are.
 */
function identityOpsFor(entity: string, scope: DeletionScope, meetingIds: string[]): VaultOp[] {
  if (scope === 'remove_from_vault') return [{ op: 'setEntityArchived', entity, archived: true }]
  if (scope === 'permanent') return [{ op: 'deleteEntity', entity }]
  return scope === 'unlink_meetings' ? attendanceOps(entity, meetingIds, false) : []
}

function attendanceOps(person: string, meetingIds: string[], attending: boolean | null): VaultOp[] {
  return meetingIds.map(meetingId => ({ op: 'setPersonMeetingAttendance', person, meetingId, attending }))
}

function existingEntity(db: MemoryDb, id: string): EntityRow {
  const row = getEntityRow(db, id)
  if (!row) throw new Error('entity-not-found')
  return row
}
