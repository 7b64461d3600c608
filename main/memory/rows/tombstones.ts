/** Markers that keep what the user removed from being learned again. */
import { hash64 } from '../../../common/memory/hash64.ts'
import { evidenceKey, relationKey, wordlessKey } from '../../../common/memory/keys.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceRow, ItemRow, RelationRow } from '../db/row-types.ts'
import { evidenceForTarget } from './evidence.ts'

/** `ref` is an evidence key for "evidence", a `relationKey` for "relation", and otherwise the thing's id. */
type TombstoneKind =
  'meeting' | 'entity' | 'archived' | 'name' | 'ai_memory' | 'item' | 'relation' | 'evidence'

interface NewTombstone {
  kind: TombstoneKind
  ref: string
  nameKey?: string | null
  /** Meetings from before this time can't bring it back; later ones can. */
  meetingCutoff?: string | null
  now: string
}

interface NameTombstone {
  kind: 'name' | 'archived'
  ref: string
  created_at: string
  meeting_cutoff: string | null
}

export function addTombstone(db: MemoryDb, { kind, ref, nameKey, meetingCutoff, now }: NewTombstone): void {
  db.run(
    'INSERT OR REPLACE INTO tombstones (id, kind, ref, name_key, meeting_cutoff, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    `ts_${kind}_${hash64(`${ref}|${nameKey ?? ''}`)}`,
    kind,
    ref,
    nameKey,
    meetingCutoff,
    now,
  )
}

export function removeTombstones(db: MemoryDb, kind: TombstoneKind, ref: string): void {
  db.run('DELETE FROM tombstones WHERE kind = ? AND ref = ?', kind, ref)
}

export function hasTombstone(db: MemoryDb, kind: TombstoneKind, ref: string): boolean {
  return db.get('SELECT 1 FROM tombstones WHERE kind = ? AND ref = ?', kind, ref) !== undefined
}

/** The latest deletion or archiving of a contact of this name. */
export function nameTombstone(db: MemoryDb, nameKey: string): NameTombstone | undefined {
  return db.get<NameTombstone>(
    `SELECT kind, ref, created_at, meeting_cutoff FROM tombstones
     WHERE name_key = ? AND kind IN ('name', 'archived') ORDER BY created_at DESC LIMIT 1`,
    nameKey,
  )
}

export function aiMemoryCutoff(db: MemoryDb, entityId: string): string | null {
  return (
    db.scalar<string | null>(
      `SELECT meeting_cutoff FROM tombstones WHERE kind = 'ai_memory' AND ref = ? ORDER BY created_at DESC LIMIT 1`,
      entityId,
    ) ?? null
  )
}

export function isEvidenceTombstoned(db: MemoryDb, key: string): boolean {
  return hasTombstone(db, 'evidence', key)
}

/** The item isn't learned again from any line that it came from. */
export function tombstoneItemEvidence(db: MemoryDb, item: ItemRow, now: string): void {
  for (const ref of evidenceTombstones(item, evidenceForTarget(db, 'item', item.id)))
    addTombstone(db, { kind: 'evidence', ref, now })
}

/** After the removal was undone. */
export function clearItemTombstones(db: MemoryDb, item: ItemRow, evidence: readonly EvidenceRow[]): void {
  removeTombstones(db, 'item', item.id)
  for (const ref of evidenceTombstones(item, evidence)) removeTombstones(db, 'evidence', ref)
}

function evidenceTombstones(item: ItemRow, evidence: readonly EvidenceRow[]): Set<string> {
  const wordless = [item.subject_id, item.original_subject_id].map(id => wordlessKey(id, item))
  return new Set(
    evidence.flatMap(({ meeting_id, utterance_id, note_id, evidence_key }) => [
      evidenceKey(meeting_id, utterance_id ?? note_id, item.dedupe_key),
      // After a rewording the two differ, and extraction would still arrive at the one that it stored.
      evidence_key,
      ...(utterance_id ? wordless.map(key => evidenceKey(meeting_id, utterance_id, key)) : []),
    ]),
  )
}

export function relationTombstoneRef(row: Pick<RelationRow, 'from_id' | 'type' | 'to_id'>): string {
  return relationKey(row.from_id, row.type, row.to_id)
}

export function tombstoneRelation(db: MemoryDb, row: RelationRow, now: string): void {
  addTombstone(db, { kind: 'relation', ref: relationTombstoneRef(row), now })
}
