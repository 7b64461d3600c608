/*
 * Keeps sealed records in step between the devices of an account, and lets one device at a time
 * claim a meeting for extraction. A push gives each accepted record the account's next sequence
 * number, and a pull reads on from the last number a device has seen. Leases live in a table of
 * their own, which also remembers the hash of the content that was last extracted. The server
 * compares times and hashes but never opens enc_blob.
 */
import { isRecord } from '../../common/values.ts'
import { procedureRoute } from '../database/procedures.ts'
import { Refusal, type TableAccess } from '../database/refusal.ts'
import type { Route } from '../router.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS memory_records (
    user_id TEXT NOT NULL, kind TEXT NOT NULL, id TEXT NOT NULL, server_seq INTEGER NOT NULL,
    updated_at TEXT NOT NULL, deleted_at TEXT, device_id TEXT NOT NULL, v INTEGER NOT NULL, enc_blob TEXT NOT NULL,
    PRIMARY KEY (user_id, kind, id)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS memory_records_in_order ON memory_records (user_id, server_seq);
  CREATE TABLE IF NOT EXISTS memory_leases (
    user_id TEXT NOT NULL, meeting_id TEXT NOT NULL, owner TEXT, lease_until TEXT, extracted_hash TEXT,
    PRIMARY KEY (user_id, meeting_id)
  );
