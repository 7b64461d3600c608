/*
 * Estimates how many people speak in a recording, so that the diarizer can be given a number. A
 * first local pass yields segments, their embeddings go through the silhouette and eigengap
 * methods, and the outcome is weighed against the live count. Wherever the evidence is thin or a
 * comparison fails, the answer is 0.
 */
import type { StoredLine } from '../../../common/meeting.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import { messageOf } from '../../../common/values.ts'
import { distinctSpeakerCount } from '../../library/replacement-guard.ts'
import { samplesOf, type VoiceModels } from '../models/speaker-models.ts'
import { distinctSpeakers } from '../segments/segment.ts'
import { affinityMatrix, cosineDistanceMatrix } from './distances.ts'
import { eigengapEstimate } from './eigengap.ts'
import { bestSilhouetteSplit } from './silhouette.ts'

/** Longer audio gets neither a count nor a clean-up: both hold too much in memory. */
export const LONGEST_ANALYSED_SAMPLES = 1800 * SAMPLE_RATE
const MAX_SPEAKERS = 10
const MAX_EMBEDDINGS = 60
const MIN_CONFIDENCE = 0.45

interface SpeakerCountEstimate {
  estimate: number
  confidence: number
  method: string
}

interface CountInput {
  embeddings: number[][]
  liveDistinctSpeakerCount?: number
  minSpeakers?: number
  maxSpeakers?: number
}

/** Counts in two independent ways, and is confident only when they agree. The live count is a floor. */
export function estimateSpeakerCount({
  embeddings,
  liveDistinctSpeakerCount: live = 0,
  minSpeakers = 1,
  maxSpeakers = Math.min(MAX_SPEAKERS, Math.max(embeddings.length, live, 1)),
}: CountInput): SpeakerCountEstimate {
  const lowest = Math.max(1, minSpeakers)
  // Raising the upper bound to the lower one keeps the clamp below from crossing over.
  const highest = Math.max(lowest, maxSpeakers)
  const result = (k: number, confidence: number, method: string) => ({
    estimate: Math.max(lowest, Math.min(highest, k)),
    confidence,
    method,
  })
  // With one embedding or none there is nothing to compare, so the live count is the estimate,
  // within the bounds.
  if (embeddings.length === 0) return result(live, live > 0 ? 0.3 : 0, 'no-signal')
  if (embeddings.length === 1) return result(live, live > 1 ? 0.4 : 0.5, 'single-item')
  const { estimate, confidence, method } = compareMethods(embeddings, highest)
  // A live count of 4 against an estimate of 3 gives 4 with confidence 0.5 at most, which can
  // still pass MIN_CONFIDENCE.
  return live > estimate
    ? result(live, Math.min(confidence, 0.5), `${method}+live-floor`)
    : result(estimate, confidence, method)
}

function compareMethods(embeddings: number[][], maxK: number): SpeakerCountEstimate {
  const distances = cosineDistanceMatrix(embeddings)
  const silhouette = bestSilhouetteSplit(distances, maxK)
  const eigengap = eigengapEstimate(affinityMatrix(distances), maxK)
  // Brings the silhouette from -1..1 to 0..1, the scale of the relative gap.
  const separation = (silhouette.score + 1) / 2
  if (silhouette.k === eigengap.k) {
    // A score of 0.8 and a gap of 0.5 give 0.45 + 0.25 + 0.15 = 0.85.
    const confidence = Math.min(0.95, 0.5 * separation + 0.5 * eigengap.relativeGap + 0.15)
    return { estimate: silhouette.k, confidence, method: 'silhouette+eigengap-agree' }
  }
  // On disagreement the stronger measure must reach about 0.65 to get past MIN_CONFIDENCE, as 0.7
  // * 0.65 = 0.455.
  const confidence = Math.min(0.6, 0.7 * Math.max(separation, eigengap.relativeGap))
  return separation >= eigengap.relativeGap
    ? { estimate: silhouette.k, confidence, method: 'silhouette (eigengap disagreed)' }
    : { estimate: eigengap.k, confidence, method: 'eigengap (silhouette disagreed)' }
}

/** 0 leaves the count to the diarizer's threshold. */
export async function autoSpeakerCount(
  models: VoiceModels,
  samples: Float32Array,
  { numSpeakers, liveUtterances }: { numSpeakers: number; liveUtterances: readonly StoredLine[] },
): Promise<number> {
  if (samples.length > LONGEST_ANALYSED_SAMPLES) return 0
  const segments = (await models.diarizeLocally(samples, 0)) ?? []
  const seen = distinctSpeakers(segments)
  // A single voice gives nothing to separate, so the embeddings aren't computed.
  if (seen < 2) return 0
  const embeddings: number[][] = []
  for (const segment of segments) {
    const embedding = await models.embedSamples(samplesOf(samples, segment))
    // push returns the new length, so this stops at the sixtieth embedding. Segments without one
    // don't count.
    if (embedding && embeddings.push(embedding) === MAX_EMBEDDINGS) break
  }
  if (embeddings.length < 2) return 0
  // Embeddings of unequal length make the distance matrix throw, which ends here as 0.
  try {
    const live = distinctSpeakerCount(liveUtterances)
    // The first pass, the live count and the requested number can each widen the search, up to
    // MAX_SPEAKERS.
    const maxSpeakers = Math.min(MAX_SPEAKERS, Math.max(seen, live, Math.floor(numSpeakers)))
    const { estimate, confidence, method } = estimateSpeakerCount({
      embeddings,
      liveDistinctSpeakerCount: live,
      maxSpeakers,
    })
    console.log(
      `[Diar] counted ${estimate} speakers (${confidence.toFixed(2)}, ${method}); the threshold saw ${seen}`,
    )
    return confidence >= MIN_CONFIDENCE ? estimate : 0
  } catch (error) {
    console.warn('[Diar] keeping threshold auto-cluster:', messageOf(error))
    return 0
  }
}
