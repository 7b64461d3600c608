import type { PostgrestClient } from '@supabase/postgrest-js'
import { CodedError } from '../basics/requests.ts'

/** Builds requests to the hosted tables and procedures; `rowsOf` and `answerOf` send them. */
export type Tables = Pick<PostgrestClient, 'from' | 'rpc'>

/** Requests carry the signed-in account; the backend shows nobody another account's rows. */
export interface BackendClient extends Tables {
  /** For a long task: its requests are aborted with the scope and never carry another account's token. */
  scopedTo: (scope: { userId: string; signal: AbortSignal }, timeoutMs?: number) => Tables
  /** Gives the signed-in account a new password. */
  updatePassword: (password: string) => Promise<void>
}

/** A refusal of the backend, with its own code such as "23505". */
export class BackendError extends CodedError {
  readonly status: number

  constructor(message: string, code = '', status = 0) {
    super(code, message)
    this.status = status
  }
}
