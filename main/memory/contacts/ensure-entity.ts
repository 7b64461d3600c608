import type { VaultEntityKind } from '../../../common/identity/vault-store.ts'
import type { MemoryContext } from '../context.ts'
import { findEntitiesByName } from '../rows/entities.ts'

/** The id for a name that the user typed; somebody new is created. */
export async function ensureEntityByName(
  ctx: MemoryContext,
  name: string,
  kind: VaultEntityKind,
): Promise<string> {
  const find = () => findEntitiesByName(ctx.db, name, kind)[0]?.id
  if (!find()) await ctx.identity.applyOps([{ op: 'upsertEntity', kind, name }])
  const id = find()
  if (!id) throw new Error('entity-not-created')
  return id
}
