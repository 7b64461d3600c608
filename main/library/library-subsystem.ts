import { inBackground } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { mainText } from '../texts/main-text.ts'
import {
  type LibraryServices,
  registerAudioChunkHandlers,
  registerAudioPermissionHandlers,
  registerFilesHandlers,
} from './library-requests.ts'
import { MeetingTrash } from './meeting-trash.ts'
import { ActiveRecording } from './recording/active-recording.ts'
import { RecordingTemp } from './recording/recording-temp.ts'
import { RecordingService } from './recording-service.ts'

/** What a full disk kept from being recovered is tried again, ever less often: each try reads the whole recording. */
const RECOVER_AGAIN_MS = 60_000
const RECOVER_AGAIN_MAX_MS = 15 * 60_000

/** Created ahead of the subsystem, because the services that its requests call are built on these. */
export function createLibrary(
  userData: string,
  settings: Pick<SettingsStore, 'get'>,
  defaultSaveFolder: string,
) {
  const active = new ActiveRecording()
  const temp = new RecordingTemp(userData, active)
  const recordings = new RecordingService({ userData, settings, defaultSaveFolder, active, temp })
  return { active, temp, recordings, trash: new MeetingTrash(userData, recordings) }
}

export function createLibrarySubsystem(services: LibraryServices & { sendToMainWindow: Push }): Subsystem {
  const { recordings, temp, trash, sendToMainWindow } = services
  return {
    registerHandlers: handle => {
      registerFilesHandlers(handle, services)
      registerAudioPermissionHandlers(handle)
      registerAudioChunkHandlers(handle, temp, sendToMainWindow)
    },
    followAccount: ({ userId, email }) => recordings.setLibraryUser(userId, email),
    start: () =>
      recoverMeetings(recordings, sendToMainWindow)
        // listing also finishes a move to the trash that a crash cut off
        .then(() => trash.list())
        .then(() => recordings.removeLeftCopies())
        .catch(error => console.warn('[Recovery] recoverOrphanedPartials failed:', error)),
    pageLost: () => temp.finalize(),
    quit: () => temp.finalize().finally(() => recordings.idle()),
  }
}

let nextPass: NodeJS.Timeout | undefined

export async function recoverMeetings(
  recordings: RecordingService,
  sendToMainWindow: Push,
  retryAfterMs = RECOVER_AGAIN_MS,
): Promise<void> {
  const isLeft = await recordings.unfinished.recoverOrphanedPartials()
  // the page may have read the list before
  sendToMainWindow('sync:updated', { ids: [] })
  if (!isLeft) return
  if (recordings.unfinished.isWaiting) {
    const message = mainText('recovery.waiting', { folder: recordings.getSavePath() })
    sendToMainWindow('error:critical', { source: '', message })
  }
  const nextMs = Math.min(retryAfterMs * 2, RECOVER_AGAIN_MAX_MS)
  const again = () =>
    inBackground('recovery', 'next pass failed', () => recoverMeetings(recordings, sendToMainWindow, nextMs))
  // every closed window starts a pass, but one at a time is enough to go on
  clearTimeout(nextPass)
  nextPass = setTimeout(again, retryAfterMs).unref()
}
