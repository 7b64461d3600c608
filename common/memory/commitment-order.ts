import { DAY_MS, localDay } from '../clock.ts'
import type { CommitmentState, MemoryItem } from './records.ts'
import { lastDayOf } from './validity.ts'

const STATE_RANKS: Record<CommitmentState, number> = {
  overdue: 0,
  open: 1,
  likely_done: 1.5,
  done: 2,
  cancelled: 3,
}

type Commitment = Pick<MemoryItem, 'commitmentState' | 'dueDate' | 'observedAt' | 'evidence'>

/** Most pressing of all is what was brought up again after it was due. */
function rankOf({ commitmentState, dueDate, evidence }: Commitment): number {
  const state = commitmentState ?? 'open'
  const isRemembered = evidence.some(({ meetingDate }) => meetingDate && localDay(meetingDate) > dueDate!)
  return state === 'overdue' && !isRemembered ? 0.5 : STATE_RANKS[state]
}

/** The most pressing first: by state, then by due date, then the latest. */
export function sortCommitments<Item extends Commitment>(items: readonly Item[]): Item[] {
  const order = (a: string, b: string) => Number(a > b) - Number(a < b)
  return items.toSorted(
    (a, b) =>
      rankOf(a) - rankOf(b) ||
      order(a.dueDate ?? '9999', b.dueDate ?? '9999') ||
      order(b.observedAt, a.observedAt),
  )
}

/** Without a date, a promise comes after what is due within these days. */
const DAYS_WITHOUT_DATE = 14

/** Where only a few are shown: what was due in summer must not hide what is due today. */
export function nearestFirst<Item extends Commitment>(items: readonly Item[], today: string): Item[] {
  const distances = new Map(items.map(item => [item, daysFrom(today, item)]))
  return sortCommitments(items).sort((a, b) => distances.get(a)! - distances.get(b)! || 0)
}

/**
 * What is late is half as far as what is still to come, and what was brought up again after it was due as near as that
 * day. What is finished comes last.
 */
function daysFrom(today: string, { commitmentState, dueDate, observedAt, evidence }: Commitment): number {
  if (commitmentState !== 'overdue' && commitmentState !== 'open') return Infinity
  const days = (day: string) => Math.abs(Date.parse(day) - Date.parse(today)) / DAY_MS
  const heard = [observedAt, ...evidence.flatMap(({ meetingDate }) => meetingDate ?? [])].map(localDay).sort()
  const lastHeard = heard.at(-1)!
  if (!dueDate || Number.isNaN(Date.parse(dueDate))) return days(lastHeard) + DAYS_WITHOUT_DATE
  const due = lastDayOf(dueDate)
  if (commitmentState === 'open') return days(due)
  return Math.min(days(due) / 2, lastHeard > due ? days(lastHeard) : Infinity)
}
