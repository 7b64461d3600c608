/*
 * Stores, changes, restores and deletes memory items, and keeps their full-text rows, vectors and
 * evidence in step. One map from fields to columns drives inserting, patching and turning a row
 * back into a patch. Inserting, restoring and updating end in `reindexItem`, which reads the row
 * afresh, so it has to run after the write. Code that writes to `items` directly must see to the
 * index itself.
 */
import type { ItemPatch } from '../../../common/memory/edits.ts'
import { itemDedupeKey } from '../../../common/memory/keys.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { ftsTokenText } from '../../../common/search/full-text.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceRow, ItemRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { deleteEvidenceOf } from './evidence.ts'
import { nameResolver } from './names.ts'
import { deleteIndexedRow, deleteVector, insertRow, replaceFtsRow, updateRow } from './write-row.ts'

export interface NewItem
  extends Omit<ProposedItem, 'subjectId' | 'subjectName' | 'predicate' | 'confidence'>,
    Pick<
      MemoryItem,
      'origin' | 'status' | 'subjectId' | 'predicate' | 'observedAt' | 'confidence' | 'sticky'
    >,
    Partial<Pick<MemoryItem, 'id' | 'supersedes' | 'supersededBy' | 'conflictGroup'>> {
  dedupeKey?: string
  sourceMeetingId?: string | null
  legacyFactId?: string | null
  proposalId?: string | null
  createdBy: string
}

export type ItemRowPatch = ItemPatch & Partial<Pick<NewItem, 'origin' | 'sticky' | 'dedupeKey'>>

/**
 * `satisfies` demands a column for each field of a patch, so a new field fails to compile until it
 * is mapped here. A `NewItem` field that isn't in the map, such as `createdBy`, has to be written
 * by `insertItem` itself.
 */
const ITEM_COLUMNS = {
  kind: 'kind',
  epistemic: 'epistemic',
  origin: 'origin',
  status: 'status',
  subjectId: 'subject_id',
  predicate: 'predicate',
  statement: 'statement',
  objectText: 'object_text',
  objectEntityId: 'object_entity_id',
  contextProjectId: 'context_project_id',
  contextOrgId: 'context_org_id',
  validFrom: 'valid_from',
  validTo: 'valid_to',
  observedAt: 'observed_at',
  supersedes: 'supersedes',
  supersededBy: 'superseded_by',
  conflictGroup: 'conflict_group',
  confidence: 'confidence',
  sticky: 'sticky',
  ownerId: 'owner_id',
  counterpartyId: 'counterparty_id',
  dueDate: 'due_date',
  dedupeKey: 'dedupe_key',
  proposalId: 'proposal_id',
} as const satisfies Record<keyof ItemRowPatch, keyof ItemRow>

const FIELDS = Object.keys(ITEM_COLUMNS) as Array<keyof ItemRowPatch>

/** To sort values by: the one told last is the newest, or the one that was announced for a later day. */
export const VALUE_TIME = `MAX(COALESCE(valid_from, ''), observed_at)`

export function getItemRow(db: MemoryDb, id: string): ItemRow | undefined {
  return db.get<ItemRow>('SELECT * FROM items WHERE id = ?', id)
}

export function getItemByLegacyFact(db: MemoryDb, legacyFactId: string): ItemRow | undefined {
  return db.get<ItemRow>('SELECT * FROM items WHERE legacy_fact_id = ?', legacyFactId)
}

export function insertItem(db: MemoryDb, item: NewItem): ItemRow {
  const id = item.id ?? newId('mi')
  const now = nowIso()
  // `dedupe_key` must come after the spread, which sets it to undefined when the caller gave none.
  // An empty `objectText` falls back to the statement for the key. The `original_` columns keep
  // the first ids: no patch reaches them, as they aren't in `ITEM_COLUMNS`.
  insertRow(db, 'items', {
    id,
    ...Object.fromEntries(FIELDS.map(field => [ITEM_COLUMNS[field], item[field]])),
    dedupe_key:
      item.dedupeKey ?? itemDedupeKey(item.subjectId, item.predicate, item.objectText || item.statement),
    original_subject_id: item.subjectId,
    original_object_entity_id: item.objectEntityId,
    source_meeting_id: item.sourceMeetingId,
    legacy_fact_id: item.legacyFactId,
    created_by: item.createdBy,
    created_at: now,
    updated_at: now,
  })
  return reindexItem(db, id)!
}

/** Puts a deleted item back. False when it is there again already. */
export function restoreItemRow(
  db: MemoryDb,
  { rid: _taken, ...row }: ItemRow,
  evidence: readonly EvidenceRow[],
): boolean {
  // The row goes in without its old `rid`, which another item may have by now, and gets indexed
  // under its new one. If the item is there already, it stays as it is, but evidence that it lacks
  // is still added.
  const isRestored = insertRow(db, 'items', { ...row, updated_at: nowIso() }, 'OR IGNORE')
  reindexItem(db, row.id)
  for (const line of evidence) insertRow(db, 'evidence', line, 'OR IGNORE')
  return isRestored
}

export function updateItemRow(db: MemoryDb, id: string, patch: ItemRowPatch): ItemRow | undefined {
  // Read before the write, to tell below whether the text or subject really changed. A patch of
  // only the status or due date keeps the vector.
  const before = getItemRow(db, id)
  if (!before) return
  updateRow(db, 'items', id, ITEM_COLUMNS, patch)
  const row = reindexItem(db, id)!
  const columns = ['statement', 'object_text', 'subject_id'] as const
  // it is embedded anew then
  if (columns.some(column => row[column] !== before[column])) deleteVector(db, 'item', id)
  return row
}

/** The patch that would make an item look like this row. */
export function itemPatchOf(row: ItemRow): ItemRowPatch {
  return Object.fromEntries(FIELDS.map(field => [field, row[ITEM_COLUMNS[field]]]))
}

/** Whom an item tells something about. */
export function entitiesIn(row: ItemRow | undefined): Array<string | null | undefined> {
  // May hold nulls and repeated ids, for instance when the subject is also the owner. Without a
  // row, all three are undefined.
  return [row?.subject_id, row?.owner_id, row?.counterparty_id]
}

/** With their evidence, full-text rows and vectors. Returns how many there were. */
export function deleteItemRows(db: MemoryDb, ids: Iterable<string>): number {
  // The filter does the deleting: ids for which no row was deleted drop out, so they aren't
  // counted and their evidence isn't touched.
  const deleted = [...ids].filter(id => deleteIndexedRow(db, 'item', id))
  for (const id of deleted) deleteEvidenceOf(db, 'item', id)
  return deleted.length
}

function itemFtsText(db: MemoryDb, row: ItemRow): string {
  // The name is copied into the index, so after the subject is renamed the item is found by the
  // old name until it is indexed again.
  const subject = nameResolver(db, null).name(row.subject_id)
  return ftsTokenText(`${subject} ${row.predicate} ${row.statement} ${row.object_text ?? ''}`)
}

/** What waits for review is never found. */
export function reindexItem(db: MemoryDb, id: string): ItemRow | undefined {
  const row = getItemRow(db, id)
  // Null takes the row out of the index. An item that goes from pending to active through
  // `updateItemRow` gets its text back here.
  if (row) replaceFtsRow(db, 'items_fts', row.rid, row.status === 'pending' ? null : itemFtsText(db, row))
  return row
}
