import {
  type CompanyFailure,
  type CompanyResult,
  companyErrorDetail,
  failed,
  normalizeCompanyError,
  succeeded,
} from '../../common/company/errors.ts'
import { field, type Reader } from '../../common/company/readers.ts'
import { isRecord, parseJson } from '../../common/values.ts'
import { type BackendApi, type BackendRequest, SignInEndedError } from '../accounts/backend-api.ts'

const COMPANY_REQUEST_TIMEOUT_MS = 30_000

export interface TransportDeps {
  /** Empty when no backend is configured. */
  webBase: string
  backend: Pick<BackendApi, 'request'>
}

export interface RequestOptions extends Pick<BackendRequest, 'method' | 'timeoutMs'> {
  body?: object
}

const roleRefusals: Array<CompanyFailure['error']> = ['admin_only', 'owner_only', 'not_enterprise']

/** One account's requests to the company routes. Nothing throws, and nothing is sent once that account is gone. */
export class CompanyTransport {
  readonly baseUrl: string
  readonly #deps: TransportDeps
  readonly #account: AbortSignal
  /** Called when the backend says that the member lacks the role for a request. */
  onRoleRefused: () => void = () => {}

  constructor(deps: TransportDeps, account: AbortSignal) {
    this.baseUrl = deps.webBase.replace(/\/+$/, '')
    this.#deps = deps
    this.#account = account
  }

  async request<T>(path: string, read: Reader<T>, options?: RequestOptions): Promise<CompanyResult<T>> {
    const answer = await this.requestText(path, options)
    if (!answer.ok) return answer
    const body = parseJson(answer.data)
    // a page of some gateway on the way confirms nothing, whatever its status
    if (body === undefined && answer.data.trim()) return failed('unavailable')
    return succeeded(read(body ?? null))
  }

  async requestText(path: string, options: RequestOptions = {}): Promise<CompanyResult<string>> {
    const opened = await this.open(
      path,
      options,
      AbortSignal.timeout(options.timeoutMs ?? COMPANY_REQUEST_TIMEOUT_MS),
    )
    return opened.ok ? opened.data.text().then(succeeded, () => failed('network')) : opened
  }

  /** The response of an accepted request, its body still unread. */
  async open(
    path: string,
    { method = 'GET', body }: RequestOptions,
    signal: AbortSignal,
    headers: Record<string, string> = {},
  ): Promise<CompanyResult<Response>> {
    if (!this.baseUrl) return failed('unavailable')
    try {
      const response = await this.#deps.backend.request(`/api/enterprise${path}`, {
        method,
        headers: { 'X-Tavrine-Surface': 'desktop', ...headers },
        body,
        signal: AbortSignal.any([signal, this.#account]),
      })
      if (response.ok && response.headers.get('content-type')?.startsWith('text/html')) {
        await response.body?.cancel()
        return failed('unavailable')
      }
      if (response.ok) return succeeded(response)
      const refused = refusal(response.status, parseJson(await response.text()))
      if (path !== '/me' && roleRefusals.includes(refused.error)) this.onRoleRefused()
      return refused
    } catch (error) {
      return error instanceof SignInEndedError ? failed('sign_in_required', 401) : failed('network')
    }
  }
}

function refusal(status: number, body: unknown): CompanyFailure {
  // a page of some gateway on the way says nothing about the member's rights
  if (status === 403 && !isRecord(body)) return failed('unavailable', status)
  const code = field('error', value => value)(body)
  const detail = companyErrorDetail(body)
  return { ...failed(normalizeCompanyError(code, status), status), ...(detail && { detail }) }
}

/** For a request whose answer says nothing but that it was done. */
export const done: Reader<true> = () => true

export function mapResult<From, To>(
  result: CompanyResult<From>,
  change: (data: From) => To,
): CompanyResult<To> {
  return result.ok ? succeeded(change(result.data)) : result
}
