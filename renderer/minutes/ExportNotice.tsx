/*
 * Shows the result of an export, for one meeting or an archive, as a small notice. It is rendered
 * into the document body, so the layout of the component that started the export doesn't confine
 * it. An error brings its own text; a saved file shows its path and a button to find it.
 */
import { CircleAlert, CircleCheck, X } from 'lucide-react'
import { createPortal } from 'react-dom'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './minutes.module.css'
import type { ExportOutcome } from './outcome.ts'

/** Says in the window's corner where the file went, or why there is none. */
export function ExportNotice({ outcome, onClose }: { outcome: ExportOutcome; onClose: () => void }) {
  const t = useTranslate()
  // TypeScript narrows the outcome through this constant, which works as long as the parameter is
  // never reassigned.
  const isError = 'error' in outcome
  const Icon = isError ? CircleAlert : CircleCheck
  // The alert role has screen readers announce a failure at once, while a status waits its turn.
  return createPortal(
    <div role={isError ? 'alert' : 'status'} className={styles.notice}>
      <Icon size={16} aria-hidden />
      <div>{isError ? t(outcome.error) : <SavedFile {...outcome} />}</div>
      <IconButton icon={X} label={t('minutes.close')} onClick={onClose} />
    </div>,
    document.body,
  )
}

function SavedFile({ path, counts }: Extract<ExportOutcome, { path: string }>) {
  const t = useTranslate()
  // One has its own text: 1 takes "bulkSavedOne", while 0 and 2 take "bulkSaved" with the number
  // filled in.
  const counted = (key: 'bulkSaved' | 'bulkSkipped', n: number) =>
    t(n === 1 ? `minutes.${key}One` : `minutes.${key}`, { n })
  // Without counts it was a single file, and the general text is used. Skipped meetings are
  // mentioned from one upwards. On macOS just the label differs, not the call behind it.
  return (
    <>
      <p>{counts ? counted('bulkSaved', counts.exported) : t('minutes.saved')}</p>
      {counts && counts.skipped > 0 && <p>{counted('bulkSkipped', counts.skipped)}</p>}
      <p className={styles.hint}>{path}</p>
      <Button
        size="sm"
        variant="secondary"
        onClick={() => void resultOf(bridge()?.minutes.showInFolder(path))}
      >
        {t(bridge()?.platform === 'darwin' ? 'minutes.showInFinder' : 'minutes.showInFolder')}
      </Button>
    </>
  )
}
