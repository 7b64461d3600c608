/*
 * Stores each account's wrapped keys as an ordinary table and, beside it, copies of the key itself
 * for accounts in mode `standard`. Depositing a copy sets that mode, and deleting the copies sets
 * `e2ee`, which requires proof of a recovery wrap. Triggers keep the two tables in step: a new
 * `user_keys` row removes copies that don't match it, and a changed `enc_mk_rc` clears its
 * confirmation.
 */
import { hkdfSync } from 'node:crypto'
import { HKDF_INFO_MK_FINGERPRINT } from '../../common/key-labels.ts'
import { type TableAccess, tableRoutes } from '../database/tables.ts'
import { fieldsIn, json, type Route, signedInRoutes } from '../router.ts'

// A copy may come before the account's row, and from two devices at once: the row, once it is there, tells which
// one counts. An "e2ee" row leaves none.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS user_keys (
    user_id TEXT PRIMARY KEY, kdf JSON TEXT NOT NULL, enc_mk_pw TEXT, enc_mk_rc TEXT, mode TEXT, mk_fp TEXT,
    updated_at TEXT, rc_confirmed_at TEXT
  );
  CREATE TABLE IF NOT EXISTS escrowed_keys (
    user_id TEXT NOT NULL, mk_fp TEXT NOT NULL, mk TEXT NOT NULL, PRIMARY KEY (user_id, mk_fp)
  );
  CREATE TRIGGER IF NOT EXISTS one_key_an_account AFTER INSERT ON user_keys BEGIN
    DELETE FROM escrowed_keys
    WHERE user_id = NEW.user_id AND (NEW.mode IS NOT 'standard' OR mk_fp IS NOT NEW.mk_fp);
  END;
  CREATE TRIGGER IF NOT EXISTS new_code_is_unsaved AFTER UPDATE OF enc_mk_rc ON user_keys
    WHEN OLD.enc_mk_rc IS NOT NEW.enc_mk_rc BEGIN
    UPDATE user_keys SET rc_confirmed_at = NULL WHERE user_id = NEW.user_id;
  END;
`
const MAX_EVENTS = 20

interface KeysRow {
  enc_mk_rc: string | null
  mk_fp: string | null
}

/** The accounts' wrapped keys, and the key service with its copies for accounts in mode "standard". */
export function keyRoutes(access: TableAccess): Route[] {
  const { database } = access
  // Must come before `tableRoutes`, which reads the table's columns as it is called.
  database.exec(SCHEMA)
  const rowOf = (userId: string) =>
    database.prepare('SELECT enc_mk_rc, mk_fp FROM user_keys WHERE user_id = ?').get(userId) as
      | KeysRow
      | undefined
  // Changes nothing while the account has no row, as when a copy arrives first.
  const setMode = (userId: string, mode: string) =>
    database.prepare('UPDATE user_keys SET mode = ? WHERE user_id = ?').run(mode, userId)

  return [
    ...tableRoutes(access, 'user_keys'),
    { method: 'GET', path: '/api/keys/signup-mode', answer: () => json({ mode: 'standard' }) },
    ...signedInRoutes(access, {
      'POST /backend/rest/v1/rpc/mark_recovery_code_saved': (_, { account }) => {
        database
          .prepare('UPDATE user_keys SET rc_confirmed_at = ? WHERE user_id = ?')
          .run(new Date().toISOString(), account.id)
        return new Response(null, { status: 204 })
      },
      'GET /api/keys/escrow': (_, { account }) => {
        // Several copies can exist until the row arrives; `get` takes the first result, here the
        // one stored last.
        const copy = database
          .prepare('SELECT mk, mk_fp AS mkFp FROM escrowed_keys WHERE user_id = ? ORDER BY rowid DESC')
          .get(account.id)
        return copy ? json({ ...copy, kekVersion: 1 }) : refuse(404, 'no_escrow')
      },
      'POST /api/keys/escrow': async (request, { account: { id } }) => {
        const { mk, mkFp } = await fieldsIn(request)
        // `fingerprint` gives null for a key of the wrong length, which equals no string, so that
        // is refused here as well.
        if (typeof mk !== 'string' || typeof mkFp !== 'string' || mkFp !== fingerprint(mk)) {
          return refuse(400, 'bad_request')
        }
        const row = rowOf(id)
        // Without a row, or with one that has no fingerprint, any consistent copy is accepted;
        // otherwise it must be the key that the row names.
        if (row?.mk_fp && row.mk_fp !== mkFp) return refuse(409, 'key_mismatch')
        // The values follow the order of the table's columns. Sending the same key again replaces
        // its copy and makes it the latest.
        database.prepare('INSERT OR REPLACE INTO escrowed_keys VALUES (?, ?, ?)').run(id, mkFp, mk)
        setMode(id, 'standard')
        return json({ ok: true, kekVersion: 1 })
      },
      'DELETE /api/keys/escrow': async (request, { account: { id } }) => {
        const { mkFp, encMkRc, confirmRecoveryWrap } = await fieldsIn(request)
        const row = rowOf(id)
        if (!row) return refuse(404, 'no_keys')
        // The order of the checks decides the answer: a missing row, then a missing recovery wrap,
        // then a missing confirmation, then values that don't match.
        if (!row.enc_mk_rc) return refuse(409, 'no_recovery_wrap')
        if (confirmRecoveryWrap !== true) return refuse(400, 'bad_request')
        // without this proof the account could be left with no way in
        if (row.enc_mk_rc !== encMkRc || row.mk_fp !== mkFp) return refuse(409, 'key_mismatch')
        const { changes } = database.prepare('DELETE FROM escrowed_keys WHERE user_id = ?').run(id)
        // the write-ahead log still holds the pages that had the key
        database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
        setMode(id, 'e2ee')
        // A repeated request still passes the checks but finds no copies, so it succeeds with
        // `replay` set.
        return json(changes ? { ok: true } : { ok: true, replay: true })
      },
      'POST /api/keys/events': async request => {
        const { events } = await fieldsIn(request)
        // The events are checked for being a list of at most 20 and then dropped.
        const good = Array.isArray(events) && events.length <= MAX_EVENTS
        return good ? json({ ok: true }) : refuse(400, 'bad_request')
      },
    }),
  ]
}

/**
 * Derives 16 bytes from a key of exactly 32, written as 22 characters. The result must match the
 * `mk_fp` that the client sends, so a change to the label or the length would make existing
 * fingerprints fail.
 */
function fingerprint(mk: string): string | null {
  const key = Buffer.from(mk, 'base64url')
  if (key.length !== 32) return null
  return Buffer.from(hkdfSync('sha256', key, '', HKDF_INFO_MK_FINGERPRINT, 16)).toString('base64url')
}

const refuse = (status: number, error: string) => json({ error }, status)
