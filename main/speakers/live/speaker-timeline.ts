import { keyWithLargestTotal, maxBy, minBy } from '../ranking.ts'
import { gap, overlap, type SpeakerSegment, sortedByStart } from '../segments/segment.ts'

export type SpeakerRun = [start: number, end: number, speaker: number]

/** Who spoke when in the running meeting, as far as the live engine has got. */
export class SpeakerTimeline {
  /** The second up to which the audio is labelled. */
  covered = 0
  readonly #byKey = new Map<string, SpeakerSegment>()
  #runs: SpeakerSegment[] = []

  get size(): number {
    return this.#runs.length
  }

  /** A run is reported again as it grows. */
  add(runs: readonly SpeakerRun[], until: number): void {
    for (const [start, end, speaker] of runs) {
      const known = this.#byKey.get(`${start}|${speaker}`)
      if (known) known.end = Math.max(known.end, end)
      else this.#byKey.set(`${start}|${speaker}`, { start, end, speaker })
    }
    if (this.#byKey.size > this.#runs.length) this.#runs = sortedByStart([...this.#byKey.values()])
    this.covered = Math.max(this.covered, until)
  }

  lastSpeaker(at = Number.POSITIVE_INFINITY): number | undefined {
    return maxBy(
      this.#runs.filter(run => run.start <= at),
      run => run.end,
    )?.speaker
  }

  /** Who speaks most in the span; if nobody does, the nearest within the tolerance. */
  speakerFor(start: number, end: number, tolerance = 1): number | undefined {
    const span = { start, end: Math.max(end, start + 0.01) }
    const near = this.#runs.filter(run => gap(run, span) <= tolerance)
    const overlaps = near
      .map(run => [run.speaker, overlap(run, span)] as const)
      .filter(([, seconds]) => seconds > 0)
    return keyWithLargestTotal(overlaps) ?? minBy(near, run => gap(run, span))?.speaker
  }
}
