/*
 * Words the values of the memory and of research for the screens: costs, relations, periods,
 * search coverage, and the state and duration of a research task. Some functions translate with
 * the translator they are given, while the coverage message is returned as a key with parameters
 * for the caller to translate. Durations use the language current at the call, so they change with
 * it only when computed again.
 */
import { localDay } from '../../../common/clock.ts'
import type { MemoryRelation } from '../../../common/memory/records.ts'
import type { ResearchTask } from '../../../common/memory/research.ts'
import type { SearchCoverage, SearchStatus } from '../../../common/memory/search.ts'
import type { TextParams, UiLanguage } from '../../../common/text-lookup.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import { failureReason } from '../../texts/refusal.ts'
import { formatShortDate } from '../../texts/short-date.ts'
import { currentLanguage, translateNow } from '../../texts/translate.ts'

export interface TextWithParams {
  key: TextKey
  params?: TextParams
}

/** What lasts for years is told with the year. */
const LONG_AGO = new Date(0)

export function formatUsd(amount: number | null | undefined): string {
  // Null, zero, negative and non-finite amounts all show as zero. Below one cent a third decimal
  // is kept: 0.004 gives "$0.004", 0.25 gives "$0.25".
  if (!amount || !Number.isFinite(amount) || amount < 0) return '$0.00'
  return `$${amount.toFixed(amount < 0.01 ? 3 : 2)}`
}

export function relationLabelText(
  { label, type }: Pick<MemoryRelation, 'label' | 'type'>,
  t: Translate,
): string {
  // A label of nothing but spaces falls back to the name of the type.
  return label?.trim() || t(`memory.relation.types.${type}`)
}

export function useValidityRangeText(): (
  from: string | null | undefined,
  to: string | null | undefined,
  language: UiLanguage,
) => string {
  const t = useTranslate()
  return (validFrom, validTo, language) => {
    const [from, to] = [validFrom, validTo].map(date => date && formatShortDate(date, language, LONG_AGO))
    if (from && to) return t('memory.common.range', { from, to })
    // Compared as text, which for year-first days is also the order of time. A start after today
    // reads as "from", an earlier one as "since".
    const isAhead = (validFrom ?? '') > localDay(new Date())
    if (from) return t(isAhead ? 'memory.common.from' : 'memory.common.since', { date: from })
    return to ? t('memory.common.until', { date: to }) : ''
  }
}

/** How much of the user's history a search has seen. */
export function coverageMessage(
  coverage: SearchCoverage | null | undefined,
  resultStatus?: SearchStatus | null,
): TextWithParams | null {
  // before the first meeting there is nothing to search
  if (!coverage?.totalMeetings) return null
  const n = coverage.meetingsInScope || coverage.totalMeetings
  // Meetings in scope that aren't indexed yet: 12 in scope with 9 indexed give 3. The cases below
  // go from the most specific gap to none, so unread passages are told before this number, and a
  // search counts as complete only when no case before has matched.
  const k = coverage.meetingsInScope - coverage.indexedInScope
  if (coverage.unread) {
    const { passages, reason } = coverage.unread
    return {
      key: 'memory.coverage.unread',
      params: { n: passages, reason: researchFailureText(reason, translateNow) ?? '' },
    }
  }
  if (k > 0) return { key: 'memory.coverage.incomplete', params: { k, n } }
  if (resultStatus === 'incomplete') return { key: 'memory.coverage.incompleteGeneric', params: { n } }
  return {
    key: resultStatus === 'nothing_found' ? 'memory.coverage.nothingFound' : 'memory.coverage.searchedAll',
    params: { n },
  }
}

type TaskProgress = Pick<ResearchTask, 'status' | 'progress'>

const RESEARCH_FAILURES = new Map<string | undefined, TextKey>([
  ['limit', 'memory.research.rateLimited'],
  ['rate-limited', 'memory.research.rateLimited'],
  ['busy', 'company.errors.llm_unavailable'],
  ['offline', 'company.errors.network'],
])

