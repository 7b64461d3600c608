/*
 * Renders a row of suggested questions above two fixed buttons, all of which hand a text to
 * `onAsk`. Suggestions, flags and the refresh function come in through the `coaching` prop, so the
 * component holds no state of its own. While `suggestions` is null, the row shows placeholders
 * during a request and nothing otherwise. An empty array leaves the row empty even while loading,
 * since `??` falls through only on null or undefined.
 */
import { Lightbulb, RefreshCw } from 'lucide-react'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { Spinner } from '../../kit/Spinner.tsx'
import { useTranslate } from '../../texts/language.tsx'
import styles from './CoachingChips.module.css'
import type { Coaching } from './use-coaching.ts'

/**
 * Pixel widths that also serve as React keys, so no two may be equal.
 */
const PLACEHOLDER_WIDTHS = [110, 134, 158]

export function CoachingChips({
  coaching,
  onAsk,
}: {
  coaching: Coaching
  /**
   * Gets a suggestion as it stands, but for the fixed buttons the translated prompt, not the label
   * on the button.
   */
  onAsk: (question: string) => void
}) {
  const t = useTranslate()
  const { suggestions, loading, dimmed, refresh } = coaching
  return (
    <section className={styles.coaching} aria-label={t('chat.whatYouCouldSay')}>
      <header>
        <Lightbulb size={14} aria-hidden />
        <h3>{t('chat.whatYouCouldSay')}</h3>
        <Button
          variant="ghost"
          size="iconSm"
          title={t('chat.refresh')}
          aria-label={t('chat.refresh')}
          disabled={loading}
          onClick={refresh}
        >
          {loading ? <Spinner size={14} /> : <RefreshCw size={14} aria-hidden />}
        </Button>
      </header>
      <div className={`${layout.chips} ${styles.row}`} data-dimmed={dimmed || undefined}>
        {suggestions?.map(text => (
          <Chip key={text} tone="accent" title={text} onClick={() => onAsk(text)}>
            {text}
          </Chip>
        )) ??
          (loading ? PLACEHOLDER_WIDTHS : []).map(width => (
            <span key={width} className={styles.placeholder} style={{ width }} />
          ))}
      </div>
      <div className={`${layout.chips} ${styles.row}`}>
        <Button variant="secondary" size="xs" onClick={() => onAsk(t('chat.whatShouldISayPrompt'))}>
          {t('chat.whatShouldISay')}
        </Button>
        <Button variant="secondary" size="xs" onClick={() => onAsk(t('chat.whatDidIMissPrompt'))}>
          {t('chat.whatDidIMiss')}
        </Button>
      </div>
    </section>
  )
}
