/*
 * Builds a fresh store object for reading, in which facts and relationships come from database
 * rows turned back into the store's shape. People also get their current job and the meetings they
 * attended. The database reads go through one memo for each setting of skipExcluded, while
 * archived entities are filtered out afterwards, against the store passed in. That store itself is
 * not modified.
 */
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type {
  VaultEntity,
  VaultFact,
  VaultRelationship,
  VaultStore,
} from '../../../common/identity/vault-store.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { ITEM_NOT_EXCLUDED, RELATION_NOT_EXCLUDED } from '../rows/evidence.ts'
import { currentJobs, withCurrentJob } from '../rows/jobs.ts'
import { holdsNow } from '../rows/relations.ts'

const MOST_RECORDS = 5_000

/** The store as its screens expect it: with the database's facts, relationships, jobs and attendance, without hidden entities. */
export function projectStore(db: MemoryDb, store: VaultStore, { skipExcluded = false } = {}): VaultStore {
  const isShown = (id: string) => {
    const entity = entityById(store, id)
    return entity !== undefined && !entity.archived
  }
  // Only what depends on the database alone is kept here. Whether an entity is shown depends on
  // the store, so that test must stay outside the memo.
  const { facts, relationships, attendance, jobs } = db.memo(`projected-records:${skipExcluded}`, () => ({
    facts: activeFacts(db, skipExcluded ? ITEM_NOT_EXCLUDED : 'TRUE'),
    relationships: activeRelationships(db, skipExcluded ? RELATION_NOT_EXCLUDED : 'TRUE'),
    attendance: attendanceByEntity(db),
    jobs: currentJobs(db, { skipExcluded }),
  }))
  return {
    ...store,
    entities: byId(
      Object.values(store.entities)
        .filter(entity => !entity.archived)
        .map(entity => withAttendance(withCurrentJob(entity, jobs, store), attendance.get(entity.id))),
    ),
    facts: byId(facts.filter(fact => isShown(fact.subjectId))),
    relationships: byId(relationships.filter(({ fromId, toId }) => isShown(fromId) && isShown(toId))),
  }
}

/** Indexing records who spoke in a meeting only in the database, but the graph and the connections read the store. */
function attendanceByEntity(db: MemoryDb): Map<string, string[]> {
  const rows = db.all<{ entity_id: string; meeting_ids: string }>(
    `SELECT entity_id, json_group_array(meeting_id) AS meeting_ids FROM meeting_entities
     WHERE role = 'attendee' GROUP BY entity_id`,
  )
  return new Map(rows.map(row => [row.entity_id, JSON.parse(row.meeting_ids)]))
}

function withAttendance(entity: VaultEntity, meetingIds: string[] | undefined): VaultEntity {
  if (!meetingIds || entity.kind !== 'person') return entity
  // The store's list of meetings not attended overrules the database. With m1 in the store, m1, m2
  // and m3 in the database and m3 denied, the result is m1 and m2; the Set drops the repeated m1.
  const attended = meetingIds.filter(id => !entity.notAttendedMeetingIds?.includes(id))
  return {
    ...entity,
    attendedMeetingIds: [...new Set([...(entity.attendedMeetingIds ?? []), ...attended])],
  }
}

/**
 * Where a row has no separate value, its whole statement is shown as the object. The source is
 * worked back from the origin: inferred rows are 'meeting', stated ones 'chat' or 'manual'.
 */
function activeFacts(db: MemoryDb, condition: string): VaultFact[] {
  // The limit applies before the exclusion condition, so fewer than the maximum may remain. Sticky
  // rows sort first and survive the cut. The order is repeated outside because IN does not
  // preserve it, and the plus sign keeps SQLite from using an index on subject_id for that term.
  return db
    .all<ItemRow>(
      `SELECT id, legacy_fact_id, subject_id, predicate, object_text, statement, origin, created_by, source_meeting_id,
         confidence, updated_at
       FROM items WHERE rid IN (
         SELECT rid FROM items WHERE ${holdsNow('items')} AND +subject_id IN (SELECT id FROM entity_index)
         ORDER BY sticky DESC, observed_at DESC LIMIT ${MOST_RECORDS}) AND ${condition}
       ORDER BY sticky DESC, observed_at DESC`,
    )
    .map(row => ({
      id: shownId(row.id, row.legacy_fact_id),
      subjectId: row.subject_id,
      predicate: row.predicate,
      object: row.object_text ?? row.statement,
      source: row.origin !== 'user_stated' ? 'meeting' : row.created_by === 'chat' ? 'chat' : 'manual',
      ...(row.source_meeting_id ? { sourceMeetingId: row.source_meeting_id } : {}),
      confidence: row.confidence,
      updatedAt: row.updated_at,
    }))
}

function activeRelationships(db: MemoryDb, condition: string): VaultRelationship[] {
  return db
    .all<RelationRow>(`SELECT * FROM relations WHERE ${holdsNow()} AND ${condition} LIMIT ${MOST_RECORDS}`)
    .map(row => ({
      id: shownId(row.id, row.legacy_relationship_id),
      fromId: row.from_id,
      toId: row.to_id,
      type: row.label || row.type,
      source: row.origin === 'user_stated' ? 'manual' : 'meeting',
      updatedAt: row.updated_at,
    }))
}

/** A copied record keeps the id that it had in the store; one made from an attribute never had one. */
function shownId(id: string, legacyId: string | null): string {
  // Ids with '|attr|' are the ones takeOverCards makes up. For these the row's own id is shown,
  // which the lookups for deletion accept as well.
  return legacyId && !legacyId.includes('|attr|') ? legacyId : id
}

function byId<T extends { id: string }>(records: T[]): Record<string, T> {
  return Object.fromEntries(records.map(record => [record.id, record]))
}
