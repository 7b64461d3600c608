import { request } from './contract.ts'

/** A meeting that no person note can link to, because its speakers have no names yet. */
export interface NeedyMeeting {
  id: string
  title: string
}

export interface ObsidianStatus {
  /** A folder is chosen, and it exists. */
  connected: boolean
  vaultPath: string
  autoSync: boolean
  minSeconds: number
  lastSync: string | null
  needsSpeakers: NeedyMeeting[]
}

export interface ObsidianSyncAllResult {
  synced: number
  skipped: number
  people: string[]
  needsSpeakers: NeedyMeeting[]
}

export const obsidian = {
  /** The chosen folder; null when the user cancelled. */
  connect: request<[], string | null>(),
  disconnect: request(),
  getStatus: request<[], ObsidianStatus>(),
  syncAll: request<[], ObsidianSyncAllResult>(),
}
