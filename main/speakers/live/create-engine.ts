/*
 * Puts the live speaker engine together for this machine. One engine kind decides both the model
 * manifest and the helper command, so the two always match.
 */
import type { BackendApi } from '../../accounts/backend-api.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { helperCommand, speakerEngineKind } from './engine-kind.ts'
import { LiveSpeakerEngine } from './live-speaker-engine.ts'
import { manifestFor, SpeakerModelInstaller } from './model-installer.ts'
import { ServerSwitch } from './server-switch.ts'

interface EngineSetting {
  userData: string
  resources: string
  settings: SettingsStore
  backend: BackendApi
}

export function createLiveSpeakerEngine(given: EngineSetting): LiveSpeakerEngine {
  const kind = speakerEngineKind()
  const installer = new SpeakerModelInstaller(given.userData, manifestFor(kind))
  return new LiveSpeakerEngine({
    // Passed as a function, so the setting is read when the engine asks and not frozen at
    // creation.
    isSwitchedOn: () => given.settings.get('liveSpeakersEnabled') === true,
    serverSwitch: new ServerSwitch(given.userData, given.backend),
    installer,
    // Looks for the helper on disk at each call.
    command: () => helperCommand(kind, given.resources, installer.dir),
  })
}
