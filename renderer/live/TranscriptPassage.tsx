import { memo, type ReactNode } from 'react'
import type { Passage } from './passages.ts'
import { TranscriptParagraph } from './TranscriptParagraph.tsx'
import styles from './TranscriptPassage.module.css'

const USUAL_PARAGRAPH_HEIGHT = 56

interface TranscriptPassageProps {
  passage: Passage
  /** False while it only holds its place. */
  isDrawn: boolean
  showTranslation: boolean
  onEditLine: (id: string) => void
  editedId: string | null
  /** Takes the place of the edited line. */
  editor: ReactNode
  /** The Tab key stops at the newest paragraph only; the arrow keys lead through all. */
  isNewest: boolean
}

export const TranscriptPassage = memo(function TranscriptPassage({
  passage: { paragraphs },
  isDrawn,
  showTranslation,
  onEditLine,
  editedId,
  editor,
  isNewest,
}: TranscriptPassageProps) {
  return (
    <div
      className={styles.passage}
      style={{
        contentVisibility: isDrawn ? 'auto' : 'hidden',
        containIntrinsicHeight: `auto ${paragraphs.length * USUAL_PARAGRAPH_HEIGHT}px`,
      }}
    >
      {isDrawn &&
        paragraphs.map((paragraph, i) => (
          <TranscriptParagraph
            key={paragraph.key}
            paragraph={paragraph}
            showTranslation={showTranslation}
            onEditLine={onEditLine}
            editor={editedId !== null && paragraph.lines[0]?.id === editedId ? editor : null}
            isTabStop={isNewest && i === paragraphs.length - 1}
          />
        ))}
    </div>
  )
})
