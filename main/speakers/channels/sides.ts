/*
 * Chooses between microphone and system audio for a stretch of time. Energies are summed over the
 * frames the stretch touches and compared by ratio. If they give no answer, the share of the
 * stretch inside the user's ranges counts, and without ranges the line's own channel does.
 */
import type { ChannelTimeline, TimeSpan } from '../../../common/speakers/diarization.ts'
import { duration, gap, instant, overlapWithAll } from '../segments/segment.ts'

/** 0 is the user's microphone, 1 everybody else. */
type Side = 0 | 1

/** What is known of the two lanes besides each line's own channel. */
export interface LaneEvidence {
  meRanges?: readonly TimeSpan[] | null
  channelTimeline?: ChannelTimeline | null
}

const SILENT = 0.0001
const MIC_RATIO = 1.6
const MIC_RATIO_WITH_BLEED = 2.4

/** The best evidence decides: energies, then the user's ranges, then the channel the words came with. */
export function sideOf(
  span: TimeSpan,
  channel: number | undefined,
  { meRanges, channelTimeline }: LaneEvidence,
): Side {
  const measured = channelTimeline ? channelFromTimeline(span, channelTimeline) : null
  if (measured !== null) return measured
  // Once there are ranges, an undecided share goes to the others and the channel isn't asked: 4 s
  // of a 10 s line give 0.4, which is null and so 1.
  if (meRanges?.length) return channelFromMeRanges(span, meRanges) ?? 1
  return channel === 0 ? 0 : 1
}

export function channelFromEnergy(mic: number, system: number, bleed = false): Side | null {
  if (mic <= SILENT && system <= SILENT) return null
  // The microphone has to win clearly, since it can pick up the others from the loudspeakers. A
  // lead too small for that gives null.
  if (mic > system * (bleed ? MIC_RATIO_WITH_BLEED : MIC_RATIO)) return 0
  return system > mic ? 1 : null
}

function channelFromTimeline({ start, end }: TimeSpan, timeline: ChannelTimeline): Side | null {
  const { frameCount, frameMs, startOffsetMs = 0, micEnergy, systemEnergy, micBleedDetected } = timeline
  // The negated comparison also turns away a frame count that is undefined or NaN.
  if (!(frameCount >= 1) || !micEnergy || !systemEnergy) return null
  const frameAt = (seconds: number) =>
    Math.floor((seconds * 1000 - startOffsetMs) / (frameMs > 0 ? frameMs : 10))
  const from = Math.max(0, frameAt(start))
  // The end is exclusive, so the + 1 keeps the last frame touched, and a line without length still
  // covers one frame. An end before the start counts as the start.
  const to = Math.min(Math.floor(frameCount), frameAt(Math.max(start, end)) + 1)
  if (to <= from) return null
  const sum = (energies: number[]) => energies.slice(from, to).reduce((all, energy) => all + (energy || 0), 0)
  return channelFromEnergy(sum(micEnergy), sum(systemEnergy), micBleedDetected)
}

function meRangeCoverage(span: TimeSpan, ranges: readonly TimeSpan[]): number {
  if (duration(span) > 0) return Math.min(1, overlapWithAll(span, ranges) / duration(span))
  // A span without length can't be divided by, so it counts as fully inside or fully outside.
  return Number(ranges.some(range => gap(instant(span.start), range) === 0))
}

function channelFromMeRanges(span: TimeSpan, ranges: readonly TimeSpan[]): Side | null {
  const coverage = meRangeCoverage(span, ranges)
  if (coverage >= 0.6) return 0
  return coverage <= 0.2 ? 1 : null
}
