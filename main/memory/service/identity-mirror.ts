/*
 * Keeps an in-memory copy of the identity store and carries each new version over to the memory
 * database. Reloads, edits and erasures all get a store from the source and pass it to `follow`,
 * which compares it with the previous one and queues the work that results. Edits and erasures are
 * then also passed to the record sync, if there is one.
 */
import { rm } from 'node:fs/promises'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { emptyVaultStore, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { IdentityStore } from '../../identity/ports.ts'
import { followIdentity } from '../contacts/follow-identity.ts'
import type { MemoryContext, MemoryIdentity } from '../context/context.ts'
import { queueReconcile } from '../context/queue-work.ts'
import { queueEntitySummary } from '../summaries/entity-summary.ts'
import { vaultBackupPath } from '../vault/migrate-vault.ts'
import type { RecordSync } from './record-sync.ts'

/** Holds the identity store as last seen, and keeps the database in step with every new version of it. */
export class IdentityMirror implements MemoryIdentity {
  readonly #ctx: MemoryContext
  readonly #source: IdentityStore
  /**
   * A function rather than a value, because the service creates the mirror in its constructor and
   * the sync later, in `open`.
   */
  readonly #sync: () => RecordSync | null
  #store = emptyVaultStore()

  constructor(ctx: MemoryContext, source: IdentityStore, sync: () => RecordSync | null) {
    this.#ctx = ctx
    this.#source = source
    this.#sync = sync
  }

  get store(): VaultStore {
    return this.#store
  }

  follow(store: VaultStore): void {
    // The old version must be taken before it is replaced. The new one is in place before any work
    // is queued, since that work gets a context whose identity is this mirror. On the first call
    // the comparison is with an empty store.
    const before = this.#store
    this.#store = store
    const { db } = this.#ctx
    const { meetingsToRead, staleSummaries } = followIdentity(db, before, store)
    if (meetingsToRead) queueReconcile(this.#ctx)
    for (const entityId of staleSummaries) queueEntitySummary(this.#ctx, entityId, 70)
  }

  async reload(): Promise<void> {
    this.follow(await this.#source.getStore())
  }

  async applyOps(ops: readonly VaultOp[], source = 'manual'): Promise<VaultStore> {
    // If the source rejects the operations, the mirror and the sync stay as they were.
    const store = await this.#source.applyOps(ops, source)
    this.follow(store)
    this.#sync()?.noteIdentity(store)
    return store
  }

  async eraseTraces(entity: { id: string; names: readonly string[] }): Promise<void> {
    this.follow(await this.#source.eraseTraces(entity))
    await this.#sync()?.eraseTraces(entity.id)
    const path = this.#source.filePath()
    // `force` makes a missing backup file no error. If the removal fails for another reason, the
    // recorded path stays in `meta`, because its row is deleted last.
    if (path) await rm(vaultBackupPath(path), { force: true })
    this.#ctx.db.run(`DELETE FROM meta WHERE key = 'vault_backup_path'`)
  }
}
