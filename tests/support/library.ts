/*
 * Joins the recording service, its temporary files and the trash over one profile folder, with a
 * single active recording shared between them. Opening the same profile again gives new objects
 * over the same folders.
 */
import { join } from 'node:path'
import type { Settings } from '../../common/settings.ts'
import { MeetingTrash } from '../../main/library/meeting-trash.ts'
import { ActiveRecording } from '../../main/library/recording/active-recording.ts'
import { RecordingTemp } from '../../main/library/recording/recording-temp.ts'
import { RecordingService } from '../../main/library/recording-service.ts'

/** A whole meeting library in one folder, as the application has it after a start. */
export function openLibrary(profile: string, userId: string | null = 'anna') {
  const userData = join(profile, 'data')
  const saveFolder = join(profile, 'Tavrine')
  const settings = { defaultSavePath: saveFolder }
  const active = new ActiveRecording()
  const temp = new RecordingTemp(userData, active)
  const recordings = new RecordingService({
    userData,
    settings: {
      // Looked up at each call, so a test can change `settings.defaultSavePath` afterwards. Any
      // other key gives undefined.
      get: <Key extends keyof Settings>(key: Key) => settings[key as 'defaultSavePath'] as Settings[Key],
    },
    defaultSaveFolder: join(profile, 'Documents'),
    active,
    temp,
  })
  const trash = new MeetingTrash(userData, recordings)
  // Restoring from the cloud succeeds at once and does nothing.
  trash.setCloudRestore(async () => {})
  recordings.setLibraryUser(userId)
  return { userData, saveFolder, settings, active, temp, recordings, trash }
}

export type Library = ReturnType<typeof openLibrary>
