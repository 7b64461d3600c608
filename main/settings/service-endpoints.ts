import { DEFAULT_MODELS } from '../../common/providers.ts'
import type { ServiceHosts } from './service-hosts.ts'

export type ServiceEndpoints = ReturnType<typeof serviceEndpoints>

/** Addresses and model ids of the speech and language services, fixed for the life of the process. */
export function serviceEndpoints(hosts: ServiceHosts) {
  const ownKey = hosts.ownKeySpeech ?? hosts
  const llmChatUrl = hosts.models?.llmChatUrl ?? `${hosts.llmGateway}/api/v1/chat/completions`
  return {
    ...DEFAULT_MODELS,
    /** Reached only with the user's own key. */
    sttBatchApi: ownKey.sttApi,
    sttOwnKeyLiveWs: `${ownKey.sttLive}/transcribe-websocket`,
    /** For keys from the backend. */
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
