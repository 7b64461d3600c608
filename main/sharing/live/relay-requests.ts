import { withTimeout } from '../../../common/timers.ts'
import { fieldsOf, parseJson } from '../../../common/values.ts'
import type { BackendApi } from '../../accounts/backend-api.ts'
import { RELAY_LIMITS } from './relay-limits.ts'

export interface RelayDeps {
  backend: Pick<BackendApi, 'request'>
  /** Null when signed out. */
  getToken: () => Promise<string | null>
}

export function logRelay(message: string): void {
  console.warn(`[LiveRelay] ${message}`)
}

export interface RelayReply {
  /** 0 when no answer came, or there was no token to ask with. */
  status: number
  body: Record<string, unknown>
  retryAfterMs: number
  isSignedOut?: boolean
}

const NO_REPLY: RelayReply = { status: 0, body: {}, retryAfterMs: 0 }

/** Never fails. A refused token is fetched again once. */
export async function postToRelay(
  deps: RelayDeps,
  route: string,
  body: object,
  timeoutMs: number = RELAY_LIMITS.REQUEST_TIMEOUT_MS,
): Promise<RelayReply> {
  const send = async (): Promise<RelayReply> => {
    const token = await tokenOrNull(deps.getToken())
    if (!token) return { ...NO_REPLY, isSignedOut: true }
    const response = await deps.backend.request(`/api/live/${route}`, { token, body, timeoutMs })
    const answer = parseJson(await response.text())
    const retryAfterMs = Math.min(
      Math.max(0, Number(response.headers.get('retry-after')) || 0) * 1000,
      RELAY_LIMITS.MAX_RELAY_AGE_MS,
    )
    return { status: response.status, body: fieldsOf(answer), retryAfterMs }
  }
  try {
    const reply = await send()
    return reply.status === 401 ? await send() : reply
  } catch {
    return NO_REPLY
  }
}

/** Null too when the token can't be had in time. */
export function tokenOrNull(token: Promise<string | null>): Promise<string | null> {
  return withTimeout(RELAY_LIMITS.REQUEST_TIMEOUT_MS, token, 'no token in time').catch(() => null)
}
