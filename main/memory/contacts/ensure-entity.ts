import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultEntityKind } from '../../../common/identity/vault-store.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { findEntitiesByName } from '../rows/entities.ts'

interface NamedEntity {
  kind: VaultEntityKind
  name: string
  aliases?: string[]
  formerName?: string
}

/** What it takes for an entity of that name to be shown: it is created, or no longer hidden. */
export function opsToHave(db: MemoryDb, { kind, name, aliases = [], formerName }: NamedEntity): VaultOp[] {
  const [known] = findEntitiesByName(db, name, kind)
  const called = formerName ? findEntitiesByName(db, formerName, kind) : []
  const [former, another] = called.filter(({ id }) => id !== known?.id)
  if (former && !another)
    // what was accepted of it before may have created the new name already
    return known && !known.archived
      ? [{ op: 'mergeEntities', into: known.id, from: former.id }]
      : [{ op: 'renameEntity', entity: former.id, name }]
  if (formerName) return opsToHave(db, { kind, name, aliases: [...aliases, formerName] })
  return [
    ...(!known || aliases.length > 0
      ? [{ op: 'upsertEntity', kind, name, aliases, exactly: true } as const]
      : []),
    ...(known?.archived ? [{ op: 'setEntityArchived', entity: known.id, archived: false } as const] : []),
  ]
}

/** The id for a name that the user typed; somebody new is created. */
export async function ensureEntityByName(
  ctx: MemoryContext,
  name: string,
  kind: VaultEntityKind,
  aliases?: string[],
): Promise<string> {
  const ops = opsToHave(ctx.db, { kind, name, aliases })
  if (ops.length > 0) await ctx.identity.applyOps(ops)
  const id = findEntitiesByName(ctx.db, name, kind)[0]?.id
  if (!id) throw new Error('entity-not-created')
  return id
}

/** Somebody new of a name that others may have too. */
export async function createNamesake(
  { identity }: MemoryContext,
  name: string,
  kind: VaultEntityKind,
): Promise<string> {
  const known = new Set(Object.keys(identity.store.entities))
  const { entities } = await identity.applyOps([{ op: 'upsertEntity', kind, name, another: true }])
  const created = Object.values(entities).find(entity => entity.name === name.trim() && !known.has(entity.id))
  if (!created) throw new Error('entity-not-created')
  return created.id
}
