/*
 * Lets the user paste a share link and takes the meeting behind it into their own. While closed it
 * shows the caller's trigger or a default button; opening it swaps in a small form that holds the
 * link and the error, so each opening starts empty. Submitting goes through `openSharedMeeting`,
 * which imports the meeting, reloads the list and opens the review page. Success ends in a toast
 * and closes the form, while a failure leaves the link in place and shows the reason.
 */
import { Link, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { Button } from '../kit/Button.tsx'
import { useBusy } from '../kit/busy.ts'
import { classNames } from '../kit/class-names.ts'
import { Form } from '../kit/Form.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { Spinner } from '../kit/Spinner.tsx'
import { TextField } from '../kit/TextField.tsx'
import { showToast } from '../kit/toast.ts'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import styles from './AddSharedMeeting.module.css'
import { openSharedMeeting } from './shared-meeting.ts'

const CLOSES_ITSELF_MS = 10_000

/** Takes a pasted share link. `trigger` draws the closed box; without it there is a button. */
export function AddSharedMeeting({ trigger }: { trigger?: (open: () => void) => ReactNode }) {
  const t = useTranslate()
  const [open, setOpen] = useState(false)
  if (open) return <OpenBox onClose={() => setOpen(false)} />
  if (trigger) return trigger(() => setOpen(true))
  return (
    <Button variant="secondary" onClick={() => setOpen(true)}>
      <Link size={16} />
      {t('sidebar.addShared')}
    </Button>
  )
}

function OpenBox({ onClose }: { onClose: () => void }) {
  const t = useTranslate()
  const [link, setLink] = useState('')
  const [error, setError] = useState('')
  const [busy, run] = useBusy()

  // Typing, a new error or the end of an import starts the ten seconds afresh, because the cleanup
  // drops the old timer first. No timer runs during an import, so the box does not vanish before
  // the outcome is known.
  useEffect(() => {
    if (busy) return
    const timer = setTimeout(onClose, CLOSES_ITSELF_MS)
    return () => clearTimeout(timer)
  }, [link, error, busy])

  const importMeeting = async () => {
    // The same condition as on the submit button, for a submission that does not come through it.
    // A link of spaces alone counts as empty.
    if (!link.trim() || busy) return
    setError('')
    const result = await run(openSharedMeeting(link))
    // The box stays open here, so the user can correct the link; the general text stands in when
    // the failure names no reason.
    if (!result.success) return setError(failureReason(result) || t('failures.importShared'))
    const { alreadyImported, attribution } = result.data
    const { self, linked, created } = attribution
    // The three counts are told only for a fresh import.
    showToast(
      alreadyImported ? t('sharedImport.already') : t('sharedImport.imported', { self, linked, created }),
      'success',
    )
    onClose()
  }

  return (
    <Form className={styles.box} onSubmit={importMeeting} onCancel={onClose}>
      <TextField
        autoFocus
        label={t('sidebar.addSharedHint')}
        placeholder={t('sidebar.addSharedPlaceholder', { webBase: bridge()?.webBase ?? '' })}
        value={link}
        onChange={setLink}
      />
      <p role="status" className={classNames(layout.status, error && layout.danger)}>
        {busy && <Spinner size={12} />}
        {busy ? t('sidebar.importing') : error || t('sidebar.addSharedHint')}
      </p>
      <div className={layout.between}>
        <Button type="submit" size="sm" disabled={busy || !link.trim()}>
          {t('sidebar.addShared')}
        </Button>
        <IconButton icon={X} label={t('common.cancel')} disabled={busy} onClick={onClose} />
      </div>
    </Form>
  )
}
