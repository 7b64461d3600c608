import type { DataReceivers } from '../../bridge/environment.ts'
import { environmentProviders } from '../../common/providers.ts'
import type { ServiceEndpoints } from './service-endpoints.ts'

const PROVIDER_NAMES = { 'openrouter.ai': 'OpenRouter', 'soniox.com': 'Soniox', 'deepgram.com': 'Deepgram' }

/** How a text names whoever is reached at these addresses. */
function providerName(...addresses: string[]): string {
  const names = addresses.map(address => {
    const host = (URL.canParse(address) && new URL(address).host) || address
    const known = Object.entries(PROVIDER_NAMES).find(([domain]) => `.${host}`.endsWith(`.${domain}`))
    return known?.[1] ?? host
  })
  return [...new Set(names)].join(', ')
}

/** Who gets the user's audio and text, by the names that texts on screen use. */
export function dataReceivers(
  { sttBatchApi, sttOwnKeyLiveWs, sttLiveWs, llmChatUrl }: ServiceEndpoints,
  env = process.env,
): DataReceivers {
  const { speech, backupSpeech, model } = environmentProviders(env)
  return {
    ownSpeech: providerName(sttBatchApi, sttOwnKeyLiveWs),
    ownModel: providerName(llmChatUrl),
    ...(speech && { startSpeech: providerName(speech.api, sttLiveWs) }),
    ...(backupSpeech && { startBackupSpeech: providerName(backupSpeech.api) }),
    ...(model && { startModel: providerName(model.api) }),
  }
}
