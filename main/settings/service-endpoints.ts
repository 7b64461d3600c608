import { DEFAULT_MODELS } from '../../common/providers.ts'
import type { ServiceHosts } from './service-hosts.ts'

/** Addresses and model ids of the speech and language services, fixed for the life of the process. */
export interface ServiceEndpoints {
  /** Reached only with the user's own key. */
  sttBatchApi: string
  /** For keys from the backend. */
  sttLiveWs: string
  sttOwnKeyLiveWs: string
  llmChatUrl: string
  sttBackupModel: string
  sttBackupWs: string
  sttBackupTokenPath: string
  sttTokenPath: string
  sttDiarizePath: string
  cspConnectExtra: string
  modelSummary: string
  modelChat: string
  modelHome: string
  llmEmbedUrl: string
  modelEmbed: string
  modelTierFast: string
  modelTierResearch: string
  modelSttLive: string
  modelSttFile: string
}

export function serviceEndpoints(hosts: ServiceHosts): ServiceEndpoints {
  const ownKey = hosts.ownKeySpeech ?? hosts
  const llmChatUrl = hosts.models?.llmChatUrl ?? `${hosts.llmGateway}/api/v1/chat/completions`
  return {
    ...DEFAULT_MODELS,
    sttBatchApi: ownKey.sttApi,
    sttOwnKeyLiveWs: `${ownKey.sttLive}/transcribe-websocket`,
    sttLiveWs: `${hosts.sttLive}/transcribe-websocket`,
    llmChatUrl,
    // whoever keeps the chat on a server of their own wants no meeting text to go anywhere else
    llmEmbedUrl: llmChatUrl.replace(/chat\/completions\/?$/, 'embeddings'),
    sttBackupModel: 'nova-3',
    sttBackupWs: `${hosts.sttBackup}/v1/listen`,
    sttBackupTokenPath: '/api/token/stt-backup',
    sttTokenPath: '/api/token/soniox',
    sttDiarizePath: '/api/diarize/soniox',
    cspConnectExtra: [hosts.llmGateway, hosts.sttApi, hosts.sttLive].join(' '),
    ...hosts.models,
  }
}
