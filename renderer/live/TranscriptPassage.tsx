import { memo } from 'react'
import type { Utterance } from '../../common/meeting.ts'
import { Nearby } from '../kit/Nearby.tsx'
import type { Passage } from './passages.ts'
import { TranscriptParagraph } from './TranscriptParagraph.tsx'

const USUAL_PARAGRAPH_HEIGHT = 56

interface TranscriptPassageProps {
  passage: Passage
  /** Drawn wherever it is. */
  wanted: boolean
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
  wanted,
  isNewest,
  edited,
  ...rest
}: TranscriptPassageProps) {
  return (
    <Nearby wanted={wanted || edited !== null} guessedHeight={paragraphs.length * USUAL_PARAGRAPH_HEIGHT}>
      {() =>
        paragraphs.map((paragraph, i) => (
          <TranscriptParagraph
            key={paragraph.key}
            paragraph={paragraph}
            isTabStop={isNewest && i === paragraphs.length - 1}
            edited={paragraph.lines[0]?.id === edited?.id ? edited : null}
            {...rest}
          />
        ))
      }
    </Nearby>
  )
})
