import type { LlmTask } from '../language-model/llm-task.ts'

export interface MemoryStatus {
  ready: boolean
  /** The identity store's facts were copied into the database. */
  migrated: boolean
  schemaVersion: number
  totalMeetings: number
  indexedMeetings: number
  embeddedMeetings: number
  extractedMeetings: number
  pendingJobs: number
  /** Set while the day's share of background work is used up. */
  pausedUntil: string | null
  paused: boolean
  semantic: 'off' | 'building' | 'ready'
  lastError: string | null
}

export interface MemoryChangedEvent {
  entityIds: string[]
  projectIds: string[]
  /** How many proposals wait for review. */
  proposals: number
}

export interface MemoryServiceSettings {
  /** Null keeps what the AI learned for good. */
  retentionDays: number | null
  paused: boolean
  autoApplyLowRisk: boolean
  semanticIndex: boolean
}

export const DEFAULT_MEMORY_SETTINGS: Readonly<MemoryServiceSettings> = {
  retentionDays: null,
  paused: false,
  autoApplyLowRisk: true,
  semanticIndex: true,
}

export interface RebuildRequest {
  scope: 'missing' | 'all'
  dryRun: boolean
}

export interface RebuildEstimate {
  meetings: number
  estimatedUsd: number
  estimatedDays: number
  started: boolean
}

export interface MemoryExportResult {
  /** Null when the user cancelled the dialog. */
  path: string | null
  counts: { entities: number; items: number; relations: number; notes: number; proposals: number }
}

export interface MemoryUsageReport {
  sinceIso: string
  byTask: Array<{ task: LlmTask; calls: number; usd: number; inputTokens: number; outputTokens: number }>
  totalUsd: number
  totalCalls: number
}

export interface MemorySyncStatus {
  state: 'never' | 'ok' | 'off' | 'locked' | 'error'
  lastSyncAt: string | null
  lastError: string | null
  records: number
  pending: number
  conflicts: number
}
