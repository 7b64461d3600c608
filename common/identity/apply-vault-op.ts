import { deepCopy } from '../values.ts'
import { selfAliasKeys } from './entities.ts'
import { normalizeNameKey } from './name-key.ts'
import * as duplicates from './operations/duplicates.ts'
import * as entities from './operations/entities.ts'
import * as facts from './operations/facts.ts'
import * as meetings from './operations/meetings.ts'
import type { Operation } from './operations/outcome.ts'
import * as profile from './operations/profile.ts'
import * as synced from './operations/synced.ts'
import type { VaultOp, VaultOpContext } from './vault-op.ts'
import { SELF_ID, type VaultAuditEntry, type VaultStore } from './vault-store.ts'

const OPERATIONS: { [Name in VaultOp['op']]: Operation<Name> } = {
  ...entities,
  ...facts,
  ...duplicates,
  ...meetings,
  ...profile,
  ...synced,
}

/** A working copy for a run of operations, so that the store is copied once and not for each of them. */
export class VaultDraft {
  readonly #original: VaultStore
  readonly #copy: VaultStore

  constructor(store: VaultStore) {
    this.#original = store
    // audit entries never change, and they are most of an old store
    this.#copy = { ...deepCopy({ ...store, audit: [] }), audit: [...store.audit] }
  }

  /** The very store that was given, as long as no operation has changed anything. */
  get store(): VaultStore {
    return this.#copy.audit.length > this.#original.audit.length ? this.#copy : this.#original
  }

  apply(given: VaultOp, context: VaultOpContext): { applied: boolean; audit: VaultAuditEntry } {
    if (!Object.hasOwn(OPERATIONS, given.op)) throw new Error(`Unknown operation: ${given.op}`)
    const op = deepCopy(given)
    const operation = OPERATIONS[op.op] as Operation<VaultOp['op']>
    const { applied, summary, prev } = operation(this.#copy, op, context)
    const audit: VaultAuditEntry = { at: context.now, source: context.source, summary, op: recorded(op) }
    if (prev !== undefined) audit.prev = deepCopy(prev)
    if (applied) {
      this.#copy.version = 2
      this.#copy.audit.push(audit)
      this.#copy.updatedAt = context.now
    }
    return { applied, audit }
  }
}

/** Never changes `store`. An operation that changes nothing returns `store` itself, and its entry isn't appended. */
export function applyVaultOp(
  store: VaultStore,
  op: VaultOp,
  context: VaultOpContext,
): { store: VaultStore; audit: VaultAuditEntry } {
  const draft = new VaultDraft(store)
  const { audit } = draft.apply(op, context)
  return { store: draft.store, audit }
}

export function applyVaultOps(
  store: VaultStore,
  ops: readonly VaultOp[],
  context: VaultOpContext,
): VaultStore {
  const draft = new VaultDraft(store)
  for (const op of ops) draft.apply(op, context)
  return draft.store
}

/** Version 1 had a profile but no entity for the user. */
export function upgradeVaultStore(store: VaultStore): VaultStore {
  const copy = { ...deepCopy(store), version: 2 }
  const key = normalizeNameKey(copy.profile?.name ?? '')
  const isNamed = normalizeNameKey(copy.entities[SELF_ID]?.name ?? '') === key && selfAliasKeys(copy).has(key)
  if (!copy.profile?.name?.trim() || (store.version === 2 && isNamed)) return copy
  const context = { now: store.updatedAt || new Date(0).toISOString(), source: 'manual' }
  return applyVaultOp(copy, { op: 'setProfile', profile: copy.profile }, context).store
}

function recorded(op: VaultOp): VaultAuditEntry['op'] {
  if (op.op !== 'syncPutEntity') return op
  const { id, kind, name } = op.entity
  return { op: op.op, entity: { id, kind, name } }
}
