/*
 * Connects the page's requests to the services that answer them. Most of the work is done by
 * registering functions from other folders: each gets the same `handle` and the services it needs,
 * and some also get `sendToMainWindow`. The small namespaces for log, camera and debug are
 * answered right here.
 */
import { captureAccess } from '../../platform/capture-access.ts'
import { openOutside } from '../../platform/outside.ts'
import {
  registerAccountHandlers,
  registerAuthHandlers,
  registerSupportHandlers,
} from '../accounts/account-channels.ts'
import { registerRecoveryHandlers } from '../accounts/keys/recovery-requests.ts'
import { registerSummaryHandlers } from '../ai/summary-requests.ts'
import { registerAudioDeviceHandlers, registerSystemAudioHandlers } from '../capture/capture-requests.ts'
import {
  registerAudioChunkHandlers,
  registerAudioPermissionHandlers,
  registerFilesHandlers,
  syncMeetingToNotesApp,
} from '../library/library-requests.ts'
import { logError } from '../logs/error-log.ts'
import { exportLogs } from '../logs/log-export.ts'
import { registerSettingsHandlers } from '../settings/settings-requests.ts'
import { registerSttHandlers } from '../speech/stt-requests.ts'
import { mainText } from '../texts/main-text.ts'
import type { Handle } from './requests.ts'
import type { Services } from './services.ts'
import type { Windows } from './windows.ts'

/** Gives every namespace of the page's object to the service that answers it. */
export function registerHandlers(handle: Handle, services: Services, windows: Windows): void {
  const { settings, dialogs, folders, accounts, library, summaries } = services
  const { sendToMainWindow } = windows
  registerSettingsHandlers(handle, settings, dialogs)
  // The later properties win over the spread, so `dialogs` and `mediaFolders` are these whatever
  // `library` holds.
  registerFilesHandlers(handle, { ...library, dialogs, mediaFolders: services.mediaFolders })
  registerAudioPermissionHandlers(handle, captureAccess)
  registerSttHandlers(handle, services.liveTranscription, sendToMainWindow)
  registerSummaryHandlers(handle, {
    summaries,
    library: library.recordings,
    // `neighbours.sync` is looked up at each call; while there is none, nothing is queued and no
    // error arises.
    queuePush: id => library.neighbours.sync?.queuePush(id),
    syncMeetingToNotesApp: id => syncMeetingToNotesApp(library.neighbours, id),
    // Usage events of summaries asked for through these handlers go nowhere.
    track: () => {},
  })
  registerAuthHandlers(handle, { ...accounts, pullAll: services.pullAll, openOutside, sendToMainWindow })
  registerRecoveryHandlers(handle, accounts.reminder, accounts.keys, sendToMainWindow)
  registerSupportHandlers(handle, accounts.auth, accounts.backend, accounts.device)
  registerAccountHandlers(handle, accounts.auth, accounts.backend)
  registerAudioChunkHandlers(handle, library.temp, sendToMainWindow)
  registerSystemAudioHandlers(handle, services.capture.systemAudio, sendToMainWindow)
  registerAudioDeviceHandlers(handle, services.capture.outputDevice, folders.userData)
  handle('log', {
    rendererError: ({ source, message, stack }) => {
      // Separate texts come from the page, so an error is built anew. Its own stack would point
      // here, so the page's replaces it when there is one; an empty source or message gets a fixed
      // text instead.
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
