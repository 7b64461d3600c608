import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { SttToken } from '../../speech/tokens.ts'

export const RELAY_KBPS = 32
export const MAX_RELAY_BYTES = 4 * 2 ** 20
/** A fifth of the limit is left for the overlaps and the encoder's padding. */
const CHUNK_SEC = Math.floor((MAX_RELAY_BYTES / (RELAY_KBPS * 125)) * 0.8)
const OVERLAP_SEC = 8
const SPEAKERS_PER_CHUNK = 100

/** In which chunk a speaker was heard. */
export const chunkOfSpeaker = (id: number) => Math.floor(id / SPEAKERS_PER_CHUNK)

/** One chunk of a long recording. Its slice reaches into its neighbours, so that no word is cut in two. */
export interface AudioChunkSpan {
  sliceStart: number
  sliceEnd: number
  offsetSec: number
  /** Every instant is owned by exactly one chunk. */
  ownedStartSec: number
  ownedEndSec: number
}

export function planChunks(sampleCount: number): AudioChunkSpan[] {
  const step = CHUNK_SEC * SAMPLE_RATE
  const overlap = OVERLAP_SEC * SAMPLE_RATE
  return Array.from({ length: Math.ceil(sampleCount / step) }, (_, i) => {
    const start = i * step
    const end = start + step
    const sliceStart = Math.max(0, start - overlap)
    return {
      sliceStart,
      sliceEnd: Math.min(sampleCount, end + overlap),
      offsetSec: sliceStart / SAMPLE_RATE,
      ownedStartSec: start / SAMPLE_RATE,
      ownedEndSec: end >= sampleCount ? Number.POSITIVE_INFINITY : end / SAMPLE_RATE,
    }
  })
}

/** Each chunk numbers its speakers anew, so their ids are kept apart until the voices have been compared. */
export function mergeChunkTokens(plan: readonly AudioChunkSpan[], chunks: readonly SttToken[][]): SttToken[] {
  return plan.flatMap(({ offsetSec, ownedStartSec, ownedEndSec }, i) =>
    (chunks[i] ?? []).flatMap(token => {
      const start_ms = (token.start_ms ?? 0) + offsetSec * 1000
      if (start_ms < ownedStartSec * 1000 || start_ms >= ownedEndSec * 1000) return []
      const shifted = { ...token, start_ms, end_ms: (token.end_ms ?? token.start_ms ?? 0) + offsetSec * 1000 }
      if (token.speaker == null) return [shifted]
      return [
        { ...shifted, speaker: String(i * SPEAKERS_PER_CHUNK + (Number.parseInt(token.speaker, 10) || 0)) },
      ]
    }),
  )
}