/** Why a search failed or couldn't start; null when nobody knows. */
export function researchFailureText(code: string | null | undefined, t: Translate): string | null {
  // These codes have wordings of their own for research; others go to the general reasons, and an
  // empty answer from there becomes null.
  const known = RESEARCH_FAILURES.get(code ?? undefined)
  return known ? t(known) : failureReason({ code: code ?? undefined }) || null
}

export function researchStatusText({ status, progress }: TaskProgress, t: Translate): string {
  // the numbers come with the first results
  if (status === 'searching' && progress.meetingsTotal === 0) return t('memory.research.begun.searching')
  // Zero would read as if nothing were happening, so the text without numbers stands in until the
  // first meeting is read.
  if (status === 'reading' && progress.meetingsRead === 0) return t('memory.research.begun.reading')
  return t(`memory.research.status.${status}`, {
    searched: progress.meetingsSearched,
    total: progress.meetingsTotal,
    n: progress.meetingsRead,
  })
}

/**
 * The steps have fixed places on the bar, and only searching and reading move within theirs.
 */
export function researchProgressPercent({
  status,
  progress: { meetingsSearched, meetingsTotal, meetingsRead },
}: TaskProgress): number {
  switch (status) {
    case 'queued':
      return 3
    case 'planning':
      return 10
    case 'searching':
      // From 15 to 40: 30 of 60 meetings give 27.5, as does a total still unknown. The cap holds
      // the share at 1 if more are searched than the total says.
      return 15 + 25 * (meetingsTotal ? Math.min(1, meetingsSearched / meetingsTotal) : 0.5)
    case 'reading':
      // Each meeting read adds 4, so three give 57; from the eighth on it stays at 75, below the
      // 85 of writing.
      return 45 + (Math.min(30, 4 * meetingsRead) || 5)
    case 'writing':
      return 85
    default:
      return 100
  }
}

type TaskTimes = Pick<ResearchTask, 'createdAt' | 'startedAt' | 'finishedAt'>

/** How the units of a time are written, with what follows each. */
const UNITS = { en: { h: 'h ', m: 'm ', s: 's' }, ja: { h: '時間', m: '分', s: '秒' } }

/** "59s", "1m 01s", "62m 05s". */
export function formatTurnElapsed(task: TaskTimes, now: number): string {
  const seconds = elapsedSeconds(task, now)
  // A date that can't be parsed makes the seconds NaN, which passes through the rounding and the
  // maximum, and the text is left empty.
  if (Number.isNaN(seconds)) return ''
  return seconds < 60 ? `${seconds}${UNITS[currentLanguage()].s}` : inTwoUnits(seconds, 'm', 's')
}

/** The same, but "1h 02m" from an hour on. */
export function formatResearchElapsed(task: TaskTimes, now: number): string {
  // 3725 seconds are 62 whole minutes, shown as "1h 02m" where `formatTurnElapsed` says "62m 05s".
  // NaN fails the comparison and ends as the empty text there.
  const minutes = Math.floor(elapsedSeconds(task, now) / 60)
  return minutes >= 60 ? inTwoUnits(minutes, 'h', 'm') : formatTurnElapsed(task, now)
}

function elapsedSeconds({ createdAt, startedAt, finishedAt }: TaskTimes, now: number): number {
  // A finished task keeps its final duration, a running one grows with `now`, and one not yet
  // started counts from its creation. A start ahead of `now` gives 0 rather than a negative time.
  const elapsed = (finishedAt ? Date.parse(finishedAt) : now) - Date.parse(startedAt ?? createdAt)
  return Math.max(0, Math.round(elapsed / 1000))
}

function inTwoUnits(count: number, larger: 'h' | 'm', unit: 'm' | 's'): string {
  const units = UNITS[currentLanguage()]
  // Works for both pairs because each larger unit is 60 of the smaller: 125 seconds give "2m 05s".
  // Trimming drops the space that the English minute carries when it comes last.
  return `${Math.floor(count / 60)}${units[larger]}${String(count % 60).padStart(2, '0')}${units[unit].trim()}`
}
