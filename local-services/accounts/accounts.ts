import { createHash, createHmac, randomBytes, randomUUID, scrypt, timingSafeEqual } from 'node:crypto'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { promisify } from 'node:util'
import { sameAddress } from '../../common/auth.ts'
import { inTransaction, keepCopy, openDatabase, removeCopies } from './database.ts'

export interface Account {
  id: string
  email: string
}

const SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, password TEXT, provider TEXT NOT NULL, created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, refresh_hash TEXT NOT NULL, previous_hash TEXT
  );
  CREATE TABLE IF NOT EXISTS one_time_tokens (
    hash TEXT PRIMARY KEY, user_id TEXT NOT NULL, purpose TEXT NOT NULL, data TEXT NOT NULL, expires INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS support_tickets (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL, ticket TEXT NOT NULL, created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS signing_key (key BLOB NOT NULL);
  CREATE TABLE IF NOT EXISTS deleted_accounts (id TEXT PRIMARY KEY);
`
const ACCESS_TOKEN_S = 3600
/** Matches nothing that can be typed. */
const NO_PASSWORD = `none.${'A'.repeat(43)}`

interface Claims {
  sub: string
  session_id: string
  exp: number
}

interface AccountRow extends Account {
  password: string | null
  provider: string
  created_at: string
}

/**
 * Everybody who has an account here, and who is signed in. All services that keep something of an account use the
 * same database; a table of theirs with a column "user_id" is emptied with the account.
 */
export class Accounts {
  readonly database: DatabaseSync
  readonly ticketFolder: string
  readonly #file: string
  readonly #signingKey: Buffer
  readonly #deletions: Array<(userId: string) => void> = []

  constructor(folder: string) {
    this.#file = join(folder, 'accounts.db')
    this.database = openDatabase(this.#file, SCHEMA)
    this.ticketFolder = join(folder, 'tickets')
    const stored = this.database.prepare('SELECT key FROM signing_key').get()
    this.#signingKey = stored ? Buffer.from(stored.key as Uint8Array) : randomBytes(32)
    if (!stored) this.database.prepare('INSERT INTO signing_key VALUES (?)').run(this.#signingKey)
  }

  /** The signed-in account that a request comes from. */
  accountOf = (request: Request): Account | null => {
    const session = this.#sessionOf(request)
    return session ? this.#account('SELECT user_id FROM sessions WHERE id = ?', session) : null
  }

  /** Null when the address is taken. */
  async create(email: string, provider: string, password?: string): Promise<Account | null> {
    const account = { id: randomUUID(), email: sameAddress(email) }
    const { changes } = this.database
      .prepare('INSERT OR IGNORE INTO accounts VALUES (?, ?, ?, ?, ?)')
      .run(
        account.id,
        account.email,
        password === undefined ? null : await hashPassword(password),
        provider,
        new Date().toISOString(),
      )
    return changes ? account : null
  }

  find(email: string): Account | null {
    return this.#account('SELECT id FROM accounts WHERE email = ?', sameAddress(email))
  }

  async withPassword(email: string, password: string): Promise<Account | null> {
    const row = this.database.prepare('SELECT * FROM accounts WHERE email = ?').get(sameAddress(email)) as
      | AccountRow
      | undefined
    // an unknown address takes as long as a wrong password
    const right = await isPassword(password, row?.password ?? NO_PASSWORD)
    return row && right ? { id: row.id, email: row.email } : null
  }

  /** Signs out wherever the old password was used; whoever sends the request stays. */
  async setPassword(account: Account, password: string, request?: Request): Promise<void> {
    const hash = await hashPassword(password)
    this.database.prepare('UPDATE accounts SET password = ? WHERE id = ?').run(hash, account.id)
    this.database
      .prepare('DELETE FROM sessions WHERE user_id = ? AND id IS NOT ?')
      .run(account.id, (request && this.#sessionOf(request)) ?? null)
  }

  /** Signs the account in; the answer is what the hosted service gives for every kind of sign-in. */
  openSession(account: Account) {
    const session = { id: randomUUID(), refreshToken: newSecret() }
    this.database
      .prepare('INSERT INTO sessions VALUES (?, ?, ?, NULL)')
      .run(session.id, account.id, hashSecret(session.refreshToken))
    return this.#sessionAnswer(account.id, session.id, session.refreshToken)
  }

  /**
   * Each refresh token is used once and brings the next one. The one before still works until then, because its
   * answer may have been lost on the way.
   */
  renewSession(refreshToken: string) {
    const hash = hashSecret(refreshToken)
    const next = newSecret()
    const row = this.database
      .prepare(`UPDATE sessions SET refresh_hash = ?, previous_hash = ?
                WHERE refresh_hash = ? OR previous_hash = ? RETURNING id, user_id`)
      .get(hashSecret(next), hash, hash, hash)
    return row ? this.#sessionAnswer(String(row.user_id), String(row.id), next) : null
  }

  closeSession(request: Request): void {
    this.database.prepare('DELETE FROM sessions WHERE id = ?').run(this.#sessionOf(request))
  }

  userAnswer(id: string) {
    const row = this.database.prepare('SELECT * FROM accounts WHERE id = ?').get(id) as unknown as AccountRow
    return {
      id,
      aud: 'authenticated',
      email: row.email,
      app_metadata: { provider: row.provider, providers: [row.provider] },
      user_metadata: {},
      created_at: row.created_at,
    }
  }

  /** A secret for one use within its time; only its hash is kept. */
  issueToken(account: Account, purpose: string, lifetimeMs: number, data: object = {}): string {
    const token = newSecret()
    this.database.prepare('DELETE FROM one_time_tokens WHERE expires < ?').run(Date.now())
    this.database
      .prepare('INSERT INTO one_time_tokens VALUES (?, ?, ?, ?, ?)')
      .run(hashSecret(token), account.id, purpose, JSON.stringify(data), Date.now() + lifetimeMs)
    return token
  }

  /** Checks a token without using it up. */
  hasToken(token: string, purpose: string): boolean {
    const query = 'SELECT 1 FROM one_time_tokens WHERE hash = ? AND purpose = ? AND expires >= ?'
    return this.database.prepare(query).get(hashSecret(token), purpose, Date.now()) !== undefined
  }

  redeemToken(token: string, purpose: string): { account: Account; data: Record<string, string> } | null {
    const row = this.database
      .prepare(
        'DELETE FROM one_time_tokens WHERE hash = ? AND purpose = ? AND expires >= ? RETURNING user_id, data',
      )
      .get(hashSecret(token), purpose, Date.now())
    const account = row && this.#account('SELECT ?', String(row.user_id))
    return account ? { account, data: JSON.parse(String(row.data)) } : null
  }

  /** For what lies outside this database; called while its rows are still there. */
  onDelete(remove: (userId: string) => void): void {
    this.#deletions.push(remove)
  }

  /** Removes the account with everything that any service keeps of it. */
  delete(account: Account): void {
    for (const remove of this.#deletions) remove(account.id)
    const tables = this.database
      .prepare(`SELECT m.name FROM sqlite_schema m JOIN pragma_table_info(m.name) c
                WHERE m.type = 'table' AND c.name = 'user_id'`)
      .all()
    inTransaction(this.database, () => {
      for (const { name } of tables) {
        this.database.prepare(`DELETE FROM "${name}" WHERE user_id = ?`).run(account.id)
      }
      this.database.prepare('DELETE FROM accounts WHERE id = ?').run(account.id)
      this.database.prepare('INSERT OR IGNORE INTO deleted_accounts VALUES (?)').run(account.id)
    })
    // the write-ahead log still holds the pages that had the account's keys
    this.database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    removeCopies(this.#file)
  }

  /** For the day on which the file is found damaged. */
  keepCopy(): Promise<void> {
    return keepCopy(this.database, this.#file)
  }

  /** The account whose id the query gives. */
  #account(idQuery: string, value: string): Account | null {
    const row = this.database.prepare(`SELECT id, email FROM accounts WHERE id = (${idQuery})`).get(value)
    return row ? { id: String(row.id), email: String(row.email) } : null
  }

  #sessionAnswer(userId: string, sessionId: string, refreshToken: string) {
    const issued = Math.floor(Date.now() / 1000)
    const user = this.userAnswer(userId)
    const claims = {
      sub: userId,
      email: user.email,
      role: 'authenticated',
      session_id: sessionId,
      iat: issued,
      exp: issued + ACCESS_TOKEN_S,
    }
    return {
      access_token: this.#writeToken(claims),
      token_type: 'bearer',
      expires_in: ACCESS_TOKEN_S,
      expires_at: claims.exp,
      refresh_token: refreshToken,
      user,
    }
  }

  /**
   * Why `accountOf` finds nobody. An account that a restored copy doesn't know wasn't deleted. A computer that was off
   * meanwhile hears of a deletion by its old token.
   */
  refusalOf(request: Request): 'bad_jwt' | 'user_not_found' | 'session_not_found' {
    const claims = this.#claimsOf(request)
    if (!claims) return 'bad_jwt'
    const isDeleted = this.database.prepare('SELECT 1 FROM deleted_accounts WHERE id = ?').get(claims.sub)
    if (isDeleted) return 'user_not_found'
    return this.#isFresh(claims) ? 'session_not_found' : 'bad_jwt'
  }

  #sessionOf(request: Request): string | null {
    const claims = this.#claimsOf(request)
    return claims && this.#isFresh(claims) ? claims.session_id : null
  }

  #isFresh({ exp }: Claims): boolean {
    return exp * 1000 > Date.now()
  }

  #claimsOf(request: Request): Claims | null {
    const token = request.headers.get('authorization')?.match(/^Bearer (.+)$/i)?.[1]
    return token ? this.#readToken(token) : null
  }

  #writeToken(claims: object): string {
    const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url')
    const signed = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`
    return `${signed}.${this.#sign(signed).toString('base64url')}`
  }

  #readToken(token: string): Claims | null {
    const [header, claims = '', signature = ''] = token.split('.')
    const given = Buffer.from(signature, 'base64url')
    const right = this.#sign(`${header}.${claims}`)
    if (given.length !== right.length || !timingSafeEqual(given, right)) return null
    return JSON.parse(Buffer.from(claims, 'base64url').toString())
  }

  #sign(text: string): Buffer {
    return createHmac('sha256', this.#signingKey).update(text).digest()
  }
}

const newSecret = () => randomBytes(32).toString('base64url')
const hashSecret = (secret: string) => createHash('sha256').update(secret).digest('base64url')

const stretch = (password: string, salt: string) =>
  promisify<string, string, number, Buffer>(scrypt)(password, salt, 32)

async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16).toString('base64url')
  return `${salt}.${(await stretch(password, salt)).toString('base64url')}`
}

async function isPassword(password: string, stored: string): Promise<boolean> {
  const [salt = '', hash = ''] = stored.split('.')
  return timingSafeEqual(await stretch(password, salt), Buffer.from(hash, 'base64url'))
}
