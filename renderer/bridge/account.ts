import { create, type StoreApi } from 'zustand'
import type { IpcResult } from '../../bridge/contract.ts'
import { resultOf } from './result.ts'

/** The account whose data the pages show. */
export const useAccountId = create<string | null>(() => null)

export function setAccountId(userId: string | null): void {
  useAccountId.setState(userId, true)
}

/** Calls back when the pages must drop what they hold of the previous account. */
export function onAccountChange(drop: () => void): () => void {
  return useAccountId.subscribe((_, previous) => {
    if (previous !== null) drop()
  })
}

/** Puts a store back to its initial state with every change of account. */
export function resetOnAccountChange<State>(store: StoreApi<State>): void {
  onAccountChange(() => store.setState(store.getInitialState(), true))
}

/** For a store's own requests: take it before the wait, and write the response only while it returns true. */
export function accountGuard(): () => boolean {
  const userId = useAccountId.getState()
  return () => userId === null || useAccountId.getState() === userId
}

/** Null for a failure, and for a response that arrives after the account has changed. */
export async function dataForAccount<Data>(
  request: Promise<IpcResult<Data>> | undefined,
): Promise<Data | null> {
  const isSameAccount = accountGuard()
  const result = await resultOf(request)
  return result.success && isSameAccount() ? (result.data ?? null) : null
}
