/** How passages, memory items, notes and the search's coverage are written into answer prompts. */
import { formatElapsed, weekdayOf } from '../../../common/clock.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import type { Passage, SearchCoverage, SearchStatus, TimeRange } from '../../../common/memory/search.ts'
import { estimateTokens } from '../../../common/memory/token-budget.ts'
import { isOwnLabel } from '../../../common/speakers/speaker-labels.ts'
import { dataBlock, neutralizeQuoted } from '../../ai/data-block.ts'
import { dayOf, today } from '../db/times.ts'
import { labelSelfLines, selfSpeakerLabel } from './self-references.ts'

export interface AnswerNote {
  key: string
  noteId: string
  title: string
  updatedAt: string
  text: string
}

/**
 * The extra state "near" is chosen by the prompt builder when a search found nothing but its
 * closest passages are shown. Typing the table as a record makes a status without a text a type
 * error.
 */
const STATUS_TEXTS: Record<SearchStatus | 'near', string> = {
  found: 'matches found',
  nothing_found: 'NOTHING FOUND, and the search was complete',
  incomplete: 'SEARCH INCOMPLETE',
  near: 'no sure match. The passages below share words with the question: use those that answer it, and if none does, say plainly that nothing in the searched meetings covers it',
}

/**
 * Stands in place of the bare state name, so the instruction reaches the model right beside the
 * item it concerns.
 */
const LIKELY_DONE =
  'delivered according to a later meeting, the user has not confirmed yet; never list it as open or overdue'

/**
 * The commas at both ends belong to the sentence it is put into: "replaced, according to a later
 * meeting that the user has not confirmed yet, by [I3]".
 */
const UNCONFIRMED = ', according to a later meeting that the user has not confirmed yet,'

/** "S1", "S2", … in their order. */
export function numberPassages<P extends Passage>(passages: readonly P[], prefix = 'S'): P[] {
  // Returns copies and overwrites any earlier key, so numbering must come last, after passages are
  // sorted or left out.
  return passages.map((passage, i) => ({ ...passage, key: `${prefix}${i + 1}` }))
}

export function passagesByKey(passages: readonly Passage[]): Map<string, Passage> {
  // For a repeated key the later passage wins, so the passages should be numbered as one list
  // first.
  return new Map(passages.map(passage => [passage.key, passage]))
}

/** With its header and fence. */
export function passageTokens({ text }: Passage): number {
  return estimateTokens(text) + 30
}

export function passageHeader({ key, meetingDate, meetingTitle, startSec }: Passage): string {
  const day = dayOf(meetingDate)
  // Without a day the weekday is left out too, brackets included. The title goes through oneLine
  // because the header stands outside the data block.
  return `[${key}] ${day}${day && ` (${weekdayOf(day)})`} | ${oneLine(meetingTitle)} | ${formatElapsed(startSec)}`
}

export function passagesBlock(passages: readonly Passage[], selfName: string | null): string {
  const blocks = passages.map(passage => {
    // The user's own label is replaced here and in the text below by the same name, which the
    // answer rules also quote; if the three differed, the model could not tell which lines are the
    // user's.
    const labels = passage.speakerLabels.map(label =>
      isOwnLabel(label) ? selfSpeakerLabel(selfName) : label,
    )
    const speakers = labels.length > 0 ? ` | ${oneLine(labels.join(', '))}` : ''
    return `${passageHeader(passage)}${speakers}\n${dataBlock('transcript', passage.key, labelSelfLines(passage.text, selfName))}`
  })
  return blocks.join('\n\n') || '(no passages)'
}

