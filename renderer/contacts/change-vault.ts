import type { IpcResult } from '../../bridge/contract.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { dataForAccount } from '../bridge/account.ts'
import { setVault } from '../store/vault.ts'

/** Waits for a change of the contacts and shows the store that it returns. Null when it failed; the caller says so. */
export async function changeVault<Reply extends VaultStore | { store: VaultStore } | null>(
  request: Promise<IpcResult<Reply>> | undefined,
): Promise<Reply | null> {
  const reply = await dataForAccount(request)
  if (reply) setVault('store' in reply ? reply.store : reply)
  return reply
}
