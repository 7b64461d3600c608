import type { VaultAskRequest } from '../../common/home-chat.ts'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import type { HomeAnswerExtras } from '../../common/memory/answer-extras.ts'

/** One account's identity store, for the memory and for record sync. Fails once that account is no longer active. */
export interface IdentityStore {
  getStore(): Promise<VaultStore>
  /** Changes the file only: the memory database is not told. */
  applyOps(ops: readonly VaultOp[], source: string): Promise<VaultStore>
  filePath(): string | null
  /** After a permanent deletion: drops the audit entries, the undo snapshot and the file copies that tell of it. */
  eraseTraces(entity: { id: string; names: readonly string[] }): Promise<VaultStore>
}

/** What the identity store asks of the memory of the active account. */
export interface MemoryBridge {
  /** The account's database is open and has taken over the store's facts and relationships. */
  ready(userId: string | null): boolean
  /** The store as pages see it: without archived entities, with the database's facts and relationships. */
  project(store: VaultStore, options?: { skipExcluded?: boolean }): VaultStore
  /** Returns each change with the operation that made it. */
  applyLegacyMemoryOps(
    store: VaultStore,
    ops: VaultOp[],
    source: string,
  ): Array<{ op: VaultOp; line: string }>
  /** `ops` are those that took effect; a refused merge is not among them. */
  identityChanged(store: VaultStore, ops: VaultOp[]): void
  enqueueMeeting(meetingId: string): void
  rebuildAll(): Promise<unknown>
  isNameTombstoned(name: string): boolean
  /** `material` is what the model read of meetings and notes. */
  answerHome(
    request: VaultAskRequest,
    onDelta: (text: string) => void,
    signal: AbortSignal,
  ): Promise<{ full: string; extras: Partial<HomeAnswerExtras>; material: string }>
}
