/*
 * Compares voice embeddings pair by pair, and rescales the distances to affinities for the
 * eigenvalue method.
 */
import { cosineSimilarity } from '../../../common/speakers/speaker-continuity.ts'

/** Square and symmetric. */
export type Matrix = number[][]

function cosineDistance(a: number[], b: number[]): number {
  if (a.length !== b.length)
    throw new Error(`cosineDistance: vector length mismatch (${a.length} vs ${b.length})`)
  // Rounding can push a cosine just past 1, which would make the distance negative. Clamped, it
  // stays from 0 to 2.
  return 1 - Math.max(-1, Math.min(1, cosineSimilarity(a, b)))
}

export function cosineDistanceMatrix(embeddings: number[][]): Matrix {
  const matrix = embeddings.map(() => embeddings.map(() => 0))
  embeddings.forEach((a, i) => {
    // Fills both halves at once and leaves the diagonal at 0.
    for (let j = 0; j < i; j++) matrix[i]![j] = matrix[j]![i] = cosineDistance(embeddings[j]!, a)
  })
  return matrix
}

/** 1 for the same voice, 0 for the two that are farthest apart. */
export function affinityMatrix(distances: Matrix): Matrix {
  // When all distances are 0, dividing by 1 gives affinity 1 throughout instead of NaN.
  const farthest = Math.max(...distances.flat()) || 1
  return distances.map(row => row.map(distance => 1 - distance / farthest))
}
