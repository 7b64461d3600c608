/*
 * Lets the user change the memory's settings, start a rebuild, export the data and watch the sync.
 * Settings come from a cached query; a change is written into that cache first and then sent as a
 * patch with just the changed field. The sync row has its own query, which it polls while mounted
 * and which a manual sync updates directly. Export and rebuild report through one message line
 * below the usage figures.
 */
import { useEffect, useState } from 'react'
import type { MemoryServiceSettings, MemorySyncStatus } from '../../../common/memory/status.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import { setQueryData } from '../../bridge/query.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import { Message } from '../../kit/Message.tsx'
import { Section, SettingsBlock, SettingsRow } from '../../kit/Section.tsx'
import { SelectRow, SwitchRow } from '../../kit/SettingRows.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { type Translate, useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatDateTime } from '../../texts/short-date.ts'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, useMemoryQuery } from '../client/query.ts'
import { MemoryUsage } from './MemoryUsage.tsx'
import { RebuildDialog } from './RebuildDialog.tsx'

/**
 * In milliseconds, so the sync status is asked for four times a minute.
 */
const SYNC_POLL_MS = 15_000

/**
 * Pairs of a settings field and the text key of its title. The description's key is the title's
 * with `Desc` added, so a new switch needs both texts. `as const` keeps the literal types that
 * index `settings`.
 */
const switches = [
  ['paused', 'memory.settings.pause'],
  ['autoApplyLowRisk', 'memory.settings.autoApply'],
  ['semanticIndex', 'memory.settings.semantic'],
] as const

/**
 * Days with the text key for each; a year counts as 365 days, so five give 1825. Null is the
 * choice labelled forever.
 */
const memoryRetentionChoices = [
  [null, 'memory.settings.forever'],
  [1825, 'memory.settings.years5'],
  [730, 'memory.settings.years2'],
  [365, 'memory.settings.year1'],
] as const

/** The memory's card on the settings page; absent while the memory isn't open. */
export function MemorySettings() {
  const t = useTranslate()
  // `save` writes this same cache entry as `['memory', 'getSettings']`; if the two keys drifted
  // apart, a change wouldn't show at once.
  const { data: settings, isError } = useMemoryQuery(['getSettings'], memory => memory.getSettings())
  const [rebuilding, setRebuilding] = useState(false)
  const [message, setMessage] = useState('')
  // after a failure the cached values may be ones that were never stored
  if (!settings || isError) return null

  const save = (patch: Partial<MemoryServiceSettings>) => {
    // shown at once; after a failure the stored value comes back
    setQueryData(['memory', 'getSettings'], { ...settings, ...patch })
    void changeMemory(MemoryApi.setSettings(patch))
  }
  const exportAll = async () => {
    const result = await changeMemory(MemoryApi.exportAll())
    // An export that succeeds without a path gives no message.
    if (result.success && result.data.path)
      setMessage(t('memory.settings.exported', { path: result.data.path }))
  }
  return (
    <Section title={t('memory.settings.title')}>
      {switches.map(([field, title]) => (
        <SwitchRow
          key={field}
          title={t(title)}
          description={t(`${title}Desc`)}
          value={settings[field]}
          onChange={on => save({ [field]: on })}
        />
      ))}
      <SelectRow<number | null>
        title={t('memory.settings.retention')}
        description={t('memory.settings.retentionDesc')}
        value={settings.retentionDays}
        choices={memoryRetentionChoices.map(([days, text]) => [days, t(text)] as const)}
        onChange={retentionDays => save({ retentionDays })}
      />
      <SettingsRow title={t('memory.settings.rebuild')} description={t('memory.settings.rebuildDesc')}>
        <Button variant="secondary" onClick={() => setRebuilding(true)}>
          {t('memory.settings.rebuild')}
        </Button>
      </SettingsRow>
      <SyncRow />
      <SettingsRow title={t('memory.settings.export')} description={t('memory.settings.exportDesc')}>
        <Button variant="secondary" onClick={exportAll}>
          {t('memory.settings.export')}
        </Button>
      </SettingsRow>
      <SettingsBlock>
        <MemoryUsage />
        {message && <Message>{message}</Message>}
      </SettingsBlock>
      {rebuilding && (
        <RebuildDialog
          paused={settings.paused}
          onStarted={() => setMessage(t('memory.settings.rebuildStarted'))}
          onClose={() => setRebuilding(false)}
        />
      )}
    </Section>
  )
}

function SyncRow() {
  const { lang } = useLanguage()
  const t = useTranslate()
  const { data: status, refetch } = useMemoryQuery(['syncStatus'], memory => memory.syncStatus())
  const [syncing, run] = useBusy()
  // The interval restarts if `refetch` changes and stops on unmount; without the cleanup, timers
  // would pile up.
  useEffect(() => {
    const timer = setInterval(() => void refetch(), SYNC_POLL_MS)
    return () => clearInterval(timer)
  }, [refetch])
  // Stays below the hooks, since React needs them to run in the same order on every render.
  if (!status) return null

  const syncNow = async () => {
    const result = await run(MemoryApi.syncNow())
    // Puts the returned status into the query's cache, so the text changes without waiting up to
    // 15 seconds for the next poll.
    if (result.success && result.data) setQueryData(['memory', 'syncStatus'], result.data)
  }
  return (
    <SettingsRow
      title={t('memory.settings.sync')}
      description={`${t('memory.settings.syncDesc')} ${syncStatusText(status, t, lang)}`}
    >
      <Button
        variant="secondary"
        aria-label={t('memory.settings.syncNow')}
        disabled={syncing}
        onClick={syncNow}
      >
        {syncing ? <Spinner /> : t('memory.settings.syncNow')}
      </Button>
    </SettingsRow>
  )
}

/**
 * The state is tested before the time, so an error after an earlier sync shows the error and not
 * the old time. Time and counts appear when none of the three states applies and `lastSyncAt` is
 * set.
 */
function syncStatusText(
  { state, lastSyncAt, records, pending }: MemorySyncStatus,
  t: Translate,
  lang: UiLanguage,
): string {
  if (state === 'off') return t('memory.settings.syncOff')
  if (state === 'locked') return t('memory.settings.syncLocked')
  if (state === 'error') return t('memory.settings.syncError')
  if (!lastSyncAt) return t('memory.settings.syncNever')
  return t('memory.settings.syncOk', {
    time: formatDateTime(lastSyncAt, lang),
    n: records,
    p: pending,
  })
}
