/*
 * Turns reads, writes and remote calls into requests under `/rest/v1/` of the hosted service. They
 * all pass through `#ask`, which adds the access token, and answers that should be rows are
 * checked by `rowsOf`. A change of password goes to the auth client instead.
 */
import { isRecord } from '../../common/values.ts'
import type { AuthClient } from './auth-client.ts'
import type { BackendClient, BackendQuery } from './backend-client.ts'
import { askHosted, badAnswer, type HostedRequest, type HostedService } from './hosted-service.ts'

/** The signed-in account's rows in the hosted tables; the backend shows nobody another account's. */
export class TableClient implements BackendClient {
  readonly #service: HostedService
  readonly #auth: AuthClient

  constructor(service: HostedService, auth: AuthClient) {
    this.#service = service
    this.#auth = auth
  }

  select = async <Row>(
    table: string,
    { columns = '*', where, order, limit }: BackendQuery,
  ): Promise<Row[]> => {
    const query = filters(where)
    query.set('select', columns.replaceAll(' ', ''))
    if (order) query.set('order', order)
    // A limit of 0 is left out like a missing one.
    if (limit) query.set('limit', String(limit))
    return rowsOf(await this.#ask({ method: 'GET', path: `/rest/v1/${table}?${query}` }))
  }

  insert = async (table: string, row: Record<string, unknown>): Promise<void> => {
    const headers = { Prefer: 'return=minimal' }
    await this.#ask({ method: 'POST', path: `/rest/v1/${table}`, body: row, headers })
  }

  update = async <Row>(
    table: string,
    values: Record<string, unknown>,
    where: BackendQuery['where'],
  ): Promise<Row[]> => {
    // Asks for the changed rows back; an empty list means that no row matched.
    const headers = { Prefer: 'return=representation' }
    const path = `/rest/v1/${table}?${filters(where)}`
    return rowsOf(await this.#ask({ method: 'PATCH', path, body: values, headers }))
  }

  rpc = async <Answer>(
    name: string,
    args: Record<string, unknown> = {},
    timeoutMs?: number,
  ): Promise<Answer> => {
    const path = `/rest/v1/rpc/${name}`
    // Only a cast: the caller answers for the shape.
    return (await this.#ask({ method: 'POST', path, body: args, timeoutMs })) as Answer
  }

  updatePassword = (password: string): Promise<void> => this.#auth.updatePassword(password)

  async #ask(request: HostedRequest): Promise<unknown> {
    // Fetched for each request, because the session may have renewed its token since the last one.
    return askHosted(this.#service, { ...request, token: await this.#auth.accessToken() })
  }
}

function filters(where: BackendQuery['where']): URLSearchParams {
  const query = new URLSearchParams()
  // Appended, not set, so one column can carry two conditions: `day=gte.1&day=lt.5`.
  for (const [column, test, value] of where) query.append(column, `${test}.${value}`)
  return query
}

function rowsOf<Row>(answer: unknown): Row[] {
  // One entry that is no record spoils the whole answer; the fields themselves go unchecked.
  if (!Array.isArray(answer) || !answer.every(isRecord)) throw badAnswer()
  return answer as Row[]
}
