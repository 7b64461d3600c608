/*
 * Clusters the items once for each candidate count and keeps the count with the best mean
 * silhouette. Clustering starts from single items and joins the two closest clusters until k are
 * left. The silhouette then compares how near an item is to its own cluster and to the nearest
 * other one.
 */
import { maxBy } from '../ranking.ts'
import type { Matrix } from './distances.ts'

/** The number of clusters, from 2 to `maxK`, that average linkage separates best. */
export function bestSilhouetteSplit(distances: Matrix, maxK: number): { k: number; score: number } {
  // There is no candidate when `maxK` or the number of items is below 2, and the answer is then
  // one cluster with score 0.
  const splits = Array.from({ length: Math.min(maxK, distances.length) - 1 }, (_, i) => ({
    k: i + 2,
    score: meanSilhouette(distances, averageLinkageLabels(distances, i + 2)),
  }))
  return splits.length ? maxBy([{ k: 1, score: -1 }, ...splits], ({ score }) => score)! : { k: 1, score: 0 }
}

function averageLinkageLabels(distances: Matrix, k: number): number[] {
  let clusters = distances.map((_, i) => [i])
  while (clusters.length > Math.max(1, k)) {
    let closest = { pair: [] as number[][], linkage: Number.POSITIVE_INFINITY }
    for (let a = 0; a < clusters.length; a++) {
      for (let b = a + 1; b < clusters.length; b++) {
        const linkage = meanDistance(distances, clusters[a]!, clusters[b]!)
        // The second condition takes the first pair even if its linkage is NaN or infinite.
        // Without a pair the number of clusters would never fall, and the loop wouldn't end.
        if (linkage < closest.linkage || !closest.pair.length)
          closest = { pair: [clusters[a]!, clusters[b]!], linkage }
      }
    }
    // The filter compares by identity, so the joined arrays have to be the very ones from
    // `clusters`.
    clusters = [...clusters.filter(cluster => !closest.pair.includes(cluster)), closest.pair.flat()]
  }
  return distances.map((_, i) => clusters.findIndex(cluster => cluster.includes(i)))
}

function meanSilhouette(distances: Matrix, labels: number[]): number {
  if (labels.length === 0) return 0
  const clusters = Map.groupBy(labels.keys(), i => labels[i])
  if (clusters.size < 2) return -1
  const scores = labels.map((label, i) => {
    const own = clusters.get(label)!.filter(j => j !== i)
    // An item alone in its cluster has no inner distance, and scores 0 by convention.
    if (own.length === 0) return 0
    const inside = meanDistance(distances, [i], own)
    const others = [...clusters].filter(([other]) => other !== label)
    const outside = Math.min(...others.map(([, members]) => meanDistance(distances, [i], members)))
    // 0.1 inside and 0.8 outside give 0.7 / 0.8 = 0.875. The fallback to 1 covers items that
    // coincide, where both are 0.
    return (outside - inside) / (Math.max(inside, outside) || 1)
  })
  return scores.reduce((sum, score) => sum + score) / labels.length
}

/**
 * Both lists must hold something, or this is 0 / 0.
 */
function meanDistance(distances: Matrix, from: number[], to: number[]): number {
  let sum = 0
  for (const i of from) for (const j of to) sum += distances[i]![j]!
  return sum / (from.length * to.length)
}
