/*
 * Shows the state of a memory query. Without an error everything is left to `QueryState`; an error
 * that only means the memory isn't reachable yet becomes a waiting text, and another error is
 * shown with its reason and a retry.
 */
import type { UseQueryResult } from '@tanstack/react-query'
import { Hourglass } from 'lucide-react'
import type { ReactNode } from 'react'
import { EmptyState, FailedState, QueryState } from '../../kit/QueryState.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { thrownReason } from '../../texts/refusal.ts'
import { isMemoryUnavailable } from '../client/api.ts'

/** Like `QueryState`, but a memory that isn't open yet is no failure. */
export function MemoryQueryState<Data>({
  query,
  children,
}: {
  query: UseQueryResult<Data>
  children: (data: Data) => ReactNode
}) {
  const t = useTranslate()
  if (!query.error) return <QueryState query={query}>{children}</QueryState>
  // The code is read from the error's message; "signed-out" leads here as well as "not-ready".
  if (isMemoryUnavailable(query.error))
    return <EmptyState icon={Hourglass} text={t('memory.common.gettingReady')} />
  return <FailedState reason={thrownReason(query.error)} onRetry={() => void query.refetch()} />
}
