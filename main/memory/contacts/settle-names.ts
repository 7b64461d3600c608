/*
 * Replaces placeholder ids of the form "name:…" with the id of a real contact. Placeholders are
 * collected from items, relations and waiting proposals, each name is looked up among the entities
 * that aren't archived, and the references are repointed only if a single candidate remains. With
 * none or several, the placeholder stays and can be settled by a later call.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { findEntitiesByName, withoutNamesakeProjects } from '../rows/entities.ts'
import { changesOf } from '../rows/proposals.ts'
import { repointEntity } from '../rows/repoint.ts'
import { waitingProposals } from '../rows/waiting-changes.ts'
import { isSingleWord } from '../rules/name-in-text.ts'

const NAMED = ['items.subject_id', 'items.counterparty_id', 'relations.from_id', 'relations.to_id']

/** Whether meetings and notes spoke of a firm or a project that is called like somebody, and of nobody else. */
function wasThing(db: MemoryDb, name: string): boolean {
  const key = normalizeNameKey(name)
  // Only a single-word name is put in doubt; for a longer one the contact of that name is accepted
  // without looking at the evidence.
  if (!isSingleWord(key)) return false
  const heard = db.column('SELECT kind FROM entity_candidates WHERE name_key = ?', key)
  const asked = db
    .all<ProposalRow>('SELECT * FROM proposals WHERE instr(changes_json, ?)', JSON.stringify(name))
    .flatMap(changesOf)
    .flatMap(({ entity, item, relation }) => [
      entity?.name === name && entity.kind,
      item?.subjectName === name && item.subjectKind,
      relation?.toName === name && relation.toKind,
    ])
  const kinds = distinctValues([...heard, ...asked])
  return kinds.length > 0 && !kinds.includes('person')
}

/** What was stored under a bare name belongs to the contact of that name, once there is exactly one. */
export function settleNames(db: MemoryDb): void {
  const placeholders = NAMED.map(reference => {
    const [table, column] = reference.split('.')
    // The semicolon directly follows the colon in ASCII, so this range covers exactly the values
    // that start with "name:".
    return `SELECT ${column} FROM ${table} WHERE ${column} >= 'name:' AND ${column} < 'name;'`
  })
  // The pattern matches a whole JSON string, escaped quotes included, and JSON.parse removes the
  // escapes, so the result equals the placeholder as the columns hold it.
  const waiting = waitingProposals(db, '"name:').flatMap(
    ({ changes_json }) =>
      changes_json.match(/"name:(?:[^"\\]|\\.)+"/g)?.map(id => JSON.parse(id) as string) ?? [],
  )
  for (const placeholder of new Set([...db.column(placeholders.join(' UNION ')), ...waiting])) {
    const name = placeholder.slice('name:'.length)
    const namesakes = findEntitiesByName(db, name).filter(({ archived }) => !archived)
    // A person is ruled out as the owner if the name was heard only for other kinds; a firm or
    // project of that name may still take it.
    const isNobody = namesakes.some(({ kind }) => kind === 'person') && wasThing(db, name)
    const named = withoutNamesakeProjects(
      isNobody ? namesakes.filter(({ kind }) => kind !== 'person') : namesakes,
    )
    if (named.length === 1) repointEntity(db, placeholder, named[0]!.id)
  }
}
