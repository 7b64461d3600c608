/** What the memory holds about one entity. */
import { idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { quotedId } from '../rows/proposals.ts'
import type { Mentions } from './name-mentions.ts'

/** What the AI inferred, what the user stated, or both. */
type Selection = 'ai' | 'user' | 'all'

const ORIGIN = { ai: `origin != 'user_stated'`, user: `origin = 'user_stated'`, all: 'TRUE' }

/** An inferred item counts as soon as it involves the entity; the user's own only when it is about it. */
export function entityItemIds(db: MemoryDb, entityId: string, selection: Selection): string[] {
  const involved = selection === 'ai' ? ', owner_id, counterparty_id, object_entity_id' : ''
  return db.column(
    `SELECT id FROM items WHERE ${ORIGIN[selection]} AND ? IN (subject_id, original_subject_id${involved})`,
    entityId,
  )
}

/** Items whose words name the entity, whatever they are filed under. */
export function itemIdsNaming(db: MemoryDb, mentions: Mentions, selection: Selection): string[] {
  return db
    .all<ItemRow>(`SELECT id, subject_id, statement, object_text FROM items WHERE ${ORIGIN[selection]}`)
    .filter(
      ({ subject_id, statement, object_text }) =>
        mentions.inLearned(`${statement}\n${object_text}`) ||
        (subject_id.startsWith('name:') && mentions.asSubject(subject_id.slice('name:'.length))),
    )
    .map(({ id }) => id)
}

export function entityRelationIds(db: MemoryDb, entityId: string, selection: Selection): string[] {
  return db.column(
    `SELECT id FROM relations WHERE ${ORIGIN[selection]} AND (from_id = ? OR to_id = ?)`,
    entityId,
    entityId,
  )
}

export function entityMeetingIds(db: MemoryDb, entityId: string): string[] {
  return db.column('SELECT DISTINCT meeting_id FROM meeting_entities WHERE entity_id = ?', entityId)
}

/** By any id of the entity. Tasks that the user removed are among them: their rows stay in the table. */
export function researchTasksMentioning(
  db: MemoryDb,
  ids: readonly string[],
  mentions: Mentions,
): Array<{ id: string; removed: boolean }> {
  return db
    .all<{ id: string; answer: string | null; deleted_at: string | null; refers: number }>(
      `SELECT id, answer, deleted_at, EXISTS (SELECT 1 FROM json_each(?)
         WHERE instr(entity_refs_json, value) OR instr(evidence_json, value)) AS refers FROM research_tasks`,
      idList(ids.map(quotedId)),
    )
    .filter(task => task.refers || mentions.inHistory(task.answer ?? ''))
    .map(task => ({ id: task.id, removed: task.deleted_at !== null }))
}
