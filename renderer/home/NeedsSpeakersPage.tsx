/*
 * Lists the meetings whose speakers still lack names and opens one for review at a click. The list
 * is fetched through the bridge when the page mounts, and the page draws from what came back. It
 * isn't asked for again while the page stays open.
 */
import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { pageClass } from '../kit/fields.ts'
import { BackIconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './NeedsSpeakers.module.css'

/** The meetings that the notes application can't link to anybody yet. */
export function NeedsSpeakersPage() {
  const t = useTranslate()
  // Just actions are taken from the store, so the page needn't follow its changes.
  const { setCurrentView, openMeetingReview } = useMeetingStore.getState()
  // Null shows the loading text, an empty list the "all set" message, and a filled one the
  // buttons. Null and empty must stay apart, or "all set" would appear before any answer.
  const meetings = useMeetingsWithoutNames()
  return (
    <div className={pageClass}>
      <header className={`${layout.fields} ${styles.header}`}>
        <BackIconButton label={t('common.back')} onClick={() => setCurrentView('home')} />
        <h1>{t('needsSpeakers.title')}</h1>
      </header>
      <p className={styles.text}>{t('needsSpeakers.desc')}</p>
      {!meetings && <p className={styles.text}>{t('common.loading')}</p>}
      {meetings?.length === 0 && (
        <>
          <h2 className={styles.allSet}>{t('needsSpeakers.allSet')}</h2>
          <p className={styles.text}>{t('needsSpeakers.allSetDesc')}</p>
        </>
      )}
      <ul className={styles.meetings}>
        {meetings?.map(({ id, title }) => (
          <li key={id}>
            <button
              type="button"
              className={`${layout.opener} ${styles.meeting}`}
              onClick={() => openMeetingReview(id, 'home')}
            >
              <span>{shownTitle(title)}</span>
              <span className={`${layout.end} ${layout.accent}`}>{t('needsSpeakers.renameSpeakers')}</span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  )
}

/** Null while they are being asked for. */
function useMeetingsWithoutNames(): Array<{ id: string; title: string }> | null {
  const [meetings, setMeetings] = useState<Array<{ id: string; title: string }> | null>(null)
  useEffect(() => {
    // A success without data counts as an empty list. A failure takes the store's list as it
    // stands at that moment, so the loading text ends in both cases.
    void resultOf(bridge()?.obsidian.getStatus()).then(result =>
      // without an answer, what the banner counted is better than "all set"
      setMeetings(
        result.success ? (result.data?.needsSpeakers ?? []) : useMeetingStore.getState().needsSpeakers,
      ),
    )
  }, [])
  return meetings
}
