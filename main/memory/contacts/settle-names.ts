import type { MemoryDb } from '../db/memory-db.ts'
import { findEntitiesByName, withoutNamesakeProjects } from '../rows/entities.ts'
import { repointEntity } from '../rows/repoint.ts'
import { waitingProposals } from '../rows/waiting-changes.ts'

const NAMED = ['items.subject_id', 'items.counterparty_id', 'relations.from_id', 'relations.to_id']

/** What was stored under a bare name belongs to the contact of that name, once there is exactly one. */
export function settleNames(db: MemoryDb): void {
  const placeholders = NAMED.map(reference => {
    const [table, column] = reference.split('.')
    return `SELECT ${column} FROM ${table} WHERE ${column} >= 'name:' AND ${column} < 'name;'`
  })
  const waiting = waitingProposals(db, '"name:').flatMap(
    ({ changes_json }) =>
      changes_json.match(/"name:(?:[^"\\]|\\.)+"/g)?.map(id => JSON.parse(id) as string) ?? [],
  )
  for (const placeholder of new Set([...db.column(placeholders.join(' UNION ')), ...waiting])) {
    const namesakes = findEntitiesByName(db, placeholder.slice('name:'.length))
    const named = withoutNamesakeProjects(namesakes.filter(({ archived }) => !archived))
    if (named.length === 1) repointEntity(db, placeholder, named[0]!.id)
  }
}
