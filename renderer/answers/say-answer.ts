import { withoutPassageKeys } from '../../common/answers/citations.ts'
import { noteMarkdownToPlainText } from '../../common/notes/note-text.ts'
import { LINE_CITATION } from './cited-lines.ts'

declare global {
  interface Document {
    /** Older browsers lack it. */
    ariaNotify?: (text: string) => void
  }
}

/** Has a screen reader say a whole answer. As a live region, it would say each piece that streams in, and old answers. */
export function sayAnswer(answer: string): void {
  const text = withoutPassageKeys(answer).replaceAll(new RegExp(` ?${LINE_CITATION.source}`, 'g'), '')
  document.ariaNotify?.(noteMarkdownToPlainText(text))
}
