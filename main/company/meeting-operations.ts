/*
 * Reads meetings and deals from the backend and keeps two caches for as long as the operations
 * live. `meeting` asks the backend each time and fills the cache that `meetingForChat` reads; the
 * latter is returned beside the operations, for the chat to use. `accounts` is computed from
 * `deals` and so shares its cache.
 */
import { accountsOfDeals, type CompanyDeal, readDeal } from '../../common/company/deals.ts'
import { type CompanyResult, failed, succeeded } from '../../common/company/errors.ts'
import { isUuid } from '../../common/company/ids.ts'
import { type CompanyMeeting, readMeeting, readMeetingSummary } from '../../common/company/meetings.ts'
import { field, list } from '../../common/company/readers.ts'
import { objectOf } from './arguments.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'
import { meetingFilterQuery } from './queries.ts'
import { mapResult } from './transport.ts'

const DEALS_TTL_MS = 5 * 60_000
const OPENED_TTL_MS = 15 * 60_000
const MAX_OPENED = 8

/** The company's meetings, and the deals that the backend derives from them. */
export function meetingOperations({ api }: CompanyContext) {
  let dealsCache: { at: number; deals: CompanyDeal[] } | undefined
  const opened = new Map<string, { at: number; meeting: CompanyMeeting }>()

  async function meeting(id: string): Promise<CompanyResult<CompanyMeeting>> {
    if (!isUuid(id)) return failed('not_found', 404)
    const answer = await api.request(`/meetings/${id}`, field('meeting', readMeeting))
    // A failed read also drops the cached copy, so the chat can't go on answering from a meeting
    // that has just been refused.
    if (answer.ok) opened.set(id, { at: Date.now(), meeting: answer.data })
    else opened.delete(id)
    // With nine entries `slice(0, -8)` yields the first key, with eight or fewer none.
    for (const oldest of [...opened.keys()].slice(0, -MAX_OPENED)) opened.delete(oldest)
    return answer
  }

  /** Every read is written to the audit log, so the questions about an open meeting don't read it again. */
  async function meetingForChat(id: string): Promise<CompanyResult<CompanyMeeting>> {
    const cached = opened.get(id)
    // An entry of 15 minutes or more goes through `meeting`, which renews it.
    return cached && Date.now() - cached.at < OPENED_TTL_MS ? succeeded(cached.meeting) : meeting(id)
  }

  async function deals(force?: boolean): Promise<CompanyResult<CompanyDeal[]>> {
    if (force !== true && dealsCache && Date.now() - dealsCache.at < DEALS_TTL_MS)
      return succeeded(dealsCache.deals)
    const answer = await api.request('/deals', field('deals', list(readDeal)))
    // After a failure the earlier list keeps its own time, so an unforced call may still get it
    // until its five minutes are over.
    if (answer.ok) dealsCache = { at: Date.now(), deals: answer.data }
    return answer
  }

  const operations = {
    meetings: filter =>
      api.request(
        `/meetings${meetingFilterQuery(objectOf(filter))}`,
        field('meetings', list(readMeetingSummary)),
      ),
    meeting,
    deals,
    accounts: async () => mapResult(await deals(), accountsOfDeals),
  } satisfies CompanyOperations
  return { operations, meetingForChat }
}
