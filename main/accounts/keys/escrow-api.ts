import { fieldsOf, parseJson } from '../../../common/values.ts'
import type { BackendApi, BackendRequest } from '../backend-api.ts'
import { base64UrlEncode } from '../sealing/encodings.ts'
import { keyFromText } from '../sealing/key-derivation.ts'
import type { SealedString } from '../sealing/sealed.ts'
import type { KeyEvent } from './key-events.ts'

const ESCROW_TIMEOUT_MS = 15_000

const ESCROW_ERROR_CODES = [
  'escrow_unavailable',
  'key_mismatch',
  'no_escrow',
  'no_keys',
  'no_recovery_wrap',
  'rate_limited',
  'account_blocked',
  'unauthorized',
  'bad_request',
] as const
type EscrowErrorCode = (typeof ESCROW_ERROR_CODES)[number]

/** Each success carries no `error`, so `'error' in answer` tells them apart. */
type EscrowKey = { mk: Uint8Array; mkFp: string } | { error: EscrowErrorCode }
export type EscrowAnswer = { ok: true } | { error: EscrowErrorCode }

interface KeyEscrowOptions {
  backend: Pick<BackendApi, 'request'>
  /** The token of the account that is signed in at the moment of the call, or null. */
  token: () => Promise<string | null>
  clientId: string
}

interface Reply {
  status: number
  isJson: boolean
  /** Undefined when the body is no JSON. */
  answer: unknown
}

/**
 * The key service of the backend. For accounts in mode "standard" it keeps a copy of the master key, so that a
 * device unlocks by signing in. A failure is an answer here, not an exception.
 */
export class KeyEscrowApi {
  readonly #options: KeyEscrowOptions

  constructor(options: KeyEscrowOptions) {
    this.#options = options
  }

  /** Which mode new accounts get; "unsupported" on a backend without key service. Throws when it can't tell. */
  async signupMode(): Promise<'standard' | 'e2ee' | 'unsupported'> {
    const reply = await this.#send('GET', '/api/keys/signup-mode', null)
    if (!reply) throw new Error('signup mode unreachable')
    if (reply.status === 404) return 'unsupported'
    if (!isOk(reply)) throw new Error(`signup mode ${reply.status}`)
    const { mode } = fieldsOf(reply.answer)
    if (mode !== 'standard' && mode !== 'e2ee') throw new Error('signup mode unreadable')
    return mode
  }

  async withdraw(): Promise<EscrowKey> {
    const reply = await this.#ask('GET', '/api/keys/escrow')
    if (reply && isOk(reply)) return readKey(fieldsOf(reply.answer))
    // a backend without the route answers with a page
    if (reply?.status === 404 && !reply.isJson) return { error: 'no_escrow' }
    return { error: escrowErrorCode(reply) }
  }

  deposit(masterKey: Uint8Array, fingerprint: string): Promise<EscrowAnswer> {
    return this.#change('POST', { mk: base64UrlEncode(masterKey), mkFp: fingerprint })
  }

  /** The backend deletes its copy only when the account's row holds this recovery wrap. */
  remove(fingerprint: string, recoveryWrap: SealedString): Promise<EscrowAnswer> {
    return this.#change('DELETE', { mkFp: fingerprint, encMkRc: recoveryWrap, confirmRecoveryWrap: true })
  }

  async #change(method: 'POST' | 'DELETE', body: object): Promise<EscrowAnswer> {
    const { clientId: client } = this.#options
    const reply = await this.#ask(method, '/api/keys/escrow', { ...body, client })
    return reply && isOk(reply) ? { ok: true } : { error: escrowErrorCode(reply) }
  }

  /** "drop": the backend will never take these events. */
  async sendEvents(events: KeyEvent[]): Promise<'stored' | 'retry' | 'drop'> {
    if (events.length === 0) return 'stored'
    const reply = await this.#ask('POST', '/api/keys/events', { events })
    if (!reply || [401, 429].includes(reply.status) || reply.status >= 500) return 'retry'
    return isOk(reply) ? 'stored' : 'drop'
  }

  /** As the signed-in account; null when there is none, or no answer. */
  async #ask(method: BackendRequest['method'], path: string, body?: object): Promise<Reply | null> {
    const token = await this.#options.token().catch(() => null)
    return token ? this.#send(method, path, token, body) : null
  }

  async #send(
    method: BackendRequest['method'],
    path: string,
    token: string | null,
    body?: object,
  ): Promise<Reply | null> {
    const { backend, clientId } = this.#options
    const headers = { 'X-Tavrine-Client': clientId, 'Cache-Control': 'no-cache' }
    try {
      const response = await backend.request(path, {
        method,
        headers,
        token,
        body,
        timeoutMs: ESCROW_TIMEOUT_MS,
      })
      const text = await response.text()
      const isJson = response.headers.get('content-type')?.includes('json') ?? false
      return { status: response.status, isJson, answer: parseJson(text) }
    } catch {
      return null
    }
  }
}

/** How this application names itself to the key service. */
export function escrowClientId(version: string): string {
  return `desktop/${/^[0-9A-Za-z.+_-]{1,32}$/.test(version) ? version : 'unknown'}`
}

function escrowErrorCode(reply: Reply | null): EscrowErrorCode {
  if (!reply) return 'escrow_unavailable'
  const named = ESCROW_ERROR_CODES.find(code => code === fieldsOf(reply.answer).error)
  if (named) return named
  const byStatus: Record<number, EscrowErrorCode> = {
    401: 'unauthorized',
    403: 'account_blocked',
    409: 'key_mismatch',
    429: 'rate_limited',
  }
  return byStatus[reply.status] ?? 'escrow_unavailable'
}

function readKey(fields: Record<string, unknown>): EscrowKey {
  const { mkFp } = fields
  const mk = typeof fields.mk === 'string' ? keyFromText(fields.mk) : null
  const isUsable = mk && typeof mkFp === 'string' && mkFp
  return isUsable ? { mk, mkFp } : { error: 'escrow_unavailable' }
}

const isOk = ({ status }: Reply) => status >= 200 && status < 300
