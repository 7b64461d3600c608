/*
 * Shows the user's dictation figures in a card, read over the bridge and read again whenever the
 * history changes.
 */
import { useBridgeQuery } from '../../bridge/query.ts'
import { Card } from '../../kit/Card.tsx'
import { classNames } from '../../kit/class-names.ts'
import layout from '../../kit/layout.module.css'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import styles from './DictationPage.module.css'

/**
 * Pairs a field of the stats with the text key of its caption; the order here is the order on the
 * card.
 */
const FIGURES = [
  ['totalWords', 'statWords'],
  ['wpm', 'statWpm'],
  ['streakDays', 'statStreak'],
] as const

export function DictationStats() {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Until the stats arrive, or if they don't, each figure shows as 0.
  const { data } = useBridgeQuery(
    ['dictation', 'history', 'stats'],
    pellwyn => pellwyn.dictation.history.stats(),
    {
      // Without this, the card would keep its old figures while new dictations come in.
      refetchOn: (pellwyn, refetch) => [pellwyn.dictation.history.onChanged(refetch)],
    },
  )
  return (
    <Card className={classNames(layout.stack, styles.stats)}>
      <h2 className={layout.heading}>{t('dictation.page.statsTitle')}</h2>
      {FIGURES.map(([figure, label]) => (
        <p key={figure} className={layout.soft}>
          <strong>{(data?.[figure] ?? 0).toLocaleString(lang)}</strong>
          {t(`dictation.page.${label}`)}
        </p>
      ))}
      <p className={layout.small}>{t('dictation.page.statsNote')}</p>
    </Card>
  )
}
