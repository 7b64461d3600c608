import { spokenLines } from '../../../common/answers/cited-line.ts'
import type { EvidenceRef, MemoryItem } from '../../../common/memory/records.ts'
import type { Passage } from '../../../common/memory/search.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { newestFirst } from '../db/times.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { passageFromSegment, segmentAt } from '../search/passages/segment-rows.ts'

const LINES_BEFORE = 2
const LINES_AFTER = 1

/** For each item that no passage shows being said: the lines in which it first was, so that an answer can cite them. */
export function itemSources(
  db: MemoryDb,
  items: readonly MemoryItem[],
  passages: readonly Passage[],
): Passage[] {
  const sources: Passage[] = []
  for (const { evidence } of items) {
    const moments = evidence
      .flatMap(({ meetingId, meetingDate, startSec }) =>
        meetingId && startSec !== null ? { meetingId, meetingDate, startSec } : [],
      )
      .sort((a, b) => newestFirst(b.meetingDate, a.meetingDate))
    const [said] = moments
    const isShown = moments.some(moment =>
      [...passages, ...sources].some(passage => isSaidIn(moment, passage)),
    )
    if (!said || isShown) continue
    const meeting = getMeetingRow(db, said.meetingId)
    const segment = meeting && !meeting.excluded ? segmentAt(db, said.meetingId, said.startSec) : undefined
    if (segment)
      sources.push({
        ...passageFromSegment(db, segment, meeting, '', 0, ['item']),
        text: linesAround(segment.text, said.startSec),
        transcript: segment.text,
      })
  }
  return sources
}

const SAME_MOMENT_SEC = 0.001

export function isSaidIn(
  { meetingId, startSec }: Pick<EvidenceRef, 'meetingId' | 'startSec'>,
  passage: Pick<Passage, 'meetingId' | 'startSec' | 'endSec'>,
): boolean {
  return (
    passage.meetingId === meetingId &&
    startSec !== null &&
    startSec >= passage.startSec - SAME_MOMENT_SEC &&
    startSec <= passage.endSec + SAME_MOMENT_SEC
  )
}

function linesAround(text: string, second: number): string {
  const at = spokenLines(text).findLastIndex(({ startSec }) => startSec <= second)
  return text
    .split('\n')
    .slice(Math.max(0, at - LINES_BEFORE), at + LINES_AFTER + 1)
    .join('\n')
}
