import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { CommitmentState, MemoryItem } from '../../../../common/memory/records.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { newestFirst } from '../../db/times.ts'
import type { NameResolver } from '../../rows/names.ts'
import { pendingCompletionIds } from '../../rows/proposals.ts'
import { commitmentStateOf, itemView } from '../../rows/record-views.ts'

interface OpenCommitmentsOptions {
  /** The dates of the meetings in scope, by id. */
  meetingDates: ReadonlyMap<string, string>
  people?: readonly string[]
  projectIds?: ReadonlySet<string>
  projectMeetings?: ReadonlyMap<string, readonly string[]>
  max?: number
}

export interface OpenCommitments {
  open: MemoryItem[]
  /** Reported as delivered, but not yet confirmed by the user. */
  delivered: MemoryItem[]
}

interface Listed {
  row: ItemRow
  lastMention: string
  state: CommitmentState | null
}

/** What the user still owes, most pressing first. */
export function openCommitmentsForSearch(
  db: MemoryDb,
  names: NameResolver,
  { meetingDates, people = [], projectIds, projectMeetings, max = 12 }: OpenCommitmentsOptions,
): OpenCommitments {
  const likelyDone = pendingCompletionIds(db)
  const listed = db
    .all<ItemRow>(
      `SELECT * FROM items WHERE kind = 'commitment' AND status = 'active' AND COALESCE(owner_id, subject_id) = ?
       ORDER BY observed_at DESC LIMIT 500`,
      SELF_ID,
    )
    .flatMap((row): Listed[] => {
      const involved = [row.counterparty_id, row.subject_id, row.object_entity_id]
      if (people.length > 0 && !people.some(id => involved.includes(id))) return []
      const meetings = db
        .column(
          `SELECT DISTINCT meeting_id FROM evidence WHERE target_type = 'item' AND target_id = ?`,
          row.id,
        )
        .filter(id => meetingDates.has(id))
      const projects = [row.context_project_id, ...meetings.flatMap(id => projectMeetings?.get(id) ?? [])]
      if (meetings.length === 0 || (projectIds?.size && !projects.some(id => id && projectIds.has(id))))
        return []
      const [lastMention] = [row.observed_at, ...meetings.map(id => meetingDates.get(id)!)].sort(newestFirst)
      return [{ row, lastMention: lastMention!, state: commitmentStateOf(row, likelyDone.has(row.id)) }]
    })
  const views = (list: Listed[], most: number) =>
    list.slice(0, most).map(({ row }) => itemView(db, row, names))
  return {
    open: views(listed.filter(({ state }) => state !== 'likely_done').sort(byUrgency), max),
    delivered: views(listed.filter(({ state }) => state === 'likely_done').sort(byLastMention), 4),
  }
}

const byLastMention = (a: Listed, b: Listed) => newestFirst(a.lastMention, b.lastMention)
const byDueDate = (a: Listed, b: Listed) => newestFirst(b.row.due_date, a.row.due_date)
const urgency = ({ state, row }: Listed) => (state === 'overdue' ? 0 : row.due_date ? 1 : 2)

function byUrgency(a: Listed, b: Listed): number {
  if (urgency(a) !== urgency(b)) return urgency(a) - urgency(b)
  return a.state === 'overdue'
    ? byLastMention(a, b) || byDueDate(a, b)
    : byDueDate(a, b) || byLastMention(a, b)
}
