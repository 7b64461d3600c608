/** What the services need of the backend's tables and procedures. Requests carry the signed-in account. */
export interface BackendClient {
  select: <Row>(table: string, query: BackendQuery) => Promise<Row[]>
  insert: (table: string, row: Record<string, unknown>) => Promise<void>
  /** Answers the changed rows. */
  update: <Row>(
    table: string,
    values: Record<string, unknown>,
    where: BackendQuery['where'],
  ) => Promise<Row[]>
  rpc: <Answer>(name: string, args?: Record<string, unknown>, timeoutMs?: number) => Promise<Answer>
  /** Gives the signed-in account a new password. */
  updatePassword: (password: string) => Promise<void>
}

export interface BackendQuery {
  columns?: string
  /** All must hold. */
  where: Array<[column: string, test: 'eq' | 'is' | 'not.is', value: string | null]>
  order?: string
  limit?: number
}

/** A refusal of the backend, with its own code such as "23505". */
export class BackendError extends Error {
  readonly code: string
  readonly status: number

  constructor(message: string, code = '', status = 0) {
    super(message)
    this.code = code
    this.status = status
  }
}
