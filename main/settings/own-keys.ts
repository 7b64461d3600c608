import type { OwnKeys } from '../../common/providers.ts'
import type { ServiceEndpoints } from './service-endpoints.ts'
import type { SettingsStore } from './settings-store.ts'

/** What a local backend needs to reach the providers as the application itself does with these keys. */
export async function readOwnKeys(
  settings: Pick<SettingsStore, 'getApiKey'>,
  { sttBatchApi, llmChatUrl, modelChat }: ServiceEndpoints,
): Promise<OwnKeys> {
  const [speech, model] = await Promise.all([
    settings.getApiKey('sttApiKey'),
    settings.getApiKey('llmApiKey'),
  ])
  const chatApi = llmChatUrl.replace(/\/chat\/completions$/, '')
  return {
    speech: speech?.trim() ? { api: sttBatchApi, key: speech.trim() } : null,
    model: model?.trim() ? { api: chatApi, key: model.trim(), model: modelChat } : null,
  }
}
