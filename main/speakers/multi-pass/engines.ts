import type { TimeSpan } from '../../../common/speakers/diarization.ts'
import type { AudioChunkSpan } from '../batch/chunks.ts'
import { keyWithLargestTotal, maxBy } from '../ranking.ts'
import { duration, overlapWithAll, sortedByStart } from '../segments/segment.ts'

const PREFERRED_ENGINE = 'stt-1'
const OWNER_MIN_SEC = 3
const OWNER_MIN_SHARE = 0.4

/** Further fields that the backend sent go back to it untouched. */
export interface EngineLine extends TimeSpan {
  text: string
  /** The engine's own name for a voice. */
  lane: string | number
  language?: string
  confidence?: number
  isStandIn?: boolean
}

export interface EngineResult {
  id: string
  utterances: EngineLine[]
}

/** In which chunk of several a lane was heard. */
export const chunkOfLane = (lane: EngineLine['lane']) => Number.parseInt(String(lane), 10)

/** The engines that heard anything, on the clock of the whole recording. Lanes of different chunks never meet. */
export function mergeEngineChunks(
  plan: readonly AudioChunkSpan[],
  chunks: readonly EngineResult[][],
): EngineResult[] {
  const engines = new Map<string, EngineLine[]>()
  plan.forEach(({ offsetSec, ownedStartSec, ownedEndSec }, i) => {
    for (const { id, utterances = [] } of chunks[i] ?? []) {
      const owned = utterances
        .map(line => ({
          ...line,
          start: line.start + offsetSec,
          end: line.end + offsetSec,
          lane: plan.length > 1 ? `${i}:${line.lane}` : line.lane,
        }))
        .filter(({ start }) => start >= ownedStartSec && start < ownedEndSec)
      engines.set(id, [...(engines.get(id) ?? []), ...owned])
    }
  })
  return [...engines]
    .filter(([, lines]) => lines.length)
    .map(([id, lines]) => ({ id, utterances: sortedByStart(lines) }))
}

export function choosePrimaryEngine(engines: readonly EngineResult[]): EngineResult | undefined {
  return (
    engines.find(({ id }) => id === PREFERRED_ENGINE) ??
    maxBy(engines, ({ utterances }) => utterances.reduce((sum, { text }) => sum + text.length, 0))
  )
}

/** The lane that mostly speaks while the user's microphone does. */
export function findOwnerLane(
  lines: readonly EngineLine[],
  ranges: readonly TimeSpan[],
): EngineLine['lane'] | undefined {
  const lane = keyWithLargestTotal(lines.map(line => [line.lane, overlapWithAll(line, ranges)]))
  const spoken = lines.filter(line => line.lane === lane)
  const own = spoken.reduce((sum, line) => sum + overlapWithAll(line, ranges), 0)
  const total = spoken.reduce((sum, line) => sum + duration(line), 0)
  return own > OWNER_MIN_SEC && own / total > OWNER_MIN_SHARE ? lane : undefined
}
