/*
 * Connects the exporter to the rest of the application. A change to a meeting exports that
 * meeting, the first catch-up with other devices exports all of them, and the handlers let the
 * user connect a vault or ask for everything. Both automatic paths run in the background and read
 * the auto-sync setting when they fire, so switching it needs no restart.
 */
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingEventKind } from '../../../common/meeting.ts'
import { inBackground } from '../../basics/in-background.ts'
import type { Subsystem } from '../../basics/subsystem.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import { ownerOf } from './attendees.ts'
import { type ObsidianDeps, ObsidianExporter } from './obsidian-exporter.ts'

const EXPORTED_AFTER: MeetingEventKind[] = [
  'saved',
  'summaryChanged',
  'titleChanged',
  'notesChanged',
  'speakersChanged',
  'transcriptChanged',
]

interface NotesAppDeps extends Omit<ObsidianDeps, 'owner'> {
  recordings: RecordingService
  contacts: () => Promise<VaultStore>
  /** The meetings of other devices have arrived. */
  onCaughtUp: (listener: () => void) => void
}

export function createNotesAppSubsystem(deps: NotesAppDeps): Subsystem {
  // Asked anew at each use, so that a changed name or alias counts from the next export on.
  const owner = async () => {
    const { profile, entities } = await deps.contacts()
    return ownerOf(profile?.name, entities['person:self']?.aliases)
  }
  const exporter = new ObsidianExporter({ ...deps, owner })
  let isReconciled = false

  deps.recordings.subscribeMeetingEvents((kind, meetingId) => {
    if (EXPORTED_AFTER.includes(kind) && exporter.autoSyncEnabled())
      inBackground('obsidian', 'export failed', () => exporter.syncMeeting(meetingId))
  })
  deps.onCaughtUp(() => {
    if (isReconciled) return
    // Set before the work begins, so a further catch-up can't start a second run, even when this
    // one fails or finds no vault.
    isReconciled = true
    inBackground('obsidian', 'startup reconcile failed', async () => {
      if (!exporter.autoSyncEnabled() || !(await exporter.isConnected())) return
      const { synced } = await exporter.syncAll()
      if (synced > 0) console.log(`[Obsidian] startup reconcile: ${synced} synced`)
    })
  })

  return {
    registerHandlers: handle =>
      handle('obsidian', {
        connect: () => exporter.connect(),
        disconnect: () => exporter.disconnect(),
        getStatus: () => exporter.getStatus(),
        // Asking by hand also restores removed notes, which the startup run leaves away.
        syncAll: () => exporter.syncAll({ bringsBack: true }),
      }),
    quit: () => exporter.idle(),
  }
}
