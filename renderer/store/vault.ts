import type { UseQueryResult } from '@tanstack/react-query'
import type { VaultStore } from '../../common/identity/vault-store.ts'
import { invalidate, setQueryData, useBridgeQuery } from '../bridge/query.ts'

const VAULT_KEY = ['vault', 'get'] as const

/** The identity store: people, organisations and how they are related. Reloaded when the memory changes. */
export function useVault(enabled = true): UseQueryResult<VaultStore> {
  return useBridgeQuery(VAULT_KEY, ({ vault }) => vault.get(), { enabled })
}

export function reloadVault(): Promise<void> {
  return invalidate(VAULT_KEY)
}

/** Shows the store that an edit returned. */
export function setVault(store: VaultStore): void {
  setQueryData(VAULT_KEY, store)
}
