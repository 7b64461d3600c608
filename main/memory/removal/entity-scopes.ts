/** The database's side of removing a contact, in four scopes. Transcripts are never touched. */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { DeletionResult, DeletionScope } from '../../../common/memory/edits.ts'
import { distinctValues } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow, MeetingEntityRow, MeetingSpeakerRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { insertAudit, type NewAudit } from '../rows/audit.ts'
import { deleteEntityRow } from '../rows/entities.ts'
import { deleteItemRows, getItemRow } from '../rows/items.ts'
import { purgeNotes } from '../rows/notes.ts'
import { CONTEXT_COLUMNS } from '../rows/references.ts'
import { deleteRelationRows } from '../rows/relations.ts'
import { addTombstone, tombstoneItemEvidence, tombstoneKeys } from '../rows/tombstones.ts'
import type { EntityScopeUndo } from '../rows/undo-records.ts'
import { deleteVector } from '../rows/write-row.ts'
import {
  entityItemIds,
  entityRelationIds,
  itemIdsNaming,
  researchTasksMentioning,
} from './entity-selections.ts'
import { dropWaitingChanges, eraseHistory } from './erase-history.ts'
import { type Mentions, mentionsOf } from './name-mentions.ts'

/**
 * The caller supplies former ids and names, because this side sees the database and not the
 * identity store.
 */
type EntityToDelete = EntityRow & { formerIds: string[]; names: string[] }
type Outcome = Partial<DeletionResult>

/**
 * Rows and audit entry are written in one transaction, so neither stays without the other. Just
 * the first two scopes return an undo token; for the others it stays null.
 */
export function deleteEntityScoped(
  db: MemoryDb,
  entity: EntityToDelete,
  { scope, meetingIds }: { scope: DeletionScope; meetingIds: string[] },
): DeletionResult {
  // The extra fields are spread last and may override the defaults, as unlinking does with its
  // targetType.
  const audit = (op: string, summary: string, more: Partial<NewAudit> = {}) =>
    insertAudit(db, { op, targetType: 'entity', targetId: entity.id, summary, ...more }).undoToken
  const undoWith = (payload: EntityScopeUndo) => ({ undo: { kind: 'entity_scope', payload } as const })

  const outcome = db.tx((): Outcome => {
    switch (scope) {
      case 'remove_from_vault': {
        addTombstone(db, { kind: 'archived', ref: entity.id, nameKey: entity.name_key })
        db.run('UPDATE entity_index SET archived = 1 WHERE id = ?', entity.id)
        const undo = undoWith({ kind: 'restore_entity', entityId: entity.id })
        return { undoToken: audit('archive_entity', `Removed ${entity.name} from Contacts`, undo) }
      }
      case 'unlink_meetings': {
        // The call to unlinkMeetings sits in the arguments and so runs before the audit row is
        // inserted, which lets that row's undo record carry the deleted links.
        const undoToken = audit(
          'unlink_meetings',
          `Unlinked ${entity.name} from ${meetingIds.length} meetings`,
          {
            targetType: 'meeting_link',
            after: { meetingIds },
            ...undoWith(unlinkMeetings(db, entity.id, meetingIds)),
          },
        )
        return { unlinkedMeetings: meetingIds.length, undoToken }
      }
      case 'delete_ai_memories':
        audit('delete_ai_memories', `Deleted what the AI learned about ${entity.name}`)
        return forgetLearned(db, entity)
      case 'permanent': {
        const removed = deletePermanently(db, entity)
        // Written after the deletion on purpose: eraseHistory removes audit rows that target or
        // name the contact, and would take this one too.
        audit('delete_permanent', `Permanently deleted ${entity.name}`)
        return removed
      }
    }
  })
  return {
    scope,
    removedItems: 0,
    removedRelations: 0,
    removedNotes: 0,
    unlinkedMeetings: 0,
    undoToken: null,
    ...outcome,
  }
}

function unlinkMeetings(db: MemoryDb, entityId: string, meetingIds: string[]): EntityScopeUndo {
  const chosen = `meeting_id IN ${ID_LIST}`
  // Both placeholders recur in this order in every statement below: the entity first, then the
  // meetings.
  const values = [entityId, idList(meetingIds)]
  // RETURNING hands back exactly the rows that were deleted, for the undo record.
  const meetingEntities = db.all<MeetingEntityRow>(
    `DELETE FROM meeting_entities WHERE entity_id = ? AND ${chosen} RETURNING *`,
    ...values,
  )
  // Must be read before the update below, after which no row carries the entity's id any more.
  const meetingSpeakers = db.all<MeetingSpeakerRow>(
    `SELECT * FROM meeting_speakers WHERE entity_id = ? AND ${chosen}`,
    ...values,
  )
  db.run(`UPDATE meeting_speakers SET entity_id = NULL WHERE entity_id = ? AND ${chosen}`, ...values)
  db.run(
    `DELETE FROM segment_entities WHERE entity_id = ? AND segment_rid IN (SELECT rid FROM segments WHERE ${chosen})`,
    ...values,
  )
  db.run(`UPDATE evidence SET speaker_entity_id = NULL WHERE speaker_entity_id = ? AND ${chosen}`, ...values)
  // The meeting ids are kept whole, even those without a saved row, because undoing resets
  // attendance for each of them.
  return { kind: 'relink_meetings', entityId, meetingIds, meetingEntities, meetingSpeakers }
}

/** Also what only waits for review, and what a meeting's timeline says of the contact. */
function forgetLearned(db: MemoryDb, entity: EntityToDelete): Outcome {
  const mentions = mentionsOf(db, entity, entity.names)
  const removed = deleteAiMemories(db, entity.id, mentions)
  // Comes after the deletion, so that undecided changes whose target item or relation has just
  // gone are dropped as well.
  dropWaitingChanges(db, [entity.id], mentions)
  return removed
}

