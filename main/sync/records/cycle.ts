import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import type { ExternalRecordAdapter } from './adapters.ts'
import type { MemorySyncTransport } from './transport.ts'
import type { RecordCrypto } from './wire.ts'

export interface SyncedIdentity {
  getStore: () => Promise<VaultStore>
  /** Applies the operations that `plan` makes of the store, with no other change in between. */
  applyPlanned: (plan: (store: VaultStore) => VaultOp[]) => Promise<VaultStore>
}

export const DEFAULT_LIMITS = {
  pageSize: 200,
  pushBatchSize: 200,
  maxBatchChars: 3_000_000,
  maxPullChars: 8_000_000,
}

export interface SyncReport {
  status: 'ok' | 'locked' | 'disabled' | 'error'
  pulled: number
  pullPages: number
  applied: number
  parked: number
  pushed: number
  pushBatches: number
  rejected: number
  conflicts: number
  error?: string
}

/** What the steps of one cycle work with. */
export interface Cycle {
  db: MemoryDb
  deviceId: string
  identity: SyncedIdentity
  transport: Pick<MemorySyncTransport, 'pull' | 'push'>
  crypto: RecordCrypto
  external: ReadonlyMap<string, ExternalRecordAdapter>
  lang: () => MemoryLanguage
  limits: typeof DEFAULT_LIMITS
  /** How many known records each pull looks for again. */
  landmarks: number
  report: SyncReport
  /** In the order in which they were first applied. */
  appliedKinds: Set<string>
}

export const nowIso = () => new Date().toISOString()

export function countApplied(cycle: Cycle, kind: string): void {
  cycle.report.applied++
  cycle.appliedKinds.add(kind)
}
