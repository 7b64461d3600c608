import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '../accounts/database.ts'
import { json, type Route } from '../router.ts'

export interface TableAccess {
  database: DatabaseSync
  /** The signed-in account that a request comes from. */
  accountOf: (request: Request) => { id: string } | null
  onDelete?: (remove: (userId: string) => void) => void
}

/** A refusal in the hosted service's own words and codes, which clients read. */
export class Refusal extends Error {
  readonly status: number
  readonly code: string

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }

  toResponse(): Response {
    return json({ code: this.code, message: this.message, details: null, hint: null }, this.status)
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
    if (!userId) return new Refusal(401, 'PGRST301', 'JWT expired').toResponse()
    const body: unknown = await request.json().catch(() => undefined)
    try {
      return inTransaction(database, () =>
        work({ userId, query: url.searchParams, headers: request.headers, body }),
      )
    } catch (error) {
      return asRefusal(error).toResponse()
    }
  }
}

function asRefusal(error: unknown): Refusal {
  if (error instanceof Refusal) return error
  const message = error instanceof Error ? error.message : ''
  const [, kind, table] = /^(UNIQUE|NOT NULL) constraint failed: (\w+)/.exec(message) ?? []
  if (kind === 'UNIQUE') {
    return new Refusal(409, '23505', `duplicate key value violates unique constraint "${table}_pkey"`)
  }
  if (kind) return new Refusal(400, '23502', `null value in relation "${table}" violates not-null constraint`)
  throw error
}
