import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { nearestFirst, sortCommitments } from '../../../../common/memory/commitment-order.ts'
import type { MemoryItem } from '../../../../common/memory/records.ts'
import { inTurn } from '../../../../common/search/rank-fusion.ts'
import type { ReadContext } from '../../context/context.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { today } from '../../db/times.ts'
import { ITEM_NOT_EXCLUDED } from '../../rows/evidence.ts'
import { pendingCompletionIds } from '../../rows/proposals.ts'
import { itemView } from '../../rows/record-views.ts'

const MOST_OF_A_SIDE = 12
/** Who is busy owes more than that within a week. A few without a date still have room beside them. */
const MOST_COMING = 15
const FEWEST_UNDATED = 3

const OPEN_COMMITMENTS = `FROM items WHERE (subject_id = ?1 OR owner_id = ?1 OR counterparty_id = ?1)
  AND kind = 'commitment' AND status = 'active' AND ${ITEM_NOT_EXCLUDED}`

/** The rows that `nearestFirst` would put first; ?2 is today. */
export const NEAREST_FIRST = `COALESCE(
  ABS(JULIANDAY(SUBSTR(due_date || '-28', 1, 10)) - JULIANDAY(?2)) / IIF(due_date < ?2, 2, 1),
  JULIANDAY(?2) - JULIANDAY(observed_at) + 14
), observed_at DESC`

/** What somebody owes and is owed, as many of each, most pressing first. Those that were reported as delivered are among them. */
export function openCommitments(
  { db, names }: Pick<ReadContext, 'db' | 'names'>,
  personId = SELF_ID,
): MemoryItem[] {
  const rows = db.all<ItemRow>(
    `SELECT * ${OPEN_COMMITMENTS}
     ORDER BY ROW_NUMBER() OVER (
       PARTITION BY COALESCE(owner_id, subject_id) = ?1, due_date < ?2 ORDER BY ${NEAREST_FIRST}
     ) LIMIT 200`,
    personId,
    today(),
  )
  return sortCommitments(rows.map(row => itemView(db, row, names)))
}

/** Without those that were reported as delivered. */
export function openCommitmentCount(db: MemoryDb, personId = SELF_ID): number {
  const delivered = pendingCompletionIds(db)
  return db.column(`SELECT id ${OPEN_COMMITMENTS}`, personId).filter(id => !delivered.has(id)).length
}

/** The nearest to today of each side in turn, so that neither crowds out the other, nor one time the others. */
export function pressingCommitments(commitments: readonly MemoryItem[]): MemoryItem[] {
  const sides = Map.groupBy(commitments, ({ commitmentState, ownerId, subjectId }) =>
    commitmentState === 'likely_done' ? 'delivered' : (ownerId ?? subjectId) === SELF_ID ? 'own' : 'owed',
  )
  return inTurn(Array.from(sides.values(), ofAllTimes))
}

function ofAllTimes(commitments: readonly MemoryItem[]): MemoryItem[] {
  const nearest = nearestFirst(commitments, today())
  const {
    overdue = [],
    dated = [],
    undated = [],
  } = Object.groupBy(nearest, ({ commitmentState, dueDate }) =>
    commitmentState === 'overdue' ? 'overdue' : dueDate ? 'dated' : 'undated',
  )
  const coming = dated.slice(0, MOST_COMING)
  const others = undated.slice(0, Math.max(FEWEST_UNDATED, MOST_OF_A_SIDE - coming.length))
  return inTurn([overdue.slice(0, MOST_OF_A_SIDE), [...coming, ...others]])
}
