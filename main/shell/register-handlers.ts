import { logError } from '../logs/error-log.ts'
import { exportLogs } from '../logs/log-export.ts'
import { registerSettingsHandlers } from '../settings/settings-requests.ts'
import { mainText } from '../texts/main-text.ts'
import type { Handle } from './requests.ts'
import type { Services } from './services.ts'
import type { Windows } from './windows.ts'

/** Gives every namespace of the page's object to the service that answers it. */
export function registerHandlers(handle: Handle, services: Services, windows: Windows): void {
  const { settings, dialogs, folders } = services
  registerSettingsHandlers(handle, settings, dialogs)
  handle('log', {
    rendererError: ({ source, message, stack }) => {
      const error = new Error(message || '(no message)')
      if (stack) error.stack = stack
      logError(source || 'renderer', error.message, error)
    },
  })
  handle('camera', {
    show: displayId => windows.showCamera(displayId),
    hide: () => windows.hideCamera(),
  })
  handle('debug', {
    exportLog: () =>
      exportLogs(folders, name => dialogs.chooseSavePath(mainText('dialog.exportDebugLog'), name)),
  })
}
