import { PostgrestClient, PostgrestError } from '@supabase/postgrest-js'
import { isRecord, parseJson } from '../../common/values.ts'
import { mainText } from '../texts/main-text.ts'
import type { AuthClient } from './auth-client.ts'
import { type BackendClient, BackendError, type Tables } from './backend-client.ts'
import { badAnswer, type HostedService, refusal, TIMEOUT_MS, unreachable } from './hosted-service.ts'

/** The hosted database cuts every answer off at this many rows, without saying so. */
const PAGE_ROWS = 1000

/** The code of a request that wasn't sent, because its account is no longer the signed-in one. */
export const SIGNED_OUT = 'signed_out'

interface Query {
  throwOnError: () => PromiseLike<{ data: unknown }>
}

export function createBackendClient(
  service: HostedService,
  auth: Pick<AuthClient, 'accessToken' | 'session' | 'updatePassword' | 'tokenRefused'>,
): BackendClient {
  const scopedTo: BackendClient['scopedTo'] = (scope, timeoutMs) =>
    connect(service, auth, timeoutMs, scope.signal, async () => {
      const token = await auth.accessToken()
      if (auth.session?.user.id !== scope.userId)
        throw new BackendError(mainText('errors.signInEnded'), SIGNED_OUT, 401)
      return token
    })
  return {
    ...connect(service, auth, TIMEOUT_MS, null, () => auth.accessToken()),
    scopedTo,
    updatePassword: password => auth.updatePassword(password),
  }
}

function connect(
  service: HostedService,
  auth: Pick<AuthClient, 'tokenRefused'>,
  timeoutMs = TIMEOUT_MS,
  signal: AbortSignal | null,
  token: () => Promise<string | null>,
): Tables {
  const send: typeof fetch = async (url, init) => {
    const headers = new Headers(init?.headers)
    headers.set('apikey', service.publicKey)
    const own = await token()
    headers.set('Authorization', `Bearer ${own ?? service.publicKey}`)
    const signals = [AbortSignal.timeout(timeoutMs), signal, init?.signal].filter(each => each != null)
    const response = await service.fetch(url, { ...init, headers, signal: AbortSignal.any(signals) })
    if (response.status === 401 && own) auth.tokenRefused(own)
    // the library would drop the status, and take an empty 404 for a success
    if (!response.ok) throw refusal(response.status, parseJson(await response.text()))
    return response
  }
  // every caller has its own rule for trying again
  const client = new PostgrestClient(`${service.url}/rest/v1`, { fetch: send, retry: false })
  return { from: client.from.bind(client), rpc: client.rpc.bind(client) }
}

/** Sends the request. Every failure is a `BackendError` whose message can be shown to the user. */
export async function answerOf<Answer = unknown>(query: Query): Promise<Answer> {
  try {
    return (await query.throwOnError()).data as Answer
  } catch (error) {
    if (error instanceof BackendError) throw error
    throw error instanceof PostgrestError ? badAnswer() : unreachable(error)
  }
}

export async function rowsOf<Row>(query: Query): Promise<Row[]> {
  const answer = await answerOf(query)
  if (!Array.isArray(answer) || !answer.every(isRecord)) throw badAnswer()
  return answer as Row[]
}

/** Every row of a listing, page by page. Its order must be total, or rows slip between the pages. */
export async function allRowsOf<Row>(
  listing: () => { range: (first: number, last: number) => Query },
): Promise<Row[]> {
  const rows: Row[] = []
  for (;;) {
    const page = await rowsOf<Row>(listing().range(rows.length, rows.length + PAGE_ROWS - 1))
    rows.push(...page)
    if (page.length < PAGE_ROWS) return rows
  }
}
