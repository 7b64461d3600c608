/*
 * Groups vectors by likeness without being told how many groups there are. A graph of nearest
 * neighbours is turned into its leading eigenvectors, the drop between their eigenvalues gives the
 * count, and k-means then labels each vector by its row in those eigenvectors. Nothing is random,
 * so the same input gives the same labels.
 */
import { dot } from './cepstra.ts'

const MAX_SPEAKERS = 8
const NEIGHBOUR_SHARE = 0.1
const MIN_NEIGHBOURS = 8
const POWER_ROUNDS = 150
const K_MEANS_ROUNDS = 20

/**
 * Links each vector to its nearest ones and cuts that graph; the count of clusters is read from the eigen-gap.
 * Vectors fewer than `apart` places from each other share sound, so their likeness says nothing.
 */
export function spectralClusters(vectors: Float64Array[], apart: number): number[] {
  const { values, basis } = leadingEigenvectors(neighbourGraph(vectors, apart))
  // Gap i lies between eigenvalues i and i + 1. Values of 2, 1.95, 1.3 and 1.2 give gaps of 0.05,
  // 0.65 and 0.1; the second is the largest, so there are two clusters.
  const gaps = values.slice(1).map((value, i) => values[i]! - value)
  const count = gaps.indexOf(Math.max(...gaps)) + 1
  return kMeans(
    vectors.map((_, i) => unit(Float64Array.from(basis.slice(0, count), vector => vector[i]!))),
    count,
  )
}

function neighbourGraph(vectors: Float64Array[], apart: number): number[][] {
  const centre = meanOf(vectors)
  const centred = vectors.map(vector => unit(vector.map((value, k) => value - centre[k]!)))
  // A tenth of the vectors, but at least 8: 50 vectors ask for 8 neighbours, 200 for 20.
  const wanted = Math.max(MIN_NEIGHBOURS, Math.round(vectors.length * NEIGHBOUR_SHARE))
  const graph: number[][] = vectors.map(() => [])
  centred.forEach((vector, i) => {
    const ranked = centred
      .map((other, j) => ({ j, similarity: dot(vector, other) }))
      .filter(({ j }) => Math.abs(i - j) >= apart)
      .sort((a, b) => b.similarity - a.similarity)
    for (const { j } of ranked.slice(0, wanted)) {
      // Linked both ways, so that the matrix is symmetric, as the orthogonal iteration needs. Two
      // vectors that choose each other are linked twice and weigh double.
      graph[i]!.push(j)
      graph[j]!.push(i)
    }
  })
  return graph
}

/** Of the normalised adjacency matrix, by orthogonal iteration; adding the identity keeps them all positive. */
function leadingEigenvectors(graph: number[][]): { values: number[]; basis: Float64Array[] } {
  // Every row needs a neighbour: for an empty one this is Infinity, and multiplying it by a sum of
  // 0 gives NaN.
  const scale = graph.map(neighbours => 1 / Math.sqrt(neighbours.length))
  const multiply = (vector: Float64Array) =>
    vector.map((value, i) => {
      let sum = 0
      for (const j of graph[i]!) sum += vector[j]! * scale[j]!
      return value + sum * scale[i]!
    })
  // One more vector than the most speakers, since 8 clusters need a ninth value to show their gap.
  let basis: Float64Array[] = Array.from({ length: Math.min(graph.length, MAX_SPEAKERS + 1) }, (_, k) =>
    Float64Array.from(graph, (_, i) => Math.cos((i + 0.5) * (k + 0.1) * 0.7) + (k === 0 ? 2 : 0)),
  )
  for (let round = 0; round < POWER_ROUNDS; round++) {
    const next: Float64Array[] = []
    for (const vector of basis.map(multiply)) {
      // Takes out what the vector shares with the earlier ones. Without this, all of them would
      // turn towards the same leading eigenvector.
      for (const earlier of next) {
        const overlap = dot(vector, earlier)
        for (let i = 0; i < vector.length; i++) vector[i]! -= overlap * earlier[i]!
      }
      next.push(unit(vector))
    }
    basis = next
  }
  return { values: basis.map(vector => dot(vector, multiply(vector))), basis }
}

/** For unit vectors; starts from points far from each other. */
function kMeans(points: Float64Array[], count: number): number[] {
  let centres = [points[0]!]
  const similarities = (point: Float64Array) => centres.map(centre => dot(point, centre))
  while (centres.length < count) {
    const nearest = points.map(point => Math.max(...similarities(point)))
    // The next centre is the point whose best likeness to any centre so far is the lowest.
    centres.push(points[nearest.indexOf(Math.min(...nearest))]!)
  }
  let labels: number[] = []
  for (let round = 0; round < K_MEANS_ROUNDS; round++) {
    labels = points.map(similarities).map(each => each.indexOf(Math.max(...each)))
    // A centre that lost all its points stays where it is, because meanOf can't take an empty
    // list.
    centres = centres.map((centre, c) =>
      labels.includes(c) ? unit(meanOf(points.filter((_, i) => labels[i] === c))) : centre,
    )
  }
  return labels
}

function meanOf(vectors: Float64Array[]): Float64Array {
  return vectors[0]!.map((_, k) => vectors.reduce((sum, vector) => sum + vector[k]!, 0) / vectors.length)
}

function unit(vector: Float64Array): Float64Array {
  // A vector of zeros stays zero instead of becoming NaN.
  const length = Math.sqrt(dot(vector, vector)) || 1
  return vector.map(value => value / length)
}
