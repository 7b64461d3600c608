import { DEFAULT_MODELS, environmentProviders, type OwnKeys } from '../../common/providers.ts'
import { ModelRelay } from './model-relay.ts'
import { SpeechRelay, type SpeechServer } from './speech-relay.ts'

/**
 * The real providers that the local backend passes requests on to. A route uses its stand-in where one is null. Read
 * it at every request: the user may enter or remove a key at any time.
 */
export interface Relay {
  model: ModelRelay | null
  speech: SpeechRelay | null
  backupSpeech: SpeechServer | null
}

export const NO_RELAY: Readonly<Relay> = { model: null, speech: null, backupSpeech: null }

/** As in the application, a key from Settings comes before one from the environment. */
export function relayWith(own: OwnKeys, env: NodeJS.ProcessEnv): Relay {
  const { backupSpeech, ...fromEnvironment } = relayFromEnvironment(env)
  return {
    model: own.model
      ? new ModelRelay({ ...own.model, embedModel: DEFAULT_MODELS.modelEmbed })
      : fromEnvironment.model,
    speech: own.speech ? new SpeechRelay(own.speech) : fromEnvironment.speech,
    backupSpeech,
  }
}

export function relayFromEnvironment(env: NodeJS.ProcessEnv): Relay {
  const { model, speech, backupSpeech } = environmentProviders(env)
  const embedModel = env.TAVRINE_EMBED_MODEL || DEFAULT_MODELS.modelEmbed
  return {
    model: model && new ModelRelay({ ...model, model: env.TAVRINE_MODEL, embedModel }),
    speech: speech && new SpeechRelay(speech),
    backupSpeech,
  }
}
