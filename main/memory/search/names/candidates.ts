/*
 * Ranks the people a name may mean and decides whether the first of them can be taken without
 * asking. scoreCandidates turns evidence into a score and an order, and candidateVerdict reads
 * that order together with the same evidence, so it needs the list already sorted best first.
 */
import { DAY_MS } from '../../../../common/clock.ts'
import type { NameVerdict, PersonCandidate } from '../../../../common/memory/search.ts'
import { newestFirst } from '../../db/times.ts'

/** What is known about one of the people whom a name may mean. */
export interface CandidateEvidence extends Omit<PersonCandidate, 'score'> {
  /** The name is one of their full names or aliases, not only their first name. */
  exact?: boolean
  attendee?: boolean
  explicitLink?: boolean
  orgMatch?: boolean
  projectMatch?: boolean
}

const RECENT_MS = 90 * DAY_MS
const CLEAR_LEAD = 0.35

export const roundScore = (score: number) => Math.round(score * 1000) / 1000

function candidateScore(evidence: CandidateEvidence): number {
  // Without a date, Date.parse('') gives NaN, and the comparison is false, so nobody unmet counts
  // as recently met.
  const metRecently = Date.now() - Date.parse(evidence.lastMetAt ?? '') <= RECENT_MS
  return roundScore(
    (evidence.exact ? 0.2 : 0.1) +
      (evidence.attendee || evidence.explicitLink ? 0.5 : 0) +
      0.1 * Math.min(3, evidence.coAttendeeOverlap) +
      (evidence.orgMatch ? 0.3 : 0) +
      (evidence.projectMatch ? 0.2 : 0) +
      (metRecently ? 0.1 : 0) +
      0.4 * Math.min(1, Math.max(0, evidence.voiceScore ?? 0)),
  )
}

/** Best first. */
export function scoreCandidates(evidence: readonly CandidateEvidence[]): PersonCandidate[] {
  return evidence
    .map(known => {
      // The flags serve only the score and are dropped here, since a PersonCandidate has no place
      // for them.
      const { exact, attendee, explicitLink, orgMatch, projectMatch, ...candidate } = known
      return { ...candidate, score: candidateScore(known) }
    })
    .sort(
      (a, b) => b.score - a.score || newestFirst(a.lastMetAt, b.lastMetAt) || a.name.localeCompare(b.name),
    )
}

export function candidateVerdict(
  scored: readonly PersonCandidate[],
  evidence: readonly CandidateEvidence[],
  mode: 'speaker' | 'mention',
): NameVerdict {
  const [best, second] = scored
  if (!best) return 'none'
  if (!second) return 'unique'
  const known = evidence.find(({ entityId }) => entityId === best.entityId)
  const standsOut =
    mode === 'speaker'
      ? known?.exact && evidence.filter(({ exact }) => exact).length === 1
      : known?.attendee || known?.explicitLink
  // A lead alone isn't enough. An attendee known by first name scores 0.6; against a full-name
  // match met recently, 0.3, the lead of 0.3 stays ambiguous.
  return standsOut && roundScore(best.score - second.score) >= CLEAR_LEAD ? 'unique' : 'ambiguous'
}
