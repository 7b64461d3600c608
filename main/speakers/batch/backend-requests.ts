import { setTimeout as sleep } from 'node:timers/promises'
import { fieldsOf, isRecord } from '../../../common/values.ts'
import type { BackendApi } from '../../accounts/backend-api.ts'
import { relayedRefusal } from '../../accounts/speech-refusal.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'

const TIMEOUT_MS = 900_000

export interface BatchBackend {
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer' | 'proxyAvailable'>
  account: () => AccountScope
}

export type BackendPost = (path: string, contentType: string, body: Uint8Array | string) => Promise<Response>

/**
 * For the requests of one task. The token is read for each, since a long recording outlasts one, and nothing is
 * sent once the account has changed.
 */
export function backendPoster({ backend }: Pick<BatchBackend, 'backend'>, signal: AbortSignal): BackendPost {
  return (path, contentType, body) =>
    backend.request(path, {
      headers: { 'Content-Type': contentType },
      body,
      timeoutMs: TIMEOUT_MS,
      signal,
      withDevice: true,
    })
}

export function requestSignal(signal: AbortSignal): AbortSignal {
  return timeoutSignal(TIMEOUT_MS, signal)
}

export async function retryOnce<T>(
  pauseMs: number,
  signal: AbortSignal,
  attempt: () => Promise<T>,
): Promise<T> {
  try {
    return await attempt()
  } catch {
    await sleep(pauseMs, undefined, { signal })
    return attempt()
  }
}

/** The JSON of a response; a refusal throws `failure` with the status. */
export async function recordOf(response: Response, failure: string): Promise<Record<string, unknown>> {
  if (!response.ok)
    throw (
      relayedRefusal(response.status, await response.text()) ?? new Error(`${failure} (${response.status})`)
    )
  const body: unknown = await response.json()
  return fieldsOf(body)
}

export function recordsIn(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isRecord) : []
}
