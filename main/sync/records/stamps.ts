import type { MemoryDb } from '../../memory/db/memory-db.ts'

/** When something was last changed, and when the user last changed it; texts that are empty before any change. */
export type Stamp = [at: string, byUserAt: string]

/** By part of a record, which is a field or a few that belong together. */
export type Stamps = Record<string, Stamp>

/** Stands for every part without a stamp of its own, and for the deletion of the record. */
export const WHOLE = '*'
const NEVER: Stamp = ['', '']

/**
 * What the user wrote beats what the application wrote without having seen it: a change that was made on the user's
 * bears the time of that too.
 */
export function isStronger([at, byUserAt]: Stamp, [otherAt, otherByUserAt]: Stamp): boolean {
  return byUserAt === otherByUserAt ? at > otherAt : byUserAt > otherByUserAt
}

export function strongest(stamps: Array<Stamp | undefined>): Stamp {
  return stamps.reduce<Stamp>((best, stamp) => (stamp && isStronger(stamp, best) ? stamp : best), NEVER)
}

export function stampOf(stamps: Stamps, part: string): Stamp {
  return strongest([stamps[part], stamps[WHOLE]])
}

/** A change that was united with a later version must be later than that, or it would pass for a part of it. */
export function restamped(stamps: Stamps, parts: string[], now: string): Stamps {
  const later = parts.map((part): [string, Stamp] => {
    const [at, byUserAt] = stamps[part] ?? NEVER
    return [part, [now, at === byUserAt ? now : byUserAt]]
  })
  return { ...stamps, ...Object.fromEntries(later) }
}

export function readStamps(db: MemoryDb, kind: string, id: string): Stamps {
  const rows = db.all<{ part: string; at: string; by_user_at: string }>(
    'SELECT part, at, by_user_at FROM sync_stamps WHERE kind = ? AND id = ?',
    kind,
    id,
  )
  return Object.fromEntries(rows.map(({ part, at, by_user_at }) => [part, [at, by_user_at]]))
}

export function writeStamps(db: MemoryDb, kind: string, id: string, stamps: Stamps): void {
  db.run('DELETE FROM sync_stamps WHERE kind = ? AND id = ?', kind, id)
  for (const [part, [at, byUserAt]] of Object.entries(stamps))
    db.run('INSERT INTO sync_stamps VALUES (?, ?, ?, ?, ?)', kind, id, part, at, byUserAt)
}
