/*
 * Compares the identity store before and after a change and, for each person whose name differs,
 * writes the new name into the stored items that contain the old one. Statement, object text and
 * dedupe key go into one row update, so they stay in step.
 */
import { nameReplacer } from '../../../common/identity/renamed-text.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { itemDedupeKey } from '../../../common/memory/keys.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { updateItemRow } from '../rows/items.ts'

const keyOf = ({ subject_id, predicate, object_text, statement }: ItemRow) =>
  itemDedupeKey(subject_id, predicate, object_text || statement)

/**
 * Has what is known call people by their new names: their meetings aren't read again for a renaming. Returns whether
 * anything did.
 */
export function followNames(db: MemoryDb, before: VaultStore, store: VaultStore): boolean {
  let hasChanged = false
  const contacts = Object.values(store.entities)
  for (const { id, kind, name } of contacts) {
    const from = before.entities[id]?.name
    if (kind !== 'person' || !from || from === name) continue
    const renamed = nameReplacer(from, name, contacts)
    if (!renamed) continue
    const formerly = nameReplacer(name, from, contacts)
    // The SQL only preselects: instr matches any substring, so "Ann" also finds "Anna". A
    // statement that the replacer leaves unchanged is skipped below.
    for (const row of db.all<ItemRow>('SELECT * FROM items WHERE instr(statement, ?)', from)) {
      const statement = renamed(row.statement)
      if (statement === row.statement) continue
      // "Hanne Weisz is called Hanne Lund now" needs both
      if (formerly && formerly(row.statement) !== row.statement) continue
      const now = { ...row, statement, object_text: row.object_text && renamed(row.object_text) }
      // Only a key that still matches the row's own text is derived again from the new text; any
      // other key is kept as it is.
      const dedupeKey = row.dedupe_key === keyOf(row) ? keyOf(now) : row.dedupe_key
      updateItemRow(db, row.id, { statement, objectText: now.object_text, dedupeKey })
      hasChanged = true
    }
  }
  return hasChanged
}
