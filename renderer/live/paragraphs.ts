import type { Utterance } from '../../common/meeting.ts'
import { groupTranscriptParagraphs } from '../../common/transcript-paragraphs.ts'

export interface Paragraph {
  key: string
  lines: Utterance[]
  /** Goes on after a line that is being corrected: the speaker stands above it already. */
  continues: boolean
}

/**
 * The paragraphs of the transcript. One whose lines are the same as before is the same object, so that only what
 * changed is drawn. A line that is being corrected stands alone: whatever is said meanwhile, its editor stays.
 */
export function updateParagraphs(
  before: readonly Paragraph[],
  utterances: readonly Utterance[],
  editedId: string | null,
): Paragraph[] {
  const known = new Map(before.map(paragraph => [paragraph.key, paragraph]))
  return groupTranscriptParagraphs(utterances.filter(line => line.text.trim()))
    .flatMap(lines => around(lines, editedId))
    .map(paragraph => {
      const same = known.get(paragraph.key)
      return same && isSame(same, paragraph) ? same : paragraph
    })
}

function around(lines: Utterance[], editedId: string | null): Paragraph[] {
  const at = editedId === null ? -1 : lines.findIndex(line => line.is_final && line.id === editedId)
  const parts = at < 0 ? [lines] : [lines.slice(0, at), lines.slice(at, at + 1), lines.slice(at + 1)]
  return parts
    .filter(part => part.length > 0)
    .map((part, i) => ({ key: part[0]?.id ?? '', lines: part, continues: i > 0 }))
}

function isSame(a: Paragraph, b: Paragraph): boolean {
  return (
    a.continues === b.continues &&
    a.lines.length === b.lines.length &&
    a.lines.every((line, i) => line === b.lines[i])
  )
}
