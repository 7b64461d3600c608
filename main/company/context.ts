import type { company } from '../../bridge/company.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import type { Handlers } from '../basics/requests.ts'
import type { CompanyIdentity } from './identity.ts'
import type { CompanyTransport } from './transport.ts'

/** What the operations of one account share. Each account gets new ones, so no cache outlives it. */
export interface CompanyContext {
  scope: AccountScope
  api: CompanyTransport
  identity: CompanyIdentity
}

export type CompanyOperations = Handlers<typeof company>

/** Reads the identity again after a change of roles, access or policy, which may also be made when its answer is lost. */
export async function refreshingMe<Result extends { ok: boolean }>(
  { identity }: CompanyContext,
  change: Promise<Result>,
): Promise<Result> {
  const result = await change
  const read = identity.refresh()
  if (result.ok) await read
  return result
}
