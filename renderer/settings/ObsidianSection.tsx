/*
 * Connects the app to an Obsidian vault and controls what is synced to it. The status query
 * decides what shows: without a vault path there is only the button to connect, and with one there
 * are the switch for automatic sync, the sync by hand and the meetings that still need speaker
 * names. Connecting, disconnecting and syncing all end by reloading the status, so the section
 * follows what the bridge reports and not what the click was meant to do.
 */
import { useState } from 'react'
import type { NeedyMeeting } from '../../bridge/obsidian.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { useBusy } from '../kit/busy.ts'
import { Section, SettingsRow } from '../kit/Section.tsx'
import { SwitchRow } from '../kit/SettingRows.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import { shownTitle } from '../texts/shown-title.ts'
import type { ShowOutcome } from './badge.tsx'
import styles from './SettingsPage.module.css'
import type { StoredSettings } from './stored-settings.ts'

const TITLES_SHOWN = 5

interface ObsidianSectionProps {
  settings: StoredSettings
  showOutcome: ShowOutcome
  showInfo: (text: string) => void
}

export function ObsidianSection({ settings, showOutcome, showInfo }: ObsidianSectionProps) {
  const t = useTranslate()
  // While the status is loading it is undefined, and the section shows the same row as without a
  // vault.
  const { data: status, refetch } = useBridgeQuery(['obsidian', 'getStatus'], ({ obsidian }) =>
    obsidian.getStatus(),
  )
  // On unless false is stored, so a setting that was never written shows as on.
  const autoSync = settings.values.obsidianAutoSync !== false
  // Renews the status here and the store's own record of meetings that need speakers together, so
  // that the two don't drift apart.
  const reload = () => Promise.all([refetch(), useMeetingStore.getState().refreshNeedsSpeakers()])

  async function connect(): Promise<void> {
    const result = await resultOf(bridge()?.obsidian.connect())
    // Success without data gets no "connected" message, because it names no vault. The outcome is
    // passed on and the status reloaded in each case.
    if (result.success && result.data) showInfo(t('settings.obsidianConnected'))
    showOutcome(result, true)
    await reload()
  }
  async function disconnect(): Promise<void> {
    const result = await resultOf(bridge()?.obsidian.disconnect())
    if (result.success) showInfo(t('settings.obsidianDisconnected'))
    showOutcome(result, true)
    await reload()
  }

  return (
    <Section title={t('settings.obsidianSync')}>
      {status?.vaultPath ? (
        <>
          <SettingsRow
            title={t('settings.connected')}
            description={<span title={status.vaultPath}>{status.vaultPath}</span>}
          >
            <Button variant="secondary" onClick={() => void disconnect()}>
              {t('settings.disconnect')}
            </Button>
          </SettingsRow>
          <SwitchRow
            title={t('settings.obsidianAutoSync')}
            description={t('settings.obsidianAutoSyncDesc')}
            value={autoSync}
            onChange={async on => showOutcome(await settings.save('obsidianAutoSync', on), true)}
          />
          <SyncAllRow onSynced={reload} />
          {status.needsSpeakers.length > 0 && <NeedyMeetings meetings={status.needsSpeakers} />}
        </>
      ) : (
        <SettingsRow description={t('settings.obsidianIntro')}>
          <Button variant="secondary" onClick={() => void connect()}>
            {t('settings.connectObsidian')}
          </Button>
        </SettingsRow>
      )}
    </Section>
  )
}

/**
 * Keeps its own busy flag and result text, so a sync redraws this row and not the whole section
 * until onSynced is called.
 */
function SyncAllRow({ onSynced }: { onSynced: () => unknown }) {
  const t = useTranslate()
  const [isSyncing, run] = useBusy()
  const [outcome, setOutcome] = useState('')
  async function syncAll(): Promise<void> {
    // While this runs the button is disabled and the row shows the progress text, which takes
    // precedence over the result of an earlier sync.
    const result = await run(resultOf(bridge()?.obsidian.syncAll()))
    setOutcome(
      result.success
        ? t('settings.obsidianSynced', { synced: result.data.synced, skipped: result.data.skipped })
        : t('settings.syncFailed', { error: failureReason(result) || t('settings.unknownError') }),
    )
    // Called after a failure as well, since some meetings may have been synced before it.
    onSynced()
  }
  return (
    <SettingsRow
      description={
        <span role="status">{isSyncing ? t('settings.syncing') : outcome || t('settings.syncAllHint')}</span>
      }
    >
      <Button variant="secondary" disabled={isSyncing} onClick={() => void syncAll()}>
        {t(isSyncing ? 'settings.syncing' : 'settings.syncAllNow')}
      </Button>
    </SettingsRow>
  )
}

/**
 * Shows the first titles only, and a last line with the number of the others: of 8 meetings, 5 are
 * named and the line says 3. With exactly 5 there is no such line.
 */
function NeedyMeetings({ meetings }: { meetings: NeedyMeeting[] }) {
  const t = useTranslate()
  const titles = (
    <ul className={styles.titles}>
      {meetings.slice(0, TITLES_SHOWN).map(({ id, title }) => (
        <li key={id}>{shownTitle(title)}</li>
      ))}
      {meetings.length > TITLES_SHOWN && (
        <li>{t('settings.andMore', { n: meetings.length - TITLES_SHOWN })}</li>
      )}
    </ul>
  )
  // The title gives the full number, not just the titles shown. The button leaves the settings for
  // the view where the speakers are named.
  return (
    <SettingsRow title={t('settings.needNamesList', { n: meetings.length })} description={titles}>
      <Button variant="secondary" onClick={() => useMeetingStore.getState().setCurrentView('needs-speakers')}>
        {t('settings.reviewThem')}
      </Button>
    </SettingsRow>
  )
}
