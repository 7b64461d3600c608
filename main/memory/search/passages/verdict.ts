import type {
  QueryIntent,
  SearchCoverage,
  SearchSignal,
  SearchStatus,
} from '../../../../common/memory/search.ts'
import { coreSatisfied, reachesTerms, type TermHits, termsNeeded } from '../question/term-hits.ts'

/** What is known about a proposed passage of a question that has content terms. */
interface PassageFacts {
  signals: readonly SearchSignal[]
  /** Linked to what the question names, or naming it itself. */
  structural: boolean
  hits: TermHits
  termCount: number
  semanticScore: number
  /** The question is Japanese or Chinese and the passage isn't, so their words can't meet. */
  otherLanguage: boolean
  /** How many of the entities and projects asked about it is linked to. */
  filterHits: number
  /** A memory that matches the question was learned from it. */
  supported: boolean
}

/** A confirmed passage is evidence of an answer; an accepted one is only shown, and a weak one only beside evidence. */
type PassageVerdict = 'rejected' | 'weak' | 'accepted' | 'confirmed'

export function isStructural(signals: readonly SearchSignal[]): boolean {
  return signals.some(signal => signal === 'entity' || signal === 'speaker' || signal === 'project')
}

export function judgePassage(facts: PassageFacts): PassageVerdict {
  const { signals, structural, hits, termCount, semanticScore } = facts
  if (structural && (facts.otherLanguage || facts.filterHits >= 2)) return 'confirmed'
  const needed = Math.min(2, termCount)
  const accepted =
    reachesTerms(hits, needed) ||
    (hits.exact >= 1 && (structural || semanticScore >= 0.5)) ||
    (hits.synonym >= 1 && signals.includes('project')) ||
    (hits.synonym >= needed && structural) ||
    semanticScore >= 0.65 ||
    signals.includes('item')
  if (!accepted) return hits.exact >= 1 && signals.includes('bm25') ? 'weak' : 'rejected'
  const confirmed =
    coreSatisfied(hits, termCount) ||
    (structural && (hits.exact >= 1 || hits.synonym >= termsNeeded(termCount))) ||
    facts.supported
  return confirmed ? 'confirmed' : 'accepted'
}

export interface WeightFacts {
  speakerMatch: boolean
  projectMatch: boolean
  otherProjectOnly: boolean
  ageDays: number
  /** Null without a soft range. */
  inSoftRange: boolean | null
  phrase: boolean
}

const RECENCY_INTENTS: readonly QueryIntent[] = ['last_time', 'lookup', 'commitments', 'who']

export function passageWeight(facts: WeightFacts, intent: QueryIntent): number {
  return (
    (facts.speakerMatch ? 1.3 : 1) *
    (facts.projectMatch ? 1.2 : facts.otherProjectOnly ? 0.6 : 1) *
    (RECENCY_INTENTS.includes(intent) ? 0.5 + 0.5 * Math.exp(-Math.max(0, facts.ageDays) / 180) : 1) *
    (facts.inSoftRange === null ? 1 : facts.inSoftRange ? 1.3 : 0.8) *
    (facts.phrase ? 1.5 : 1)
  )
}

/** "Nothing found" is said only by a search that could look everywhere. */
export function searchStatus(
  hits: number,
  coverage: SearchCoverage,
  lexicallyDecisive: boolean,
): SearchStatus {
  if (hits > 0) return 'found'
  const indexed = coverage.indexedInScope === coverage.meetingsInScope
  return indexed && (coverage.semantic !== 'partial' || lexicallyDecisive) ? 'nothing_found' : 'incomplete'
}
