/*
 * Holds four groups of settings about recording: main languages, translation, sound format, and
 * where and how meetings are saved. The sections keep no state of their own; they show the values
 * they are given, save each change at once and pass the result to showOutcome. The folder is the
 * exception, as the bridge both asks for it and returns the path, which is then adopted into the
 * values.
 */
import { FolderOpen } from 'lucide-react'
import type { Settings } from '../../common/settings.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { classNames } from '../kit/class-names.ts'
import { inputClass, selectClass } from '../kit/fields.ts'
import { IconButton } from '../kit/IconButton.tsx'
import { LanguageMultiPicker } from '../kit/languages/LanguageMultiPicker.tsx'
import { LanguageSelect } from '../kit/languages/LanguageSelect.tsx'
import { Section, SettingsBlock, SettingsRow } from '../kit/Section.tsx'
import { SwitchRow } from '../kit/SettingRows.tsx'
import { reloadMeetings } from '../store/meeting-list.ts'
import { useTranslate } from '../texts/language.tsx'
import type { ShowOutcome } from './badge.tsx'
import styles from './SettingsPage.module.css'
import type { StoredSettings } from './stored-settings.ts'

/**
 * What a section needs to work on stored settings: the values with the functions that change them,
 * and the callback that reports how a change went.
 */
export interface StoredSectionProps {
  settings: StoredSettings
  showOutcome: ShowOutcome
}

/**
 * The picker always hands over the full list of chosen codes, which replaces the stored one. The
 * hint below it depends on whether that list is empty.
 */
export function MainLanguagesSection({ settings: { values, save }, showOutcome }: StoredSectionProps) {
  const t = useTranslate()
  // A stored value that is not a list counts as no choice, so the picker always gets an array.
  const chosen = Array.isArray(values.primaryLanguages) ? values.primaryLanguages : []
  return (
    <Section title={t('settings.mainLanguages')}>
      <SettingsBlock description={t('settings.mainLanguagesDesc')}>
        <LanguageMultiPicker
          value={chosen}
          onChange={async codes => showOutcome(await save('primaryLanguages', codes), true)}
          maxListHeight="11rem"
        />
        <p className={styles.hint}>
          {t(chosen.length ? 'settings.mainLanguagesBias' : 'settings.mainLanguagesAuto')}
        </p>
      </SettingsBlock>
    </Section>
  )
}

/**
 * One language is stored here, and the select also has an entry for an automatic choice, with a
 * label of its own.
 */
export function TranslationSection({ settings: { values, save }, showOutcome }: StoredSectionProps) {
  const t = useTranslate()
  return (
    <Section title={t('settings.translation')}>
      <SettingsRow title={t('settings.language')} description={t('settings.translationDesc')}>
        <LanguageSelect
          className={styles.select}
          title={t('settings.translation')}
          autoLabel={t('settings.translationAuto')}
          value={values.translationTargetLanguage}
          onChange={async code => showOutcome(await save('translationTargetLanguage', code))}
        />
      </SettingsRow>
    </Section>
  )
}

/**
 * The option values are what gets stored. The cast below tells the compiler that they fit the
 * setting, but nothing checks it, so a new option must also be a format that the Settings type
 * allows.
 */
export function AudioSection({ settings: { values, save }, showOutcome }: StoredSectionProps) {
  const t = useTranslate()
  return (
    <Section title={t('settings.audio')}>
      <SettingsRow title={t('settings.audioFormat')}>
        <select
          className={classNames(selectClass, styles.select)}
          aria-label={t('settings.audioFormat')}
          value={values.audioFormat}
          onChange={async event =>
            showOutcome(await save('audioFormat', event.target.value as Settings['audioFormat']))
          }
        >
          <option value="mp3">{t('settings.mp3')}</option>
          <option value="webm">{t('settings.webm')}</option>
          <option value="wav">{t('settings.wav')}</option>
        </select>
      </SettingsRow>
    </Section>
  )
}

/**
 * The path field is read-only: the folder changes only through the button beside it. The switch
 * shows automatic saving as on unless false is stored, the same reading that saving a recording
 * uses.
 */
export function RecordingSection({ settings: { values, save, adopt }, showOutcome }: StoredSectionProps) {
  const t = useTranslate()
  const chooseFolder = async () => {
    // The path comes back from the bridge, and there is no call to save for it here.
    const result = await resultOf(bridge()?.settings.chooseSavePath())
    showOutcome(result, true)
    // Without a new path, after a failure or a choice that gave none, the shown folder and the
    // list of meetings stay as they are.
    if (!result.success || !result.data) return
    // Puts the new path into the values, so that the field above shows it, before the slower
    // reload of the meetings.
    adopt({ defaultSavePath: result.data })
    // there may be meetings from an earlier computer
    await reloadMeetings()
  }
  return (
    <Section title={t('settings.recording')}>
      <SettingsRow title={t('settings.saveLocation')}>
        <input
          readOnly
          className={classNames(inputClass, styles.folder)}
          aria-label={t('settings.saveLocation')}
          title={values.defaultSavePath}
          value={values.defaultSavePath}
        />
        <IconButton
          variant="secondary"
          size="icon"
          icon={FolderOpen}
          iconSize={16}
          label={t('settings.chooseFolder')}
          onClick={chooseFolder}
        />
      </SettingsRow>
      <SwitchRow
        title={t('settings.autoSave')}
        value={values.autoSave !== false}
        onChange={async autoSave => showOutcome(await save('autoSave', autoSave))}
      />
    </Section>
  )
}
