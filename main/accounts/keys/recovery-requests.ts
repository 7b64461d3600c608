import { logError } from '../../basics/error-log.ts'
import type { Push } from '../../basics/push.ts'
import type { Handle } from '../../basics/requests.ts'
import type { KeyService } from './key-service.ts'
import type { RecoveryReminderService } from './recovery-reminder.ts'

/** Connects the reminder with the keys that it watches and the page that shows it. */
export function registerRecoveryHandlers(
  handle: Handle,
  reminder: RecoveryReminderService,
  keys: KeyService,
  sendToMainWindow: Push,
): void {
  const startCheck = (userId: string) => {
    reminder.onUnlocked(userId).catch(error => logError('RecoveryReminder', 'start check failed', error))
  }
  reminder.onPrompt(prompt => sendToMainWindow('recovery:prompt', prompt))
  keys.onUnlock(startCheck)
  keys.onStatusChange(() => {
    const userId = keys.currentUserId()
    if (userId && keys.isUnlocked() && keys.currentMode()) startCheck(userId)
  })

  handle('e2ee', {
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
