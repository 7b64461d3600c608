/*
 * Attaches evidence to items and relations, and merges items by handing their evidence to one of
 * them. Additions go through `addEvidence`, which skips a source that the target already has.
 */
import type { EvidenceRef } from '../../../common/memory/records.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { addEvidence } from './evidence.ts'
import { deleteItemRows } from './items.ts'

/** True when any of it was new. */
export function addItemEvidence(db: MemoryDb, item: ItemRow, evidence: readonly EvidenceRef[]): boolean {
  // `map` stores each entry before `includes` looks at the answers; a `some` would stop at the
  // first new one.
  return evidence.map(entry => addEvidence(db, 'item', item.id, entry, item.dedupe_key)).includes(true)
}

export function addRelationEvidence(
  db: MemoryDb,
  relationId: string,
  evidence: readonly EvidenceRef[],
): void {
  for (const entry of evidence) addEvidence(db, 'relation', relationId, entry, relationId)
}

/** Folds items into another: it takes the quotes that it lacks, and they are deleted. */
export function moveEvidence(db: MemoryDb, targetId: string, itemIds: readonly string[]): void {
  for (const id of itemIds) {
    // `IS` lets two NULL ids match, so a quote from a note is recognised as a duplicate, too.
    db.run(
      `UPDATE evidence AS e SET target_id = ? WHERE target_type = 'item' AND target_id = ? AND NOT EXISTS (
         SELECT 1 FROM evidence t WHERE t.target_type = 'item' AND t.target_id = ?
         AND t.meeting_id IS e.meeting_id AND t.utterance_id IS e.utterance_id AND t.note_id IS e.note_id)`,
      targetId,
      id,
      targetId,
    )
  }
  // Has to follow the moves, since it deletes the evidence still left with these items. `targetId`
  // must not be among them, or the target goes as well.
  deleteItemRows(db, itemIds)
}
