import type { Token } from '../recognition.ts'
import { dot, FRAME_MS, type Frame, loudFrames } from './cepstra.ts'
import { adapt, fitMixture, logLikelihood, type Mixture, supervector } from './mixture.ts'
import { spectralClusters } from './spectral-clusters.ts'

// Tells voices apart without a trained model: stretches of speech are described by how they differ from the
// recording as a whole, and clustered. Good with clean turns, weak in noise, when people talk over each other
// and in recordings of less than half a minute.

const WINDOW_FRAMES = 1000 / FRAME_MS
const HOP_FRAMES = 500 / FRAME_MS
/** Clustering takes the square of this. */
const MAX_WINDOWS = 1000
const MIN_WINDOWS = 12
/** In log-likelihood: what a change of speaker must gain, without and after a pause. */
const CHANGE_COST = 200
const CHANGE_COST_AFTER_PAUSE = 20
const PAUSE_MS = 250
/** Halves of one real voice measured up to 1.1, different voices from 2.1. */
const MIN_VOICE_DISTANCE = 1.75

type Word = Pick<Token, 'start_ms' | 'end_ms'>

/** The speaker of each word, numbered from 0 in the order they first speak. */
export function speakersOfWords(samples: Int16Array, words: readonly Word[]): number[] {
  const frames = loudFrames(samples)
  const hop = Math.max(HOP_FRAMES, Math.ceil(frames.length / MAX_WINDOWS))
  const windows: Frame[][] = []
  for (let at = 0; at + WINDOW_FRAMES <= frames.length; at += hop)
    windows.push(frames.slice(at, at + WINDOW_FRAMES))
  if (windows.length < MIN_WINDOWS) return words.map(() => 0)

  const mixture = fitMixture(frames)
  const voicesOf = (stretches: Frame[][], labels: number[]) =>
    [...new Set(labels)].map(label => adapt(mixture, stretches.filter((_, i) => labels[i] === label).flat()))
  const spoken = framesOfWords(frames, words)
  const clusters = spectralClusters(
    windows.map(window => supervector(mixture, window)),
    WINDOW_FRAMES / hop,
  )
  const guess = likeliestSpeakers(voicesOf(windows, clusters), spoken, words)
  // windows straddle turns and words don't, so the second set of voices is cleaner
  const speakers = likeliestSpeakers(voicesOf(spoken, joinAlike(mixture, spoken, guess)), spoken, words)
  const order = [...new Set(speakers)]
  return speakers.map(speaker => order.indexOf(speaker))
}

/**
 * Clustering can split one voice by what it says. Such a difference doesn't show again in other words of the same
 * two clusters, while a difference of voices does.
 */
function joinAlike(mixture: Mixture, spoken: Frame[][], speakers: number[]): number[] {
  const halves = [...new Set(speakers)].map(speaker => {
    const frames = spoken.filter((_, i) => speakers[i] === speaker).flat()
    const middle = frames.length >> 1
    return {
      speaker,
      early: supervector(mixture, frames.slice(0, middle)),
      late: supervector(mixture, frames.slice(middle)),
    }
  })
  const minus = (a: Float64Array, b: Float64Array) => a.map((value, k) => value - b[k]!)
  const [closest] = halves
    .flatMap((a, i) =>
      halves.slice(0, i).map(b => ({ a, b, distance: dot(minus(a.early, b.early), minus(a.late, b.late)) })),
    )
    .sort((x, y) => x.distance - y.distance)
  if (!closest || closest.distance >= MIN_VOICE_DISTANCE) return speakers
  return joinAlike(
    mixture,
    spoken,
    speakers.map(speaker => (speaker === closest.a.speaker ? closest.b.speaker : speaker)),
  )
}

function framesOfWords(frames: Frame[], words: readonly Word[]): Frame[][] {
  let at = 0
  const advanceTo = (ms: number) => {
    while (at < frames.length && frames[at]!.ms < ms) at++
    return at
  }
  return words.map(word => frames.slice(advanceTo(word.start_ms), advanceTo(word.end_ms)))
}

/** The Viterbi path through the words. */
function likeliestSpeakers(voices: Mixture[], spoken: Frame[][], words: readonly Word[]): number[] {
  let scores = voices.map(() => 0)
  const best = () => scores.indexOf(Math.max(...scores))
  const cameFrom = words.map((word, i) => {
    const isAfterPause = word.start_ms - (words[i - 1]?.end_ms ?? 0) >= PAUSE_MS
    const leader = best()
    const changed = scores[leader]! - (isAfterPause ? CHANGE_COST_AFTER_PAUSE : CHANGE_COST)
    const from = scores.map((score, speaker) => (score >= changed ? speaker : leader))
    scores = scores.map(
      (score, speaker) => Math.max(score, changed) + logLikelihood(voices[speaker]!, spoken[i]!),
    )
    return from
  })
  const path = [best()]
  for (const from of cameFrom.slice(1).reverse()) path.push(from[path.at(-1)!]!)
  return path.reverse()
}
