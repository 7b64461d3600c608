/** Markers that keep what the user removed from being learned again. */
import { nameWords, normalizeNameKey } from '../../../common/identity/name-key.ts'
import { hash64 } from '../../../common/memory/hash64.ts'
import { evidenceKey, itemDedupeKey, relationKey, wordlessKey } from '../../../common/memory/keys.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceRow, ItemRow, RelationRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { evidenceForTarget } from './evidence.ts'
import { insertRow } from './write-row.ts'

/** `ref` is an evidence key for "evidence", a `relationKey` for "relation", and otherwise the thing's id. */
type TombstoneKind =
  'meeting' | 'entity' | 'archived' | 'name' | 'ai_memory' | 'item' | 'relation' | 'evidence'

interface NewTombstone {
  kind: TombstoneKind
  ref: string
  nameKey?: string | null
  /** Meetings from before this time can't bring it back; later ones can. */
  meetingCutoff?: string | null
}

interface NameTombstone {
  kind: 'name' | 'archived'
  created_at: string
  meeting_cutoff: string | null
}

export function addTombstone(db: MemoryDb, { kind, ref, nameKey, meetingCutoff }: NewTombstone): void {
  const id = `ts_${kind}_${hash64(`${ref}|${nameKey ?? ''}`)}`
  const row = { id, kind, ref, name_key: nameKey, meeting_cutoff: meetingCutoff, created_at: nowIso() }
  insertRow(db, 'tombstones', row, 'OR REPLACE')
}

export function removeTombstones(db: MemoryDb, kind: TombstoneKind, ref: string): void {
  db.run('DELETE FROM tombstones WHERE kind = ? AND ref = ?', kind, ref)
}

export function hasTombstone(db: MemoryDb, kind: TombstoneKind, ref: string): boolean {
  return db.get('SELECT 1 FROM tombstones WHERE kind = ? AND ref = ?', kind, ref) !== undefined
}

/** Devices with an earlier version keep the space in "田中 太郎". */
export const tombstoneKeys = (name: string) => [normalizeNameKey(name), nameWords(name).join(' ')] as const

