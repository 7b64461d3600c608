import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { AuditRow, ProposalRow } from '../db/row-types.ts'
import { getItemRow } from '../rows/items.ts'
import { changesOf, isUndecided, quotedId, saveChanges } from '../rows/proposals.ts'
import { getRelationRow } from '../rows/relations.ts'
import { editWaitingChanges } from '../rows/waiting-changes.ts'
import type { Mentions } from './name-mentions.ts'

interface ErasedEntity {
  /** Its own, and those of the entities that were merged into it. */
  ids: string[]
  mentions: Mentions
  /** Its items and relations. */
  recordIds: string[]
  noteIds: string[]
}

/** Removes the copies of a permanently deleted entity's records: audit rows, undo records, decided proposals, quotes. */
export function eraseHistory(db: MemoryDb, entity: ErasedEntity): void {
  const tellsOf = (text: string) => refersTo(text, entity) || entity.mentions.inHistory(text)

  const proposalIds = eraseProposals(db, entity, tellsOf)
  const audit = db.all<AuditRow>('SELECT * FROM audit')
  const details = (row: AuditRow) => `${row.before_json} ${row.after_json}`
  const targets = new Set([
    ...entity.ids,
    ...entity.recordIds,
    ...entity.noteIds,
    ...proposalIds,
    // Records that were deleted earlier are only known from the audit row of their deletion.
    ...audit
      .filter(row => row.op.startsWith('delete_') && refersTo(details(row), entity))
      .map(row => row.target_id),
  ])
  for (const row of audit) {
    const isOwn = targets.has(row.target_id)
    if (isOwn) db.run('DELETE FROM undo WHERE token = ?', row.undo_token)
    if (
      isOwn ||
      row.summary.split(' ').some(word => entity.ids.includes(word)) ||
      tellsOf(`${row.summary} ${details(row)}`)
    )
      db.run('DELETE FROM audit WHERE id = ?', row.id)
  }
  for (const { token, payload_json } of db.all<{ token: string; payload_json: string }>('SELECT * FROM undo'))
    if (tellsOf(payload_json)) db.run('DELETE FROM undo WHERE token = ?', token)

  for (const noteId of entity.noteIds) db.run('DELETE FROM evidence WHERE note_id = ?', noteId)
  // Other contacts' summaries are derived, and are written anew.
  for (const { entity_id, text } of db.all<{ entity_id: string; text: string }>(
    'SELECT * FROM entity_summaries',
  ))
    if (tellsOf(text)) db.run('DELETE FROM entity_summaries WHERE entity_id = ?', entity_id)
  for (const id of entity.ids) {
    db.run('DELETE FROM entity_summaries WHERE entity_id = ?', id)
    db.run('DELETE FROM jobs WHERE instr(payload_json, ?)', quotedId(id))
    db.run('UPDATE ai_usage SET ref = NULL WHERE ref = ?', id)
  }
}

function refersTo(json: string, { ids }: ErasedEntity): boolean {
  return ids.some(id => json.includes(quotedId(id)))
}

/** Returns the ids of the proposals that went altogether. */
function eraseProposals(db: MemoryDb, entity: ErasedEntity, tellsOf: (text: string) => boolean): string[] {
  const { ids, mentions, noteIds } = entity
  const erased: string[] = []
  for (const row of db.all<ProposalRow>('SELECT * FROM proposals')) {
    const isOwn = ids.includes(row.entity_id ?? '') || noteIds.includes(row.source_ref ?? '')
    if (!isOwn && !tellsOf(row.changes_json)) continue
    const kept = isOwn
      ? []
      : changesOf(row)
          .filter(change => !isAbout(change, ids, mentions) && !hasLostTarget(db, change))
          .map(change => withoutIds(change, ids))
    saveChanges(db, row.id, kept)
    if (kept.length === 0) erased.push(row.id)
  }
  return erased
}

/** What waits for review and is about the entity; the other changes of the same proposals stay. */
export function dropWaitingChanges(db: MemoryDb, ids: readonly string[], mentions: Mentions): void {
  editWaitingChanges(db, '', change =>
    isAbout(change, ids, mentions) || hasLostTarget(db, change) ? [] : change,
  )
}

/** That somebody said it, or is one of several whom a name may mean, doesn't make it about them. */
function isAbout(change: ProposalChange, ids: readonly string[], mentions: Mentions): boolean {
  const { summary, item, relation, entity } = change
  const json = JSON.stringify([summary, item, relation, entity])
  const isNamed = isUndecided(change) ? mentions.inLearned(json) : mentions.inHistory(json)
  return isNamed || ids.some(id => json.includes(quotedId(id)))
}

function hasLostTarget(db: MemoryDb, change: ProposalChange): boolean {
  const { targetItemId, targetRelationId } = change
  return (
    isUndecided(change) &&
    ((targetItemId !== undefined && !getItemRow(db, targetItemId)) ||
      (targetRelationId !== undefined && !getRelationRow(db, targetRelationId)))
  )
}

function withoutIds(change: ProposalChange, ids: readonly string[]): ProposalChange {
  const isGone = (id: string | null | undefined) => ids.includes(id ?? '')
  return {
    ...change,
    ...(change.candidateIds && { candidateIds: change.candidateIds.filter(id => !isGone(id)) }),
    ...(change.candidates && { candidates: change.candidates.filter(({ entityId }) => !isGone(entityId)) }),
    evidence: (change.evidence ?? []).map(line =>
      isGone(line.speakerEntityId) ? { ...line, speakerEntityId: null, speakerLabel: null } : line,
    ),
  }
}

/** Deleted rows leave tokens in the full-text indexes and whole pages in the write-ahead log until these are compacted. */
export function compactAfterErasing(db: MemoryDb): void {
  for (const table of ['entity_fts', 'items_fts', 'notes_fts'])
    db.exec(`INSERT INTO ${table} (${table}) VALUES ('optimize')`)
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
}
