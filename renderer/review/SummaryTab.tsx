/*
 * Shows a meeting's summary and lets the user have it written or rewritten. The text comes in as a
 * prop, while progress and failure come from the `useSummaries` store under the meeting's id. The
 * bar shows a spinner, a heading with a button to regenerate, or an offer to generate, and the
 * text and any error follow beneath it.
 */
import { RefreshCw, Sparkles } from 'lucide-react'
import { isSummaryFinished, localizeSummaryJa, withoutTitle } from '../../common/summary/summary-text.ts'
import { Button } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { useSummaries } from '../store/summaries.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import styles from './SummaryTab.module.css'
import { rewriteSummary, writeSummary } from './summary-writing.ts'

interface SummaryTabProps {
  meetingId: string
  summary: string | null
}

export function SummaryTab({ meetingId, summary }: SummaryTabProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // May be undefined, hence the `?.` below. `writing` and `error` are read independently, so an
  // error can stand under an earlier summary that is still shown.
  const state = useSummaries(summaries => summaries[meetingId])
  // A summary that is null or unfinished counts as none: its text isn't drawn, and the button
  // calls `writeSummary` instead of `rewriteSummary`.
  const finished = isSummaryFinished(summary)
  // The title is taken off first, so `localizeSummaryJa` works on the text without it, and the
  // bar's heading stands alone.
  return (
    <section className={styles.summary}>
      <div className={styles.bar}>
        {state?.writing ? (
          <p role="status" className={styles.writing}>
            <Spinner />
            {t('review.generatingSummary')}
          </p>
        ) : finished ? (
          <>
            <h2 className={`${layout.label} ${layout.grow}`}>{t('review.aiSummary')}</h2>
            <Button variant="ghost" size="sm" onClick={() => void rewriteSummary(meetingId)}>
              <RefreshCw size={15} aria-hidden />
              {t('review.regenerate')}
            </Button>
          </>
        ) : (
          <div className={styles.empty}>
            <p>{t('review.noSummary')}</p>
            <Button onClick={() => void writeSummary(meetingId)}>
              <Sparkles size={16} aria-hidden />
              {t('review.generateSummary')}
            </Button>
          </div>
        )}
      </div>
      {finished && (
        <MarkdownView
          source={localizeSummaryJa(withoutTitle(summary), lang)}
          // the earlier summary can be read while the next one is written
          className={classNames(styles.text, state?.writing && layout.soft)}
        />
      )}
      {state?.error && <Message kind="error">{state.error}</Message>}
    </section>
  )
}
