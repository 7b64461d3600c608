/*
 * Answers the window's requests for speaker labelling: a full reprocessing, a split of the remote
 * voices, and the multi-pass run. The work itself is done by the modules and objects handed in or
 * imported on demand. What is added here is the tie to the account that asked, and the way a
 * failure reaches the user.
 */
import { type AccountScope, throwIfAccountChanged } from '../basics/account-scope.ts'
import { logError } from '../basics/error-log.ts'
import type { Push } from '../basics/push.ts'
import { CodedError, type Handle } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import type { BatchTranscriber } from './batch/batch-transcriber.ts'
import { type SpeakerModels, withEmbeddings } from './models/speaker-models.ts'
import type { UltraDiarizer } from './multi-pass/ultra-diarizer.ts'

interface DiarizeDeps {
  transcriber: BatchTranscriber
  ultra: UltraDiarizer
  models: SpeakerModels
  account: () => AccountScope
  sendToMainWindow: Push
}

export function registerDiarizeHandlers(
  handle: Handle,
  { transcriber, ultra, models, account, sendToMainWindow }: DiarizeDeps,
): void {
  handle('diarize', {
    reprocess: async (
      samples,
      numSpeakers,
      language,
      meRanges,
      live,
      systemSamples,
      _,
      channelTimeline,
      imported,
      earlier,
    ) => {
      // Taken before the first await, so that it stands for the account that made the request.
      const scope = account()
      const options = {
        numSpeakers,
        language,
        meRanges,
        liveUtterances: live ?? [],
        systemSamples,
        channelTimeline,
        imported,
        earlier,
      }
      try {
        const { reprocess } = await import('./reprocess/reprocess.ts')
        return await reprocess({ transcriber, models, signal: scope.signal }, samples, options)
      } catch (error) {
        // Comes before the message, so that a failure after an account change doesn't show the
        // next user an error.
        throwIfAccountChanged(scope)
        // A CodedError goes to the caller alone, while other errors also raise a message in the
        // main window. Both are thrown on.
        if (!(error instanceof CodedError)) {
          const message = mainText('toast.speakerLabelingFailed')
          sendToMainWindow('error:critical', { source: mainText('toast.speakers'), message })
        }
        throw error
      }
    },
    splitRemotes: async request => {
      const { splitRemotes } = await import('./reprocess/split-remotes.ts')
      // A failed split is logged and answered with null, which spares the caller an exception.
      return splitRemotes(models, request).catch(error => {
        logError('diarize', 'remote split failed', error)
        return null
      })
    },
    ultra: async (samples, options) => {
      const scope = account()
      const result = await ultra.run(samples, options ?? {}, step =>
        sendToMainWindow('diarize:ultra-progress', step),
      )
      const speakers = await withEmbeddings(models, samples, result)
      // Checked after the last await, because the account can change during the run or while the
      // embeddings are made.
      throwIfAccountChanged(scope)
      return { ...result, speakers }
    },
  })
}
