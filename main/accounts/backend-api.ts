import type { SupportRequest } from '../../bridge/support.ts'
import { type AccountDeletionOutcome, sameAddress } from '../../common/auth.ts'
import { fieldsOf, isRecord } from '../../common/values.ts'
import { unhurried } from '../../platform/unhurried.ts'
import { CodedError } from '../basics/requests.ts'
import { timeoutSignal } from '../basics/timeout-signal.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { mainText } from '../texts/main-text.ts'
import type { Device, DeviceContext } from './device.ts'
import { askHosted } from './hosted-service.ts'
import { relayedRefusal } from './speech-refusal.ts'

const TIMEOUT_MS = 30_000
const FLAGS_TIMEOUT_MS = 6000
const fromDevice = { withDevice: true, timeoutMs: TIMEOUT_MS }

export interface SttBackupAuth {
  url: string
  headers: { Authorization: string }
}

interface ClientFlags {
  live_speakers?: unknown
  [flag: string]: unknown
}

type SupportTicketResult = { ok: true; ticketId: string | null } | { ok: false; error: string }

export class SignInEndedError extends Error {
  constructor() {
    super(mainText('errors.signInEnded'))
  }
}

interface SignIn {
  isConfigured: () => boolean
  liveAccessToken: () => Promise<string | null>
}

export interface BackendRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** Text and bytes are sent as they are, and need their own "Content-Type"; anything else becomes JSON. */
  body?: object | string
  headers?: Record<string, string>
  /** For callers that choose the account themselves; null sends the request in nobody's name. */
  token?: string | null
  /** Counts from when the request is sent. */
  timeoutMs?: number
  signal?: AbortSignal
  /** The account that it is for: nothing is sent with the next one's token, but what is sent already goes on. */
  account?: AbortSignal
  /** Also says which of the user's devices asks. */
  withDevice?: boolean
}

/** The backend's account routes, and the way of every request to the backend's web site. */
export class BackendApi {
  readonly #auth: SignIn
  readonly #device: Device
  readonly #hosts: ServiceHosts
  readonly #endpoints: ServiceEndpoints
  readonly #fetch: typeof fetch

  constructor(
    auth: SignIn,
    device: Device,
    hosts: ServiceHosts,
    endpoints: ServiceEndpoints,
    request: typeof fetch = fetch,
  ) {
    this.#auth = auth
    this.#device = device
    this.#hosts = hosts
    this.#endpoints = endpoints
    this.#fetch = request
  }

