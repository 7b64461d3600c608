/*
 * Lets the user choose how many meetings to export, in which language and format, and follows the
 * export until it ends. The dialog shows the choices while progress is null and the running export
 * otherwise. Progress arrives as events beside the pending call, whose result closes the dialog
 * and becomes a notice in the corner. Cancelling merely asks for the end: the dialog stays until
 * that call returns.
 */
import { FolderDown } from 'lucide-react'
import { useState } from 'react'
import {
  type BulkExportRequest,
  type BulkProgress,
  type BulkScope,
  MINUTES_BULK_SCOPES,
  type MinutesFormat,
} from '../../common/minutes.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { ProgressBar } from '../kit/ProgressBar.tsx'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useTranslate } from '../texts/language.tsx'
import { Field, FormatChoice, LanguageChoice, useMinutesLanguage } from './choices.tsx'
import { ExportNotice } from './ExportNotice.tsx'
import styles from './minutes.module.css'
import { type ExportOutcome, minutesErrorKey, useExportOutcome } from './outcome.ts'

/**
 * The constant type keeps the exact text names, from which the translation keys are put together
 * below.
 */
const SCOPE_TEXTS = { 5: 'bulkLatest5', 10: 'bulk10', 25: 'bulk25', 50: 'bulk50', all: 'bulkAll' } as const

/** Saves the minutes of the newest meetings as one archive. */
export function BulkMinutesExport() {
  const t = useTranslate()
  const [isOpen, setOpen] = useState(false)
  const [scope, setScope] = useState<BulkScope>(10)
  const [format, setFormat] = useState<MinutesFormat>('pdf')
  const [lang, setLang] = useMinutesLanguage()
  /** Null unless an export runs. */
  const [progress, setProgress] = useState<BulkProgress | null>(null)
  // Stays set until the next start resets it.
  const [isCancelling, setCancelling] = useState(false)
  const [outcome, setOutcome] = useExportOutcome()

  // The total is the count the dialog has just shown, so the bar can start at, say, 0 of 7 before
  // the first event arrives.
  async function start(total: number): Promise<void> {
    setOutcome(null)
    setCancelling(false)
    setProgress({ done: 0, total })
    setOutcome(await exportArchive({ scope, format, lang }, setProgress))
    // By now exportArchive has unsubscribed, so no late event can follow the null below and bring
    // the running view back.
    setOpen(false)
    setProgress(null)
  }
  function cancel(): void {
    // The request is sent once, however often the dialog is closed while it waits.
    if (!isCancelling) void resultOf(bridge()?.minutes.bulkCancel())
    setCancelling(true)
  }

  // While an export runs, closing the dialog means cancelling, so it can't go on unseen behind a
  // closed dialog. The notice stands outside the dialog and so outlives it. The segmented control
  // works with strings, hence "25" is turned back into 25 while "all" stays as it is.
  return (
    <>
      <Button
        size="xs"
        variant="ghost"
        aria-haspopup="dialog"
        title={t('minutes.bulkTooltip')}
        disabled={progress !== null}
        onClick={() => setOpen(true)}
      >
        {progress ? <Spinner size={14} /> : <FolderDown size={14} aria-hidden />}
        {t('minutes.bulkEntry')}
      </Button>
      <ModalDialog
        open={isOpen}
        title={t('minutes.bulkEntry')}
        onClose={progress ? cancel : () => setOpen(false)}
        contentClassName={styles.dialog}
      >
        {progress ? (
          <Running {...progress} isCancelling={isCancelling} onCancel={cancel} />
        ) : (
          <>
            <Field label={t('minutes.bulkHowMany')}>
              <SegmentedControl
                label={t('minutes.bulkHowMany')}
                options={MINUTES_BULK_SCOPES.map(each => [String(each), t(`minutes.${SCOPE_TEXTS[each]}`)])}
                value={String(scope)}
                onChange={text => setScope(text === 'all' ? text : (Number(text) as BulkScope))}
              />
            </Field>
            <LanguageChoice value={lang} onChange={setLang} />
            <FormatChoice value={format} onPick={setFormat} />
            <CountAndStart scope={scope} onStart={count => void start(count)} />
          </>
        )}
      </ModalDialog>
      {outcome && <ExportNotice outcome={outcome} onClose={() => setOutcome(null)} />}
    </>
  )
}

/** Null when it was cancelled. */
async function exportArchive(
  request: BulkExportRequest,
  onProgress: (progress: BulkProgress) => void,
): Promise<ExportOutcome | null> {
  // Subscribed before the export is requested, so that its first events aren't missed.
  const unsubscribe = bridge()?.minutes.onBulkProgress(onProgress)
  const result = await resultOf(bridge()?.minutes.bulkExport(request))
  // Ends the subscription before the result is examined, so failed and cancelled exports drop it
  // as well.
  unsubscribe?.()
  // The flag selects the wording for several meetings when there is no transcript.
  if (!result.success) return { error: minutesErrorKey(result.code, true) }
  if (!('path' in result.data)) return null
  const { path, exported, skipped } = result.data
  // The scope is a number or "all"; as a string it has one type for the analytics. The path is
  // left out of these facts.
  const facts = { ...request, scope: String(request.scope), meetings: exported, skipped }
  bridge()?.analytics.track('Export Used', { surface: 'desktop', kind: 'minutes_bulk', ...facts })
  return { path, counts: { exported, skipped } }
}

/**
 * The scope is part of the query key, so each choice has its own count. The button waits for that
 * count, since the same number becomes the total of the progress.
 */
function CountAndStart({ scope, onStart }: { scope: BulkScope; onStart: (count: number) => void }) {
  const t = useTranslate()
  const { data, error, isFetching } = useBridgeQuery(['minutes', 'bulkCount', scope], ({ minutes }) =>
    minutes.bulkCount(scope),
  )
  // A count that failed is treated like no meetings: the text says there are none, and the button
  // stays disabled.
  const n = error ? 0 : (data?.count ?? 0)
  const counted = n === 0 ? 'minutes.bulkNone' : n === 1 ? 'minutes.bulkCountOne' : 'minutes.bulkCount'
  return (
    <div className={styles.footer}>
      <div>
        <p aria-live="polite">{t(isFetching ? 'minutes.bulkCounting' : counted, { n })}</p>
        <p className={styles.hint}>{t('minutes.bulkSkipHint')}</p>
      </div>
      <Button disabled={isFetching || n === 0} onClick={() => onStart(n)}>
        {t('minutes.bulkStart')}
      </Button>
    </div>
  )
}

/**
 * Reports 3 of 7 as 43 percent. A total of 0 gives 0 percent, as the division would yield NaN. The
 * cancel button is disabled after its first use, while the export winds down.
 */
function Running({
  done,
  total,
  isCancelling,
  onCancel,
}: BulkProgress & { isCancelling: boolean; onCancel: () => void }) {
  const t = useTranslate()
  return (
    <>
      <p className={styles.footer} role="status">
        {t('minutes.bulkRunning')}
        <span>{`${done} / ${total}`}</span>
      </p>
      <ProgressBar label={t('minutes.bulkRunning')} percent={total ? Math.round((done / total) * 100) : 0} />
      <div className={styles.footer}>
        <p className={styles.hint}>{t('minutes.bulkRunningHint')}</p>
        <Button variant="secondary" disabled={isCancelling} onClick={onCancel}>
          {t('minutes.bulkCancel')}
        </Button>
      </div>
    </>
  )
}
