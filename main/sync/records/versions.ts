import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { setMeta } from '../../memory/db/meta.ts'
import type { Cycle } from './cycle.ts'
import { EPOCH, instant, normalisedTime } from './kinds.ts'
import type { RemoteRecord, ServerRecord, WireRecord } from './wire.ts'

// Versions are told apart by their "updated_at", because every change is stamped later than what it was made on.

/** What a version was made on. A record from an older build doesn't say. */
export interface Ancestry {
  /** The version that it replaced. */
  previous: string
  /** The latest one before it that another device made. */
  foreign: string
}

interface KnownVersion {
  server_seq: number
  updated_at: string
  deleted: number
}

export function knownVersion(db: MemoryDb, kind: string, id: string): KnownVersion | undefined {
  return db.get<KnownVersion>('SELECT * FROM sync_records WHERE kind = ? AND id = ?', kind, id)
}

export function ancestryOf(db: MemoryDb, kind: string, id: string): Ancestry {
  const known = knownVersion(db, kind, id)
  const previous = known ? normalisedTime(known.updated_at) : EPOCH
  return { previous, foreign: sentVersions(db, kind, id, previous)[0]?.made_on ?? previous }
}

/** Before the request goes out: its answer may be lost. */
export function noteSent(db: MemoryDb, id: string, { kind, updated_at, enc_blob }: WireRecord): void {
  const { foreign } = ancestryOf(db, kind, id)
  const values = [kind, id, updated_at, sealOf(enc_blob), foreign]
  db.run('INSERT OR REPLACE INTO sync_sent VALUES (?, ?, ?, ?, ?)', ...values)
}

/** The server has this one now, so no earlier one can come back. */
export function forgetEarlierSent(
  db: MemoryDb,
  { kind, id }: { kind: string; id: string },
  at: string,
): void {
  db.run('DELETE FROM sync_sent WHERE kind = ? AND id = ? AND updated_at < ?', kind, id, at)
}

/** A version that this device sent, or that it had already from elsewhere. It can't be in conflict with itself. */
export function isSeenVersion({ db }: Cycle, { kind, id, wire, ancestry }: RemoteRecord): boolean {
  const at = normalisedTime(wire.updated_at)
  const sent = sentVersions(db, kind, id, at)
  if (sent.some(({ seal }) => seal === sealOf(wire.enc_blob))) return true
  const known = knownVersion(db, kind, id)
  const isSentAgain = ancestry?.previous === at
  return known !== undefined && normalisedTime(known.updated_at) === at && (sent.length === 0 || isSentAgain)
}

/** Whoever made this version hadn't seen the one that this device had sent before. */
export function overlooksOwnVersion({ db }: Cycle, { kind, id, ancestry }: RemoteRecord): boolean {
  const known = knownVersion(db, kind, id)
  if (!known || !ancestry || instant(ancestry.foreign) >= instant(known.updated_at)) return false
  return sentVersions(db, kind, id, normalisedTime(known.updated_at)).length > 0
}

/** Queues the version that the server should have, with the time that it had. */
export function sendAgain({ db }: Pick<Cycle, 'db'>, where: string, ...values: Array<string | number>): void {
  db.run(
    `INSERT OR IGNORE INTO sync_outbox (kind, id, changed_at) SELECT kind, id, updated_at FROM sync_records WHERE ${where}`,
    ...values,
  )
}

/** The server's version is older than one that it had: its data was put back from a copy. */
export function isSetBack({ db }: Cycle, { kind, id, wire }: RemoteRecord): boolean {
  return instant(knownVersion(db, kind, id)?.updated_at) > instant(wire.updated_at)
}

export function replaceSetBack(cycle: Cycle, id: string, wire: ServerRecord): void {
  const { kind, server_seq, deleted_at } = wire
  sendAgain(cycle, 'kind = ? AND id = ?', kind, id)
  cycle.db.run(
    'UPDATE sync_records SET server_seq = ?, deleted = ? WHERE kind = ? AND id = ?',
    server_seq,
    Boolean(deleted_at),
    kind,
    id,
  )
}

/** Its numbers mean nothing any more. What it still has shows in a pull from the start. */
export function forgetServerState(db: MemoryDb): void {
  db.tx(() => {
    db.run('UPDATE sync_records SET server_seq = -1')
    db.run('DELETE FROM sync_pending')
    setMeta(db, 'sync_cursor', '0')
  })
}

/** After a pull from the start: what didn't come isn't there. Deletions too, or another device would bring it back. */
export function sendMissing(cycle: Pick<Cycle, 'db'>): void {
  cycle.db.tx(() => {
    sendAgain(cycle, 'server_seq < 0')
    cycle.db.run('UPDATE sync_records SET server_seq = 0, deleted = 0 WHERE server_seq < 0')
  })
}

function sentVersions(db: MemoryDb, kind: string, id: string, at: string) {
  const sql = 'SELECT seal, made_on FROM sync_sent WHERE kind = ? AND id = ? AND updated_at = ?'
  return db.all<{ seal: string; made_on: string }>(sql, kind, id, at)
}

/** The authentication tag at its end tells a sealed text from any other. */
function sealOf(sealed: string | null): string {
  return sealed?.slice(-22) ?? ''
}
