import { FRAME_MS, type Frame, normalised } from './cepstra.ts'
import { framesIn, joinAlike, sumOf } from './clusters.ts'
import { adapt, fitMixture, logLikelihood, type Mixture, type Totals, totalsOf } from './mixture.ts'

// Tells voices apart without a trained model: pieces of speech are described by how they differ from the recording as
// a whole, and clustered. Good with clean turns, weak in noise and when people talk over each other.

const PAUSE_MS = 100
/** Also the least that makes a voice: a laugh isn't one. */
const PIECE_FRAMES = 2000 / FRAME_MS
/** In less, what is said differs more than who says it. */
const MIN_FRAMES = 6000 / FRAME_MS
/** Clustering takes the square of this. */
const MAX_CLUSTERED = 500
/** How many of the frames count as evidence; once clusters are chosen for their difference, it says less. */
const SHARE = { ofPieces: 0.4, ofVoices: 0.2 }
/** In log-likelihood: what a change of speaker must gain. */
const CHANGE_COST = 30

/** The voice of each frame. */
export function voicesOf(heard: readonly Frame[]): number[] {
  if (heard.length < MIN_FRAMES) return heard.map(() => 0)
  const frames = normalised(heard)
  const mixture = fitMixture(frames)
  const pieces = piecesOf(frames)
  const totals = pieces.map(piece => totalsOf(mixture, piece))
  const voicesIn = (clusters: Totals[][]) =>
    likeliestVoices(
      clusters.map(cluster => adapt(mixture, cluster)),
      pieces,
    )
  const every = Math.ceil(totals.length / MAX_CLUSTERED)
  const some = totals.filter((_, i) => i % every === 0)
  const guess = voicesIn(joinAlike(mixture, some, SHARE.ofPieces))
  const guessed = [...Map.groupBy(totals, (_, i) => guess[i]).values()].map(sumOf)
  const joined = joinAlike(mixture, guessed, SHARE.ofVoices)
  const long = joined.filter(cluster => framesIn(cluster) >= PIECE_FRAMES)
  if (long.length === 0) return heard.map(() => 0)
  const voices = voicesIn(long)
  return pieces.flatMap((piece, i) => piece.map(() => voices[i]!))
}

/** Most people wait for a pause before they speak. */
function piecesOf(frames: readonly Frame[]): Frame[][] {
  const pieces: Frame[][] = []
  for (const [i, frame] of frames.entries()) {
    const isPause = i === 0 || frame.ms - frames[i - 1]!.ms > PAUSE_MS
    if (isPause || pieces.at(-1)!.length === PIECE_FRAMES) pieces.push([])
    pieces.at(-1)!.push(frame)
  }
  return pieces
}

/** The Viterbi path through the pieces. */
function likeliestVoices(voices: Mixture[], pieces: Frame[][]): number[] {
  let scores = voices.map(() => 0)
  const best = () => scores.indexOf(Math.max(...scores))
  const cameFrom = pieces.map(piece => {
    const leader = best()
    const changed = scores[leader]! - CHANGE_COST
    const from = scores.map((score, voice) => (score >= changed ? voice : leader))
    scores = scores.map((score, voice) => Math.max(score, changed) + logLikelihood(voices[voice]!, piece))
    return from
  })
  const path = [best()]
  for (const from of cameFrom.slice(1).reverse()) path.push(from[path.at(-1)!]!)
  return path.reverse()
}
