import type { VaultStore } from '../../../../common/identity/vault-store.ts'
import type { MemoryDb } from '../../../memory/db/memory-db.ts'
import { forgetConflicts } from '../bookkeeping.ts'
import { canonicalJson } from '../canonical-json.ts'
import { instant, normalisedTime, splitLocalId } from '../kinds.ts'
import { markOutbox } from '../outbox.ts'
import { knownVersion } from '../versions.ts'
import {
  entityFingerprint,
  MERGE_HASH,
  mergePairs,
  profileRecord,
  rememberIdentityHash,
} from './fingerprints.ts'

const DELETED_HASH = '(deleted)'

/**
 * No trigger sees the identity store, so its changes are found by comparing fingerprints. Returns how many
 * records it queued. A seeding scan queues them with their own times, so they don't pass for fresh edits.
 */
export function scanIdentity(
  db: MemoryDb,
  store: VaultStore,
  { seed, now }: { seed: boolean; now: string },
): number {
  return db.tx(() => {
    const read = (table: string) => {
      const rows = db.all<{ key: string; hash: string }>(
        `SELECT kind || '|' || id AS key, hash FROM ${table}`,
      )
      return new Map(rows.map(({ key, hash }) => [key, hash]))
    }
    const [unmet, queued] = [read('sync_identity'), read('sync_scan')]
    let count = 0
    const meet = (kind: string, id: string, hash: string, seedTime?: string) => {
      const key = `${kind}|${id}`
      const isSynced = unmet.get(key) === hash
      unmet.delete(key)
      if (!isSynced && queued.get(key) === hash) return void queued.delete(key)
      if (isSynced) return
      queued.delete(key)
      db.run('INSERT OR REPLACE INTO sync_scan VALUES (?, ?, ?)', kind, id, hash)
      const time = seed
        ? normalisedTime(seedTime)
        : changeTime(db, kind, id, { now, isMergedAway: merged.has(id) })
      markOutbox(db, kind, id, time, { onlyIfAbsent: seed })
      if (hash === DELETED_HASH) forgetConflicts({ db }, kind, id)
      count++
    }

    const pairs = mergePairs(store)
    const merged = new Set([...pairs.values()].map(({ from }) => from))
    for (const entity of Object.values(store.entities))
      meet('entity', entity.id, entityFingerprint(entity), entity.updatedAt)
    const profile = profileRecord(store)
    const isEmpty =
      !Object.values(profile.profile ?? {}).some(Boolean) && profile.excludedMeetingIds.length === 0
    // the empty profile of a new device must never overwrite the account's
    if (!seed || !isEmpty) meet('profile', 'self', canonicalJson(profile))
    else if (!unmet.delete('profile|self'))
      rememberIdentityHash(db, 'profile', 'self', canonicalJson(profile))
    for (const [id, { into }] of pairs) meet('merge', id, MERGE_HASH, store.entities[into]?.updatedAt)
    for (const key of [...unmet.keys()]) meet(...splitLocalId(key), DELETED_HASH, now)
    // taken back before they were sent; whoever restores a lost contacts file must not find them
    for (const key of queued.keys())
      db.run('DELETE FROM sync_scan WHERE kind = ? AND id = ?', ...splitLocalId(key))
    return count
  })
}

/**
 * Two devices may merge two contacts into each other before they hear of it. Where a clock that is ahead has stamped
 * one of them, each deletion could be later than what the other device kept, and both contacts would be gone.
 */
function changeTime(
  db: MemoryDb,
  kind: string,
  id: string,
  { now, isMergedAway }: { now: string; isMergedAway: boolean },
): string {
  const known = kind === 'entity' ? instant(knownVersion(db, kind, id)?.updated_at) : 0
  if (known < instant(now)) return now
  return new Date(known + (isMergedAway ? 1 : 1000 + Math.floor(Math.random() * 1000))).toISOString()
}
