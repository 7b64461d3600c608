const NOT_ASCII = /[^ -~]/

function foldText(text: string): string {
  return NOT_ASCII.test(text) ? text.normalize('NFKC').toLocaleLowerCase() : text.toLowerCase()
}

/** Ignores case and width but not accents. It is no collation, so every computer gives the same order. */
export function compareText(a: string, b: string): number {
  return compareKeys(foldText(a), foldText(b))
}

type SortKey = string | number

/** A sorted copy: by the first key, then the next. Numbers ascend; texts go in `compareText` order, folded once. */
export function sortBy<Item>(items: Iterable<Item>, ...keys: Array<(item: Item) => SortKey>): Item[] {
  const list = [...items]
  if (list.length < 2) return list
  const columns = keys.map(key =>
    list.map(item => {
      const value = key(item)
      return typeof value === 'string' ? foldText(value) : value
    }),
  )
  const compareRows = (a: number, b: number) => {
    for (const column of columns) {
      const order = compareKeys(column[a] as SortKey, column[b] as SortKey)
      if (order) return order
    }
    return 0
  }
  return list
    .map((_, row) => row)
    .sort(compareRows)
    .map(row => list[row] as Item)
}

export function distinctSorted(texts: readonly string[]): string[] {
  return texts.length < 2 ? texts.slice() : [...new Set(texts)].sort(compareText)
}

/** A sort key for times: newest first, undated last. */
export function newestFirst(timestamp: number | null | undefined): number {
  return -(timestamp ?? Number.NEGATIVE_INFINITY)
}

function compareKeys(a: SortKey, b: SortKey): number {
  return a < b ? -1 : a > b ? 1 : 0
}
