import type { ServiceHosts } from './service-hosts.ts'

/** Addresses and model ids of the speech and language services, fixed for the life of the process. */
export interface ServiceEndpoints {
  sttBatchApi: string
  sttLiveWs: string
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
}

export const models = {
  modelSummary: 'openai/gpt-5.6-luna',
  modelChat: 'openai/gpt-5.6-luna',
  modelHome: 'openai/gpt-5.6-luna',
  modelEmbed: 'baai/bge-m3',
  modelTierFast: 'anthropic/claude-haiku-5.5',
  modelTierResearch: 'anthropic/claude-sonnet-5.5',
}

export function serviceEndpoints(hosts: ServiceHosts): ServiceEndpoints {
  return {
    ...models,
    sttBatchApi: hosts.sttApi,
    sttLiveWs: `${hosts.sttLive}/transcribe-websocket`,
    llmChatUrl: `${hosts.llmGateway}/api/v1/chat/completions`,
    llmEmbedUrl: `${hosts.llmGateway}/api/v1/embeddings`,
    sttBackupModel: 'nova-3',
    sttBackupWs: `${hosts.sttBackup}/v1/listen`,
    sttBackupTokenPath: '/api/token/stt-backup',
    sttTokenPath: '/api/token/soniox',
    sttDiarizePath: '/api/diarize/soniox',
    cspConnectExtra: [hosts.llmGateway, hosts.sttApi, hosts.sttLive].join(' '),
  }
}
