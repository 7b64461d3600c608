/*
 * Asks for an estimate with a dry run and shows it, then starts the real rebuild of the same scope
 * when the user confirms. The start button stays off while the memory is paused, a start is under
 * way or no estimate has been fetched since the dialog opened. Closing is left to the parent,
 * through `onClose`.
 */
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import layout from '../../kit/layout.module.css'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, useMemoryQuery } from '../client/query.ts'
import { MemoryQueryState } from '../display/MemoryQueryState.tsx'
import { formatUsd } from '../display/texts.ts'

/** Says what reading every meeting again would cost, before it starts. */
export function RebuildDialog({
  paused,
  onStarted,
  onClose,
}: {
  /** It would only begin after the pause, and until then all would count as unread. */
  paused: boolean
  /**
   * Runs only when the start succeeds, just before `onClose`, which follows either way.
   */
  onStarted: () => void
  onClose: () => void
}) {
  const t = useTranslate()
  // The first answer may come from the cache, which is why the start button also checks
  // `isFetchedAfterMount`. Days are rounded up and at least 1: 0.2 shows as 1 and 2.1 as 3.
  const estimate = useMemoryQuery(['rebuildEstimate'], memory =>
    memory.rebuild({ scope: 'all', dryRun: true }),
  )
  const [starting, run] = useBusy()
  const start = async () => {
    const result = await run(changeMemory(MemoryApi.rebuild({ scope: 'all', dryRun: false })))
    if (result.success) onStarted()
    onClose()
  }
  return (
    <ModalDialog open title={t('memory.settings.rebuild')} onClose={onClose}>
      <MemoryQueryState query={estimate}>
        {({ meetings, estimatedUsd, estimatedDays }) => (
          <p>
            {t('memory.settings.rebuildEstimate', {
              n: meetings,
              usd: formatUsd(estimatedUsd),
              days: Math.max(1, Math.ceil(estimatedDays)),
            })}
          </p>
        )}
      </MemoryQueryState>
      {paused && <p className={layout.warning}>{t('memory.settings.rebuildPaused')}</p>}
      <div className={layout.buttons}>
        <Button variant="secondary" onClick={onClose}>
          {t('memory.common.cancel')}
        </Button>
        <Button
          disabled={paused || starting || !estimate.isSuccess || !estimate.isFetchedAfterMount}
          onClick={start}
        >
          {t('memory.settings.rebuildStart')}
        </Button>
      </div>
    </ModalDialog>
  )
}
