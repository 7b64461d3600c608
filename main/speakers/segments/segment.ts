/*
 * The segment type and the small time calculations that the speaker code shares. Times are in one
 * unit throughout, and the functions return new values without changing their input.
 */
import type { TimeSpan } from '../../../common/speakers/diarization.ts'

/** Who speaks when, as a diarizer reports it; speakers count from 0. */
export interface SpeakerSegment extends TimeSpan {
  speaker: number
}

/**
 * Spans with the same start keep their order.
 */
export function sortedByStart<T extends { start: number }>(spans: readonly T[]): T[] {
  return spans.toSorted((a, b) => a.start - b.start)
}

export function distinctSpeakers(segments: readonly { speaker: number }[]): number {
  return new Set(segments.map(({ speaker }) => speaker)).size
}

/** Speakers become 0, 1, … in the order they first appear. */
export function renumbered<T extends { speaker: number }>(items: readonly T[]): T[] {
  // Speakers 4, 7, 2 in this order become 0, 1, 2.
  const order = [...new Set(items.map(({ speaker }) => speaker))]
  return items.map(item => ({ ...item, speaker: order.indexOf(item.speaker) }))
}

export function overlap(a: TimeSpan, b: TimeSpan): number {
  return Math.max(0, Math.min(a.end, b.end) - Math.max(a.start, b.start))
}

/**
 * Time where the others overlap one another is counted once for each of them.
 */
export function overlapWithAll(span: TimeSpan, others: readonly TimeSpan[]): number {
  return others.reduce((sum, other) => sum + overlap(span, other), 0)
}

/** 0 when they touch or overlap. */
export function gap(a: TimeSpan, b: TimeSpan): number {
  // For 0 to 2 and 5 to 6 the differences are -6 and 3, so the gap is 3 in either order.
  return Math.max(0, a.start - b.end, b.start - a.end)
}

export function centre({ start, end }: TimeSpan): number {
  return (start + end) / 2
}

export function instant(time: number): TimeSpan {
  return { start: time, end: time }
}

/**
 * A span that ends before it starts counts as 0, so it can't lower a total.
 */
export function duration({ start, end }: TimeSpan): number {
  return Math.max(0, end - start)
}
