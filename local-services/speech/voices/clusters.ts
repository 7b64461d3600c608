import type { Mixture, Totals } from './mixture.ts'

/** In frames that count: what a cluster needs before its own sound outweighs the mixture's. */
const RELEVANCE = 2
const USAGE_RELEVANCE = 20
/** More frames of a voice say nothing new, and in hours the smallest difference would add up. */
const MAX_FRAMES = 2000
const MAX_VOICES = 8

interface Cluster {
  totals: Totals[]
  evidence: number
}

/**
 * Joins what sounds alike, as long as one voice explains two clusters better than two voices do, and until no more
 * than eight are left. Neighbouring frames repeat each other, so only a share of them counts.
 */
export function joinAlike(mixture: Mixture, all: Totals[][], share: number): Totals[][] {
  const clusterOf = (whole: Totals[]): Cluster => {
    const part = Math.min(1, MAX_FRAMES / framesIn(whole))
    const totals = whole.map(({ count, sum }) => ({
      count: count * part,
      sum: sum.map(value => value * part),
    }))
    return { totals, evidence: evidenceOf(mixture, totals, share) }
  }
  const pairOf = (a: Cluster, b: Cluster) => ({
    a,
    b,
    gain: evidenceOf(mixture, sumOf([a.totals, b.totals]), share) - a.evidence - b.evidence,
  })
  let clusters = all.map(clusterOf)
  let pairs = clusters.flatMap((a, i) => clusters.slice(0, i).map(b => pairOf(a, b)))
  while (pairs.length > 0) {
    const { a, b, gain } = pairs.reduce((best, pair) => (pair.gain > best.gain ? pair : best))
    if (gain < 0 && clusters.length <= MAX_VOICES) break
    const joined = clusterOf(sumOf([a.totals, b.totals]))
    const isOther = (cluster: Cluster) => cluster !== a && cluster !== b
    clusters = clusters.filter(isOther)
    pairs = pairs.filter(pair => isOther(pair.a) && isOther(pair.b))
    pairs.push(...clusters.map(cluster => pairOf(joined, cluster)))
    clusters.push(joined)
  }
  return clusters.map(({ totals }) => totals)
}

export function framesIn(totals: readonly Totals[]): number {
  return totals.reduce((sum, { count }) => sum + count, 0)
}

export function sumOf(all: readonly Totals[][]): Totals[] {
  return all.reduce((a, b) =>
    a.map(({ count, sum }, c) => ({
      count: count + b[c]!.count,
      sum: sum.map((value, k) => value + b[c]!.sum[k]!),
    })),
  )
}

/** How much better a voice of their own explains these frames than the mixture does, less what such a voice costs. */
function evidenceOf(mixture: Mixture, totals: readonly Totals[], share: number): number {
  const frames = share * framesIn(totals)
  return totals.reduce((evidence, { count, sum }, c) => {
    const { weight, mean, variance } = mixture[c]!
    const own = share * count
    let shift = 0
    for (let k = 0; k < sum.length; k++) shift += (share * (sum[k]! - count * mean[k]!)) ** 2 / variance[k]!
    const usage = (own / weight + USAGE_RELEVANCE) / (frames + USAGE_RELEVANCE)
    const cost = sum.length * Math.log1p(own / RELEVANCE) + Math.log1p(own / weight / USAGE_RELEVANCE)
    return evidence + own * Math.log(usage) + (shift / (own + RELEVANCE) - cost) / 2
  }, 0)
}
