import type { RealtimeSttClient } from '../realtime-client.ts'
import type { BackupSttEngine } from './backup-engine.ts'

/** Lets the backup write while the main service is paused. Each begins at the word where the other one ended. */
export function handOverWhilePaused(
  client: RealtimeSttClient,
  backup: BackupSttEngine,
  inPerson: () => boolean,
): void {
  client.on('fatal', () => backup.start(client.transcribedUntil, { inPerson: inPerson() }))
  client.on('resumed', () => void backup.stop(client.sessionStartSec))
  backup.on('transcript', line => {
    if (line.is_final && line.text) client.markTranscribedUntil(line.end)
  })
}
