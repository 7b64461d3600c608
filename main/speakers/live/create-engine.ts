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

export function createLiveSpeakerEngine({
  userData,
  resources,
  settings,
  backend,
}: EngineSetting): LiveSpeakerEngine {
  const kind = speakerEngineKind()
  const installer = new SpeakerModelInstaller(userData, manifestFor(kind))
  return new LiveSpeakerEngine({
    isSwitchedOn: () => settings.get('liveSpeakersEnabled') === true,
    serverSwitch: new ServerSwitch(userData, backend),
    installer,
    command: () => helperCommand(kind, resources, installer.dir),
  })
}
