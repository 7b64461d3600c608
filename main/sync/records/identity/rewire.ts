import type { MemoryDb } from '../../../memory/db/memory-db.ts'
import { quotedId } from '../../../memory/rows/proposals.ts'
import { waitingProposals } from '../../../memory/rows/waiting-changes.ts'
import type { MergePair } from './fingerprints.ts'

// Every device follows a merge in its own tables, quietly and without stamping a time.

const REFERENCES = {
  items: ['subject_id', 'object_entity_id', 'owner_id', 'counterparty_id'],
  relations: ['from_id', 'to_id'],
  evidence: ['speaker_entity_id'],
  meeting_entities: ['entity_id'],
  segment_entities: ['entity_id'],
  meeting_speakers: ['entity_id'],
  notes: ['entity_id'],
  meeting_projects: ['project_id'],
  proposals: ['entity_id'],
}
const REMEMBERED = { items: ['subject_id', 'object_entity_id'], relations: ['from_id', 'to_id'] }
const MERGED_IDS = '(SELECT key FROM json_each(?1))'

/** All pairs at once, because some of these columns have no index. */
export function rewireRemoteMerges(db: MemoryDb, pairs: MergePair[]): void {
  if (pairs.length === 0) return
  const targets = JSON.stringify(Object.fromEntries(pairs.map(({ from, into }) => [from, into])))
  for (const [table, columns] of Object.entries(REFERENCES)) {
    for (const column of columns) {
      const target = `(SELECT value FROM json_each(?1) WHERE key = ${table}.${column})`
      db.run(`UPDATE OR IGNORE ${table} SET ${column} = ${target} WHERE ${column} IN ${MERGED_IDS}`, targets)
    }
  }
  // what is left there already has its row under the target
  for (const table of ['meeting_entities', 'segment_entities'])
    db.run(`DELETE FROM ${table} WHERE entity_id IN ${MERGED_IDS}`, targets)
  // else a change that is accepted later would be stored for a contact that is gone
  const quoted = new Map(pairs.map(({ from, into }) => [quotedId(from), quotedId(into)]))
  for (const { id, changes_json: before } of waitingProposals(db, '')) {
    const changes = before.replace(/"\w+:[^"]+"/g, text => quoted.get(text) ?? text)
    if (changes !== before) db.run('UPDATE proposals SET changes_json = ? WHERE id = ?', changes, id)
  }
}

export function unwireRemoteMerge(db: MemoryDb, mergedId: string, targetId: string): void {
  for (const [table, columns] of Object.entries(REMEMBERED)) {
    for (const column of columns) {
      db.run(
        `UPDATE ${table} SET ${column} = ?1 WHERE ${column} = ?2 AND original_${column} = ?1`,
        mergedId,
        targetId,
      )
    }
  }
}
