import { memo } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import type { Passage } from './passages.ts'
import { TranscriptParagraph } from './TranscriptParagraph.tsx'

interface TranscriptPassageProps {
  passage: Passage
  /** The Tab key stops at the newest paragraph only; the arrow keys lead through all. */
  isNewest: boolean
  showTranslation: boolean
  /** The line that is being corrected, when it is one of these. */
  edited: Utterance | null
  onEdit: (id: string) => void
  onEditEnd: (id: string) => void
}

export const TranscriptPassage = memo(function TranscriptPassage({
  passage: { paragraphs },
  isNewest,
  edited,
  ...rest
}: TranscriptPassageProps) {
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
