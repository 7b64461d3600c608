/*
 * Shows four figures about a contact as a definition list: the first and last meeting, the number
 * of meetings and the strength of the connection. All of them arrive computed in the insights;
 * here they are only turned into text.
 */
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatRelativeDay } from '../../texts/relative-day.ts'
import type { ContactInsights } from '../model/insights.ts'
import type { TimelineEntry } from '../model/timeline.ts'
import styles from './PersonPage.module.css'

/**
 * The const assertion keeps the literal text keys, which a plain string type would lose.
 */
const strengthTexts = {
  strong: 'person.strengthStrong',
  warm: 'person.strengthWarm',
  new: 'person.strengthNew',
} as const

export function PersonStats({ insights }: { insights: ContactInsights }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // A contact without a meeting has null here and gets the unknown-date text.
  const day = (entry: TimelineEntry | null) =>
    entry ? formatRelativeDay(entry.meeting.date, lang, t) : t('person.unknownDate')
  return (
    <dl className={styles.stats}>
      <StatTile label={t('person.firstMet')} value={day(insights.firstMet)} />
      <StatTile label={t('person.lastMet')} value={day(insights.lastMet)} />
      <StatTile label={t('person.meetings')} value={String(insights.meetingCount)} />
      <StatTile
        label={t('person.connectionStrength')}
        value={t(strengthTexts[insights.connectionStrength.level])}
      />
    </dl>
  )
}

function StatTile({ label, value }: { label: string; value: string }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{value}</dd>
    </div>
  )
}
