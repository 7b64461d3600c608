import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { CompanyFailure, CompanyResult } from '../../../common/company/errors.ts'
import { useAccountId } from '../../bridge/account.ts'
import { invalidate, setQueryData } from '../../bridge/query.ts'
import { useBusy } from '../../kit/busy.ts'
import { askCompany, type CompanyCall } from '../company-api.ts'

export interface CompanyQuery<Data> {
  /** Stays when a reload fails. */
  data: Data | undefined
  error: CompanyFailure['error'] | undefined
  detail: CompanyFailure['detail']
  reload: () => void
  setData: (change: (data: Data) => Data) => void
}

export const reloadCompany = (...key: unknown[]) => void invalidate(['company', ...key])

/**
 * Loads each time it is shown. Nothing is kept afterwards, since the right to see it may end at any moment. Only under
 * the root "company" is it read again after a change.
 */
export function useCompanyQuery<Data>(
  key: unknown[],
  call: CompanyCall<Data>,
  enabled = true,
  root: 'company' | 'companyOverview' = 'company',
): CompanyQuery<Data> {
  const path = [root, ...key] as const
  const { data, error } = useQuery<Data, CompanyFailure>({
    queryKey: [useAccountId(), ...path],
    queryFn: async () => {
      const result = await askCompany(call)
      if (result.ok) return result.data
      throw Object.assign(new Error(result.error), result)
    },
    enabled,
    gcTime: 0,
  })
  return {
    data,
    error: error?.error,
    detail: error?.detail,
    reload: () => void invalidate(path),
    setData: change => setQueryData<Data>(path, before => (before === undefined ? before : change(before))),
  }
}

export const useTeams = () => useCompanyQuery(['teams'], company => company.teams())
export const useMembers = () => useCompanyQuery(['members'], company => company.members())
export const useDealAccounts = () => useCompanyQuery(['accounts'], company => company.accounts())

/**
 * How every change is saved: `busy` while it runs, `error` when it was refused, `onSaved` only when it wasn't. Then what
 * the page shows is read again, also after a refusal: only the answer may have been lost, or somebody else was faster.
 */
export function useCompanyAction() {
  const [busy, whileBusy] = useBusy()
  const [error, setError] = useState<string>()
  async function run<Data>(
    call: CompanyCall<Data>,
    onSaved?: (data: Data) => void,
  ): Promise<CompanyResult<Data>> {
    setError(undefined)
    const result = await whileBusy(askCompany(call))
    if (result.ok) onSaved?.(result.data)
    else setError(result.error)
    reloadCompany()
    return result
  }
  return { busy, error, setError, run }
}
