import type { VaultEntity } from '../../../common/identity/vault-store.ts'
import type { MemoryContext } from '../context/context.ts'
import { ENDS, LINKS, OTHER_REFERENCES } from '../rows/references.ts'

const REFERENCES = [
  ...ENDS,
  ...OTHER_REFERENCES,
  ...LINKS.map(({ table, column }) => [table, column] as const),
]

/**
 * A meeting that was added by a link brings its speakers as contacts, unasked. Once it is gone: those of whom nothing
 * else is known, and whom the user left as they came.
 */
export function contactsLeftBy({ db, identity }: MemoryContext, meetingId: string): string[] {
  const { entities, audit } = identity.store
  const isBrought = ({ createdAt, name }: VaultEntity) =>
    audit.find(({ at, op }) => at === createdAt && op.op === 'upsertEntity' && op.name === name)?.source ===
    'meeting'
  const isReferred = (id: string) =>
    REFERENCES.some(([table, column]) => db.scalar(`SELECT 1 FROM ${table} WHERE ${column} = ? LIMIT 1`, id))
  return Object.values(entities)
    .filter(({ notes, aliases, attributes, mergedFrom = [], meetingIds, attendedMeetingIds = [] }) => {
      const added = [...aliases, ...Object.keys(attributes), ...mergedFrom]
      const meetings = new Set([...meetingIds, ...attendedMeetingIds])
      return !notes && added.length === 0 && meetings.size === 1 && meetings.has(meetingId)
    })
    .filter(entity => isBrought(entity) && !isReferred(entity.id))
    .map(({ id }) => id)
}
