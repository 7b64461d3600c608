import { formatDuration } from '../../common/clock.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { pageClass } from '../kit/fields.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import styles from './HomeScreen.module.css'

/** The account's meetings, those of today apart. */
export function HomeScreen() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const meetings = useMeetingStore(store => store.meetings)
  const locale = lang === 'ja' ? 'ja-JP' : 'en-GB'
  const today = new Date().toDateString()
  const isToday = (meeting: MeetingIndexEntry) => new Date(meeting.date).toDateString() === today
  const groups = [
    { title: t('home.today'), rows: meetings.filter(isToday) },
    { title: t('home.earlier'), rows: meetings.filter(meeting => !isToday(meeting)) },
  ].filter(group => group.rows.length > 0)

  return (
    <div className={pageClass}>
      <h1 className={styles.title}>
        {new Date().toLocaleDateString(locale, { weekday: 'long', day: 'numeric', month: 'long' })}
      </h1>
      {groups.length === 0 && <p className={styles.empty}>{t('home.emptyHistory')}</p>}
      {groups.map(({ title, rows }) => (
        <section key={title} className={styles.group}>
          <h2 className={styles.heading}>{title}</h2>
          <ul>
            {rows.map(meeting => (
              <li key={meeting.id} className={styles.row}>
                <span className={styles.name}>{meeting.title || t('listItem.untitled')}</span>
                <span className={styles.people}>{meeting.participants.join(', ')}</span>
                <time dateTime={meeting.date}>
                  {new Date(meeting.date).toLocaleString(
                    locale,
                    isToday(meeting)
                      ? { hour: '2-digit', minute: '2-digit' }
                      : { day: 'numeric', month: 'short' },
                  )}
                </time>
                <span>{formatDuration(meeting.duration_seconds)}</span>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  )
}
