/*
 * Puts together everything that deals with speakers and offers it as one subsystem. The models are
 * created once and shared by the diarization and voiceprint handlers, so a single stop on quitting
 * ends them for both.
 */
import { join } from 'node:path'
import { packaged } from '../basics/build.ts'
import type { Push } from '../basics/push.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import type { VaultManager } from '../identity/vault-manager.ts'
import type { BatchBackend } from './batch/backend-requests.ts'
import type { BatchTranscriber } from './batch/batch-transcriber.ts'
import { registerDiarizeHandlers } from './diarize-requests.ts'
import { SpeakerModels } from './models/speaker-models.ts'
import { UltraDiarizer } from './multi-pass/ultra-diarizer.ts'
import { registerVoiceprintHandlers } from './voiceprints/voiceprint-requests.ts'
import { VoiceprintStore } from './voiceprints/voiceprint-store.ts'

interface SpeakersDeps extends BatchBackend {
  userData: string
  resources: string
  transcriber: BatchTranscriber
  vault: Pick<VaultManager, 'getStore'>
  sendToMainWindow: Push
}

/** Separates the speakers of saved meetings again, and remembers voices. */
export function createSpeakersSubsystem(deps: SpeakersDeps): Subsystem {
  const { userData, resources } = deps
  // The environment variable counts only in an unpackaged build. Unset or empty, it gives way to
  // the folder in the resources.
  const modelFolder = (!packaged && process.env.PELLWYN_SPEAKER_MODELS_DIR) || join(resources, 'diarization')
  const models = new SpeakerModels(modelFolder, join(resources, 'workers'))
  return {
    // The diarizer and the voiceprint store are made here, so each call would create new ones
    // beside the shared models.
    registerHandlers: handle => {
      registerDiarizeHandlers(handle, { ...deps, models, ultra: new UltraDiarizer(deps) })
      registerVoiceprintHandlers(handle, { ...deps, models, voiceprints: new VoiceprintStore(userData) })
    },
    quit: () => models.stop(),
  }
}
