/*
 * Sets up the table of meetings with an index by account and date, and leaves its routes to
 * `tableRoutes`.
 */
import { type TableAccess, tableRoutes } from './database/tables.ts'
import type { Route } from './router.ts'

/** The cloud's copies of the meetings; what is private in them arrives sealed. */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS meetings (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, date TEXT, duration_seconds INTEGER, title TEXT,
    languages_detected JSON TEXT, speakers JSON TEXT, utterances JSON TEXT, summary TEXT, chat JSON TEXT,
    origin TEXT, share_id TEXT, share_url TEXT, updated_at TEXT, v INTEGER, enc_key TEXT, enc_meta TEXT,
    enc_blob TEXT, audio_url TEXT, video_url TEXT, deleted_at TEXT,
    created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ'))
  );
  CREATE INDEX IF NOT EXISTS meetings_of_an_account ON meetings (user_id, date);
`

export function meetingRoutes(access: TableAccess): Route[] {
  // Runs at each start and does nothing once the table exists. A column added to the schema
  // therefore doesn't reach a database that already has the table.
  access.database.exec(SCHEMA)
  return tableRoutes(access, 'meetings')
}
