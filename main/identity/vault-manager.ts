import { join } from 'node:path'
import { applyVaultOps, VaultDraft } from '../../common/identity/apply-vault-op.ts'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { type AccountScope, throwIfAccountChanged } from '../basics/account-scope.ts'
import { adoptSharedFile } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { withoutTraces } from './erase-traces.ts'
import { splitLegacyOps } from './model/split-ops.ts'
import type { IdentityStore, MemoryBridge } from './ports.ts'
import { LEGACY_FILE, readVaultFile, removeVaultCopies, vaultFileName, writeVaultFile } from './vault-file.ts'

interface VaultManagerDeps {
  userData: string
  account: () => AccountScope
}

/**
 * Owns the identity store: one JSON file for each account. A store that it hands out is never changed, only
 * replaced. Once the account's memory database is ready, facts, relationships and notes are routed there.
 *
 * A task that waits for anything takes `account()` when it begins and passes that scope to every write, which
 * fails with "account-changed" if the user is another by then.
 */
export class VaultManager {
  readonly account: () => AccountScope
  readonly nowIso = () => new Date().toISOString()
  /** Awaited before the memory is relied on. Answers why it couldn't be opened, if it couldn't. */
  whenMemoryOpen: () => Promise<Error | null> = async () => null
  readonly #userData: string
  readonly #lock = new KeyedLock()
  /** By file path. */
  readonly #undoSnapshots = new Map<string, VaultStore>()
  #cache: { signal: AbortSignal; store: VaultStore } | null = null
  #memory: MemoryBridge | null = null

  constructor({ userData, account }: VaultManagerDeps) {
    this.#userData = userData
    this.account = account
  }

  setMemoryBridge(memory: MemoryBridge): void {
    this.#memory = memory
  }

  /** Null while the memory of that account can't take changes. */
  bridge(scope = this.account()): MemoryBridge | null {
    return !scope.signal.aborted && this.#memory?.ready(scope.userId) ? this.#memory : null
  }

