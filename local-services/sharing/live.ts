import { randomUUID } from 'node:crypto'
import { isRecord, parseJson } from '../../common/values.ts'
import type { TableAccess } from '../database/tables.ts'
import { json, type Route } from '../router.ts'

const SCHEMA = 'CREATE TABLE IF NOT EXISTS live_relay_accounts (user_id TEXT PRIMARY KEY)'
const MAX_BATCH_LINES = 200
const MAX_SESSION_LINES = 20_000

interface Session {
  sessionId: string
  meetingId: unknown
  speakers: unknown[]
  /** By line id, because a batch may arrive twice. */
  lines: Map<unknown, unknown>
  ended: boolean
}

type Fields = Record<string, unknown>

/**
 * The live relay, off until the account turns it on. Lines arrive readable, so only each account's latest
 * meeting is kept, and only in memory; an assistant reads it at "/api/live/current".
 */
export function liveRoutes({ database, accountOf }: TableAccess): Route[] {
  database.exec(SCHEMA)
  const sessions = new Map<string, Session>()
  const isEnabled = (userId: string) =>
    database.prepare('SELECT 1 FROM live_relay_accounts WHERE user_id = ?').get(userId) !== undefined
  const refuse = (status: number, error: string) => json({ error }, status)

  const route = (
    method: Route['method'],
    name: string,
    work: (userId: string, body: Fields) => Response,
  ): Route => ({
    method,
    path: `/api/live/${name}`,
    answer: async request => {
      const account = accountOf(request)
      if (!account) return refuse(401, 'unauthorized')
      const body = method === 'GET' ? {} : parseJson(await request.text())
      return isRecord(body) ? work(account.id, body) : refuse(400, 'bad_request')
    },
  })
  const inSession = (name: string, work: (session: Session, body: Fields) => Response | undefined) =>
    route('POST', name, (userId, body) => {
      if (!isEnabled(userId)) return json({ enabled: false })
      const session = sessions.get(userId)
      if (!session || session.sessionId !== body.sessionId) return refuse(404, 'no_session')
      return session.ended ? refuse(409, 'session_ended') : (work(session, body) ?? json({ enabled: true }))
    })

  return [
    route('GET', 'settings', userId => json({ enabled: isEnabled(userId) })),
    route('PUT', 'settings', (userId, { enabled }) => {
      if (typeof enabled !== 'boolean') return refuse(400, 'bad_request')
      const change = enabled
        ? 'INSERT OR IGNORE INTO live_relay_accounts VALUES (?)'
        : 'DELETE FROM live_relay_accounts WHERE user_id = ?'
      database.prepare(change).run(userId)
      if (!enabled) sessions.delete(userId)
      return json({ enabled })
    }),
    route('GET', 'current', userId => {
      const session = sessions.get(userId)
      return session ? json({ ...session, lines: [...session.lines.values()] }) : refuse(404, 'no_session')
    }),
    route('POST', 'start', (userId, { meetingId, speakers }) => {
      if (typeof meetingId !== 'string' || !Array.isArray(speakers)) return refuse(400, 'bad_request')
      if (!isEnabled(userId)) return json({ enabled: false })
      const sessionId = randomUUID()
      sessions.set(userId, { sessionId, meetingId, speakers, lines: new Map(), ended: false })
      return json({ enabled: true, sessionId })
    }),
    inSession('lines', (session, { lines }) => {
      if (!Array.isArray(lines) || !lines.every(isRecord)) return refuse(400, 'bad_request')
      if (lines.length > MAX_BATCH_LINES) return refuse(413, 'too_large')
      if (session.lines.size >= MAX_SESSION_LINES) return refuse(429, 'session_full')
      for (const line of lines) session.lines.set(line.id, line)
    }),
    inSession('speakers', (session, { speakers }) => {
      if (!Array.isArray(speakers)) return refuse(400, 'bad_request')
      session.speakers = speakers
    }),
    inSession('end', session => {
      session.ended = true
    }),
  ]
}
