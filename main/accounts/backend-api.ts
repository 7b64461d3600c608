import type { SupportRequest } from '../../bridge/support.ts'
import { type AccountDeletionOutcome, sameAddress } from '../../common/auth.ts'
import { isRecord } from '../../common/values.ts'
import { CodedError } from '../basics/requests.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { mainText } from '../texts/main-text.ts'
import type { AuthService } from './auth-service.ts'
import type { Device, DeviceContext } from './device.ts'
import { relayedRefusal } from './speech-refusal.ts'

const TIMEOUT_MS = 30_000
const FLAGS_TIMEOUT_MS = 6000

export interface SttBackupAuth {
  url: string
  headers: { Authorization: string }
}

export interface ClientFlags {
  live_speakers?: unknown
  [flag: string]: unknown
}

export type SupportTicketResult = { ok: true; ticketId: string | null } | { ok: false; error: string }

/** The backend's account routes, and the access to its relays that other services share. */
export class BackendApi {
  readonly #auth: AuthService
  readonly #device: Device
  readonly #hosts: ServiceHosts
  readonly #endpoints: ServiceEndpoints
  readonly #fetch: typeof fetch

  constructor(
    auth: AuthService,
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

  /** For the "Authorization" header of any backend request; fails when nobody is signed in. */
  async getSupabaseBearer(): Promise<string> {
    const token = await this.#auth.liveAccessToken()
    if (!token) throw new Error(mainText('errors.signInEnded'))
    return token
  }

  async deleteAccount(email: string): Promise<AccountDeletionOutcome> {
    const bearer = await this.getSupabaseBearer().catch(() => null)
    if (!bearer) return 'expired'
    try {
      const body = { confirm: true, email: sameAddress(email), source: 'desktop' }
      const response = await this.#post('/api/account/delete', bearer, body)
      return accountDeletionOutcome(response.status, await jsonOf(response))
    } catch {
      return 'error'
    }
  }

  /** Null when there is no clear answer: callers keep the flags they know. */
  async fetchClientFlags(timeoutMs = FLAGS_TIMEOUT_MS): Promise<ClientFlags | null> {
    try {
      const token = this.#auth.isConfigured() && (await this.#auth.liveAccessToken())
      if (!token) return null
      const response = await this.#fetch(`${this.#hosts.backendUrl}/rest/v1/rpc/client_flags`, {
        method: 'POST',
        headers: {
          apikey: this.#hosts.backendPublicKey,
          Authorization: `Bearer ${token}`,
          'Content-Type': 'application/json',
        },
        body: '{}',
        signal: AbortSignal.timeout(timeoutMs),
      })
      const flags = await jsonOf(response)
      return response.ok && isRecord(flags) ? flags : null
    } catch {
      return null
    }
  }

  /** The key of one real-time transcription. */
  async fetchSttToken(): Promise<string> {
    const response = await this.#postFromDevice(this.#endpoints.sttTokenPath)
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
    const response = await this.#postFromDevice(this.#endpoints.sttBackupTokenPath)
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
    const bearer = await this.getSupabaseBearer()
    const response = await this.#post('/api/support/ticket', bearer, {
      ...ticket,
      platform: device.platform ?? undefined,
      osVersion: device.os_version,
      arch: device.arch,
      appVersion: device.app_version,
      appLocale: device.app_locale,
    })
    const answer = await jsonOf(response)
    const reply = isRecord(answer) ? answer : {}
    if (!response.ok || reply.ok !== true) {
      return {
        ok: false,
        error: typeof reply.error === 'string' && reply.error ? reply.error : 'send-failed',
      }
    }
    return { ok: true, ticketId: typeof reply.ticketId === 'string' ? reply.ticketId : null }
  }

  async #postFromDevice(path: string): Promise<Response> {
    const bearer = await this.getSupabaseBearer()
    return this.#post(path, bearer, undefined, await this.#device.buildDeviceHeaders())
  }

  #post(
    path: string,
    bearer: string,
    body: object | undefined,
    headers: Record<string, string> = {},
  ): Promise<Response> {
    return this.#fetch(this.#hosts.webBase.replace(/\/$/, '') + path, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${bearer}`,
        ...(body ? { 'Content-Type': 'application/json' } : {}),
        ...headers,
      },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
  }
}

/** What the backend's reply to an account deletion means; only a clear "deleted" counts as done. */
export function accountDeletionOutcome(status: number, reply: unknown): AccountDeletionOutcome {
  const { ok, status: state, reason } = isRecord(reply) ? reply : {}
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
