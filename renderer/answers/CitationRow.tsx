/*
 * Draws one button per citation, with its key, title and date. A click goes to onOpen, which by
 * default opens the cited place through the meeting store. Sorting makes a copy, so the caller's
 * array keeps its order.
 */
import { type Citation, citationTarget } from '../../common/answers/citations.ts'
import layout from '../kit/layout.module.css'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './CitationRow.module.css'
import { citationTooltip } from './passage-preview.ts'

/** The sources under an answer: first those whose keys are in `order`, then the rest. */
export function CitationRow({
  citations,
  order,
  onOpen = citation => useMeetingStore.getState().openReviewAt(citationTarget(citation)),
}: {
  citations: readonly Citation[]
  order: readonly string[]
  onOpen?: (citation: Citation) => void
}) {
  const { lang } = useLanguage()
  // Stays below useLanguage, since React needs the same hooks in every render.
  if (citations.length === 0) return null
  // A key that isn't in order gets order.length, one past the last index. With order S2, S1, the
  // places are 0 for S2, 1 for S1 and 2 for N1. The sort is stable, so unlisted citations keep
  // their order among themselves.
  const place = ({ key }: Citation) => (order.includes(key) ? order.indexOf(key) : order.length)
  return (
    <div className={layout.chips}>
      {citations
        .toSorted((a, b) => place(a) - place(b))
        .map(citation => (
          <button
            key={citation.key}
            type="button"
            className={styles.chip}
            title={citationTooltip(citation, lang)}
            onClick={() => onOpen(citation)}
          >
            <span className={styles.key}>{citation.key}</span>
            <span dir="auto" className={styles.title}>
              {shownTitle(citation.meetingTitle)}
            </span>
            <span className={styles.date}>{formatShortDate(citation.meetingDate, lang)}</span>
          </button>
        ))}
    </div>
  )
}
