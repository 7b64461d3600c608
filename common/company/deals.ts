/*
 * Defines a deal and arranges a list of deals in two ways, by account and by stage. `dealFacts` is
 * a bare set of field readers, so that other records can spread it or take one field. Neither
 * grouping changes the list that it is given.
 */
import { count, flag, list, oneOf, orNull, record, text } from './readers.ts'

/** In the order of the board. */
const dealStages = ['lead', 'discovery', 'proposal', 'negotiation', 'won', 'lost'] as const
export type DealStage = (typeof dealStages)[number]

export const dealFacts = {
  stage: oneOf(dealStages, null),
  confidence: orNull(count),
  /** Some of its meetings are closed to the reader. */
  redacted: flag,
  next_step: text,
  owner_name: text,
  last_meeting_at: text,
  last_meeting_id: text,
  meeting_ids: list(text),
}

export const readDeal = record({ ...dealFacts, account_name: text, account_name_alt: orNull(text) })
export type CompanyDeal = ReturnType<typeof readDeal>

export interface DealAccount {
  name: string
  /** The name in the other language. */
  alt: string | null
  meetingIds: string[]
}

export function accountsOfDeals(deals: readonly CompanyDeal[]): DealAccount[] {
  const named = deals.filter(deal => deal.account_name.trim())
  // Trimmed names are the keys, so 'Acme ' and 'Acme' are one account. The other name comes from
  // the group's first deal alone, while meeting ids are merged without duplicates.
  return [...Map.groupBy(named, deal => deal.account_name.trim())]
    .map(([name, group]) => ({
      name,
      alt: group[0]?.account_name_alt || null,
      meetingIds: [...new Set(group.flatMap(deal => deal.meeting_ids))],
    }))
    .sort((a, b) => a.name.localeCompare(b.name))
}

export function withAltName(name: string, alt: string | null): string {
  return alt && alt !== name ? `${name} (${alt})` : name
}

export function groupDealsByStage(
  deals: readonly CompanyDeal[],
): Array<{ stage: DealStage; deals: CompanyDeal[] }> {
  // Dates are compared as text, so they must share one format that sorts by time; an empty date
  // goes last.
  const newestFirst = deals.toSorted(
    (a, b) => Number(a.last_meeting_at < b.last_meeting_at) - Number(a.last_meeting_at > b.last_meeting_at),
  )
  // A stage without deals still gets its entry; a deal whose stage is null is in none.
  return dealStages.map(stage => ({ stage, deals: newestFirst.filter(deal => deal.stage === stage) }))
}

/** `meeting_ids` holds only what the reader may open. */
export function latestMeetingOf(deal: CompanyDeal): string | undefined {
  // If the last meeting isn't in the list, the first id is used, or undefined when the list is
  // empty.
  return deal.meeting_ids.includes(deal.last_meeting_id) ? deal.last_meeting_id : deal.meeting_ids[0]
}
