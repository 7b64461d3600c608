/*
 * Keeps in page storage how far each tour has got, and decides whether the company tour may still
 * open. The dictation tour has a single flag; the company tour has one JSON value with an entry
 * per user.
 */
import { fieldsOf, parseJson } from '../../common/values.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { readStored, writeStored } from '../kit/page-storage.ts'

const DICTATION_KEY = 'tavrine.tour.dictation.v1'
const COMPANY_KEY = 'tavrine.tour.enterprise.v1'
const SKIPPED_KEY = 'tavrine.tour.enterprise.skippedThisLaunch'
/**
 * Skips of 0, 1 and 2 still let the tour open; the third ends it for that user.
 */
const COMPANY_TOUR_MAX_SKIPS = 3

/** Without storage it would come back at every start, so it stays away. */
export const isDictationTourDone = () => readStored(DICTATION_KEY, '1') === '1'
export const markDictationTourDone = () => writeStored(DICTATION_KEY, '1')

function progressOfAll(): Record<string, unknown> {
  return fieldsOf(parseJson(readStored(COMPANY_KEY) ?? ''))
}

function companyTourProgress(userId: string): { done: boolean; skips: number } {
  const { done, skips } = fieldsOf(progressOfAll()[userId])
  return { done: done === true, skips: Number.isInteger(skips) ? Number(skips) : 0 }
}

export function isCompanyTourDue(userId: string): boolean {
  const { done, skips } = companyTourProgress(userId)
  // The launch mark names no user, so one user's skip holds the tour back for the others too until
  // the next launch.
  return !done && skips < COMPANY_TOUR_MAX_SKIPS && readStored(SKIPPED_KEY) !== bridge()?.launchId
}

export function recordCompanyTourEnd(userId: string, how: 'done' | 'skipped'): void {
  const progress = companyTourProgress(userId)
  if (how === 'done') progress.done = true
  else {
    progress.skips++
    writeStored(SKIPPED_KEY, bridge()?.launchId ?? '')
  }
  // The stored entries are spread first, so the other users keep theirs.
  writeStored(COMPANY_KEY, JSON.stringify({ ...progressOfAll(), [userId]: progress }))
}
