import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { messageOf } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import { setMeta } from '../db/meta.ts'

/** Gives the user an entity of their own, named after the profile or, failing that, the e-mail address. */
export async function ensureSelfEntity(ctx: MemoryContext, email: string | null): Promise<void> {
  const { store } = ctx.identity
  if (entityById(store, SELF_ID)) return
  const stated = store.profile?.name?.trim()
  const name = stated || nameFromEmail(email ?? '')
  if (!name) return
  // Setting the name merges its bearers into the user, which a guess must not do.
  const isTaken = Object.values(store.entities).some(
    entity =>
      entity.kind === 'person' &&
      [entity.name, ...entity.aliases].map(normalizeNameKey).includes(normalizeNameKey(name)),
  )
  if (!stated && isTaken) return
  try {
    await ctx.identity.applyOps([{ op: 'setProfile', profile: { name } }])
  } catch (error) {
    ctx.signal.throwIfAborted()
    console.warn('[Memory] self contact not created:', messageOf(error))
    return
  }
  if (!stated) setMeta(ctx.db, 'self_name_guessed', '1')
}

/** "ada.lovelace42+news@example.com" is Ada Lovelace. */
export function nameFromEmail(email: string): string {
  return (email.split(/[@+]/)[0] ?? '')
    .replace(/\d/g, '')
    .split(/[._\-\s]+/)
    .filter(piece => piece.length >= 2)
    .slice(0, 3)
    .map(piece => piece.charAt(0).toUpperCase() + piece.slice(1).toLowerCase())
    .join(' ')
}
