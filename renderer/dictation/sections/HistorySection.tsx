/*
 * Settings for the dictation history: whether it is kept, for how long, and whether audio is saved
 * with it. The switches and the retention choice go straight to `updateSettings`, while clearing
 * takes two steps: the button opens a dialog, and only its confirmation calls the bridge. The
 * outcome then passes through `flash` into the status text beside the buttons.
 */
import { useState } from 'react'
import { HISTORY_RETENTION_CHOICES } from '../../../common/dictation/settings.ts'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { usePassing } from '../../kit/passing.ts'
import { Section, SettingsRow } from '../../kit/Section.tsx'
import { SelectRow, SwitchRow } from '../../kit/SettingRows.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { updateSettings } from '../dictation-state.ts'

export function DictationHistorySection({ state: { settings } }: { state: DictationStatus }) {
  const t = useTranslate()
  const [outcome, flash] = usePassing<string>(2500)
  const [isConfirming, setConfirming] = useState(false)
  // The dialog closes before the call is made, so a slow clear cannot be confirmed twice from it.
  const clear = async () => {
    setConfirming(false)
    const { success } = await resultOf(bridge()?.dictation.history.clear())
    // Only `success` is read, so any failure gets the same general text, without its reason.
    flash(t(success ? 'dictation.history.cleared' : 'dictation.history.failed'))
  }
  // A retention of 0 is the "forever" choice, as `days` is then falsy; any other number needs a
  // text of its own, so 30 would look up `dictation.history.days30`. With history off, the audio
  // switch is disabled and explains why, but its stored value is left as it was.
  return (
    <Section title={t('dictation.history.title')}>
      <SwitchRow
        title={t('dictation.history.toggle')}
        description={t('dictation.history.toggleDesc')}
        value={settings.historyEnabled}
        onChange={historyEnabled => updateSettings({ historyEnabled })}
      />
      <SelectRow
        title={t('dictation.history.retention')}
        value={settings.historyRetentionDays}
        choices={HISTORY_RETENTION_CHOICES.map(
          days => [days, t(days ? `dictation.history.days${days}` : 'dictation.history.forever')] as const,
        )}
        onChange={historyRetentionDays => updateSettings({ historyRetentionDays })}
      />
      <SwitchRow
        title={t('dictation.history.saveAudio')}
        description={t(
          settings.historyEnabled
            ? 'dictation.history.saveAudioDesc'
            : 'dictation.history.saveAudioNeedsHistory',
        )}
        value={settings.saveAudio}
        disabled={!settings.historyEnabled}
        onChange={saveAudio => updateSettings({ saveAudio })}
      />
      <SettingsRow description={outcome && <span role="status">{outcome}</span>}>
        <Button
          variant="secondary"
          size="sm"
          onClick={() => useMeetingStore.getState().openDictation('home')}
        >
          {t('dictation.history.open')}
        </Button>
        <Button variant="dangerSoft" size="sm" onClick={() => setConfirming(true)}>
          {t('dictation.history.clear')}
        </Button>
      </SettingsRow>
      {isConfirming && (
        <ConfirmDialog
          title={t('dictation.history.clear')}
          body={t('dictation.history.clearConfirm')}
          confirmLabel={t('common.delete')}
          onConfirm={clear}
          onClose={() => setConfirming(false)}
        />
      )}
    </Section>
  )
}