  /** Fails with `SignInEndedError`, before anything is sent, when nobody is signed in. Returns any status. */
  async request(
    path: string,
    { method = 'POST', body, headers, token, timeoutMs, signal, account, withDevice }: BackendRequest = {},
  ): Promise<Response> {
    // first, because it is the token of whoever is signed in when it is asked for
    const bearer = token === undefined ? await this.getSupabaseBearer() : token
    const device = withDevice && (await this.#device.buildDeviceHeaders())
    account?.throwIfAborted()
    const isRaw = typeof body === 'string' || body instanceof Uint8Array
    return this.#fetch(this.#hosts.webBase.replace(/\/$/, '') + path, {
      method,
      headers: {
        ...device,
        ...(bearer && { Authorization: `Bearer ${bearer}` }),
        ...(body && !isRaw && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: isRaw ? body : body && JSON.stringify(body),
      ...(timeoutMs === undefined ? { signal } : { signal: timeoutSignal(timeoutMs, signal), ...unhurried }),
    })
  }

  /** For what can't go through `request`; fails when nobody is signed in. */
  async getSupabaseBearer(): Promise<string> {
    const token = await this.#auth.liveAccessToken()
    if (!token) throw new SignInEndedError()
    return token
  }

  async deleteAccount(email: string): Promise<AccountDeletionOutcome> {
    try {
      const body = { confirm: true, email: sameAddress(email), source: 'desktop' }
      const response = await this.request('/api/account/delete', { body, timeoutMs: TIMEOUT_MS })
      return accountDeletionOutcome(response.status, await jsonOf(response))
    } catch (error) {
      return error instanceof SignInEndedError ? 'expired' : 'error'
    }
  }

  /** Null when there is no clear answer: callers keep the flags they know. */
  async fetchClientFlags(timeoutMs = FLAGS_TIMEOUT_MS): Promise<ClientFlags | null> {
    try {
      const token = this.#auth.isConfigured() && (await this.#auth.liveAccessToken())
      if (!token) return null
      const { backendUrl: url, backendPublicKey: publicKey } = this.#hosts
      const request = {
        method: 'POST',
        path: '/rest/v1/rpc/client_flags',
        body: {},
        token,
        timeoutMs,
      } as const
      const flags = await askHosted({ url, publicKey, fetch: this.#fetch }, request)
      return isRecord(flags) ? flags : null
    } catch {
      return null
    }
  }

  /** The key of one real-time transcription. */
  async fetchSttToken(): Promise<string> {
    const response = await this.request(this.#endpoints.sttTokenPath, fromDevice)
    if (!response.ok) {
      const detail = (await response.text()).slice(0, 200)
      console.error(`[STT] token fetch failed (${response.status}):`, detail)
      throw relayedRefusal(response.status, detail) ?? new CodedError('unreachable')
    }
    const reply = await jsonOf(response)
    if (!isRecord(reply) || typeof reply.token !== 'string' || !reply.token) {
      throw new Error('Transcription token fetch returned no token')
    }
    return reply.token
  }

  /** Address and header of the backup transcription. */
  async fetchSttBackupAuth(): Promise<SttBackupAuth> {
    const response = await this.request(this.#endpoints.sttBackupTokenPath, fromDevice)
    if (!response.ok) throw new Error(`Backup token fetch failed (${response.status})`)
    const reply = await jsonOf(response)
    if (!isRecord(reply) || typeof reply.token !== 'string' || !reply.token) {
      throw new Error('Backup token fetch returned no token')
    }
    const url = typeof reply.url === 'string' && reply.url ? reply.url : this.#endpoints.sttBackupWs
    const scheme = typeof reply.scheme === 'string' && reply.scheme ? reply.scheme : 'Bearer'
    return { url, headers: { Authorization: `${scheme} ${reply.token}` } }
  }

  /** Whether the backend's relays can be used at all. */
  proxyAvailable(): boolean {
    return this.#auth.isConfigured()
  }

  async submitSupportTicket(ticket: SupportRequest, device: DeviceContext): Promise<SupportTicketResult> {
    const body = {
      ...ticket,
      platform: device.platform ?? undefined,
      osVersion: device.os_version,
      arch: device.arch,
      appVersion: device.app_version,
      appLocale: device.app_locale,
    }
    const response = await this.request('/api/support/ticket', { body, timeoutMs: TIMEOUT_MS })
    const answer = await jsonOf(response)
    const reply = fieldsOf(answer)
    if (!response.ok || reply.ok !== true) {
      return {
        ok: false,
        error: typeof reply.error === 'string' && reply.error ? reply.error : 'send-failed',
      }
    }
    return { ok: true, ticketId: typeof reply.ticketId === 'string' ? reply.ticketId : null }
  }
}

/** What the backend's reply to an account deletion means; only a clear "deleted" counts as done. */
export function accountDeletionOutcome(status: number, reply: unknown): AccountDeletionOutcome {
  const { ok, status: state, reason } = fieldsOf(reply)
  if (status === 200 && ok === true && state === 'deleted') return 'deleted'
  if (status === 401) return 'expired'
  if (status === 404 || status === 405) return 'unavailable'
  if (status === 409 && reason === 'owns_team') return 'ownsTeam'
  if (status === 500 && reason === 'partial') return 'partial'
  if (status === 400 && reason === 'email_mismatch') return 'mismatch'
  return 'error'
}

function jsonOf(response: Response): Promise<unknown> {
  return response.json().catch(() => null)
}
