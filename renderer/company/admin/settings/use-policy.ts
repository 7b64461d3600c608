import { useState } from 'react'
import type { CompanyPolicy } from '../../../../common/company/identity.ts'
import { withOwnIds } from '../../../../common/company/ids.ts'
import type { CompanyCall } from '../../company-api.ts'
import { useCompanyAction, useCompanyQuery } from '../../controls/requests.ts'

export type PolicyEditor = ReturnType<typeof usePolicy>

/**
 * The policy with the changes that are still being saved laid over it. A refused change just drops out, so it
 * takes no other setting back with it.
 */
export function usePolicy() {
  const query = useCompanyQuery(['policy'], company => company.policy())
  const [unsaved, setUnsaved] = useState<Array<Partial<CompanyPolicy>>>([])
  const { error, run } = useCompanyAction()

  async function save<Name extends keyof CompanyPolicy>(
    name: Name,
    value: CompanyPolicy[Name],
  ): Promise<void> {
    if (query.data?.[name] === value) return
    const patch: Partial<CompanyPolicy> = { [name]: value }
    const { emergency_access_user_ids: holders } = patch
    const call: CompanyCall<CompanyPolicy | true | null> = async company => {
      if (name === 'require_readable_encryption') return company.setEncryptionRule(value === true)
      if (!holders) return company.updatePolicy(patch)
      const now = await company.policy()
      if (!now.ok) return now
      const read = query.data?.emergency_access_user_ids ?? []
      return company.updatePolicy({
        emergency_access_user_ids: withOwnIds(read, holders, now.data.emergency_access_user_ids),
      })
    }
    setUnsaved(before => [...before, patch])
    await run(call, answer =>
      query.setData(before => ({ ...before, [name]: answer && answer !== true ? answer[name] : value })),
    )
    // the query tells its readers in a task of its own; until then the old value would flash up
    setTimeout(() => setUnsaved(before => before.filter(each => each !== patch)))
  }

  const policy: CompanyPolicy | undefined = query.data && Object.assign({}, query.data, ...unsaved)
  return {
    query,
    policy,
    error,
    save,
    isSaving: (name: keyof CompanyPolicy) => unsaved.some(patch => name in patch),
  }
}
