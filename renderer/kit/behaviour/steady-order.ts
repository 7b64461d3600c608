import { useState } from 'react'

/**
 * The rows of a list that sorts itself, in the order they had when the pointer came or last pressed: else the next
 * press would hit another row. Once the pointer leaves or a new row comes, they are sorted again. `list` is for the
 * element around them.
 *
 * With `isShown`, rows are ticked one after another: those that it no longer holds for stay until the pointer leaves, and
 * new ones come last until then. With `whenGone`, rows that are missing from the list stay as well, as it tells them.
 */
export function useSteadyOrder<Item>(
  sorted: readonly Item[],
  keyOf: (item: Item) => string,
  isShown?: (item: Item) => boolean,
  whenGone?: (item: Item) => Item,
) {
  const [order, setOrder] = useState<Array<[key: string, item: Item]>>()
  const known = order && new Map(sorted.map(item => [keyOf(item), item]))
  const kept = order?.flatMap(([key, item]) => known?.get(key) ?? whenGone?.(item) ?? [])
  const ticked = isShown && [...new Set([...(kept ?? []), ...sorted.filter(isShown)])]
  const rows = ticked ?? (kept?.length === sorted.length ? kept : sorted)
  const keep = () => setOrder(rows.map(item => [keyOf(item), item]))
  return {
    rows,
    list: { onPointerEnter: keep, onPointerDown: keep, onPointerLeave: () => setOrder(undefined) },
  }
}
