import { DIMENSIONS, type Frame } from './cepstra.ts'

const COMPONENTS = 8
const ROUNDS = 12
const TRAINING_FRAMES = 4000
/** With this many frames, a stretch's own mean counts as much as the mixture's. */
const RELEVANCE = 8
const MIN_VARIANCE = 0.05

interface Component {
  weight: number
  mean: Float64Array
  variance: Float64Array
}

/** What frames add up to in a component. */
export interface Totals {
  count: number
  sum: Float64Array
}

/** A diagonal Gaussian mixture. */
export type Mixture = Component[]

/** What speech in this recording sounds like, whoever speaks. */
export function fitMixture(all: readonly Frame[]): Mixture {
  const frames = all.filter((_, i) => i % Math.ceil(all.length / TRAINING_FRAMES) === 0)
  // components start apart along the coarsest features, which tell sounds apart rather than voices
  let mixture: Mixture = Array.from({ length: COMPONENTS }, (_, c) => ({
    weight: 1 / COMPONENTS,
    mean: Float64Array.from({ length: DIMENSIONS }, (_, k) =>
      2 ** k < COMPONENTS ? ((c >> k) & 1) - 0.5 : 0,
    ),
    variance: new Float64Array(DIMENSIONS).fill(1),
  }))
  for (let round = 0; round < ROUNDS; round++) {
    mixture = totalsOf(mixture, frames).map(({ count, sum, squares }) => ({
      weight: count / frames.length,
      mean: sum.map(value => value / count),
      variance: squares.map((value, k) => Math.max(MIN_VARIANCE, value / count - (sum[k]! / count) ** 2)),
    }))
  }
  return mixture
}

/** The mixture with its means and weights moved towards what these frames add up to. */
export function adapt(mixture: Mixture, totals: readonly Totals[]): Mixture {
  const frames = totals.reduce((sum, { count }) => sum + count, 0)
  return totals.map(({ count, sum }, c) => {
    const { weight, mean, variance } = mixture[c]!
    return {
      weight: (count + RELEVANCE * weight) / (frames + RELEVANCE),
      mean: mean.map((value, k) => (sum[k]! + RELEVANCE * value) / (count + RELEVANCE)),
      variance,
    }
  })
}

export function logLikelihood(mixture: Mixture, frames: readonly Frame[]): number {
  const densitiesOf = logDensities(mixture)
  return frames.reduce((sum, frame) => sum + Math.max(...densitiesOf(frame)), 0)
}

function logDensities(mixture: Mixture): (frame: Frame) => number[] {
  const constants = mixture.map(
    ({ weight, variance }) =>
      Math.log(weight) - variance.reduce((sum, value) => sum + Math.log(value), 0) / 2,
  )
  return ({ cepstrum }) =>
    mixture.map(({ mean, variance }, c) => {
      let distance = 0
      for (let k = 0; k < DIMENSIONS; k++) distance += (cepstrum[k]! - mean[k]!) ** 2 / variance[k]!
      return constants[c]! - distance / 2
    })
}

export function totalsOf(mixture: Mixture, frames: readonly Frame[]) {
  const densitiesOf = logDensities(mixture)
  const totals = mixture.map(() => ({
    count: 1e-6,
    sum: new Float64Array(DIMENSIONS),
    squares: new Float64Array(DIMENSIONS),
  }))
  for (const frame of frames) {
    const densities = densitiesOf(frame)
    const highest = Math.max(...densities)
    const shares = densities.map(density => Math.exp(density - highest))
    const all = shares.reduce((sum, share) => sum + share)
    totals.forEach((total, c) => {
      const share = shares[c]! / all
      total.count += share
      for (let k = 0; k < DIMENSIONS; k++) {
        total.sum[k]! += share * frame.cepstrum[k]!
        total.squares[k]! += share * frame.cepstrum[k]! ** 2
      }
    })
  }
  return totals
}