function deleteAiMemories(db: MemoryDb, entityId: string, mentions: Mentions) {
  const itemIds = new Set([...entityItemIds(db, entityId, 'ai'), ...itemIdsNaming(db, mentions, 'ai')])
  // Only the text about the contact goes; the row stays, and with it their link to the meeting.
  db.run('UPDATE meeting_entities SET gist = NULL WHERE entity_id = ? AND gist IS NOT NULL', entityId)
  // Needs the item rows, so it precedes deleteItemRows. The ids were read in this same
  // transaction, which is why each row is taken to exist.
  for (const id of itemIds) tombstoneItemEvidence(db, getItemRow(db, id)!)
  db.run('DELETE FROM entity_summaries WHERE entity_id = ?', entityId)
  deleteVector(db, 'entity', entityId)
  addTombstone(db, { kind: 'ai_memory', ref: entityId, meetingCutoff: nowIso() })
  return {
    removedItems: deleteItemRows(db, itemIds),
    removedRelations: deleteRelationRows(db, entityRelationIds(db, entityId, 'ai')),
  }
}

/**
 * Columns through which a surviving item can still point at the contact. One the user stated about
 * somebody else, with the contact as owner and unnamed in its words, is not deleted but loses its
 * owner_id.
 */
const CLEARED_REFERENCES = [
  ['items', 'owner_id'],
  ['items', 'counterparty_id'],
  ['items', 'object_entity_id'],
  ['items', 'original_object_entity_id'],
  ...CONTEXT_COLUMNS,
] as const

/**
 * Collects ids first, deletes next, and erases the history last, when the ids are all that is left
 * to find copies by.
 */
function deletePermanently(db: MemoryDb, entity: EntityToDelete): Outcome {
  const { id, names } = entity
  const mentions = mentionsOf(db, entity, names)
  // Takes in notes the user had already deleted, which the preview leaves out of its count.
  const noteIds = db.column('SELECT id FROM notes WHERE entity_id = ?', id)
  // May hold an id twice, and overlaps with what deleteAiMemories removes first. It stays complete
  // because eraseHistory looks for each of these ids.
  const itemIds = [
    ...entityItemIds(db, id, 'ai'),
    ...entityItemIds(db, id, 'user'),
    ...itemIdsNaming(db, mentions, 'all'),
  ]
  const relationIds = entityRelationIds(db, id, 'all')

  const ai = deleteAiMemories(db, id, mentions)
  const removed = {
    removedItems: ai.removedItems + deleteItemRows(db, itemIds),
    removedRelations: ai.removedRelations + deleteRelationRows(db, relationIds),
    removedNotes: purgeNotes(db, noteIds),
  }
  const now = nowIso()
  for (const [table, column] of CLEARED_REFERENCES)
    db.run(`UPDATE ${table} SET ${column} = NULL, updated_at = ? WHERE ${column} = ?`, now, id)
  unlinkFromMeetings(db, id, names)

  // Tasks are blanked and marked as redacted, while their rows stay. Former ids count too, since a
  // task may date from before a merge.
  for (const task of researchTasksMentioning(db, [id, ...entity.formerIds], mentions))
    db.run(
      `UPDATE research_tasks SET redacted = 1, answer = NULL, evidence_json = NULL, citations_json = '[]' WHERE id = ?`,
      task.id,
    )
  // One name can give several keys and two names the same one, so the Set leaves a single
  // tombstone for each key.
  for (const nameKey of new Set(names.flatMap(tombstoneKeys).filter(Boolean))) {
    addTombstone(db, { kind: 'name', ref: id, nameKey, meetingCutoff: now })
    db.run('DELETE FROM entity_candidates WHERE name_key = ?', nameKey)
  }
  // followPermanentDeletions looks for this kind of tombstone to tell a permanent deletion from an
  // entity that is merely absent from the store.
  addTombstone(db, { kind: 'entity', ref: id })
  deleteEntityRow(db, entity)
  eraseHistory(db, {
    ids: [id, ...entity.formerIds],
    mentions,
    recordIds: [...itemIds, ...relationIds],
    noteIds,
  })
  return removed
}

/** The passages of the meetings in which they spoke are made anew, without their label. */
export function unlinkFromMeetings(db: MemoryDb, id: string, names: readonly string[]): void {
  const keys = names.map(normalizeNameKey)
  // Besides the contact's own speaker rows, this finds unassigned ones whose label normalises to
  // one of the names. A speaker assigned to somebody else is left out even under the same label.
  // It has to run before the links are cleared below.
  const spokeIn = db
    .all<MeetingSpeakerRow>('SELECT * FROM meeting_speakers WHERE entity_id IS NULL OR entity_id = ?', id)
    .filter(({ entity_id, label }) => entity_id === id || keys.includes(normalizeNameKey(label)))
  db.run(
    `UPDATE meetings SET indexed_hash = NULL WHERE id IN ${ID_LIST}`,
    idList(distinctValues(spokeIn.map(({ meeting_id }) => meeting_id))),
  )
  db.run('DELETE FROM meeting_entities WHERE entity_id = ?', id)
  db.run('DELETE FROM segment_entities WHERE entity_id = ?', id)
  db.run('UPDATE meeting_speakers SET entity_id = NULL WHERE entity_id = ?', id)
  // The label goes as well, because it can hold the name; unlinking single meetings leaves it in
  // place.
  db.run('UPDATE evidence SET speaker_entity_id = NULL, speaker_label = NULL WHERE speaker_entity_id = ?', id)
  // The entity may itself be a project that meetings are filed under.
  db.run('DELETE FROM meeting_projects WHERE project_id = ?', id)
}
