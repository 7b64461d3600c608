import type { CommitmentState, ItemKind, MemoryItem } from '../../../common/memory/records.ts'

const commitmentStateRank: Record<CommitmentState, number> = {
  overdue: 0,
  open: 1,
  likely_done: 1.5,
  done: 2,
  cancelled: 3,
}

const kindRank: Record<ItemKind, number> = {
  status: 0,
  fact: 1,
  preference: 2,
  goal: 3,
  decision: 4,
  price: 5,
  objection: 6,
  open_question: 7,
  event: 8,
  commitment: 9,
}

/** The most pressing state first, then by due date, undated last. */
export function sortCommitments(items: readonly MemoryItem[]): MemoryItem[] {
  const rank = (item: MemoryItem) => commitmentStateRank[item.commitmentState ?? 'open'] ?? 1
  const due = (item: MemoryItem) => item.dueDate ?? '9999'
  return items.toSorted((a, b) => rank(a) - rank(b) || Number(due(a) > due(b)) - Number(due(a) < due(b)))
}

/** Items that contradict each other share a row. */
export function groupItemsByKind(
  items: readonly MemoryItem[],
): Array<{ kind: ItemKind; rows: MemoryItem[][] }> {
  return [...Map.groupBy(items, item => item.kind)]
    .filter(([kind]) => kind in kindRank)
    .sort(([a], [b]) => kindRank[a] - kindRank[b])
    .map(([kind, ofKind]) => ({
      kind,
      rows: [...Map.groupBy(ofKind, item => item.conflictGroup || item).values()],
    }))
}
