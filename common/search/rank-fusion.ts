import { distinctValues } from '../values.ts'

export interface RankList<Signal extends string = string> {
  signal: Signal
  /** Best first. */
  ids: readonly string[]
}

export interface FusedRank<Signal extends string = string> {
  id: string
  score: number
  signals: Signal[]
  bestRank: number
}

/** The first of each list, then the second of each, and so on; none twice. */
export function inTurn<T>(lists: ReadonlyArray<readonly T[]>): T[] {
  const rounds = Math.max(0, ...lists.map(({ length }) => length))
  return distinctValues(Array.from({ length: rounds }, (_, round) => lists.map(list => list[round])).flat())
}

/** Reciprocal rank fusion: what stands high in several lists comes first. */
export function fuseRanks<Signal extends string>(
  lists: readonly RankList<Signal>[],
  k = 60,
): FusedRank<Signal>[] {
  const fused = new Map<string, FusedRank<Signal>>()
  for (const { signal, ids } of lists) {
    const counted = new Set<string>()
    ids.forEach((id, position) => {
      if (counted.has(id)) return
      counted.add(id)
      const rank = fused.get(id) ?? { id, score: 0, signals: [], bestRank: position }
      rank.score += 1 / (k + position + 1)
      rank.bestRank = Math.min(rank.bestRank, position)
      if (!rank.signals.includes(signal)) rank.signals.push(signal)
      fused.set(id, rank)
    })
  }
  return [...fused.values()].sort(
    (a, b) => b.score - a.score || a.bestRank - b.bestRank || (a.id < b.id ? -1 : 1),
  )
}
