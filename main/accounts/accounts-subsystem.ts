import type { Dialogs } from '../../platform/dialogs.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import {
  type AuthChannelServices,
  registerAccountHandlers,
  registerAuthHandlers,
  registerSupportHandlers,
} from './account-channels.ts'
import type { createAccountServices } from './account-services.ts'
import { registerRecoveryHandlers } from './keys/recovery-requests.ts'

export function createAccountsSubsystem(
  services: ReturnType<typeof createAccountServices> &
    AuthChannelServices & { dialogs: Pick<Dialogs, 'chooseSavePath'> },
): Subsystem {
  const { auth, keys, backend, device, reminder, sendToMainWindow } = services
  return {
    registerHandlers: handle => {
      registerAuthHandlers(handle, services)
      registerRecoveryHandlers(handle, reminder, keys, services.dialogs, sendToMainWindow)
      registerSupportHandlers(handle, auth, backend, device)
      registerAccountHandlers(handle, services.deletion)
    },
    followAccount: ({ userId, email }) => keys.setActiveUser(userId, email),
    start: () => {
      inBackground('account.delete', 'a deletion could not be settled', () => services.deletion.resume())
      const { userId } = auth.getState()
      if (!userId) return
      keys
        .ensureServerKeys(userId)
        .catch(error => console.error('[E2EE] ensureServerKeys failed:', error.message))
    },
    startDeferred: () => services.deletedAccounts.finish(),
    quit: () => keys.dispose(),
  }
}
