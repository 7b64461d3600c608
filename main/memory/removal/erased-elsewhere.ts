import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueReconcile } from '../context/queue-work.ts'
import { hasTombstone } from '../rows/tombstones.ts'
import { unlinkFromMeetings } from './entity-scopes.ts'
import { compactAfterErasing, eraseHistory } from './erase-history.ts'
import { mentionsOf, namesOf } from './name-mentions.ts'

/**
 * Follows a permanent deletion that another device made. The contact's records go by sync, but the audit trails,
 * undo records, conflict rows and backups that tell of it are this device's own.
 */
export async function followPermanentDeletions(ctx: MemoryContext, before: VaultStore): Promise<void> {
  const { db, identity } = ctx
  const erased = Object.values(before.entities).filter(
    ({ id }) => !Object.hasOwn(identity.store.entities, id) && hasTombstone(db, 'entity', id),
  )
  for (const { id, kind, mergedFrom = [] } of erased) {
    const names = namesOf(db, before, id)
    const ids = [id, ...mergedFrom.map(former => former.id)]
    db.tx(() => {
      unlinkFromMeetings(db, id, names)
      eraseHistory(db, { ids, mentions: mentionsOf(db, { id, kind }, names), recordIds: [], noteIds: [] })
    })
    await identity.eraseTraces({ id, names })
  }
  if (erased.length === 0) return
  compactAfterErasing(db)
  queueReconcile(ctx)
}
