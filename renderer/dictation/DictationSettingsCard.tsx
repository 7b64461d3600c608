/*
 * Lays out the dictation settings on one card, all drawn from a single live status. Changes are
 * sent off through `updateSettings` and `enableDictation`, and the controls keep no copy of their
 * own, so they show a new value only when the next status brings it. The one piece of local state
 * is whether the set-up dialog is open.
 */
import { ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../kit/Button.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import { Message } from '../kit/Message.tsx'
import { Section, SettingsRow } from '../kit/Section.tsx'
import { SelectRow, SwitchRow } from '../kit/SettingRows.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { DictationOnboarding } from './DictationOnboarding.tsx'
import { enableDictation, updateSettings, useDictationState } from './dictation-state.ts'
import { DictationDictionarySection } from './sections/DictionarySection.tsx'
import { DictationHistorySection } from './sections/HistorySection.tsx'
import { DictationKeysSection } from './sections/KeysSection.tsx'
import { needsPermissions, PermissionRows } from './sections/PermissionRows.tsx'
import { DictationSnippetsSection } from './sections/SnippetsSection.tsx'
import { DictationStyleSection } from './sections/StyleSection.tsx'

/**
 * Each number is also the end of a text key, such as `dictation.other.warm30`, so a new choice
 * needs a text of its own.
 */
const WARM_CHOICES = [0, 30, 120, 300] as const

export function DictationSettingsCard() {
  const t = useTranslate()
  const { state } = useDictationState()
  // The dialog is mounted only while this is true, so opening it again starts at its first step.
  const [settingUp, setSettingUp] = useState(false)
  // Nothing is drawn until a status has been read. The hooks have to stay above this line, since
  // React needs the same ones on every render.
  if (!state) return null
  const { settings } = state
  // The set-up button gives way to the switch as soon as dictation is enabled, which happens in
  // the middle of the set-up. The dialog is therefore rendered at the end, outside that choice,
  // and stays open through the swap. Launch at login reads as off while dictation is off, though
  // the stored choice isn't touched: with `enabled` false and `launchAtLogin` true the switch is
  // off and disabled, and shows on again once dictation is enabled. Using that switch also records
  // that the user has decided.
  return (
    <>
      <Section title={t('dictation.title')}>
        {!state.available && (
          <div>
            <Message kind="error">{t('dictation.helperMissing')}</Message>
          </div>
        )}
        {settings.onboarded || settings.enabled ? (
          <SwitchRow
            title={t('dictation.enabled')}
            description={t('dictation.enabledDesc')}
            value={settings.enabled}
            onChange={enableDictation}
          />
        ) : (
          <SettingsRow title={t('dictation.title')} description={t('dictation.intro')}>
            <Button size="sm" disabled={!state.available} onClick={() => setSettingUp(true)}>
              {t('dictation.setUp')}
            </Button>
          </SettingsRow>
        )}
        <SettingsRow
          title={t('dictation.page.settingsLink')}
          description={t('dictation.page.settingsLinkDesc')}
        >
          <IconButton
            icon={ChevronRight}
            label={t('dictation.page.settingsLink')}
            onClick={() => useMeetingStore.getState().openDictation('home')}
          />
        </SettingsRow>
        <SettingsRow description={t('dictation.offWhileMeeting')} />
      </Section>
      {needsPermissions(state) && (
        <Section title={t('dictation.permissions.title')}>
          <PermissionRows state={state} />
        </Section>
      )}
      <DictationKeysSection state={state} />
      <DictationStyleSection state={state} />
      <DictationHistorySection state={state} />
      <DictationDictionarySection state={state} />
      <DictationSnippetsSection />
      <Section title={t('dictation.other.title')}>
        <SwitchRow
          title={t('dictation.other.sounds')}
          description={t('dictation.other.soundsDesc')}
          value={settings.sounds}
          onChange={sounds => updateSettings({ sounds })}
        />
        <SwitchRow
          title={t('dictation.other.launchAtLogin')}
          description={t('dictation.other.launchAtLoginDesc')}
          value={settings.enabled && settings.launchAtLogin}
          disabled={!settings.enabled}
          onChange={launchAtLogin => updateSettings({ launchAtLogin, launchAtLoginDecided: true })}
        />
        <SelectRow<number>
          title={t('dictation.other.warm')}
          description={t('dictation.other.warmDesc')}
          value={settings.warmSeconds}
          choices={WARM_CHOICES.map(seconds => [seconds, t(`dictation.other.warm${seconds}`)] as const)}
          onChange={warmSeconds => updateSettings({ warmSeconds })}
        />
      </Section>
      {settingUp && <DictationOnboarding state={state} onClose={() => setSettingUp(false)} />}
    </>
  )
}
