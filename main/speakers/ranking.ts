/** The first of equals wins, here and below. */
export function minBy<T>(items: Iterable<T>, score: (item: T) => number): T | undefined {
  let best: T | undefined
  let lowest = Number.POSITIVE_INFINITY
  for (const item of items) {
    const value = score(item)
    if (best !== undefined && !(value < lowest)) continue
    best = item
    lowest = value
  }
  return best
}

export function maxBy<T>(items: Iterable<T>, score: (item: T) => number): T | undefined {
  return minBy(items, item => -score(item))
}

/** The amounts added up by key, in the order the keys first appear. */
export function totals<Key>(amounts: Iterable<readonly [Key, number]>): Map<Key, number> {
  const sums = new Map<Key, number>()
  for (const [key, amount] of amounts) sums.set(key, (sums.get(key) ?? 0) + amount)
  return sums
}

export function keyWithLargestTotal<Key>(amounts: Iterable<readonly [Key, number]>): Key | undefined {
  return maxBy(totals(amounts), ([, sum]) => sum)?.[0]
}
