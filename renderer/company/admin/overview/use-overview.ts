import { useState } from 'react'
import type { CompanyCall } from '../../company-api.ts'
import { useCompanyQuery } from '../../controls/requests.ts'

export type OverviewSlots = ReturnType<typeof useOverview>

/**
 * Four loads that succeed or fail on their own. Only a refresh repeats them, and takes the deals past their cache: they
 * stay on the page while its other tabs make changes, each of which would ask the backend to work them out again.
 */
export function useOverview() {
  const [round, setRound] = useState(0)
  const useSlot = <Data>(name: string, call: CompanyCall<Data>) =>
    useCompanyQuery([name, round], call, true, 'companyOverview')
  return {
    recent: useSlot('recentMeetings', company => company.recentMeetings()),
    usage: useSlot('usage', company => company.usage()),
    overview: useSlot('overview', company => company.overview()),
    deals: useSlot('deals', company => company.deals(round > 0)),
    refresh: () => setRound(round + 1),
  }
}
