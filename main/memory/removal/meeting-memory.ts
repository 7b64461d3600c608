/** Takes back what was learned from one meeting. What the user stated or confirmed always stays. */
import { distinctValues } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceTarget, ProposalRow } from '../db/row-types.ts'
import { insertAudit } from '../rows/audit.ts'
import { deleteItemRows } from '../rows/items.ts'
import { clearMeetingSegments } from '../rows/meetings.ts'
import { AWAITS_REVIEW, changesOf, isUndecided } from '../rows/proposals.ts'
import { deleteRelationRows } from '../rows/relations.ts'
import { addTombstone } from '../rows/tombstones.ts'
import {
  forgetMeetingInQuestions,
  withdrawQuestionsOf,
  withdrawSettledQuestions,
} from '../rows/waiting-changes.ts'

/** The condition for an item or relation that may be removed without the user asking. */
export const AUTOMATIC = `origin != 'user_stated' AND sticky = 0`

/** Marked as outdated, or replaced by a value that the user entered or accepted. */
const ENDED_BY_USER = `status = 'superseded' AND (superseded_by IS NULL
  OR EXISTS (SELECT 1 FROM items newer WHERE newer.id = target.superseded_by AND newer.sticky))`

/**
 * Before a meeting is extracted again. Items that the user retracted or ended stay, or they would return as current.
 * So does what another meeting's waiting change is about: accepting it must still do something.
 */
export function resetMeetingEvidence(db: MemoryDb, meetingId: string): void {
  const resettableItem = `${AUTOMATIC} AND status != 'retracted' AND NOT (${ENDED_BY_USER})`
  db.tx(() => {
    withdrawQuestionsOf(db, meetingId)
    const awaited = targetsOfWaitingChanges(db, meetingId)
    const items = [
      ...deleteEvidence(db, meetingId, 'item', resettableItem, awaited),
      ...db.column('SELECT id FROM items WHERE source_meeting_id = ?', meetingId),
    ]
    const relations = deleteEvidence(db, meetingId, 'relation', AUTOMATIC, awaited)
    deleteItemRows(db, withoutEvidence(db, 'item', items, resettableItem))
    deleteRelationRows(
      db,
      withoutEvidence(db, 'relation', relations, `${AUTOMATIC} AND legacy_relationship_id IS NULL`),
    )
    db.run(`DELETE FROM meeting_projects WHERE meeting_id = ? AND origin = 'auto'`, meetingId)
    db.run('DELETE FROM entity_candidates WHERE meeting_id = ?', meetingId)
  })
}

/** But for what else the meeting asks in a proposal that the user began to answer. */
function targetsOfWaitingChanges(db: MemoryDb, meetingId: string): string[] {
  return db
    .all<ProposalRow>(
      `SELECT * FROM proposals WHERE ${AWAITS_REVIEW} AND (status = 'pending' OR source_ref IS NOT ?)`,
      meetingId,
    )
    .flatMap(changesOf)
    .filter(isUndecided)
    .flatMap(({ targetItemId, byItemId, targetRelationId }) =>
      distinctValues([targetItemId, byItemId, targetRelationId]),
    )
}

export interface Removal {
  removedItems: number
  removedRelations: number
  /** The entities whose summary was dropped, because it may tell of what was removed. */
  staleSummaries: string[]
}

/** Deletes items and relations, and the summaries that were written from them. */
export function removeLearned(db: MemoryDb, itemIds: string[], relationIds: string[]): Removal {
  const staleSummaries = dropSummaries(db, itemIds, relationIds)
  return {
    removedItems: deleteItemRows(db, itemIds),
    removedRelations: deleteRelationRows(db, relationIds),
    staleSummaries,
  }
}

/** The summaries that were written from a meeting's items and relations, among others. Returns whose they were. */
export function dropMeetingSummaries(db: MemoryDb, meetingId: string): string[] {
  return dropSummaries(db, learnedFrom(db, meetingId, 'item'), learnedFrom(db, meetingId, 'relation'))
}

function learnedFrom(db: MemoryDb, meetingId: string, type: EvidenceTarget): string[] {
  return db.column(
    'SELECT target_id FROM evidence WHERE meeting_id = ? AND +target_type = ?',
    meetingId,
    type,
  )
}

