import { useState } from 'react'
import { useCompanyQuery } from '../../controls/requests.ts'

export type OverviewSlots = ReturnType<typeof useOverview>

/** Four loads that succeed or fail on their own. A refresh empties them, and takes the deals past their cache. */
export function useOverview() {
  const [round, setRound] = useState(0)
  return {
    recent: useCompanyQuery(['recentMeetings', round], company => company.recentMeetings()),
    usage: useCompanyQuery(['usage', round], company => company.usage()),
    overview: useCompanyQuery(['overview', round], company => company.overview()),
    deals: useCompanyQuery(['deals', round], company => company.deals(round > 0)),
    refresh: () => setRound(round + 1),
  }
}
