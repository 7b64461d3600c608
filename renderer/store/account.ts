import { create, type StoreApi } from 'zustand'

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
