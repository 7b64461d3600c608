import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { tokenize } from '../../../common/search/tokenize.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, MeetingRow } from '../db/row-types.ts'
import { dayOf } from '../db/times.ts'
import type { IndexUtterance } from '../indexing/segments.ts'
import { entityNames } from '../rows/entities.ts'
import { ITEM_NOT_EXCLUDED } from '../rows/evidence.ts'
import type { NameResolver } from '../rows/names.ts'

const MOST_SHOWN = 40
const MOST_COMPARED = 3_000

/**
 * What other meetings said, so that the model can tell a new value from another thing. First comes what is about the
 * people of this meeting or about something that it names, and of that what shares most words with the transcript.
 */
export function knownItems(
  db: MemoryDb,
  names: NameResolver,
  { id, title, date }: MeetingRow,
  lines: readonly IndexUtterance[],
  people: readonly string[],
): ItemRow[] {
  const said = new Set(tokenize([title, ...lines.map(line => line.text)].join('\n')))
  const isSaid = (name: string) => tokenize(name).every(word => said.has(word))
  const present = new Map(people.map(person => [person, person !== SELF_ID]))
  const isPresent = (entityId: string) => {
    const known = present.get(entityId)
    if (known !== undefined) return known
    const found = [names.name(entityId), ...entityNames(db, entityId)].some(isSaid)
    present.set(entityId, found)
    return found
  }
  const rank = ({ subject_id, context_project_id, predicate, statement }: ItemRow) => {
    const words = tokenize(`${predicate} ${statement}`)
    const shared = words.filter(word => said.has(word)).length / (words.length || 1)
    return shared + Number(distinctValues([subject_id, context_project_id]).some(isPresent))
  }
  return db
    .all<ItemRow>(
      `SELECT * FROM items WHERE kind NOT IN ('commitment', 'event') AND source_meeting_id IS NOT ?1
       AND ((status = 'active' AND COALESCE(valid_to, '9999') > ?2) OR superseded_by IN (SELECT id FROM items WHERE source_meeting_id = ?1))
       AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT ${MOST_COMPARED}`,
      id,
      dayOf(date),
    )
    .map(row => ({ row, rank: rank(row) }))
    .sort((a, b) => b.rank - a.rank)
    .slice(0, MOST_SHOWN)
    .map(({ row }) => row)
}
