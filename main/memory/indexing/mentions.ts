/*
 * Finds which known contacts, organisations and projects a piece of text names, and how often. The
 * keys are read from the database once and then used for segment after segment, so findMentions
 * itself needs no database.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { isOwnLabel } from '../../../common/speakers/speaker-labels.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { withoutNamesakeProjects } from '../rows/entities.ts'
import { countWrittenName, isSearchableKey } from '../rules/name-in-text.ts'

interface MentionKey {
  key: string
  entityIds: string[]
}

/** Every name by which a contact, organisation or project may be mentioned. */
export function mentionKeys(db: MemoryDb): MentionKey[] {
  const rows = db.all<{ key: string; id: string }>(
    'SELECT k.key, e.id FROM entity_keys k JOIN entity_index e ON e.id = k.entity_id WHERE NOT e.archived AND e.id <> ?',
    SELF_ID,
  )
  // Grouping turns a name with several holders into one entry with several ids, which is how
  // findMentions recognises a shared name.
  return [...Map.groupBy(rows, ({ key }) => key)]
    .filter(([key]) => isSearchableKey(key) && !isOwnLabel(key))
    .map(([key, holders]) => ({ key, entityIds: withoutNamesakeProjects(holders).map(({ id }) => id) }))
}

/** How often each entity is named. A shared name counts only when exactly one of its holders attended. */
export function findMentions(
  text: string,
  keys: readonly MentionKey[],
  attendees: ReadonlySet<string>,
): Map<string, number> {
  const normalized = normalizeNameKey(text)
  const mentions = new Map<string, number>()
  for (const { key, entityIds } of keys) {
    const count = countWrittenName(
      text,
      normalized,
      key,
      entityIds.every(id => id.startsWith('person:')),
    )
    if (count === 0) continue
    // With holders k1 and k2, and k2 the sole attendee, `id` is k2 and `another` is undefined. If
    // both or neither attended, the name is not counted.
    const [id, another] =
      entityIds.length === 1 ? entityIds : entityIds.filter(holder => attendees.has(holder))
    // An entity may have several keys, so their counts add up.
    if (id && !another) mentions.set(id, (mentions.get(id) ?? 0) + count)
  }
  return mentions
}
