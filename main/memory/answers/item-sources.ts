/*
 * Finds the transcript lines behind memory items, as passages that an answer can cite.
 * `itemSources` looks at the earliest and latest evidence of an item, leaves out moments that
 * `isSaidIn` places in a passage already present, and shortens the rest with `linesAround`,
 * keeping the full segment as `transcript`.
 */
import { spokenLines } from '../../../common/answers/cited-line.ts'
import type { EvidenceRef, MemoryItem } from '../../../common/memory/records.ts'
import type { Passage } from '../../../common/memory/search.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { newestFirst } from '../db/times.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { passageFromSegment, segmentAt } from '../search/passages/segment-rows.ts'

const LINES_BEFORE = 2
const LINES_AFTER = 1

/** The lines in which each item was said first and last, as far as the passages lack them, so that an answer can cite them. */
export function itemSources(
  db: MemoryDb,
  items: readonly MemoryItem[],
  passages: readonly Passage[],
): Passage[] {
  const sources: Passage[] = []
  // Reads `sources` while it grows, so two items said at the same moment share one passage.
  const isShown = (said: Moment) => [...passages, ...sources].some(passage => isSaidIn(said, passage))
  for (const { evidence } of items) {
    const moments = evidence
      .flatMap(({ meetingId, meetingDate, startSec }) =>
        meetingId && startSec !== null ? { meetingId, meetingDate, startSec } : [],
      )
      .sort((a, b) => newestFirst(b.meetingDate, a.meetingDate))
    // Oldest comes first here, as the sort swaps its arguments. A lone moment is both first and
    // last; once added, it is skipped the second time.
    const [first, last] = [moments[0], moments.at(-1)]
    // what was said last may tell another day
    for (const said of moments.some(isShown) ? [last] : [first, last]) {
      if (!said || isShown(said)) continue
      const meeting = getMeetingRow(db, said.meetingId)
      const segment = meeting && !meeting.excluded && segmentAt(db, said.meetingId, said.startSec)
      if (segment)
        sources.push({
          ...passageFromSegment(db, segment, meeting, '', 0, ['item']),
          text: linesAround(segment.text, said.startSec),
          transcript: segment.text,
        })
    }
  }
  return sources
}

type Moment = Pick<EvidenceRef, 'meetingId' | 'startSec'>

const SAME_MOMENT_SEC = 0.001

export function isSaidIn(
  { meetingId, startSec }: Moment,
  passage: Pick<Passage, 'meetingId' | 'startSec' | 'endSec'>,
): boolean {
  return (
    passage.meetingId === meetingId &&
    startSec !== null &&
    startSec >= passage.startSec - SAME_MOMENT_SEC &&
    startSec <= passage.endSec + SAME_MOMENT_SEC
  )
}

export function linesAround(text: string, second: number, before = LINES_BEFORE): string {
  const at = spokenLines(text).findLastIndex(({ startSec }) => startSec <= second)
  return text
    .split('\n')
    .slice(Math.max(0, at - before), at + LINES_AFTER + 1)
    .join('\n')
}
