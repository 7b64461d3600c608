/*
 * An unlock or a later status change starts the reminder's check, and a prompt that comes of it is
 * pushed to the main window. The window answers through the 'e2ee' requests, which act on the same
 * reminder. Saving a code as a file goes past the reminder, through the save dialog.
 */
import type { Dialogs } from '../../../platform/dialogs.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import { logError } from '../../basics/error-log.ts'
import type { Push } from '../../basics/push.ts'
import type { Handle } from '../../basics/requests.ts'
import { mainText } from '../../texts/main-text.ts'
import type { KeyService } from './key-service.ts'
import type { RecoveryReminderService } from './recovery-reminder.ts'

/** Connects the reminder with the keys that it watches and the page that shows it. */
export function registerRecoveryHandlers(
  handle: Handle,
  reminder: RecoveryReminderService,
  keys: KeyService,
  dialogs: Pick<Dialogs, 'chooseSavePath'>,
  sendToMainWindow: Push,
): void {
  const startCheck = (userId: string) => {
    // Nobody awaits the check, so a rejection must be caught here or it would go unhandled.
    reminder.onUnlocked(userId).catch(error => logError('RecoveryReminder', 'start check failed', error))
  }
  reminder.onPrompt(prompt => sendToMainWindow('recovery:prompt', prompt))
  keys.onUnlock(startCheck)
  keys.onStatusChange(() => {
    const userId = keys.currentUserId()
    // Status changes also come while locked; the check needs user, key and mode together.
    if (userId && keys.isUnlocked() && keys.currentMode()) startCheck(userId)
  })

  handle('e2ee', {
    saveRecoveryFile: async text => {
      const path = await dialogs.chooseSavePath(
        mainText('dialog.saveRecoveryCode'),
        'tavrine-recovery-code.txt',
      )
      // Without a chosen path nothing is written; 0o600 leaves the file to its owner alone.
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
        // Rethrown so that the window's request fails too instead of resolving with undefined.
        throw error
      }
    },
  })
}
