/*
 * Stores named text values in the `meta` table, one row per key: a missing key reads as null, and
 * a second write replaces the first.
 */
import { newId } from './ids.ts'
import type { MemoryDb } from './memory-db.ts'

export function getMeta(db: MemoryDb, key: string): string | null {
  return db.scalar<string>('SELECT value FROM meta WHERE key = ?', key) ?? null
}

export function setMeta(db: MemoryDb, key: string, value: string): void {
  db.run(
    'INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    key,
    value,
  )
}

/** Tells this computer from the account's others; made on first use. */
export function deviceId(db: MemoryDb): string {
  // An empty value counts as missing and is replaced too.
  let id = getMeta(db, 'sync_device_id')
  if (!id) {
    id = newId('dev')
    setMeta(db, 'sync_device_id', id)
  }
  return id
}
