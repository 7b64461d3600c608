import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MemorySyncStatus } from '../../../common/memory/status.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import type { IdentityStore } from '../../identity/ports.ts'
import type { LeasePort } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'

/** What the memory asks of the service that carries its records to the account's other devices. */
export interface RecordSync {
  start(): void
  stop(): void
  noteLocalChange(): void
  noteIdentity(store: VaultStore): void
  /** After a permanent deletion: drops the conflict rows and backups that still tell of the entity. */
  eraseTraces(entityId: string): Promise<void>
  leasePort(): LeasePort
  status(): MemorySyncStatus
  /** This computer was away, and a sync could tell now what the others did. */
  isBehind(): boolean
  syncNow(): Promise<MemorySyncStatus>
}

/** Called as soon as the database is open, so that it sees every write; started once the memory is ready. */
export type CreateRecordSync = (memory: {
  scope: AccountScope & { userId: string }
  db: MemoryDb
  identity: IdentityStore
  /** With the kinds of record that arrived from other devices. */
  onApplied(kinds: string[]): void
}) => RecordSync | Promise<RecordSync>

export const NO_LEASES: LeasePort = {
  acquire: async () => null,
  done: async () => {},
  release: async () => {},
}
