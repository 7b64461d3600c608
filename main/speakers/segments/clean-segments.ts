/*
 * Repairs a diarizer's segments with the help of the audio itself. Loud stretches that no segment
 * touches are given to a close neighbour, then all segments are padded and the ones still short
 * are stretched. Both kinds of growth go through widen, which keeps speakers out of each other's
 * time. The caller's segments are left unchanged.
 */
import { setImmediate } from 'node:timers/promises'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { TimeSpan } from '../../../common/speakers/diarization.ts'
import { minBy } from '../ranking.ts'
import { centre, duration, gap, type SpeakerSegment, sortedByStart } from './segment.ts'

const SPEECH_RMS = 0.006
const WINDOW_SAMPLES = 0.06 * SAMPLE_RATE
/**
 * At 0.06 s a window, this is a minute of audio between pauses.
 */
const WINDOWS_PER_TURN = 1000
/**
 * Four quiet windows, 0.24 s, are bridged; five split the speech in two.
 */
const MERGE_GAP_SEC = 0.25
const SHORTEST_REGION_SEC = 0.15
const FARTHEST_NEIGHBOUR_SEC = 1.5
const PADDING_SEC = 0.15
const SHORTEST_SEGMENT_SEC = 0.4

/** A diarizer misses short replies and clips the edges of turns. */
export async function cleanSegments(
  samples: Float32Array,
  segments: SpeakerSegment[],
): Promise<SpeakerSegment[]> {
  const audioSec = samples.length / SAMPLE_RATE
  const recovered = recoverMissedSpeech(await speechRegions(samples), segments)
  // Padding comes after recovery so that recovered speech gets it too. Stretching comes last, for
  // segments that are still short because they were tiny or had a neighbour in the way.
  return enforceMinDuration(padSegments(recovered, audioSec), audioSec)
}

async function speechRegions(samples: Float32Array): Promise<TimeSpan[]> {
  const regions: TimeSpan[] = []
  for (let at = 0; at < samples.length; at += WINDOW_SAMPLES) {
    // Lets other events be handled during a long recording, which would otherwise block the
    // process until the scan is done.
    if ((at / WINDOW_SAMPLES) % WINDOWS_PER_TURN === 0) await setImmediate()
    const window = samples.subarray(at, at + WINDOW_SAMPLES)
    if (rms(window) < SPEECH_RMS) continue
    // The last window may be shorter than the rest, so the end comes from its real length.
    const loud = { start: at / SAMPLE_RATE, end: (at + window.length) / SAMPLE_RATE }
    const last = regions.at(-1)
    if (last && gap(last, loud) < MERGE_GAP_SEC) last.end = loud.end
    else regions.push(loud)
  }
  return regions.filter(region => duration(region) >= SHORTEST_REGION_SEC)
}

function rms(window: Float32Array): number {
  let squares = 0
  for (let i = 0; i < window.length; i++) squares += window[i]! ** 2
  return Math.sqrt(squares / window.length)
}

/** Speech that no segment touches goes to the speaker next to it. */
function recoverMissedSpeech(regions: TimeSpan[], segments: SpeakerSegment[]): SpeakerSegment[] {
  const sorted = sortedByStart(segments)
  const missed = regions.flatMap(region => {
    // Any overlap counts as touched, even if most of the region lies outside the segment.
    if (sorted.some(({ start, end }) => region.start < end && region.end > start)) return []
    const nearest = minBy(sorted, segment => gap(region, segment))
    return nearest && gap(region, nearest) <= FARTHEST_NEIGHBOUR_SEC
      ? [{ ...region, speaker: nearest.speaker }]
      : []
  })
  return sortedByStart([...sorted, ...missed])
}

export function padSegments(segments: SpeakerSegment[], audioSec: number): SpeakerSegment[] {
  return widen(segments, audioSec, ({ start, end }) => ({
    start: start - PADDING_SEC,
    end: end + PADDING_SEC,
  }))
}

export function enforceMinDuration(segments: SpeakerSegment[], audioSec: number): SpeakerSegment[] {
  const half = SHORTEST_SEGMENT_SEC / 2
  // A segment from 5 to 5.2 s becomes 4.9 to 5.3 s. Next to another speaker it may stay shorter
  // than the minimum.
  return widen(segments, audioSec, segment =>
    duration(segment) < SHORTEST_SEGMENT_SEC
      ? { start: centre(segment) - half, end: centre(segment) + half }
      : null,
  )
}

/** In order of start, each segment grows as wished, but never into another speaker's. */
function widen(
  segments: SpeakerSegment[],
  audioSec: number,
  wish: (segment: SpeakerSegment) => TimeSpan | null,
): SpeakerSegment[] {
  const all = sortedByStart(segments)
  // Earlier segments have already grown when a later one looks back at them, so the first of two
  // neighbours takes the room between them.
  all.forEach((segment, i) => {
    const wished = wish(segment)
    if (!wished) return
    // Walks past segments of the same speaker to the nearest one of another, and gives up once a
    // segment lies beyond the wished edge.
    const otherSpeaker = (step: number, isOutOfReach: (other: SpeakerSegment) => boolean) => {
      for (let j = i + step; all[j]; j += step) {
        if (all[j]!.speaker !== segment.speaker) return all[j]
        if (isOutOfReach(all[j]!)) return
      }
    }
    const start = Math.max(0, wished.start, otherSpeaker(-1, other => other.end <= wished.start)?.end ?? 0)
    const end = Math.min(
      audioSec,
      wished.end,
      otherSpeaker(1, other => other.start >= wished.end)?.start ?? audioSec,
    )
    // Where speakers already overlap, the limits can cut a segment instead of growing it, and even
    // put its end before its start. It then gets zero length, not a negative one.
    all[i] = { ...segment, start, end: Math.max(start, end) }
  })
  return all
}
