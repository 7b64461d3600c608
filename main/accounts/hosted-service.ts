import { fieldsOf, isRecord, parseJson } from '../../common/values.ts'
import { mainText } from '../texts/main-text.ts'
import { BackendError } from './backend-client.ts'

/** The hosted accounts and tables, as every request needs them. */
export interface HostedService {
  url: string
  /** Names the application; no secret. */
  publicKey: string
  fetch: typeof fetch
}

export interface HostedRequest {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH'
  path: string
  body?: unknown
  /** The signed-in account; without it the request comes from nobody. */
  token?: string | null
  headers?: Record<string, string>
  timeoutMs?: number
}

export const TIMEOUT_MS = 30_000

/** No answer came: the computer is offline, the service is down, or the clock spoils every certificate. */
export const UNREACHABLE = 'network'
/** Something answered that isn't the service, such as the sign-in page of a hotel's network. */
export const BAD_ANSWER = 'bad_answer'

/** The parsed answer; every failure is a `BackendError` whose message can be shown to the user. */
export async function askHosted(service: HostedService, request: HostedRequest): Promise<unknown> {
  const { method, path, body, token, headers, timeoutMs = TIMEOUT_MS } = request
  let status: number
  let text: string
  try {
    const response = await service.fetch(service.url + path, {
      method,
      headers: {
        apikey: service.publicKey,
        Authorization: `Bearer ${token ?? service.publicKey}`,
        ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    })
    status = response.status
    text = await response.text()
  } catch (error) {
    throw unreachable(error)
  }
  const answer = text ? parseJson(text) : null
  if (status < 300 && answer !== undefined) return answer
  throw refusal(status, answer)
}

export function badAnswer(status = 0): BackendError {
  return new BackendError(mainText('auth.accountsUnavailable'), BAD_ANSWER, status)
}

export function refusal(status: number, answer: unknown): BackendError {
  const fields = fieldsOf(answer)
  const text = (...names: string[]) =>
    names
      .map(name => fields[name])
      .find((value): value is string => typeof value === 'string' && value !== '')
  const message = text('msg', 'message', 'error_description', 'error')
  return message ? new BackendError(message, text('error_code', 'code', 'error'), status) : badAnswer(status)
}

export function unreachable(error: unknown): BackendError {
  const cause = error instanceof Error ? error.cause : undefined
  const code = isRecord(cause) || cause instanceof Error ? (cause as { code?: unknown }).code : undefined
  const clock = code === 'CERT_NOT_YET_VALID' || code === 'CERT_HAS_EXPIRED'
  return new BackendError(mainText(clock ? 'auth.clockWrong' : 'e2ee.unreachable'), UNREACHABLE)
}
