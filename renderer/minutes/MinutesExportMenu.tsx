/*
 * Exports the minutes of one meeting from a popover. Picking a format starts the export straight
 * away, so the language has to be chosen before it. While it runs, the trigger is disabled and
 * shows a spinner; afterwards a notice tells the outcome.
 */
import { FileDown } from 'lucide-react'
import { useState } from 'react'
import type { MinutesFormat } from '../../common/minutes.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { Popover } from '../kit/Popover.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useSummaries } from '../store/summaries.ts'
import { useTranslate } from '../texts/language.tsx'
import { FormatChoice, LanguageChoice, useMinutesLanguage } from './choices.tsx'
import { ExportNotice } from './ExportNotice.tsx'
import styles from './minutes.module.css'
import { minutesErrorKey, useExportOutcome } from './outcome.ts'

export function MinutesExportMenu({
  meetingId,
  hasTranscript,
}: {
  meetingId: string
  /**
   * Without one the button is disabled, and its tooltip says why.
   */
  hasTranscript: boolean
}) {
  const t = useTranslate()
  const [isOpen, setOpen] = useState(false)
  const [isExporting, setExporting] = useState(false)
  const [lang, setLang] = useMinutesLanguage()
  const [outcome, setOutcome] = useExportOutcome()
  // Undefined while the store has no entry for this meeting. It changes the hint in the menu but
  // doesn't hold back an export.
  const isSummaryDue = useSummaries(summaries => summaries[meetingId]?.writing)

  // Closes the menu and removes the last notice first, so that an old result isn't taken for the
  // new one.
  async function exportAs(format: MinutesFormat): Promise<void> {
    setOpen(false)
    setOutcome(null)
    // Set before the wait, which disables the trigger and so prevents a second export from here.
    setExporting(true)
    const result = await resultOf(bridge()?.minutes.export(meetingId, { format, lang }))
    // Reset before the result is examined, so the button comes back after success and failure
    // alike.
    setExporting(false)
    // A success without a path leaves no notice and isn't tracked, as no file was reported.
    if (!result.success) setOutcome({ error: minutesErrorKey(result.code) })
    else if ('path' in result.data) {
      setOutcome(result.data)
      bridge()?.analytics.track('Export Used', {
        surface: 'desktop',
        kind: 'minutes',
        format,
        lang,
        meeting_id: meetingId,
      })
    }
  }

  // Used when there is a transcript; a missing one takes precedence in the title below.
  const tooltip = isExporting ? 'minutes.buildingHint' : 'minutes.exportTooltip'
  const trigger = (
    <Button
      size="sm"
      variant="secondary"
      disabled={isExporting || !hasTranscript}
      title={t(hasTranscript ? tooltip : 'minutes.noTranscript')}
    >
      {isExporting ? <Spinner size={14} /> : <FileDown size={14} aria-hidden />}
      {t(isExporting ? 'minutes.building' : 'minutes.export')}
    </Button>
  )
  // The format choice gets no value, so its buttons act as commands and none is marked as chosen.
  // The notice stands outside the popover, which is already closed when the result arrives.
  return (
    <>
      <Popover
        label={t('minutes.menuTitle')}
        trigger={trigger}
        align="end"
        open={isOpen}
        onOpenChange={setOpen}
        className={styles.menu}
      >
        <h2>{t('minutes.menuTitle')}</h2>
        <LanguageChoice value={lang} onChange={setLang} />
        <FormatChoice onPick={format => void exportAs(format)} />
        <p className={styles.hint}>{t(isSummaryDue ? 'review.generatingSummary' : 'minutes.buildingHint')}</p>
      </Popover>
      {outcome && <ExportNotice outcome={outcome} onClose={() => setOutcome(null)} />}
    </>
  )
}
