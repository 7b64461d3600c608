/*
 * Connects the logs to the rest of the app: old files are deleted in the deferred part of the
 * start, errors reported by a renderer go to the error log, and an export asks for its path in a
 * save dialog. Deletion and export work on the same two folders.
 */
import { join } from 'node:path'
import type { Dialogs } from '../../platform/dialogs.ts'
import type { Folders } from '../../platform/folders.ts'
import { logError } from '../basics/error-log.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { mainText } from '../texts/main-text.ts'
import { exportLogs, removeOldLogs } from './log-export.ts'

export function createLogsSubsystem({ folders, dialogs }: { folders: Folders; dialogs: Dialogs }): Subsystem {
  const logFolders = { ...folders, errorLogs: join(folders.userData, 'error-logs') }
  return {
    startDeferred: () => Promise.all([logFolders.logs, logFolders.errorLogs].map(removeOldLogs)),
    registerHandlers: handle => {
      handle('log', {
        rendererError: ({ source, message, stack }) => {
          // An error made here carries the stack of this handler, so the reported stack replaces
          // it when there is one.
          const error = new Error(message || '(no message)')
          if (stack) error.stack = stack
          logError(source || 'renderer', error.message, error)
        },
      })
      handle('debug', {
        exportLog: () =>
          exportLogs(logFolders, name => dialogs.chooseSavePath(mainText('dialog.exportDebugLog'), name)),
      })
    },
  }
}
