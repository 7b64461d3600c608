import { useBridgeQuery } from '../bridge/query.ts'

/** The signed-in account's address; null until it is loaded and where there is none. */
export function useAccountEmail(): string | null {
  return useBridgeQuery(['auth', 'getState'], ({ auth }) => auth.getState()).data?.email || null
}
