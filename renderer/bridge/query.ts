import {
  hashKey,
  keepPreviousData,
  notifyManager,
  QueryClient,
  type UseQueryResult,
  useQuery,
} from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { onAccountChange, useAccountId } from './account.ts'
import { bridge } from './pellwyn.ts'
import { dataOf, type RequestError } from './result.ts'

// by default a timer notifies, which the next key press overtakes: a slider bound to a query would lose steps
notifyManager.setScheduler(queueMicrotask)

/** The main process is local: it needs no network, and a retry would fail the same way. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { retry: false, networkMode: 'always', refetchOnWindowFocus: false, refetchOnReconnect: false },
    mutations: { networkMode: 'always' },
  },
})
onAccountChange(() => queryClient.clear())

/** The bridge's namespace first, then the member, then its arguments: `['memory', 'project', id]`. */
type BridgeKey = readonly [namespace: string, ...rest: unknown[]]

interface BridgeQueryOptions {
  enabled?: boolean
  /** Shows the previous key's data while the new key loads, as for search results. */
  keepPrevious?: boolean
  /** Subscribes to the events that make the data stale, and returns their unsubscribe functions. */
  refetchOn?: (pellwyn: Pellwyn, refetch: () => void) => Array<() => void>
}

/**
 * How pages load data. A failed request is `error`, never empty `data`; a late response never replaces a newer one;
 * nothing of one account is seen by the next. Cached data shows at once and is refreshed on every mount.
 */
export function useBridgeQuery<Data>(
  key: BridgeKey,
  request: (pellwyn: Pellwyn) => Promise<IpcResult<Data>>,
  { enabled = true, keepPrevious, refetchOn }: BridgeQueryOptions = {},
): UseQueryResult<Data, RequestError> {
  const accountId = useAccountId()
  const subscribe = useEffectEvent((pellwyn: Pellwyn) => refetchOn?.(pellwyn, () => void invalidate(key)))
  useEffect(() => {
    const pellwyn = bridge()
    const subscriptions = (enabled && pellwyn && subscribe(pellwyn)) || []
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [enabled, hashKey(key)])

  return useQuery<Data, RequestError>({
    queryKey: [accountId, ...key],
    queryFn: async () => {
      const pellwyn = bridge()
      // the cache can't hold undefined
      return ((await dataOf(pellwyn && request(pellwyn))) ?? null) as Data
    },
    enabled,
    placeholderData: keepPrevious ? keepPreviousData : undefined,
  })
}

/** Reloads every query whose key starts with this one; resolves when the visible ones have their new data. */
export async function invalidate(key: BridgeKey): Promise<void> {
  const queryKey = withAccount(key)
  // a first load that is still under way may predate the change, and would otherwise be reused
  await queryClient.cancelQueries({ queryKey })
  await queryClient.invalidateQueries({ queryKey }, { cancelRefetch: false })
}

/** Replaces cached data: with the response of a write, or optimistically before it. */
export function setQueryData<Data>(
  key: BridgeKey,
  update: Data | ((before?: Data) => Data | undefined),
): void {
  const queryKey = withAccount(key)
  // an older response must not undo it
  if (queryClient.getQueryData(queryKey) !== undefined)
    void queryClient.cancelQueries({ queryKey, exact: true })
  queryClient.setQueryData<Data>(queryKey, update)
}

function withAccount(key: BridgeKey): unknown[] {
  return [useAccountId.getState(), ...key]
}
