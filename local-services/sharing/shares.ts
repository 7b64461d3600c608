/*
 * Stores sealed envelopes under ids chosen by the client and gives them to whoever asks by id.
 * Posting creates or replaces, after checks on size, shape, ownership and the permission to share
 * outside. An expired share stays in the table and answers 410 until its owner replaces or deletes
 * it.
 */
import { isSealedEnvelope } from '../../common/share.ts'
import { isRecord, jsonEqual, parseJson } from '../../common/values.ts'
import type { BlobStore } from '../blobs/blob-store.ts'
import { json, type Route, routesOf, signedInRoutes } from '../router.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS shares (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, envelope TEXT NOT NULL, expires_at TEXT
  );
`
const MAX_ENVELOPE_CHARS = 16 * 1024 * 1024
const NO_CACHE = { 'Cache-Control': 'no-store' }

/** Sealed envelopes that anybody may read and only their owner may replace or delete. */
export function shareRoutes(
  blobs: BlobStore,
  mayShareOutside: (userId: string) => boolean = () => true,
): Route[] {
  const { database } = blobs.access
  database.exec(SCHEMA)
  const find = (id = '') => database.prepare('SELECT * FROM shares WHERE id = ?').get(id)
  // A null expiry becomes the text `null`, which parses to NaN. NaN compares false, so such a
  // share does not expire.
  const hasExpired = (share: Record<string, unknown>) => Date.parse(String(share.expires_at)) <= Date.now()
  const refuse = (status: number, error: string) => json({ error }, status, NO_CACHE)

  return [
    ...routesOf({
      'GET /api/share/:id': (_, { params }) => {
        const share = find(params.id)
        if (!share) return refuse(404, 'not_found')
        if (hasExpired(share)) return refuse(410, 'expired')
        return new Response(String(share.envelope), {
          headers: { 'Content-Type': 'application/json', ...NO_CACHE },
        })
      },
    }),
    ...signedInRoutes(blobs.access, {
      'POST /api/share': async (request, { account }) => {
        const text = await request.text()
        if (text.length > MAX_ENVELOPE_CHARS) return refuse(413, 'too_large')
        const envelope = parseJson(text)
        // Only lowercase hex digits and dashes pass, so no slash can enter the blob prefix built
        // from the id on deletion. The viewer lowercases the id from its address to match.
        if (!isSealedEnvelope(envelope) || !/^[0-9a-f-]{36}$/.test(String(envelope.id)))
          return refuse(400, 'bad_request')
        const { id, expires_at = null } = envelope
        // A date that does not parse would count as no expiry in `hasExpired`.
        if (expires_at !== null && Number.isNaN(Date.parse(expires_at))) return refuse(400, 'bad_expiry')
        const earlier = find(id)
        // A new id has no earlier row, so the owner falls back to the caller and the check passes.
        if ((earlier?.user_id ?? account.id) !== account.id) return refuse(403, 'forbidden')
        // a link that still works follows its meeting
        const before = earlier && !hasExpired(earlier) && parseJson(String(earlier.envelope))
        // True while the earlier link still works and neither its password wrap nor its expiry
        // changes. Such an update skips the permission; a new link, a changed one or the revival
        // of an expired one needs it.
        const isAsOpen =
          isRecord(before) && jsonEqual([before.pw, before.expires_at ?? null], [envelope.pw, expires_at])
        if (!isAsOpen && !mayShareOutside(account.id)) return refuse(403, 'external_share_disabled')
        database
          .prepare('INSERT OR REPLACE INTO shares VALUES (?, ?, ?, ?)')
          .run(id, account.id, text, expires_at)
        return json({ id })
      },
      'DELETE /api/share/:id': async (_, { account, params: { id = '' } }) => {
        const share = find(id)
        if (!share) return refuse(404, 'not_found')
        if (share.user_id !== account.id) return refuse(403, 'forbidden')
        database.prepare('DELETE FROM shares WHERE id = ?').run(id)
        // The row went first, so the link is dead even if removing a blob fails.
        for (const blob of blobs.list(account.id, `shares/${id}/`)) await blobs.remove(blob)
        return json({ ok: true })
      },
    }),
  ]
}
