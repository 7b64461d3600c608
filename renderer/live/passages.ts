import type { Utterance } from '../../common/meeting.ts'
import { groupTranscriptParagraphs } from '../../common/transcript/transcript-paragraphs.ts'

export interface Paragraph {
  key: string
  lines: Utterance[]
  /** Goes on after a line that is being corrected: the speaker stands above it already. */
  continues: boolean
}

/** Half a minute of the meeting: what is drawn, measured and kept as one. */
export interface Passage {
  key: number
  paragraphs: Paragraph[]
}

const PASSAGE_SECONDS = 30

/**
 * The transcript as it is drawn. What is the same as before is the same object, so that a new line draws only itself.
 * A line that is being corrected stands alone: whatever is said meanwhile, its editor stays. `isNamed` tells of what is
 * still being said whether the user named its speaker.
 */
export function updatePassages(
  before: readonly Passage[],
  utterances: readonly Utterance[],
  editedId: string | null,
  isNamed: (line: Utterance) => boolean = () => false,
): Passage[] {
  const passages: Passage[] = []
  const spoken = groupTranscriptParagraphs(utterances.filter(line => line.text.trim()))
  for (const lines of spoken.flatMap(lines => cutBefore(lines, isNamed))) {
    for (const paragraph of aroundEditedLine(lines, editedId)) {
      // by time and not by number: a line that comes late moves none of the others
      const key = Math.floor((paragraph.lines[0]?.start ?? 0) / PASSAGE_SECONDS)
      if (passages.at(-1)?.key !== key) passages.push({ key, paragraphs: [] })
      passages.at(-1)?.paragraphs.push(paragraph)
    }
  }
  const earlier = new Map(before.map(passage => [passage.key, passage]))
  return passages.map(passage => keepSame(earlier.get(passage.key), passage))
}

function cutBefore(lines: Utterance[], isFirst: (line: Utterance) => boolean): Utterance[][] {
  const parts: Utterance[][] = []
  for (const line of lines) {
    if (parts.length === 0 || isFirst(line)) parts.push([])
    parts.at(-1)!.push(line)
  }
  return parts
}

function aroundEditedLine(lines: Utterance[], editedId: string | null): Paragraph[] {
  const at = editedId === null ? -1 : lines.findIndex(line => line.is_final && line.id === editedId)
  const parts = at < 0 ? [lines] : [lines.slice(0, at), lines.slice(at, at + 1), lines.slice(at + 1)]
  return parts
    .filter(part => part.length > 0)
    .map((part, i) => ({ key: part[0]?.id ?? '', lines: part, continues: i > 0 }))
}

function keepSame(before: Passage | undefined, passage: Passage): Passage {
  if (!before) return passage
  const earlier = new Map(before.paragraphs.map(paragraph => [paragraph.key, paragraph]))
  const paragraphs = passage.paragraphs.map(paragraph => {
    const same = earlier.get(paragraph.key)
    return same?.continues === paragraph.continues && isSameList(same.lines, paragraph.lines)
      ? same
      : paragraph
  })
  return isSameList(before.paragraphs, paragraphs) ? before : { key: passage.key, paragraphs }
}

function isSameList<Item>(a: readonly Item[], b: readonly Item[]): boolean {
  return a.length === b.length && a.every((item, i) => item === b[i])
}
