/*
 * Sorts memory items into kinds of a fixed order, and within a kind into rows.
 */
import type { ItemKind, MemoryItem } from '../../../common/memory/records.ts'

/**
 * Also serves as the filter: items whose kind has no rank here are dropped.
 */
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

/** Items that contradict each other share a row. */
export function groupItemsByKind(
  items: readonly MemoryItem[],
): Array<{ kind: ItemKind; rows: MemoryItem[][] }> {
  // An item without a conflict group is its own key, and so gets a row to itself. Grouping by kind
  // comes first, so equal groups in different kinds never meet.
  return [...Map.groupBy(items, item => item.kind)]
    .filter(([kind]) => kind in kindRank)
    .sort(([a], [b]) => kindRank[a] - kindRank[b])
    .map(([kind, ofKind]) => ({
      kind,
      rows: [...Map.groupBy(ofKind, item => item.conflictGroup || item).values()],
    }))
}
