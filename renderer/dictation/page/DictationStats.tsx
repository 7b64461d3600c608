import { useBridgeQuery } from '../../bridge/query.ts'
import { Card } from '../../kit/Card.tsx'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import styles from './DictationPage.module.css'

const FIGURES = [
  ['totalWords', 'statWords'],
  ['wpm', 'statWpm'],
  ['streakDays', 'statStreak'],
] as const

export function DictationStats() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const { data } = useBridgeQuery(
    ['dictation', 'history', 'stats'],
    pellwyn => pellwyn.dictation.history.stats(),
    {
      refetchOn: (pellwyn, refetch) => [pellwyn.dictation.history.onChanged(refetch)],
    },
  )
  return (
    <Card className={styles.stats}>
      <h2>{t('dictation.page.statsTitle')}</h2>
      {FIGURES.map(([figure, label]) => (
        <p key={figure} className={styles.note}>
          <strong>{(data?.[figure] ?? 0).toLocaleString(lang)}</strong>
          {t(`dictation.page.${label}`)}
        </p>
      ))}
      <p className={styles.small}>{t('dictation.page.statsNote')}</p>
    </Card>
  )
}
