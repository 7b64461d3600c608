import type { CommitmentState, ItemKind, MemoryItem } from '../../../common/memory/records.ts'

const commitmentStateRank: Record<CommitmentState, number> = {
  overdue: 0,
  open: 1,
  likely_done: 1.5,
  done: 2,
  cancelled: 3,
}

const memoryItemKindOrder: readonly ItemKind[] = [
  'status',
  'fact',
  'preference',
  'goal',
  'decision',
  'price',
  'objection',
  'open_question',
  'event',
  'commitment',
]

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
  const byKind = Map.groupBy(items, item => item.kind)
  return memoryItemKindOrder
    .filter(kind => byKind.has(kind))
    .map(kind => ({
      kind,
      rows: [...Map.groupBy(byKind.get(kind) ?? [], item => item.conflictGroup || item).values()],
    }))
}
