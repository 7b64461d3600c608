/** What the user typed, said or synchronised outranks what a meeting suggested. */
export function sourceRank(source: string): 0 | 1 {
  return source === 'meeting' ? 0 : 1
}

/** The record of the higher source, else the newer one, else `a`. */
export function preferBySource<T extends { source: string; updatedAt: string }>(a: T, b: T): T {
  const lead = sourceRank(a.source) - sourceRank(b.source)
  if (lead !== 0) return lead > 0 ? a : b
  return a.updatedAt >= b.updatedAt ? a : b
}
