/*
 * Lets the user pick the interface language, the theme and the size of the transcript text. Each
 * control shows the current value and saves a change at once, with no button to confirm, then
 * hands the result to showOutcome. Theme and text size are stored settings and go through save,
 * while the language has its own hook. The slider runs from 12 to 20, and its title repeats the
 * number chosen.
 */
import { Section, SettingsRow } from '../kit/Section.tsx'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { interfaceLanguages, useLanguage, useTranslate } from '../texts/language.tsx'
import type { StoredSectionProps } from './RecordingSections.tsx'
import styles from './SettingsPage.module.css'

export function AppearanceSection({ settings: { values, save }, showOutcome }: StoredSectionProps) {
  const t = useTranslate()
  // Language is read and set through this hook and not through the stored values, so the control
  // shows the language that the page is using.
  const { lang, setLang } = useLanguage()
  return (
    <Section title={t('settings.appearance')}>
      <SettingsRow title={t('settings.language')}>
        <SegmentedControl
          label={t('settings.language')}
          options={interfaceLanguages}
          value={lang}
          onChange={async language => showOutcome(await setLang(language), true)}
        />
      </SettingsRow>
      <SettingsRow title={t('settings.theme')}>
        <SegmentedControl
          label={t('settings.theme')}
          options={
            [
              ['dark', t('settings.dark')],
              ['light', t('settings.light')],
            ] as const
          }
          value={values.theme}
          onChange={async theme => showOutcome(await save('theme', theme))}
        />
      </SettingsRow>
      <SettingsRow title={t('settings.fontSize', { n: values.transcriptFontSize })}>
        <input
          type="range"
          min={12}
          max={20}
          className={styles.slider}
          aria-label={t('settings.fontSize', { n: values.transcriptFontSize })}
          value={values.transcriptFontSize}
          onChange={async event => showOutcome(await save('transcriptFontSize', event.target.valueAsNumber))}
        />
      </SettingsRow>
    </Section>
  )
}
