import { isRecord, parseJson } from '../../common/values.ts'
import { writeStored } from '../kit/page-storage.ts'

const DICTATION_KEY = 'tavrine.tour.dictation.v1'
const COMPANY_KEY = 'tavrine.tour.enterprise.v1'
const SKIPPED_KEY = 'tavrine.tour.enterprise.skippedThisLaunch'
const COMPANY_TOUR_MAX_SKIPS = 3

function withStorage<T>(work: () => T, whenUnusable: T): T {
  try {
    return work()
  } catch {
    return whenUnusable
  }
}

/** Without storage it would come back at every start, so it stays away. */
export const isDictationTourDone = () => withStorage(() => localStorage.getItem(DICTATION_KEY) === '1', true)
export const markDictationTourDone = () => writeStored(DICTATION_KEY, '1')

function progressOfAll(): Record<string, unknown> {
  const stored = withStorage(() => parseJson(localStorage.getItem(COMPANY_KEY) ?? ''), undefined)
  return isRecord(stored) ? stored : {}
}

function companyTourProgress(userId: string): { done: boolean; skips: number } {
  const stored = progressOfAll()[userId]
  const { done, skips } = isRecord(stored) ? stored : {}
  return { done: done === true, skips: Number.isInteger(skips) ? Number(skips) : 0 }
}

export function isCompanyTourDue(userId: string): boolean {
  const { done, skips } = companyTourProgress(userId)
  const skippedThisLaunch = withStorage(() => sessionStorage.getItem(SKIPPED_KEY) === '1', false)
  return !done && skips < COMPANY_TOUR_MAX_SKIPS && !skippedThisLaunch
}

export function recordCompanyTourEnd(userId: string, how: 'done' | 'skipped'): void {
  const progress = companyTourProgress(userId)
  if (how === 'done') progress.done = true
  else {
    progress.skips++
    withStorage(() => sessionStorage.setItem(SKIPPED_KEY, '1'), undefined)
  }
  writeStored(COMPANY_KEY, JSON.stringify({ ...progressOfAll(), [userId]: progress }))
}
