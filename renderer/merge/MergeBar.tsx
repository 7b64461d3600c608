/*
 * Draws the bar and the dialogs for merging meetings from the state in `useMergeMode`. The large
 * button opens a confirmation, which starts `runMerge` and can show its progress or a failure.
 * Once `merged` is set, the confirmation gives way to a second dialog that names the titles in
 * `merged.silent`, and leaving that one calls `openMerged`.
 */
import { Merge } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useTranslate } from '../texts/language.tsx'
import { leaveMergeMode, openMerged, runMerge, useMergeMode } from './merge-mode.ts'

/**
 * The confirmation's close handler passes `isMerging` here: during a merge that writes true, so
 * the dialog stays open, and otherwise false, so it closes.
 */
const confirm = (isConfirming: boolean) => useMergeMode.setState({ isConfirming })

/** Takes the start bar's place while meetings are being selected. */
export function MergeBar() {
  const t = useTranslate()
  const { selection, isConfirming, isMerging, progress, hasFailed, merged } = useMergeMode()
  const icon = isMerging ? <Spinner /> : <Merge size={16} aria-hidden />
  // Drawn in one place at a time: in the dialog while confirming, under the buttons otherwise.
  const failure = hasFailed && <Message kind="error">{t('sidebar.mergeFailed')}</Message>
  // Merging needs at least two selected meetings. While it runs, both cancel buttons are off, so
  // the user can't leave halfway from here.
  return (
    <section className={layout.stack}>
      <div className={layout.fields}>
        <Button size="lg" disabled={selection.length < 2 || isMerging} onClick={() => confirm(true)}>
          {icon}
          {t('sidebar.mergeCount', { n: selection.length })}
        </Button>
        <Button variant="ghost" disabled={isMerging} onClick={leaveMergeMode}>
          {t('common.cancel')}
        </Button>
      </div>
      {!isConfirming && failure}
      <ModalDialog
        open={isConfirming && !merged}
        title={t('sidebar.mergeConfirmTitle')}
        description={t('sidebar.mergeConfirmBody', { n: selection.length })}
        onClose={() => confirm(isMerging)}
      >
        {isMerging && (
          <p className={layout.fields} role="status">
            <Spinner />
            {progress ? t('sidebar.merging', { ...progress }) : t('sidebar.mergingStart')}
          </p>
        )}
        {failure}
        <div className={layout.buttons}>
          <Button variant="secondary" disabled={isMerging} onClick={() => confirm(false)}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isMerging} onClick={() => void runMerge()}>
            {icon}
            {t('sidebar.mergeGo')}
          </Button>
        </div>
      </ModalDialog>
      {merged && (
        <ModalDialog
          open
          title={t('sidebar.mergedSilent')}
          description={t('sidebar.mergedSilentBody', { titles: merged.silent.join(', ') })}
          onClose={() => openMerged(merged)}
        >
          <div className={layout.buttons}>
            <Button onClick={() => openMerged(merged)}>{t('sidebar.openMerged')}</Button>
          </div>
        </ModalDialog>
      )}
    </section>
  )
}
