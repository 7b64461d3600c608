import type { MemoryDb } from '../../memory/db/memory-db.ts'

/**
 * When something was last changed, and when the user last changed it; texts that are empty before any change. `metAt`
 * is there when the change met a later version before it was sent.
 */
export type Stamp = [at: string, byUserAt: string, metAt?: string]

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

/** Whoever has a version from before this time hasn't seen the change. */
export function newsSince([at, , metAt]: Stamp): string {
  return metAt ?? at
}

/** For changes that go on top of a later version now. Among each other they stay as old as they are. */
export function withMeeting(stamps: Stamps, parts: string[], metAt: string): Stamps {
  const met = parts.map((part): [string, Stamp] => {
    const [at, byUserAt] = stamps[part] ?? NEVER
    return [part, [at, byUserAt, metAt]]
  })
  return { ...stamps, ...Object.fromEntries(met) }
}

export function readStamps(db: MemoryDb, kind: string, id: string): Stamps {
  const rows = db.all<{ part: string; at: string; by_user_at: string; met_at: string | null }>(
    'SELECT part, at, by_user_at, met_at FROM sync_parts WHERE kind = ? AND id = ?',
    kind,
    id,
  )
  return Object.fromEntries(
    rows.map(({ part, at, by_user_at, met_at }) => [
      part,
      met_at ? [at, by_user_at, met_at] : [at, by_user_at],
    ]),
  )
}

export function writeStamps(db: MemoryDb, kind: string, id: string, stamps: Stamps): void {
  db.run('DELETE FROM sync_parts WHERE kind = ? AND id = ?', kind, id)
  for (const [part, stamp] of Object.entries(stamps)) {
    const [at, byUserAt, metAt] = stamp
    db.run('INSERT INTO sync_parts VALUES (?, ?, ?, ?, ?, ?)', kind, id, part, at, byUserAt, metAt)
  }
}
