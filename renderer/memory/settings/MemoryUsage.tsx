/*
 * Shows how many meetings the memory has indexed and learned from, and this month's spending in
 * total and by task. The status comes from the store when it has one and otherwise from a query,
 * while the spending has a query of its own. The two parts render independently, so either can
 * appear before the other.
 */
import layout from '../../kit/layout.module.css'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatDateTime } from '../../texts/short-date.ts'
import { useMemoryQuery } from '../client/query.ts'
import { MutedNote, SectionLabel } from '../display/Sections.tsx'
import { formatUsd } from '../display/texts.ts'
import { useMemoryStore } from '../memory-store.ts'

/** How far the memory has read, and what it cost this month. */
export function MemoryUsage() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const pushed = useMemoryStore(store => store.status)
  const { data: fetched } = useMemoryQuery(['status'], memory => memory.status())
  // `isPending` holds back the note about no usage while the first answer is still on its way.
  const { data: usage, isPending } = useMemoryQuery(['usage'], memory => memory.usage(usageMonthStart()))
  // The store's copy wins even if the fetch answers later.
  const status = pushed ?? fetched
  return (
    <div className={layout.stack}>
      {status && (
        <div>
          <p>{t('memory.settings.status', { x: status.indexedMeetings, y: status.totalMeetings })}</p>
          <p>
            {t('memory.settings.statusLearned', { x: status.extractedMeetings, y: status.totalMeetings })}
          </p>
          {status.pausedUntil && (
            <p>{t('memory.settings.pausedUntil', { time: formatDateTime(status.pausedUntil, lang) })}</p>
          )}
          {status.lastError && (
            <p className={layout.warning}>{t('memory.settings.lastError', { error: status.lastError })}</p>
          )}
        </div>
      )}
      <div>
        <SectionLabel>{t('memory.settings.usage')}</SectionLabel>
        {usage?.totalCalls ? (
          <>
            <p className={layout.strong}>
              {t('memory.settings.usageTotal', { usd: formatUsd(usage.totalUsd), n: usage.totalCalls })}
            </p>
            {usage.byTask.map(({ task, usd }) => (
              <MutedNote key={task} className={layout.row}>
                {t(`memory.settings.tasks.${task}`)}
                <span className={layout.end}>{formatUsd(usd)}</span>
              </MutedNote>
            ))}
          </>
        ) : (
          !isPending && <MutedNote>{t('memory.settings.usageEmpty')}</MutedNote>
        )}
      </div>
    </div>
  )
}

/**
 * The month is that of UTC, cut from the first seven characters of the ISO string. Half past
 * midnight on the first of March, nine hours ahead of UTC, still gives the first of February.
 */
function usageMonthStart(): string {
  return `${new Date().toISOString().slice(0, 7)}-01T00:00:00.000Z`
}
