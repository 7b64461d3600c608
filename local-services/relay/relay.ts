import { DEFAULT_MODELS, type OwnKeys, PROVIDER_HOSTS } from '../../common/providers.ts'
import { ModelRelay } from './model-relay.ts'
import { BackupSpeechRelay, SpeechRelay } from './speech-relay.ts'

/**
 * The real providers that the local backend passes requests on to. A route uses its stand-in where one is null. Read
 * it at every request: the user may enter or remove a key at any time.
 */
export interface Relay {
  model: ModelRelay | null
  speech: SpeechRelay | null
  backupSpeech: BackupSpeechRelay | null
}

export const NO_RELAY: Readonly<Relay> = { model: null, speech: null, backupSpeech: null }

/** As in the application, a key from Settings comes before one from the environment. */
export function relayWith(own: OwnKeys, env: NodeJS.ProcessEnv): Relay {
  const { backupSpeech, ...fromEnvironment } = relayFromEnvironment(env)
  return {
    model: own.model
      ? new ModelRelay({ ...own.model, embedModel: DEFAULT_MODELS.modelEmbed })
      : fromEnvironment.model,
    speech: own.speech ? new SpeechRelay(own.speech.api, own.speech.key) : fromEnvironment.speech,
    backupSpeech,
  }
}

export function relayFromEnvironment(env: NodeJS.ProcessEnv): Relay {
  const { TAVRINE_MODEL_KEY, TAVRINE_MODEL_API, TAVRINE_SPEECH_KEY, TAVRINE_BACKUP_SPEECH_KEY } = env
  const model = {
    api: TAVRINE_MODEL_API || `${PROVIDER_HOSTS.llmGateway}/api/v1`,
    key: TAVRINE_MODEL_KEY,
    model: env.TAVRINE_MODEL,
    embedModel: env.TAVRINE_EMBED_MODEL || DEFAULT_MODELS.modelEmbed,
  }
  return {
    model: TAVRINE_MODEL_KEY || TAVRINE_MODEL_API ? new ModelRelay(model) : null,
    speech: TAVRINE_SPEECH_KEY
      ? new SpeechRelay(env.TAVRINE_SPEECH_API || PROVIDER_HOSTS.sttApi, TAVRINE_SPEECH_KEY)
      : null,
    backupSpeech: TAVRINE_BACKUP_SPEECH_KEY
      ? new BackupSpeechRelay(
          env.TAVRINE_BACKUP_SPEECH_API || PROVIDER_HOSTS.sttBackup.replace(/^ws/, 'http'),
          TAVRINE_BACKUP_SPEECH_KEY,
        )
      : null,
  }
}
