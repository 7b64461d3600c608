/*
 * Keeps one live meeting per signed-in account in memory while its lines stream in, and hands the
 * whole of it back on request. The opt-in is a database row and outlasts a restart; the meeting is
 * an entry in a map and does not. A start request creates the entry and returns its session id,
 * which the lines, speakers and end requests must repeat, while reading needs only the account.
 * Turning the relay off drops both the row and the entry.
 */
import { randomUUID } from 'node:crypto'
import { isRecord } from '../../common/values.ts'
import type { TableAccess } from '../database/tables.ts'
import { fieldsIn, json, type Route, signedInRoutes } from '../router.ts'

const SCHEMA = 'CREATE TABLE IF NOT EXISTS live_relay_accounts (user_id TEXT PRIMARY KEY)'
const MAX_BATCH_LINES = 200
const MAX_SESSION_LINES = 20_000

interface Session {
  sessionId: string
  meetingId: unknown
  speakers: unknown[]
  /** By line id, because a batch may arrive twice. */
  lines: Map<unknown, unknown>
  /**
   * Once true, further lines, speakers and end requests get 409, but the meeting stays readable
   * until a new start replaces it or the relay is turned off.
   */
  ended: boolean
}

/**
 * The live relay, off until the account turns it on. Lines arrive readable, so only each account's latest
 * meeting is kept, and only in memory; an assistant reads it at "/api/live/current".
 */
export function liveRoutes(access: TableAccess): Route[] {
  const { database } = access
  database.exec(SCHEMA)
  const sessions = new Map<string, Session>()
  const isEnabled = (userId: string) =>
    database.prepare('SELECT 1 FROM live_relay_accounts WHERE user_id = ?').get(userId) !== undefined
  const refuse = (status: number, error: string) => json({ error }, status)

  // Wraps the routes that change a running session. `work` returns a response only to refuse;
  // returning nothing becomes `{ enabled: true }`.
  const inSession =
    (work: (session: Session, body: Record<string, unknown>) => Response | undefined) =>
    async (request: Request, { account }: { account: { id: string } }) => {
      const body = await fieldsIn(request)
      if (!isEnabled(account.id)) return json({ enabled: false })
      const session = sessions.get(account.id)
      // A second start replaces the account's entry, so a client still holding the older id ends
      // here with 404.
      if (!session || session.sessionId !== body.sessionId) return refuse(404, 'no_session')
      return session.ended ? refuse(409, 'session_ended') : (work(session, body) ?? json({ enabled: true }))
    }

  return signedInRoutes(access, {
    'GET /api/live/settings': (_, { account }) => json({ enabled: isEnabled(account.id) }),
    'PUT /api/live/settings': async (request, { account }) => {
      const { enabled } = await fieldsIn(request)
      if (typeof enabled !== 'boolean') return refuse(400, 'bad_request')
      const change = enabled
        ? 'INSERT OR IGNORE INTO live_relay_accounts VALUES (?)'
        : 'DELETE FROM live_relay_accounts WHERE user_id = ?'
      database.prepare(change).run(account.id)
      if (!enabled) sessions.delete(account.id)
      return json({ enabled })
    },
    'GET /api/live/current': (_, { account }) => {
      const session = sessions.get(account.id)
      // A Map would serialise as `{}`, so its values are spread into an array, in the order in
      // which each id first arrived.
      return session ? json({ ...session, lines: [...session.lines.values()] }) : refuse(404, 'no_session')
    },
    'POST /api/live/start': async (request, { account }) => {
      const { meetingId, speakers } = await fieldsIn(request)
      if (typeof meetingId !== 'string' || !Array.isArray(speakers)) return refuse(400, 'bad_request')
      if (!isEnabled(account.id)) return json({ enabled: false })
      const sessionId = randomUUID()
      sessions.set(account.id, { sessionId, meetingId, speakers, lines: new Map(), ended: false })
      return json({ enabled: true, sessionId })
    },
    'POST /api/live/lines': inSession((session, { lines }) => {
      if (!Array.isArray(lines) || !lines.every(isRecord)) return refuse(400, 'bad_request')
      if (lines.length > MAX_BATCH_LINES) return refuse(413, 'too_large')
      // Checked before the batch goes in: a session at 19,999 lines still takes 200 new ones and
      // ends at 20,199.
      if (session.lines.size >= MAX_SESSION_LINES) return refuse(429, 'session_full')
      // A known id overwrites the earlier line but keeps its old place in the order.
      for (const line of lines) session.lines.set(line.id, line)
    }),
    'POST /api/live/speakers': inSession((session, { speakers }) => {
      if (!Array.isArray(speakers)) return refuse(400, 'bad_request')
      session.speakers = speakers
    }),
    'POST /api/live/end': inSession(session => {
      session.ended = true
    }),
  })
}
