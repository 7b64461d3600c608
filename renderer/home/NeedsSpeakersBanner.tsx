/*
 * Shows how many meetings still need speaker names and leads to their page. The count comes from
 * the meeting store, which is asked to refresh when the banner mounts and whenever the view
 * changes. It shows nothing at a count of zero or once dismissed.
 */
import { UserRoundPen, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './NeedsSpeakers.module.css'

/** A live meeting takes the banner off the screen; it must not undo the user's wish. */
let dismissedBefore = false

export function NeedsSpeakersBanner() {
  const t = useTranslate()
  const count = useMeetingStore(store => store.needsSpeakers.length)
  const view = useMeetingStore(store => store.currentView)
  useEffect(() => void useMeetingStore.getState().refreshNeedsSpeakers(), [view])
  // The module variable outlives the component but draws nothing; the state draws but is lost on
  // unmounting. Dismissing must therefore set both.
  const [dismissed, setDismissed] = useState(dismissedBefore)
  if (dismissed || count === 0) return null
  return (
    <div className={styles.banner}>
      <button
        type="button"
        className={styles.review}
        onClick={() => useMeetingStore.getState().setCurrentView('needs-speakers')}
      >
        <UserRoundPen size={16} strokeWidth={1.75} aria-hidden />
        {(count === 1 ? t('banners.obsidianNeedsOne') : t('banners.obsidianNeeds', { n: count })) +
          t('banners.obsidianClick')}
      </button>
      <button
        type="button"
        className={styles.dismiss}
        title={t('banners.dismiss')}
        aria-label={t('banners.dismiss')}
        onClick={() => {
          dismissedBefore = true
          setDismissed(true)
        }}
      >
        <X size={15} />
      </button>
    </div>
  )
}
