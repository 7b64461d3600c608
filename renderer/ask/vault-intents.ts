import { useEffect, useEffectEvent } from 'react'
import { resolveEntityId } from '../../common/identity/resolve-entity.ts'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import {
  clearVaultIntent,
  onVaultIntent,
  type VaultIntent,
  type VaultUiIntent,
} from '../memory/client/vault-intent.ts'
import { openContact } from '../store/navigation.ts'

type Actions = Record<Exclude<VaultIntent['type'], 'person'>, () => unknown>

const NEEDS_STORE: ReadonlySet<string> = new Set(['person', 'cleanup', 'duplicateReview', 'rebuild'])

/** Does what other screens ask of this page. What needs the contacts stays pending until they are loaded. */
export function useVaultIntents(store: VaultStore | undefined, actions: Actions): void {
  const act = useEffectEvent(({ id, intent }: VaultUiIntent) => {
    if (!store && NEEDS_STORE.has(intent.type)) return
    clearVaultIntent(id)
    // a stored intent may be of a type that this version doesn't know
    if (intent.type !== 'person') return void actions[intent.type]?.()
    const entityId = store && resolveEntityId(store, intent.entityId)
    if (entityId) openContact(entityId)
  })
  useEffect(() => onVaultIntent(record => act(record)), [store])
}