/** The latest deletion or archiving of a contact of this name. */
export function nameTombstone(db: MemoryDb, name: string): NameTombstone | undefined {
  return db.get<NameTombstone>(
    `SELECT kind, created_at, meeting_cutoff FROM tombstones
     WHERE name_key IN (?, ?) AND kind IN ('name', 'archived') ORDER BY created_at DESC LIMIT 1`,
    ...tombstoneKeys(name),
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

/** `since`: earlier ones no longer count. `exceptFor`: nor those for what was done to this item itself. */
export function isEvidenceTombstoned(db: MemoryDb, key: string, since = '', exceptFor = ''): boolean {
  const tombstone = db.get(
    `SELECT 1 FROM tombstones WHERE kind = 'evidence' AND ref = ? AND created_at > ? AND name_key IS NOT ?`,
    key,
    since,
    exceptFor,
  )
  return tombstone !== undefined
}

const correctedLineKey = (meetingId: string | null | undefined, utteranceId: string | null | undefined) =>
  evidenceKey(meetingId, utteranceId, 'corrected')

/** What the user removed from a line doesn't speak against the words that stand there since. Null: in every line. */
export function noteCorrectedLine(db: MemoryDb, meetingId: string, utteranceId: string | null): void {
  addTombstone(db, { kind: 'evidence', ref: correctedLineKey(meetingId, utteranceId) })
}

export function lineCorrectedAt(
  db: MemoryDb,
  { meetingId, utteranceId }: Partial<EvidenceRef>,
): string | undefined {
  return db.scalar<string>(
    `SELECT created_at FROM tombstones WHERE kind = 'evidence' AND ref IN (?, ?) ORDER BY created_at DESC LIMIT 1`,
    correctedLineKey(meetingId, utteranceId),
    correctedLineKey(meetingId, null),
  )
}

/** The item isn't learned again from any line that it came from. */
export function tombstoneItemEvidence(db: MemoryDb, item: ItemRow): void {
  const evidence = evidenceForTarget(db, 'item', item.id)
  for (const ref of evidenceTombstones(item, evidence)) addTombstone(db, { kind: 'evidence', ref })
  closeLines(db, item)
}

/** After the removal was undone. */
export function clearItemTombstones(db: MemoryDb, item: ItemRow, evidence: readonly EvidenceRow[]): void {
  removeTombstones(db, 'item', item.id)
  for (const ref of evidenceTombstones(item, evidence)) removeTombstones(db, 'evidence', ref)
  reopenLines(db, item.id)
}

/**
 * A model puts what it reads in other words the next time, as another kind or under another predicate. So the lines
 * of what the user removed, ended or corrected give nothing more about its subject than what is known from them.
 */
export function closeLines(db: MemoryDb, row: ItemRow | RelationRow): void {
  const isItem = 'subject_id' in row
  const ids = isItem
    ? [row.subject_id, row.original_subject_id, row.context_project_id]
    : [row.from_id, row.original_from_id, row.to_id, row.original_to_id]
  const lines = evidenceForTarget(db, isItem ? 'item' : 'relation', row.id).map(line => ({
    meetingId: line.meeting_id,
    utteranceId: line.utterance_id,
    speakerEntityId: line.speaker_entity_id,
  }))
  closeLinesAbout(db, { ids: distinctValues(ids), lines, removedId: row.id })
}

export function closeLinesAbout(
  db: MemoryDb,
  { ids, lines, removedId }: { ids: string[]; lines: Array<Partial<EvidenceRef>>; removedId: string },
): void {
  const merged = ids.flatMap(id =>
    db.column(
      `SELECT json_extract(payload_json, '$.fromId') FROM undo
       WHERE kind = 'moved_rows' AND json_extract(payload_json, '$.intoId') = ?`,
      id,
    ),
  )
  for (const { meetingId, utteranceId, speakerEntityId } of lines) {
    if (!utteranceId) continue
    // what is said of a price or a decision is filed under the project one time, and under the speaker the next
    const speaker = ids.every(isPersonId) ? [] : [speakerEntityId]
    for (const id of distinctValues([...ids, ...merged, ...speaker, THINGS]))
      addTombstone(db, {
        kind: 'evidence',
        ref: closedLineKey(meetingId, utteranceId, id),
        nameKey: removedId,
      })
  }
}

/** `removedId`: for which they were closed. They stay closed for what else was removed from them. */
export function reopenLines(db: MemoryDb, removedId: string): void {
  db.run(`DELETE FROM tombstones WHERE kind = 'evidence' AND name_key = ?`, removedId)
}

export function isLineClosed(
  db: MemoryDb,
  { meetingId, utteranceId }: Partial<EvidenceRef>,
  [subjectId = '', ...formerIds]: readonly string[],
  since?: string,
  exceptFor?: string,
): boolean {
  return [subjectId, ...formerIds, ...(isPersonId(subjectId) ? [] : [THINGS])].some(id =>
    isEvidenceTombstoned(db, closedLineKey(meetingId, utteranceId, id), since, exceptFor),
  )
}

/** Stands for every subject that is no person. */
const THINGS = '*'
const isPersonId = (id: string) => /^(?:person|speaker|ambiguous):/.test(id)

const closedLineKey = (
  meetingId: string | null | undefined,
  utteranceId: string | null | undefined,
  id: string,
) => evidenceKey(meetingId, utteranceId, wordlessKey(id, { kind: '*' }))

/** For a value that another line of the meeting gives, or that is filed under another predicate. */
export const valueKey = (meetingId: string | null, subjectId: string, value: string) =>
  evidenceKey(meetingId, null, itemDedupeKey(subjectId, null, value))

function evidenceTombstones(item: ItemRow, evidence: readonly EvidenceRow[]): Set<string> {
  const ids = [item.subject_id, item.original_subject_id]
  const wordless = ids.map(id => wordlessKey(id, item))
  return new Set(
    evidence.flatMap(({ meeting_id, utterance_id, note_id, evidence_key }) => [
      evidenceKey(meeting_id, utterance_id ?? note_id, item.dedupe_key),
      // After a rewording the two differ, and extraction would still arrive at the one that it stored.
      evidence_key,
      ...(utterance_id ? wordless.map(key => evidenceKey(meeting_id, utterance_id, key)) : []),
      ...(meeting_id ? ids.map(id => valueKey(meeting_id, id, item.object_text ?? item.statement)) : []),
    ]),
  )
}

export function relationTombstoneRef(row: Pick<RelationRow, 'from_id' | 'type' | 'to_id'>): string {
  return relationKey(row.from_id, row.type, row.to_id)
}

export function tombstoneRelation(db: MemoryDb, row: RelationRow): void {
  addTombstone(db, { kind: 'relation', ref: relationTombstoneRef(row) })
  closeLines(db, row)
}

/** After the removal was undone. */
export function clearRelationTombstones(db: MemoryDb, row: RelationRow): void {
  removeTombstones(db, 'relation', relationTombstoneRef(row))
  reopenLines(db, row.id)
}
