/** The real speech and language model services. */
export const PROVIDER_HOSTS = {
  llmGateway: 'https://openrouter.ai',
  sttApi: 'https://api.soniox.com',
  sttLive: 'wss://stt-rt.soniox.com',
  sttBackup: 'wss://api.deepgram.com',
}

export const DEFAULT_MODELS = {
  modelSummary: 'openai/gpt-5.6-luna',
  modelChat: 'openai/gpt-5.6-luna',
  modelHome: 'openai/gpt-5.6-luna',
  modelEmbed: 'baai/bge-m3',
  modelTierFast: 'anthropic/claude-haiku-5.5',
  modelTierResearch: 'anthropic/claude-sonnet-5.5',
  modelSttLive: 'stt-rt-v6',
  modelSttFile: 'stt-async-v6',
}

/** The keys from Settings, and where each goes, as the application hands them to the local backend. */
export interface OwnKeys {
  speech: { api: string; key: string } | null
  model: { api: string; key: string; model: string } | null
}

/** The providers that keys and addresses in the environment have the local services use. */
export function environmentProviders(env: Record<string, string | undefined>) {
  const { TAVRINE_MODEL_KEY, TAVRINE_MODEL_API, TAVRINE_SPEECH_KEY, TAVRINE_BACKUP_SPEECH_KEY } = env
  return {
    model:
      TAVRINE_MODEL_KEY || TAVRINE_MODEL_API
        ? { api: TAVRINE_MODEL_API || `${PROVIDER_HOSTS.llmGateway}/api/v1`, key: TAVRINE_MODEL_KEY }
        : null,
    speech: TAVRINE_SPEECH_KEY
      ? { api: env.TAVRINE_SPEECH_API || PROVIDER_HOSTS.sttApi, key: TAVRINE_SPEECH_KEY }
      : null,
    backupSpeech: TAVRINE_BACKUP_SPEECH_KEY
      ? {
          api: env.TAVRINE_BACKUP_SPEECH_API || PROVIDER_HOSTS.sttBackup.replace(/^ws/, 'http'),
          key: TAVRINE_BACKUP_SPEECH_KEY,
        }
      : null,
  }
}
