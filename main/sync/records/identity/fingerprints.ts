/*
 * Reduces identity records to canonical text and keeps, by kind and id, the text last synchronised
 * in sync_identity. That text later serves as the common origin when two versions of an entity are
 * merged. Despite its name, the hash column holds the whole JSON for these records, so it can be
 * parsed back into an entity.
 */
import type { VaultEntity, VaultProfile, VaultStore } from '../../../../common/identity/vault-store.ts'
import { isRecord, parseJson } from '../../../../common/values.ts'
import type { MemoryDb } from '../../../memory/db/memory-db.ts'
import { canonicalJson } from '../canonical-json.ts'
import { IDENTITY_KINDS } from '../kinds.ts'

export const MERGE_HASH = '1'

export interface ProfileRecord {
  profile: VaultProfile | null
  excludedMeetingIds: string[]
}

export interface MergePair {
  from: string
  into: string
}

/**
 * Missing fields become null and an empty list, so a store that lacks them gives the same
 * canonical text as one that holds those values.
 */
export function profileRecord(store: VaultStore): ProfileRecord {
  return { profile: store.profile ?? null, excludedMeetingIds: store.excludedMeetingIds ?? [] }
}

/** By local id. */
export function mergePairs(store: VaultStore): Map<string, MergePair> {
  // Sorting by target makes the order of the pairs independent of the key order in the store. If b
  // has taken in a, the key is "a|b"; an entity listed as its own former is skipped.
  const targets = Object.values(store.entities)
    .filter(entity => entity.mergedFrom?.length)
    .sort((a, b) => (a.id < b.id ? -1 : 1))
  const pairs = targets.flatMap(({ id: into, mergedFrom = [] }) =>
    mergedFrom.filter(({ id }) => id !== into).map(({ id }) => ({ from: id, into })),
  )
  return new Map(pairs.map(pair => [`${pair.from}|${pair.into}`, pair]))
}

/**
 * Goes by object identity: an entity changed in place would keep its old text.
 */
const fingerprints = new WeakMap<VaultEntity, string>()

/** The store replaces an entity when it changes, so a scan pays only for those that did. */
export function entityFingerprint(entity: VaultEntity): string {
  const text = fingerprints.get(entity) ?? canonicalJson(entity)
  fingerprints.set(entity, text)
  return text
}

export function hasIdentityHash(db: MemoryDb, kind: string, id: string): boolean {
  return db.get('SELECT 1 FROM sync_identity WHERE kind = ? AND id = ?', kind, id) !== undefined
}

export function rememberIdentityHash(db: MemoryDb, kind: string, id: string, hash: string): void {
  // Clears the sync_scan row as well, not just the one about to be replaced.
  forgetIdentityHash(db, kind, id)
  db.run('INSERT INTO sync_identity VALUES (?, ?, ?)', kind, id, hash)
}

/** The version last synchronised, if it is still known. */
export function syncedEntity(db: MemoryDb, id: string): VaultEntity | undefined {
  const sql = `SELECT hash FROM sync_identity WHERE kind = 'entity' AND id = ?`
  const entity = parseJson(db.scalar<string>(sql, id) ?? '')
  // Without an origin, mergeEntityVersions can't tell a removal from an addition and keeps what
  // either side has.
  return isRecord(entity) ? (entity as unknown as VaultEntity) : undefined
}

/** The record stays known as synchronised, whatever it looked like. */
export function forgetSyncedVersion(db: MemoryDb, kind: string, id: string): void {
  // The row stays, so hasIdentityHash still answers true, unlike after forgetIdentityHash.
  db.run(`UPDATE sync_identity SET hash = '' WHERE kind = ? AND id = ?`, kind, id)
}

export function forgetIdentityHash(db: MemoryDb, kind: string, id: string): void {
  for (const table of ['sync_identity', 'sync_scan'])
    db.run(`DELETE FROM ${table} WHERE kind = ? AND id = ?`, kind, id)
}

export function rememberPushed(db: MemoryDb, kind: string, id: string, payload: object | null): void {
  if (kind !== 'merge' && !IDENTITY_KINDS.includes(kind)) return
  // A null payload drops the row, and hasIdentityHash then answers false.
  if (payload) rememberIdentityHash(db, kind, id, kind === 'merge' ? MERGE_HASH : canonicalJson(payload))
  else forgetIdentityHash(db, kind, id)
}