function dropSummaries(db: MemoryDb, itemIds: string[], relationIds: string[]): string[] {
  return db.column(
    `DELETE FROM entity_summaries WHERE entity_id IN ${ID_LIST} RETURNING entity_id`,
    idList(entitiesToldOf(db, itemIds, relationIds)),
  )
}

/** Of whom a meeting told something. */
export function entitiesLearnedOf(db: MemoryDb, meetingId: string): string[] {
  return entitiesToldOf(db, learnedFrom(db, meetingId, 'item'), learnedFrom(db, meetingId, 'relation'))
}

/** Of whom these items and relations tell something. */
export function entitiesToldOf(db: MemoryDb, itemIds: string[], relationIds: string[]): string[] {
  return db.column(
    `WITH item AS (SELECT * FROM items WHERE id IN ${ID_LIST}), relation AS (SELECT * FROM relations WHERE id IN ${ID_LIST})
     SELECT subject_id FROM item UNION SELECT owner_id FROM item UNION SELECT counterparty_id FROM item
     UNION SELECT from_id FROM relation UNION SELECT to_id FROM relation`,
    idList(itemIds),
    idList(relationIds),
  )
}

/** After a meeting was deleted. The tombstone keeps it deleted, on the account's other devices too. */
export function purgeMeetingMemory(db: MemoryDb, meetingId: string): Removal {
  return db.tx(() => {
    addTombstone(db, { kind: 'meeting', ref: meetingId })
    return removeMeetingMemory(db, meetingId)
  })
}

export function removeMeetingMemory(db: MemoryDb, meetingId: string): Removal {
  return db.tx(() => {
    clearMeetingSegments(db, meetingId)
    const items = deleteEvidence(db, meetingId, 'item', 'TRUE')
    const relations = deleteEvidence(db, meetingId, 'relation', 'TRUE')
    const removal = removeLearned(
      db,
      withoutEvidence(db, 'item', items, AUTOMATIC),
      withoutEvidence(db, 'relation', relations, AUTOMATIC),
    )
    for (const table of ['evidence', 'meeting_entities', 'meeting_speakers', 'entity_candidates'])
      db.run(`DELETE FROM ${table} WHERE meeting_id = ?`, meetingId)
    // The user's own links are needed again when the meeting comes back from the trash.
    db.run(`DELETE FROM meeting_projects WHERE meeting_id = ? AND origin <> 'user'`, meetingId)
    forgetMeetingInQuestions(db, meetingId)
    withdrawSettledQuestions(db)
    for (const kind of ['index', 'extract', 'embed'])
      db.run('DELETE FROM jobs WHERE key = ?', `${kind}:${meetingId}`)
    db.run('DELETE FROM meetings WHERE id = ?', meetingId)
    insertAudit(db, {
      actor: 'system',
      op: 'purge_meeting',
      targetType: 'meeting_link',
      targetId: meetingId,
      summary: 'Removed memory derived from a deleted meeting',
    })
    return removal
  })
}

/** The meeting's evidence for the targets that meet `condition`; returns the ids of those targets. */
function deleteEvidence(
  db: MemoryDb,
  meetingId: string,
  type: EvidenceTarget,
  condition: string,
  exceptIds: readonly string[] = [],
): string[] {
  return db.column(
    `DELETE FROM evidence WHERE meeting_id = ? AND +target_type = ? AND target_id NOT IN ${ID_LIST}
     AND EXISTS (SELECT 1 FROM ${type}s target WHERE target.id = evidence.target_id AND ${condition})
     RETURNING target_id`,
    meetingId,
    type,
    idList(exceptIds),
  )
}

function withoutEvidence(db: MemoryDb, type: EvidenceTarget, ids: string[], condition: string): string[] {
  return db.column(
    `SELECT id FROM ${type}s target WHERE id IN ${ID_LIST} AND ${condition}
     AND NOT EXISTS (SELECT 1 FROM evidence WHERE target_type = ? AND target_id = target.id)`,
    idList(ids),
    type,
  )
}
