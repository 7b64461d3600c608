import { useEffect } from 'react'
import { bridge } from '../bridge/pellwyn.ts'

const SETTLED_MS = 1500
const searchUsedEventCap = 5
let searchUsedCount = 0

/** Notifies the usage statistics of a search once its words stand still, and of a few searches only. */
export function useSearchReport(query: string, matches: number): void {
  const text = query.trim().toLowerCase()
  useEffect(() => {
    const timer = setTimeout(() => {
      if (searchUsedCount >= searchUsedEventCap) return
      searchUsedCount += 1
      bridge()?.analytics.track('Search Used', { surface: 'desktop', kind: 'meetings', meetings: matches })
    }, SETTLED_MS)
    return () => clearTimeout(timer)
  }, [text, matches])
}