  vaultPath(scope = this.account()): string {
    return join(this.#userData, vaultFileName(scope.userId))
  }

  /** Without a scope it answers the store of whoever is active when the reading ends. */
  async getStore(scope?: AccountScope): Promise<VaultStore> {
    const asked = scope ?? this.account()
    try {
      return this.#cached(asked) ?? (await this.#locked(asked, store => store))
    } catch (error) {
      if (scope || !asked.signal.aborted) throw error
      return this.getStore()
    }
  }

  project(store: VaultStore, scope = this.account()): VaultStore {
    throwIfAccountChanged(scope)
    return this.bridge(scope)?.project(store) ?? store
  }

  async getProjectedStore(scope?: AccountScope): Promise<VaultStore> {
    await this.whenMemoryOpen()
    return this.project(await this.getStore(scope), scope)
  }

  /** For the language model, which is told nothing that only excluded meetings taught. */
  async getPromptStore(scope: AccountScope): Promise<VaultStore> {
    await this.whenMemoryOpen()
    const store = await this.getStore(scope)
    throwIfAccountChanged(scope)
    return this.bridge(scope)?.project(store, { skipExcluded: true }) ?? store
  }

  /** The user's name as far as the store is loaded; for callers that can't wait. */
  selfName(): string | null {
    return this.#cached(this.account())?.profile?.name?.trim() || null
  }

  /** `changes` has a line for each change that the given operations made, `savedOps` those that made any. */
  async applyRouted(
    ops: readonly VaultOp[],
    source: string,
    scope = this.account(),
  ): Promise<{ store: VaultStore; changes: string[]; savedOps: VaultOp[] }> {
    const failure = await this.whenMemoryOpen()
    return this.#locked(scope, async before => {
      const memory = this.bridge(scope)
      const split = splitLegacyOps(before, ops)
      // written to the file, it would be gone once the memory is open again
      if (failure && split.memoryOps.length > 0) throw failure
      const { identityOps, memoryOps } = memory ? split : { identityOps: ops, memoryOps: [] }
      const context = { now: this.nowIso(), source }
      const draft = new VaultDraft(before)
      const applied = identityOps
        .map(op => ({ op, ...draft.apply(op, context) }))
        .filter(result => result.applied)
      const { store } = draft
      if (store !== before) await this.#save(store, scope)

      const made = applied.filter(({ op }) => ops.includes(op))
      // asked again: the memory may have opened during the write, from the store as it was before
      this.bridge(scope)?.identityChanged(
        store,
        applied.map(({ op }) => op),
      )
      const remembered = memory?.applyLegacyMemoryOps(store, memoryOps, source) ?? []
      const changed = new Set([...made, ...remembered].map(({ op }) => op))
      return {
        store,
        changes: [...made.map(({ audit }) => audit.summary), ...remembered.map(({ line }) => line)],
        savedOps: ops.filter(op => changed.has(op)),
      }
    })
  }

  async applyEdit(ops: readonly VaultOp[], source = 'manual', scope = this.account()): Promise<VaultStore> {
    return (await this.applyRouted(ops, source, scope)).store
  }

  /** Changes the file only. */
  applyIdentityOps(ops: readonly VaultOp[], source: string, scope = this.account()): Promise<VaultStore> {
    return this.update(store => applyVaultOps(store, ops, { now: this.nowIso(), source }), scope)
  }

  /** Replaces the store by what `change` makes of it. `change` holds the account's lock: it must not write. */
  update(
    change: (store: VaultStore) => VaultStore | Promise<VaultStore>,
    scope: AccountScope,
  ): Promise<VaultStore> {
    return this.#locked(scope, async before => {
      const store = await change(before)
      if (store !== before) await this.#save(store, scope)
      return store
    })
  }

  /** For what other devices did. The undo snapshot gets it too, or an undo here would take it back everywhere. */
  applySynced(plan: (store: VaultStore) => VaultOp[], scope: AccountScope): Promise<VaultStore> {
    return this.update(store => {
      const [ops, context] = [plan(store), { now: this.nowIso(), source: 'sync' }]
      const snapshot = this.#undoSnapshots.get(this.vaultPath(scope))
      if (snapshot) this.keepUndoSnapshot(applyVaultOps(snapshot, ops, context), scope)
      return applyVaultOps(store, ops, context)
    }, scope)
  }

  /** One level only: it replaces the account's earlier snapshot. */
  keepUndoSnapshot(store: VaultStore, scope: AccountScope): void {
    this.#undoSnapshots.set(this.vaultPath(scope), store)
  }

  /** Puts the whole file back as it was at the snapshot. The memory database keeps what it got since. */
  undoLast(scope = this.account()): Promise<VaultStore | null> {
    return this.#locked(scope, async () => {
      const snapshot = this.#undoSnapshots.get(this.vaultPath(scope))
      if (!snapshot) return null
      await this.#save(snapshot, scope)
      this.#undoSnapshots.delete(this.vaultPath(scope))
      this.bridge(scope)?.identityChanged(snapshot, [])
      return snapshot
    })
  }

  identityStoreFor(scope: AccountScope): IdentityStore {
    return {
      getStore: () => this.getStore(scope),
      applyOps: (ops, source) => this.applyIdentityOps(ops, source, scope),
      filePath: () => this.vaultPath(scope),
      eraseTraces: gone =>
        this.#locked(scope, async before => {
          const store = withoutTraces(before, gone)
          this.#undoSnapshots.delete(this.vaultPath(scope))
          await this.#save(store, scope)
          await removeVaultCopies(this.vaultPath(scope))
          return store
        }),
    }
  }

  /** When every write has reached the disk. */
  idle(): Promise<void> {
    return this.#lock.idle()
  }

  #cached({ signal }: AccountScope): VaultStore | null {
    return this.#cache?.signal === signal && !signal.aborted ? this.#cache.store : null
  }

  async #locked<T>(scope: AccountScope, work: (store: VaultStore) => T | Promise<T>): Promise<T> {
    const path = this.vaultPath(scope)
    return this.#lock.run(path, async () => work(this.#cached(scope) ?? (await this.#load(path, scope))))
  }

  async #load(path: string, scope: AccountScope): Promise<VaultStore> {
    throwIfAccountChanged(scope)
    if (scope.userId !== null) await adoptSharedFile(join(this.#userData, LEGACY_FILE), path)
    return this.#remember(await readVaultFile(path, this.nowIso()), scope)
  }

  async #save(store: VaultStore, scope: AccountScope): Promise<void> {
    throwIfAccountChanged(scope)
    await writeVaultFile(this.vaultPath(scope), store)
    this.#remember(store, scope)
  }

  #remember(store: VaultStore, scope: AccountScope): VaultStore {
    throwIfAccountChanged(scope)
    this.#cache = { signal: scope.signal, store }
    return store
  }
}
