import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '../accounts/database.ts'
import { HttpError, type Route } from '../router.ts'

export interface TableAccess {
  database: DatabaseSync
  /** The signed-in account that a request comes from. */
  accountOf: (request: Request) => { id: string } | null
  onDelete?: (remove: (userId: string) => void) => void
}

/** A refusal in the hosted service's own words and codes, which clients read. */
export class Refusal extends HttpError {
  constructor(status: number, code: string, message: string) {
    super(status, { code, message, details: null, hint: null })
  }
}

export function unsupported(what: string): Refusal {
  return new Refusal(400, 'PGRST100', `the local database does not support ${what}`)
}

/** Runs the work for the request's account in one transaction, so that a refusal changes nothing. */
export function asOwner(
  { database, accountOf }: TableAccess,
  work: (request: { userId: string; query: URLSearchParams; headers: Headers; body: unknown }) => Response,
): Route['answer'] {
  return async (request, { url }) => {
    const userId = accountOf(request)?.id
    if (!userId) throw new Refusal(401, 'PGRST301', 'JWT expired')
    const body: unknown = await request.json().catch(() => undefined)
    try {
      return inTransaction(database, () =>
        work({ userId, query: url.searchParams, headers: request.headers, body }),
      )
    } catch (error) {
      throw brokenRule(error) ?? error
    }
  }
}

function brokenRule(error: unknown): Refusal | null {
  const [, kind, table] = /^Error: (UNIQUE|NOT NULL) constraint failed: (\w+)/.exec(String(error)) ?? []
  if (kind === 'UNIQUE') {
    return new Refusal(409, '23505', `duplicate key value violates unique constraint "${table}_pkey"`)
  }
  return kind
    ? new Refusal(400, '23502', `null value in relation "${table}" violates not-null constraint`)
    : null
}