/** `saidIn` holds, for each item, the keys of the passages in which it was said. */
export function memoryItemLines(
  items: readonly MemoryItem[],
  saidIn: ReadonlyArray<readonly string[]> = [],
): string {
  const lines = items.map((item, i) => {
    // An empty meeting date falls through to the start of validity, which is why this uses "or"
    // and not the nullish operator.
    const date = dayOf(item.evidence[0]?.meetingDate || item.validFrom || '')
    // The order sets what wins: probably delivered, then retracted, then any other commitment
    // state, then a status other than active. An active item without a commitment state gives
    // false and is filtered out.
    const state =
      item.commitmentState === 'likely_done'
        ? LIKELY_DONE
        : item.status === 'retracted'
          ? 'wrong according to the user'
          : (item.commitmentState ?? (item.status !== 'active' && item.status))
    // Finds the replacement only among the items shown. Otherwise the index is -1, the lookups
    // below yield undefined and the trait is left out, so no line points to a key that is absent.
    const newer = items.findIndex(({ id }) => id === item.supersededBy)
    // Compares dates as text, which works because they are written year first. An item whose
    // replacement starts only next month is still valid and reads "to be replaced by [I2]".
    const holdsYet = item.status !== 'superseded' && (items[newer]?.validFrom ?? '') > today()
    const replaced = `${holdsYet ? 'to be replaced' : 'replaced'}${items[newer]?.status === 'pending' ? UNCONFIRMED : ''} by`
    const traits = [
      item.kind,
      item.epistemic,
      item.origin === 'user_stated' ? 'user stated' : 'inferred',
      state,
      item.dueDate && `due ${item.dueDate}`,
      item.validFrom && `from ${item.validFrom}`,
      item.status === 'active' && item.validTo && `until ${item.validTo}`,
      item.counterpartyName && `to ${item.counterpartyName}`,
      newer >= 0 && `${replaced} [I${newer + 1}]`,
    ].filter(Boolean)
    // Matched by position, so saidIn must follow the order of the items. A shorter list simply
    // leaves the later items without a source.
    const said = saidIn[i]?.length ? ` said in ${saidIn[i].map(key => `[${key}]`).join(', ')}` : ''
    // The owner goes before the subject, so a promise is listed under the person who must act. The
    // index counts from zero and the keys from one, here and in the replacement trait alike.
    return `[I${i + 1}] ${neutralizeQuoted(`${item.ownerName ?? item.subjectName}: ${item.statement}`)}${date ? ` (${date})` : ''} [${traits.join(', ')}]${said}`
  })
  return lines.join('\n') || '(none)'
}

export function buildCoverageBlock(
  coverage: SearchCoverage,
  status: SearchStatus | 'near',
  timeRange: TimeRange | null,
): string {
  const { semantic, excludedMeetings, droppedForBudget, unread } = coverage
  const embedded = semantic === 'off' ? '' : ` (${coverage.embeddedInScope} embedded)`
  // The last four lines appear only when there is something to tell: a count of zero or a missing
  // time range gives a falsy value, which the filter removes.
  return [
    `Status: ${STATUS_TEXTS[status]}`,
    `Meetings in scope: ${coverage.meetingsInScope} of ${coverage.totalMeetings}; text indexed: ${coverage.indexedInScope}; semantic: ${semantic}${embedded}`,
    timeRange && `Date range searched: ${timeRange.from || 'start'} to ${timeRange.to || 'now'}`,
    excludedMeetings && `Excluded by the user: ${excludedMeetings} meetings`,
    droppedForBudget && `Not shown for length: ${droppedForBudget} further passages`,
    unread && `Found but not read, because the language model service failed: ${unread.passages} passages`,
  ]
    .filter(Boolean)
    .join('\n')
}

/**
 * Gives an empty string for no notes, unlike the passages and items, so the caller has to leave
 * out the heading as well.
 */
export function notesBlock(notes: readonly AnswerNote[]): string {
  return notes
    .map(
      ({ key, updatedAt, title, text }) =>
        `[${key}] ${dayOf(updatedAt)} | ${oneLine(title)}\n${dataBlock('note', key, text)}`,
    )
    .join('\n\n')
}

/** For quoted text that stands outside a data block. */
export function oneLine(text: string): string {
  // Line breaks are folded into spaces, so a title cannot begin a line of its own in the prompt
  // and pass for a heading or another entry.
  return neutralizeQuoted(text).replace(/\s+/g, ' ').trim()
}
