/*
 * Shows one of four faces of the same progress value: nothing, a running count, a list of failures
 * or a closing message. The main process is the source of that value: it is asked once when the
 * banner mounts, and pushes later changes through `onMigration`. Dismissing only empties the local
 * state, so the next pushed progress brings the banner back. The failures part fetches its own
 * details and turns meeting ids into titles with the meeting store.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { MigrationFailure, MigrationProgress } from '../../bridge/e2ee.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { useBusy } from '../kit/busy.ts'
import { classNames } from '../kit/class-names.ts'
import { Spinner } from '../kit/Spinner.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './EncryptionMigrationBanner.module.css'
import { useEncryptionStore } from './encryption-store.ts'

/** How the sealing of the cloud meetings from before the encryption goes on. */
export function EncryptionMigrationBanner() {
  const t = useTranslate()
  const isStandard = useEncryptionStore(store => store.status?.mode === 'standard')
  const [progress, setProgress] = useState<MigrationProgress | null>(null)

  // Asking once covers a migration that began or ended before this component mounted; the
  // subscription covers what comes after. A failed answer leaves `progress` at null, and so shows
  // nothing until an event arrives. What `onMigration` returns is handed to React as the cleanup.
  useEffect(() => {
    void resultOf(bridge()?.e2ee.migrationStatus()).then(result => {
      if (result.success) setProgress(result.data ?? null)
    })
    return bridge()?.e2ee.onMigration(setProgress)
  }, [])

  if (!progress) return null
  const { running, total, done, failed, completedAt } = progress
  const dismiss = () => setProgress(null)
  // Running comes before failures: with total 10, done 4 and failed 1 the count "4 of 10" stays
  // up, and the failure shows only once `running` is false.
  if (running) {
    return (
      <div role="status" className={styles.banner}>
        <div className={styles.line}>
          <Spinner />
          <p>{t('e2ee.migrating', { done, total })}</p>
        </div>
      </div>
    )
  }
  if (failed > 0) return <Failures failed={failed} onDismiss={dismiss} />
  // A finished run over no meetings has nothing to tell, so total 0 stays silent even with
  // `completedAt` set.
  if (!completedAt || total === 0) return null
  return (
    <div role="status" className={styles.banner}>
      <div className={styles.line}>
        <CircleCheck size={16} aria-hidden />
        <p>{t(isStandard ? 'keyModes.stdMigrationDone' : 'e2ee.migrationDone')}</p>
        <Button type="button" variant="ghost" size="xs" onClick={dismiss}>
          {t('e2ee.dismiss')}
        </Button>
      </div>
    </div>
  )
}

function Failures({ failed, onDismiss }: { failed: number; onDismiss: () => void }) {
  const t = useTranslate()
  const meetings = useMeetingStore(store => store.meetings)
  const [details, setDetails] = useState<MigrationFailure[]>([])
  const [open, setOpen] = useState(false)
  const [retrying, run] = useBusy()

  const loadDetails = async () => {
    const result = await resultOf(bridge()?.e2ee.failedDetails())
    // A failed request keeps the list already loaded instead of emptying it.
    if (result.success) setDetails(result.data ?? [])
  }
  // A changed count means the list is out of date, so it is loaded again. `void` keeps the promise
  // from being returned, since React takes an effect's return value for a cleanup function.
  useEffect(() => void loadDetails(), [failed])

  // The details are read again after the retry, because the same number of failures would not
  // trigger the effect above although the meetings or reasons may differ.
  const retry = () => run(resultOf(bridge()?.e2ee.migrate()).then(loadDetails))
  return (
    <div className={classNames(styles.banner, styles.trouble)}>
      <div className={styles.line}>
        <TriangleAlert size={16} aria-hidden />
        <p role="status">{t('e2ee.migrationFailed', { n: failed })}</p>
        <div className={styles.buttons}>
          <Button type="button" variant="secondary" size="xs" disabled={retrying} onClick={retry}>
            {t(retrying ? 'e2ee.retrying' : 'e2ee.retryNow')}
          </Button>
          <Button type="button" variant="ghost" size="xs" aria-expanded={open} onClick={() => setOpen(!open)}>
            {t(open ? 'e2ee.hideDetails' : 'e2ee.showDetails')}
          </Button>
          <Button type="button" variant="ghost" size="xs" onClick={onDismiss}>
            {t('e2ee.dismiss')}
          </Button>
        </div>
      </div>
      {open && (
        <section className={styles.failures}>
          <h2>{t('e2ee.failedListTitle')}</h2>
          {details.length === 0 && <p>{t('e2ee.noFailureDetails')}</p>}
          <ul>
            {details.map(({ meetingId, error }) => (
              <li key={meetingId}>
                {meetings.find(meeting => meeting.id === meetingId)?.title ?? meetingId}
                <span>{error}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  )
}
