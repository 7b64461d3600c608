/*
 * Fits the account services into the application's life: it registers their channels, passes a
 * change of account to the keys, settles an unfinished deletion at the start and disposes of the
 * keys at the end. The recovery reminder is wired here too, since it depends on events of the keys
 * and shows its prompt in the main window. Work at the start runs in the background, so a failure
 * there is logged and doesn't stop the application.
 */
import type { Dialogs } from '../../platform/dialogs.ts'
import { replaceFile } from '../basics/atomic-file.ts'
import { logError } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Handle } from '../basics/requests.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { mainText } from '../texts/main-text.ts'
import {
  type AuthChannelServices,
  registerAccountHandlers,
  registerAuthHandlers,
  registerSupportHandlers,
} from './account-channels.ts'
import type { createAccountServices } from './account-services.ts'

type Services = ReturnType<typeof createAccountServices> &
  AuthChannelServices & { dialogs: Pick<Dialogs, 'chooseSavePath'> }

export function createAccountsSubsystem(services: Services): Subsystem {
  const { auth, keys } = services
  return {
    registerHandlers: handle => {
      registerAuthHandlers(handle, services)
      registerRecoveryHandlers(handle, services)
      registerSupportHandlers(handle, auth, services.backend, services.device)
      registerAccountHandlers(handle, services.deletion)
    },
    followAccount: ({ userId, email }) => keys.setActiveUser(userId, email),
    start: () => {
      // Stands before the check for a user, so it is started even when signed out, and `resume()`
      // then leaves the note alone. It is started ahead of the key request because a refused
      // request could end the sign-in first.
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

/** Connects the reminder with the keys that it watches and the page that shows it. */
function registerRecoveryHandlers(
  handle: Handle,
  { reminder, keys, dialogs, sendToMainWindow }: Services,
): void {
  const startCheck = (userId: string) => {
    reminder.onUnlocked(userId).catch(error => logError('RecoveryReminder', 'start check failed', error))
  }
  reminder.onPrompt(prompt => sendToMainWindow('recovery:prompt', prompt))
  keys.onUnlock(startCheck)
  // A status change doesn't have to mean an unlock, so the check starts only with a user, unlocked
  // keys and a known mode. One unlock may start it through both listeners.
  keys.onStatusChange(() => {
    const userId = keys.currentUserId()
    if (userId && keys.isUnlocked() && keys.currentMode()) startCheck(userId)
  })

  // `registerAuthHandlers` registers channels under "e2ee" as well, so the names in the two places
  // must stay distinct.
  handle('e2ee', {
    saveRecoveryFile: async text => {
      const path = await dialogs.chooseSavePath(
        mainText('dialog.saveRecoveryCode'),
        'tavrine-recovery-code.txt',
      )
      // Without a chosen path nothing is written, and the page gets that empty answer back. Mode
      // 0o600 lets only the file's owner read and write the code, where the system supports such
      // modes.
      if (path) await replaceFile(path, text, { mode: 0o600 })
      return path
    },
    reminderPending: () => reminder.getPending(),
    reminderSkip: () => reminder.skip(),
    reminderDismissAfterError: () => reminder.dismissAfterError(),
    reminderSave: async () => {
      try {
        return await reminder.startSave()
      } catch (error) {
        logError('RecoveryReminder', 'could not make a recovery code', error)
        throw error
      }
    },
  })
}