`
const COLUMNS = 'kind, id, server_seq, updated_at, deleted_at, device_id, v, enc_blob'
const MAX_PAGE = 200
const MAX_PUSH = 5000
const LEASE_MS = 10 * 60_000

const invalid = (name: string) => new Refusal(400, '22023', `invalid ${name}`)

/**
 * A missing field, another type and an empty string are all refused with a 400 that names the
 * field.
 */
function text(fields: Record<string, unknown>, name: string): string {
  const value = fields[name]
  if (typeof value !== 'string' || !value) throw invalid(name)
  return value
}

/** The procedures of the memory's sync: sealed records in one sequence for each account, and extraction leases. */
export function recordRoutes(access: TableAccess): Route[] {
  const { database } = access
  // Must come before the statements below, which can't be prepared until their tables exist.
  database.exec(SCHEMA)
  const stored = database.prepare(
    `SELECT ${COLUMNS} FROM memory_records WHERE user_id = ? AND kind = ? AND id = ?`,
  )
  // Replacing gives a changed record a new server_seq and drops its old one, so devices that
  // already pulled past the old number get it again.
  const store = database.prepare(
    `INSERT OR REPLACE INTO memory_records (user_id, ${COLUMNS}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  )

  const pull = (userId: string, { p_after_seq, p_limit }: Record<string, unknown>) => {
    if (!Number.isSafeInteger(p_after_seq) || !Number.isSafeInteger(p_limit))
      throw invalid('p_after_seq or p_limit')
    // The page size is held between 1 and 200: 0 gives one row, 5000 gives 200. The last
    // server_seq of a page is the p_after_seq of the next.
    return database
      .prepare(
        `SELECT ${COLUMNS} FROM memory_records WHERE user_id = ? AND server_seq > ? ORDER BY server_seq LIMIT ?`,
      )
      .all(userId, Number(p_after_seq), Math.min(MAX_PAGE, Math.max(1, Number(p_limit))))
  }

  /** A version that is older than the stored one is refused, and answered with that one. */
  const push = (userId: string, args: Record<string, unknown>) => {
    const { p_records: records } = args
    if (!Array.isArray(records) || !records.every(isRecord) || records.length > MAX_PUSH)
      throw invalid('p_records')
    // Without any rows max is null, which becomes 0, so an account's first record gets 1.
    let seq = Number(
      database.prepare('SELECT max(server_seq) AS seq FROM memory_records WHERE user_id = ?').get(userId)
        ?.seq,
    )
    const accepted: object[] = []
    const rejected: object[] = []
    for (const record of records) {
      const [kind, id, updated_at] = [text(record, 'kind'), text(record, 'id'), text(record, 'updated_at')]
      if (Number.isNaN(Date.parse(updated_at))) throw invalid('updated_at')
      // Read anew for each record, so a second one with the same kind and id in this push is
      // compared with the first.
      const current = stored.get(userId, kind, id)
      // Only a strictly older time is refused. The same record pushed twice is accepted twice, and
      // moves to a new number.
      if (current && Date.parse(updated_at) < Date.parse(String(current.updated_at))) {
        rejected.push(current)
        continue
      }
      const deletedAt = record.deleted_at ? text(record, 'deleted_at') : null
      // The number rises only here: after 41, three records of which the middle one is rejected
      // get 42 and 43. A v that is missing, zero or not a number is stored as 1. Deleted records
      // need an enc_blob too.
      store.run(
        userId,
        kind,
        id,
        ++seq,
        updated_at,
        deletedAt,
        text(args, 'p_device_id'),
        Number(record.v) || 1,
        text(record, 'enc_blob'),
      )
      accepted.push({ kind, id, server_seq: seq, updated_at })
    }
    return { accepted, rejected }
  }

  const lease = (userId: string, args: Record<string, unknown>) => {
    const [meetingId, device] = [text(args, 'p_meeting_id'), text(args, 'p_device_id')]
    const {
      owner = null,
      lease_until = null,
      extracted_hash,
    } = database
      .prepare('SELECT * FROM memory_leases WHERE user_id = ? AND meeting_id = ?')
      .get(userId, meetingId) ?? {}
    // Comes before the look at the owner: content already extracted needs no lease, whoever asks.
    // A changed hash goes on to the checks below.
    if (extracted_hash === text(args, 'p_content_hash'))
      return { granted: false, owner, lease_until: null, reason: 'done' }
    // A lease_until of null parses to NaN, and no comparison with NaN holds, so a released lease
    // is free. The owner itself passes and gets a fresh ten minutes.
    if (owner !== device && Date.parse(String(lease_until)) > Date.now())
      return { granted: false, owner, lease_until, reason: 'held' }
    const until = new Date(Date.now() + LEASE_MS).toISOString()
    // The values follow the order of the columns in SCHEMA. The whole row is replaced, so the
    // earlier hash has to be written back or it would be lost.
    database
      .prepare('INSERT OR REPLACE INTO memory_leases VALUES (?, ?, ?, ?, ?)')
      .run(userId, meetingId, device, until, extracted_hash ?? null)
    return { granted: true, owner: device, lease_until: until, reason: null }
  }
  // Matches the owner as well, so a device whose lease ran out and went to another can't end the
  // new one.
  const release = (userId: string, args: Record<string, unknown>) => {
    database
      .prepare(
        'UPDATE memory_leases SET lease_until = NULL WHERE user_id = ? AND meeting_id = ? AND owner = ?',
      )
      .run(userId, text(args, 'p_meeting_id'), text(args, 'p_device_id'))
  }
  const done = (userId: string, args: Record<string, unknown>) => {
    // Works without an earlier lease row too. On conflict only the hash changes; the lease itself
    // is ended by the release that follows.
    database
      .prepare(
        'INSERT INTO memory_leases (user_id, meeting_id, extracted_hash) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET extracted_hash = excluded.extracted_hash',
      )
      .run(userId, text(args, 'p_meeting_id'), text(args, 'p_extracted_hash'))
    release(userId, args)
  }

  return [
    procedureRoute(access, 'memory_sync_status', () => ({
      sync_enabled: true,
      server_worker_enabled: false,
      cloud: false,
    })),
    procedureRoute(access, 'memory_pull', pull),
    procedureRoute(access, 'memory_push', push),
    procedureRoute(access, 'memory_lease', lease),
    procedureRoute(access, 'memory_lease_done', done),
    procedureRoute(access, 'memory_lease_release', release),
  ]
}
