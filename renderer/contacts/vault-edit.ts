import type { VaultOp } from '../../common/identity/vault-op.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { accountGuard } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { showToast } from '../kit/toast.ts'
import { saveFailureText } from '../memory/client/query.ts'
import { setVault } from '../store/vault.ts'

/** Changes the identity store and shows the result on every screen. A failure is shown, and returns null. */
export async function saveVaultEdit(operations: VaultOp[]): Promise<VaultStore | null> {
  const isSameAccount = accountGuard()
  const result = await resultOf(bridge()?.vault.applyEdit(operations))
  if (!isSameAccount()) return null
  if (result.success) setVault(result.data)
  else showToast(saveFailureText(result), 'error')
  return result.success ? result.data : null
}
