import type { VaultOp } from '../../../../common/identity/vault-op.ts'
import type { VaultEntity, VaultStore } from '../../../../common/identity/vault-store.ts'
import { isRecord, ownValue, parseJson } from '../../../../common/values.ts'
import type { MemoryDb } from '../../../memory/db/memory-db.ts'
import { hasTombstone } from '../../../memory/rows/tombstones.ts'
import { instant } from '../kinds.ts'
import { mergePairs, type ProfileRecord } from './fingerprints.ts'

/**
 * What a store lacks whose file was lost, or replaced by an older copy, while the memory was closed. The next scan
 * would take that for deletions and edits, and spread them to every device. A fingerprint is the whole record, so
 * it can be put back.
 */
export function restoringOps(db: MemoryDb, store: VaultStore): VaultOp[] {
  const latest = new Map(
    ['sync_identity', 'sync_scan']
      .flatMap(table => db.all<{ kind: string; id: string; hash: string }>(`SELECT * FROM ${table}`))
      .map(row => [`${row.kind}|${row.id}`, row]),
  )
  const merged = new Set([...mergePairs(store).values()].map(({ from }) => from))
  return [...latest.values()].flatMap(({ kind, id, hash }): VaultOp[] => {
    const record: unknown = parseJson(hash)
    // the fingerprint of a merge or of a deletion
    if (!isRecord(record)) return []
    if (kind === 'profile') {
      const { profile, excludedMeetingIds } = record as unknown as ProfileRecord
      return profile && !store.profile ? [{ op: 'syncPutProfile', profile, excludedMeetingIds }] : []
    }
    const [entity, stored] = [record as unknown as VaultEntity, ownValue(store.entities, id)]
    const isLost = stored
      ? instant(stored.updatedAt) < instant(entity.updatedAt)
      : !merged.has(id) && !hasTombstone(db, 'entity', id)
    return isLost ? [{ op: 'syncPutEntity', entity }] : []
  })
}
