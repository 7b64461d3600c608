import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { setMeta } from '../../memory/db/meta.ts'
import type { Cycle } from './cycle.ts'
import { IDENTITY_KINDS, instant, normalisedTime } from './kinds.ts'
import type { RemoteRecord, ServerRecord, WireRecord } from './wire.ts'

// Versions are told apart by their "updated_at", because every change is stamped later than what it was made on.

/** The versions behind one, newest first. An empty text at the end stands for all that were before the last. */
export type Ancestry = string[]

const REMEMBERED = 30
const EARLIER = ''

interface KnownVersion {
  server_seq: number
  updated_at: string
  deleted: number
}

export function knownVersion(db: MemoryDb, kind: string, id: string): KnownVersion | undefined {
  return db.get<KnownVersion>('SELECT * FROM sync_records WHERE kind = ? AND id = ?', kind, id)
}

/** What a change made now is made on. */
export function ancestryOf(db: MemoryDb, kind: string, id: string): Ancestry {
  const known = knownVersion(db, kind, id)
  if (!known) return []
  const at = normalisedTime(known.updated_at)
  const versions = storedAncestry(db, kind, id)?.versions.split(' ')
  return versions?.[0] === at ? versions : [at, EARLIER]
}

function storedAncestry(db: MemoryDb, kind: string, id: string) {
  const sql = 'SELECT versions, seal FROM sync_ancestry WHERE kind = ? AND id = ?'
  return db.get<{ versions: string; seal: string }>(sql, kind, id)
}

/** `others` are versions that the record takes into account besides those that it was made on. */
export function noteAncestry(
  db: MemoryDb,
  id: string,
  { kind, updated_at, enc_blob }: Pick<WireRecord, 'kind' | 'updated_at' | 'enc_blob'>,
  madeOn: Ancestry = [EARLIER],
  others: Ancestry = [],
): void {
  const at = normalisedTime(updated_at)
  const earlier = [...new Set([...madeOn, ...others])].filter(version => version && version !== at)
  const isCut = earlier.length >= REMEMBERED || madeOn.includes(EARLIER)
  const versions = [
    at,
    ...earlier
      .sort()
      .reverse()
      .slice(0, REMEMBERED - 1),
    ...(isCut ? [EARLIER] : []),
  ]
  db.run(
    'INSERT OR REPLACE INTO sync_ancestry VALUES (?, ?, ?, ?)',
    kind,
    id,
    versions.join(' '),
    sealOf(enc_blob),
  )
}

/** Whether whoever made a version knew of this earlier one. */
export function isMadeOn(ancestry: Ancestry, earlier: string): boolean {
  const at = normalisedTime(earlier)
  return ancestry.includes(at) || (ancestry.at(-1) === EARLIER && at < (ancestry.at(-2) ?? '~'))
}

/** The time of the last version that both this one and the one here were made from; empty without any. */
export function lastSharedAt({ db }: Cycle, { kind, id, wire, madeOn }: RemoteRecord): string {
  const known = knownVersion(db, kind, id)
  if (!known) return ''
  const versions = [normalisedTime(wire.updated_at), ...(madeOn ?? [EARLIER])]
  if (isMadeOn(versions, known.updated_at)) return normalisedTime(known.updated_at)
  return ancestryOf(db, kind, id).find(version => version !== EARLIER && versions.includes(version)) ?? ''
}

/** Before the request goes out: its answer may be lost. */
export function noteSent(db: MemoryDb, id: string, { kind, updated_at, enc_blob }: WireRecord): void {
  db.run('INSERT OR REPLACE INTO sync_sent_seals VALUES (?, ?, ?, ?)', kind, id, updated_at, sealOf(enc_blob))
}

/** The server has this one now, so no earlier one can come back. */
export function forgetEarlierSent(
  db: MemoryDb,
  { kind, id }: { kind: string; id: string },
  at: string,
): void {
  db.run('DELETE FROM sync_sent_seals WHERE kind = ? AND id = ? AND updated_at < ?', kind, id, at)
}

/** A version that this device sent, or that it had already from elsewhere. It can't be in conflict with itself. */
export function isSeenVersion({ db }: Cycle, { kind, id, wire, madeOn }: RemoteRecord): boolean {
  const at = normalisedTime(wire.updated_at)
  const seal = sealOf(wire.enc_blob)
  if (sealSentAt(db, kind, id, at) === seal) return true
  const known = knownVersion(db, kind, id)
  if (!known || normalisedTime(known.updated_at) !== at) return false
  const stored = storedAncestry(db, kind, id)
  const isSentAgain = madeOn?.[0] === at
  return isSentAgain || !stored?.versions.startsWith(at) || stored.seal === seal
}

/**
 * Whoever made this version hadn't seen the one that is here. Contacts are united wherever that shows. For the rest it
 * matters to the device that sent the overlooked version, or every device would keep a copy of it.
 */
export function overlooksKnownVersion({ db }: Cycle, { kind, id, madeOn }: RemoteRecord): boolean {
  const known = knownVersion(db, kind, id)
  if (!known || !madeOn || isMadeOn(madeOn, known.updated_at)) return false
  return IDENTITY_KINDS.includes(kind) || Boolean(sealSentAt(db, kind, id, normalisedTime(known.updated_at)))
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

function sealSentAt(db: MemoryDb, kind: string, id: string, at: string): string | undefined {
  const sql = 'SELECT seal FROM sync_sent_seals WHERE kind = ? AND id = ? AND updated_at = ?'
  return db.scalar<string>(sql, kind, id, at)
}

/** The authentication tag at its end tells a sealed text from any other. */
function sealOf(sealed: string | null): string {
  return sealed?.slice(-22) ?? ''
}
