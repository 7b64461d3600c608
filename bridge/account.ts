import type { AccountDeletionOutcome, DeletionNews } from '../common/auth.ts'
import { request } from './contract.ts'

export const account = {
  /** The typed address must be the account's own. Only a failure that nobody expected answers an error. */
  delete: request<[typedEmail: string], { outcome: AccountDeletionOutcome }>(),
  /** For the sign-in screen. */
  deletionNews: request<[], DeletionNews | null>(),
}
