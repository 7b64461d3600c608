/*
 * Draws the paragraphs of one passage and narrows what holds for the whole passage down to each of
 * them. The tab stop goes to the last paragraph of the newest passage, and the edited line only to
 * its own paragraph.
 */
import { memo } from 'react'
import type { Passage } from './passages.ts'
import { TranscriptParagraph, type TranscriptParagraphProps } from './TranscriptParagraph.tsx'

interface TranscriptPassageProps extends Omit<TranscriptParagraphProps, 'paragraph' | 'isTabStop'> {
  passage: Passage
  /** The Tab key stops at the newest paragraph only; the arrow keys lead through all. */
  isNewest: boolean
}

export const TranscriptPassage = memo(function TranscriptPassage({
  passage: { paragraphs },
  isNewest,
  edited,
  ...rest
}: TranscriptPassageProps) {
  // The first line is enough to compare, since a line being corrected has a paragraph to itself.
  // The others get null, so memo can skip them when editing starts or ends elsewhere.
  return paragraphs.map((paragraph, i) => (
    <TranscriptParagraph
      key={paragraph.key}
      paragraph={paragraph}
      isTabStop={isNewest && i === paragraphs.length - 1}
      edited={paragraph.lines[0]?.id === edited?.id ? edited : null}
      {...rest}
    />
  ))
})
