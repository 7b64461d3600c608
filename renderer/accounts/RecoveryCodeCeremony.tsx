/*
 * Puts a recovery code on screen with two ways to keep it, as a file or on the clipboard. One of
 * them has to succeed before the checkbox can be ticked, and the tick in turn enables the confirm
 * button. The component never stores or clears the code: the caller owns it and decides in
 * `onConfirm` what follows.
 */
import { Check, Copy, Download } from 'lucide-react'
import { useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { usePassing } from '../kit/passing.ts'
import { showToast } from '../kit/toast.ts'
import { useTranslate } from '../texts/language.tsx'
import { refusalText } from '../texts/refusal.ts'
import styles from './RecoveryCodeCeremony.module.css'

const COPIED_SHOWN_MS = 1500

interface RecoveryCodeCeremonyProps {
  code: string
  onConfirm: () => void
  /**
   * Without this there is no cancel button, as in the encryption gate, where confirming is the one
   * way on that the dialog offers.
   */
  onCancel?: () => void
  title?: string
  body?: string
}

/** Shows a recovery code, which nobody can show again, and lets go only when it has been saved. */
export function RecoveryCodeCeremony({ code, onConfirm, onCancel, title, body }: RecoveryCodeCeremonyProps) {
  const t = useTranslate()
  const [downloaded, setDownloaded] = useState(false)
  // Kept apart from `justCopied`, which only changes the button's icon and label. This one is
  // never set back, so the checkbox stays usable after the "copied" sign has gone.
  const [wasCopied, setWasCopied] = useState(false)
  const [justCopied, setJustCopied] = usePassing<true>(COPIED_SHOWN_MS)
  const [ticked, setTicked] = useState(false)

  const download = async () => {
    const text = `${t('e2ee.rcFileHeading')}\n\n${code}\n\n${t('e2ee.rcFileNote')}\n`
    const result = await resultOf(bridge()?.e2ee.saveRecoveryFile(text))
    // Three outcomes: a failure shows a toast, a success with data counts as saved, and a success
    // without data changes nothing, so the checkbox stays locked unless the code was copied.
    if (!result.success) showToast(refusalText('failures.save', result), 'error')
    else if (result.data) setDownloaded(true)
  }
  const copy = () => {
    // without a clipboard there is still the download
    navigator.clipboard.writeText(code).then(
      () => {
        setWasCopied(true)
        setJustCopied(true)
      },
      () => {},
    )
  }

  return (
    <ModalDialog
      open
      title={title ?? t('e2ee.rcTitle')}
      description={body ?? t('e2ee.rcBody')}
      backdropClassName={styles.backdrop}
    >
      <code className={styles.code}>{code}</code>
      <div className={styles.buttons}>
        <Button type="button" variant="secondary" onClick={() => void download()}>
          {downloaded ? <Check size={16} aria-hidden /> : <Download size={16} aria-hidden />}
          {t(downloaded ? 'e2ee.rcDownloaded' : 'e2ee.rcDownload')}
        </Button>
        <Button type="button" variant="secondary" onClick={copy}>
          {justCopied ? <Check size={16} aria-hidden /> : <Copy size={16} aria-hidden />}
          {t(justCopied ? 'e2ee.rcCopied' : 'e2ee.rcCopy')}
        </Button>
      </div>
      <label className={styles.tick}>
        <input
          type="checkbox"
          disabled={!downloaded && !wasCopied}
          checked={ticked}
          onChange={event => setTicked(event.target.checked)}
        />
        {t('e2ee.rcCheckbox')}
      </label>
      <Button type="button" disabled={!ticked} onClick={onConfirm}>
        {t('e2ee.rcConfirm')}
      </Button>
      {onCancel && (
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          {t('keyModes.zaCancel')}
        </Button>
      )}
    </ModalDialog>
  )
}
