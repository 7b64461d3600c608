import { request } from './contract.ts'

export interface ObsidianStatus {
  connected: boolean
  /** Exported meetings whose speakers have no names yet. */
  needsSpeakers?: Array<{ id: string; title: string }>
  [field: string]: unknown
}

export const obsidian = {
  connect: request<[], unknown>(),
  disconnect: request<[], unknown>(),
  getStatus: request<[], ObsidianStatus>(),
  syncAll: request<[], unknown>(),
}
