import type { IpcResult } from '../../bridge/contract.ts'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { accountGuard, dataForAccount } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { showToast } from '../kit/toast.ts'
import { saveFailureText } from '../memory/client/query.ts'
import { setVault } from '../store/vault.ts'

/** Waits for a change of the contacts and shows the store that it returns. Null when it failed; the caller says so. */
export async function changeVault<Reply extends VaultStore | { store: VaultStore } | null>(
  request: Promise<IpcResult<Reply>> | undefined,
): Promise<Reply | null> {
  const reply = await dataForAccount(request)
  if (reply) setVault('store' in reply ? reply.store : reply)
  return reply
}

/** The same for an edit of the user's, whose failure is shown here. */
export async function saveVaultEdit(operations: VaultOp[]): Promise<VaultStore | null> {
  const isSameAccount = accountGuard()
  const request = bridge()?.vault.applyEdit(operations)
  const store = await changeVault(request)
  const result = await resultOf(request)
  if (!result.success && isSameAccount()) showToast(saveFailureText(result), 'error')
  return store
}
