/*
 * Sets up the storage of meetings and the routes around it: reading and writing rows, granting
 * uploads of recordings, and deleting recordings. Ownership is decided by the user_id of a row
 * when uploading, and by the userId of the blob when deleting.
 */
import type { BlobStore } from '../blobs/blob-store.ts'
import { uploadGrantRoute } from '../blobs/routes.ts'
import { tableRoutes } from '../database/tables.ts'
import { fieldsIn, json, type Route, signedInRoutes } from '../router.ts'

/** The cloud's copies of the meetings; what is private in them arrives sealed. */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS meetings (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, date TEXT, duration_seconds INTEGER, title TEXT,
    languages_detected JSON TEXT, speakers JSON TEXT, utterances JSON TEXT, summary TEXT, chat JSON TEXT,
    origin TEXT, share_id TEXT, share_url TEXT, updated_at TEXT, v INTEGER, enc_key TEXT, enc_meta TEXT,
    enc_blob TEXT, audio_url TEXT, video_url TEXT, deleted_at TEXT,
    created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ'))
  );
  DROP INDEX IF EXISTS meetings_of_an_account;
  -- all that each pull lists: the rows themselves hold whole transcripts
  CREATE INDEX IF NOT EXISTS meetings_listed ON meetings
    (user_id, date, id, deleted_at, updated_at, v, duration_seconds, audio_url, video_url);
`

/** The table, and the recordings of its rows in the blob store. Shared recordings come through the same grant. */
export function meetingRoutes(blobs: BlobStore): Route[] {
  const { access } = blobs
  access.database.exec(SCHEMA)
  const mayWrite = (userId: string, pathname: string) => {
    // Takes paths of exactly three parts, so "meetings/abc/audio.webm" asks for the row abc in
    // meetings. The table name goes into the SQL as text, which works because the pattern admits
    // just these two words; the id is bound.
    const [, table, id] = /^(meetings|shares)\/([\w-]+)\/[^/]+$/.exec(pathname) ?? []
    if (!table || !id) return false
    return (
      access.database.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND user_id = ?`).get(id, userId) !==
      undefined
    )
  }
  return [
    ...tableRoutes(access, 'meetings'),
    uploadGrantRoute(blobs, '/api/share/upload', mayWrite),
    ...signedInRoutes(access, {
      'POST /api/blob/delete': async (request, { account }) => {
        const { urls } = await fieldsIn(request)
        if (!Array.isArray(urls)) return json({ error: 'bad_request' }, 400)
        // URLs without a blob drop out and aren't counted: three URLs of which one is unknown
        // answer with 2.
        const found = urls.flatMap(url => blobs.findByUrl(String(url)) ?? [])
        // Checked for the whole list before the first removal, so one blob of somebody else leaves
        // all of them in place.
        if (found.some(({ userId }) => userId !== account.id)) return json({ error: 'forbidden' }, 403)
        for (const blob of found) await blobs.remove(blob)
        return json({ deleted: found.length })
      },
    }),
  ]
}
