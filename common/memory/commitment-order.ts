import { localDay } from '../clock.ts'
import type { CommitmentState, MemoryItem } from './records.ts'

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
