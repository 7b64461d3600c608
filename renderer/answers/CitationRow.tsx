import { type Citation, citationTarget } from '../../common/answers/citations.ts'
import { classNames } from '../kit/class-names.ts'
import { type AppView, useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './CitationRow.module.css'
import { citationTooltip } from './passage-preview.ts'

interface Opening {
  /** Where the review page's back button leads. */
  origin: AppView
  /** With it, a click doesn't leave the page. */
  onPreview?: (citation: Citation) => void
}

function CitationChip({
  citation,
  origin,
  onPreview,
  className,
}: Opening & { citation: Citation; className?: string }) {
  const { lang } = useLanguage()
  return (
    <button
      type="button"
      className={classNames(styles.chip, className)}
      title={citationTooltip(citation, lang)}
      onClick={() =>
        onPreview
          ? onPreview(citation)
          : useMeetingStore.getState().openReviewAt(citationTarget(citation), origin)
      }
    >
      <span className={styles.key}>{citation.key}</span>
      <span className={styles.title}>{shownTitle(citation.meetingTitle)}</span>
      <span className={styles.date}>{formatShortDate(citation.meetingDate, lang)}</span>
    </button>
  )
}

/** The sources under an answer: first those whose keys are in `order`, then the rest. */
export function CitationRow({
  citations,
  order = [],
  ...opening
}: Opening & { citations: readonly Citation[]; order?: readonly string[] }) {
  if (citations.length === 0) return null
  const place = ({ key }: Citation) => (order.includes(key) ? order.indexOf(key) : order.length)
  return (
    <div className={styles.row}>
      {citations
        .toSorted((a, b) => place(a) - place(b))
        .map(citation => (
          <CitationChip key={citation.key} citation={citation} {...opening} />
        ))}
    </div>
  )
}
