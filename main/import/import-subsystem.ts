/*
 * Serves the import dialog: a file is picked, transcribed, then saved as a meeting. The picked
 * file is the shared state: transcribing and saving both work only on the path that `PickedFile`
 * still holds, so picking comes first. It is let go after a successful save, on request, and when
 * the account changes or the page is lost. Failures are counted by stage and reason.
 */
import { stat } from 'node:fs/promises'
import type { ImportInput, ImportProgress } from '../../bridge/import.ts'
import { messageOf } from '../../common/values.ts'
import type { Dialogs } from '../../platform/dialogs.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { logError } from '../basics/error-log.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { mainText } from '../texts/main-text.ts'
import { importExtensionLabel, importFailureReason } from './import-files.ts'
import { type ImporterDeps, saveImportedMeeting } from './meeting-importer.ts'
import { PickedFile } from './picked-file.ts'
import { type ImportBackend, transcribeImportFile } from './transcribe-file.ts'

interface ImportDeps extends ImportBackend, ImporterDeps {
  dialogs: Pick<Dialogs, 'chooseFile'>
  account: () => AccountScope
  sendToMainWindow: Push
}

export function createImportSubsystem(deps: ImportDeps) {
  const { track, account, sendToMainWindow } = deps
  const picked = new PickedFile(deps.dialogs)
  /** Only the page that asked for a transcript can save it. */
  let page = new AbortController()
  const onProgress = (progress: ImportProgress) => sendToMainWindow('import:progress', progress)

  async function trackImportStarted(path: string): Promise<void> {
    // Megabytes to one decimal: 5,242,880 bytes are 50 tenths, so 5. If the size can't be read,
    // the event goes out without it.
    const size = await stat(path).then(
      ({ size }) => ({ bytes_mb: Math.round(size / 104_857.6) / 10 }),
      () => ({}),
    )
    track('File Import Started', {
      properties: { source: 'desktop', ext: importExtensionLabel(path), ...size },
    })
  }

  function trackImportFailure(reason: string, stage: 'transcribe' | 'save', path?: string): void {
    const file = path ? { ext: importExtensionLabel(path) } : {}
    track('File Import Failed', { properties: { source: 'desktop', reason, stage, ...file } })
  }

  // Logs the real cause and gives the page a general message in its place. It never returns, so
  // callers can use it where a value is expected.
  function failed(error: unknown): never {
    logError('import', messageOf(error), error)
    throw new Error(mainText('importDialog.failed'))
  }

  async function transcribe(given: string) {
    const { userId, signal } = account()
    // Ends the transcription when the account changes or the page is lost. The signal is taken
    // before the first wait, so losing the page while the path is being resolved counts too.
    const scope = { userId, signal: AbortSignal.any([signal, page.signal]) }
    const path = await picked.resolve(given)
    if (!path) {
      trackImportFailure('unreadable', 'transcribe')
      throw new Error(mainText('importDialog.unreadable'))
    }
    await trackImportStarted(path)
    // Unlike a failed save, the error goes on to the page as it is.
    return transcribeImportFile(deps, path, scope, onProgress).catch(error => {
      trackImportFailure(importFailureReason(messageOf(error)), 'transcribe', path)
      throw error
    })
  }

  async function run(input: ImportInput) {
    // Only the account's scope here: once saving has begun, it goes on even if the page is lost.
    const scope = account()
    const filePath = await picked.resolve(input?.filePath)
    // The length must be known from somewhere: either samples to count or a positive duration. A
    // missing `input` has no path, so it stops here before its fields are read.
    if (!filePath || !(input.samples instanceof Uint8Array || Number(input.durationSec) > 0))
      throw new Error(mainText('importDialog.unreadable'))
    const meetingId = await saveImportedMeeting(deps, { ...input, filePath }, scope, onProgress).catch(
      error => {
        trackImportFailure('save', 'save', filePath)
        return failed(error)
      },
    )
    // Reached only after a successful save. After a failed one the file stays picked, and the page
    // can try again without the dialog.
    await picked.release(filePath)
    return { meetingId }
  }

  const hooks: Subsystem = {
    registerHandlers: handle =>
      handle('import', {
        pickFile: () => picked.pick().catch(failed),
        releaseFile: path => picked.release(path),
        transcribe,
        run,
      }),
    followAccount: () => picked.forget(),
    pageLost: () => {
      picked.forget()
      // A controller can abort only once, so the next page needs a new one. Transcriptions already
      // running keep the old signal and stop.
      page.abort()
      page = new AbortController()
    },
  }
  return { ...hooks, isPickedImportFile: (realPath: string) => picked.isPickedImportFile(realPath) }
}
