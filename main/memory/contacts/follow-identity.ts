import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { dropMeetingSummaries } from '../removal/meeting-memory.ts'
import { syncEntityIndex } from '../rows/entities.ts'
import { removeTombstones } from '../rows/tombstones.ts'
import { followAttendance } from './follow-attendance.ts'
import { rewireMergedEntity, unwireMergedEntity } from './move-references.ts'
import { settleNames } from './settle-names.ts'

interface Followed {
  /** A meeting was taken back into the memory, or was read while two contacts were merged by mistake. */
  meetingsToRead: boolean
  /** Whose summary was dropped, because it told of a meeting that was excluded, or didn't tell of one that returned. */
  staleSummaries: string[]
}

/**
 * Brings the database in line with the identity store. It goes by what the store holds and not by the operations
 * that were asked for: a merge can be refused, and naming oneself merges without being asked to. Merges are found
 * against the database's own copy, so one that a crash cut in half is finished at the next open.
 */
export function followIdentity(db: MemoryDb, before: VaultStore, store: VaultStore): Followed {
  return db.tx(() => {
    const indexed = new Set(db.column('SELECT id FROM entity_index'))
    const exists = (id: string) => Object.hasOwn(store.entities, id)
    syncEntityIndex(db, store)

    // A name that the user has changed is no guess any more.
    if (before.profile?.name && before.profile.name !== store.profile?.name)
      db.run(`DELETE FROM meta WHERE key = 'self_name_guessed'`)

    let readMixedUp = false
    const holders = holdersOfFormerIds(store)
    for (const [formerId, holderId] of holders)
      if (indexed.has(formerId) && !exists(formerId)) rewireMergedEntity(db, formerId, holderId)
    for (const [formerId, holderId] of holdersOfFormerIds(before)) {
      if (!exists(formerId) || before.entities[formerId] || holders.has(formerId)) continue
      // the sync has indexed already whom another device gave back, and that one has the meetings read again
      const isUndoneHere = !indexed.has(formerId)
      readMixedUp = unwireMergedEntity(db, formerId, holderId, isUndoneHere) || readMixedUp
    }

    const restored = db.column(
      `SELECT t.ref FROM tombstones t JOIN entity_index e ON e.id = t.ref WHERE t.kind = 'archived' AND e.archived = 0`,
    )
    for (const id of restored) removeTombstones(db, 'archived', id)

    if (restored.length > 0 || Object.keys(store.entities).some(id => !indexed.has(id))) settleNames(db)

    followAttendance(db, before, store)

    // Ids are made from names, so a contact created after a permanent deletion may have the deleted one's id.
    for (const { id, createdAt } of Object.values(store.entities))
      if (!indexed.has(id))
        db.run(`DELETE FROM tombstones WHERE kind = 'entity' AND ref = ? AND created_at < ?`, id, createdAt)

    const excluded = idList(store.excludedMeetingIds ?? [])
    const left = db.column(
      `UPDATE meetings SET excluded = 1 WHERE excluded = 0 AND id IN ${ID_LIST} RETURNING id`,
      excluded,
    )
    const returned = db.column(
      `UPDATE meetings SET excluded = 0 WHERE excluded = 1 AND id NOT IN ${ID_LIST} RETURNING id`,
      excluded,
    )
    const staleSummaries = [...left, ...returned].flatMap(id => dropMeetingSummaries(db, id))
    return { meetingsToRead: readMixedUp || returned.length > 0, staleSummaries }
  })
}

/** For every id that was merged away, the entity that absorbed it. */
export function holdersOfFormerIds(store: VaultStore): Map<string, string> {
  return new Map(
    Object.values(store.entities).flatMap(entity =>
      (entity.mergedFrom ?? [])
        .filter(({ id }) => id !== entity.id && id !== SELF_ID)
        .map(({ id }) => [id, entity.id]),
    ),
  )
}
