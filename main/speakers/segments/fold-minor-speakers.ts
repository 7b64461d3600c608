/*
 * Adds up the talk time of each speaker, keeps those with enough of it and hands every other
 * segment to the kept segment closest to its middle. The speakers left are numbered anew from 0.
 */
import { keyWithLargestTotal, minBy, totals } from '../ranking.ts'
import { centre, duration, gap, instant, renumbered, type SpeakerSegment } from './segment.ts'

const MIN_SECONDS = 1.5
const MIN_FRACTION = 0.06

/** Clustering by threshold invents speakers out of coughs and crosstalk; their segments go to the nearest real one. */
export function foldMinorSpeakers(segments: SpeakerSegment[]): SpeakerSegment[] {
  const talk = totals(segments.map(segment => [segment.speaker, duration(segment)]))
  const total = [...talk.values()].reduce((sum, seconds) => sum + seconds, 0)
  if (total === 0) return segments
  // 20 s of talk ask for 1.5 s, 100 s ask for 6 s.
  const enough = Math.max(MIN_SECONDS, MIN_FRACTION * total)
  const most = keyWithLargestTotal(talk)
  // The speaker with the most talk stays even below the limit, so there is always a segment to
  // fold into.
  const isKept = ({ speaker }: SpeakerSegment) => speaker === most || talk.get(speaker)! >= enough
  const kept = segments.filter(isKept)
  return renumbered(
    segments.map(segment => {
      if (isKept(segment)) return segment
      return { ...segment, speaker: minBy(kept, other => gap(instant(centre(segment)), other))!.speaker }
    }),
  )
}
