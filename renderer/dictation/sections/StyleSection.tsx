/*
 * Settings for how dictated text is written: word for word or styled by kind of app, in which
 * languages, and with what help from surrounding text and names. Everything shown comes from
 * `settings`, and each change is sent as a patch to `updateSettings`; no state is held here.
 * Verbatim overrules the styles, so it disables their rows.
 */
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { APP_CATEGORIES, WRITING_STYLES } from '../../../common/dictation/types.ts'
import { Section, SettingsBlock, SettingsRow } from '../../kit/Section.tsx'
import { SelectRow, SwitchRow } from '../../kit/SettingRows.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { updateSettings } from '../dictation-state.ts'
import styles from './sections.module.css'

/**
 * The 'ai' category gets no row, but a style stored for it survives, since each change copies the
 * existing `styles`.
 */
const writingContexts = APP_CATEGORIES.filter(category => category !== 'ai')

export function DictationStyleSection({ state: { settings } }: { state: DictationStatus }) {
  const t = useTranslate()
  const { verbatim, languageHints } = settings
  // The last language cannot be removed: with ['ja'], unticking 'ja' leaves [], nothing is saved,
  // and the controlled checkbox stays ticked. With ['ja', 'en'], unticking 'en' saves ['ja'].
  const setLanguage = (code: string, on: boolean) => {
    const next = on ? [...languageHints, code] : languageHints.filter(each => each !== code)
    if (next.length > 0) updateSettings({ languageHints: next })
  }
  // Touching the verbatim switch also sets `verbatimDecided`, whichever way it is turned. The
  // chosen styles stay visible and stored while verbatim is on, and can be changed again once it
  // is off.
  return (
    <Section title={t('dictation.style.title')}>
      <SwitchRow
        title={t('dictation.verbatim.title')}
        description={t('dictation.verbatim.desc')}
        value={verbatim}
        onChange={on => updateSettings({ verbatim: on, verbatimDecided: true })}
      />
      <SettingsRow title={t('dictation.languages.title')} description={t('dictation.languages.desc')}>
        {(['ja', 'en'] as const).map(code => (
          <label key={code} className={styles.check}>
            <input
              type="checkbox"
              checked={languageHints.includes(code)}
              onChange={({ target }) => setLanguage(code, target.checked)}
            />
            {t(`dictation.languages.${code}`)}
          </label>
        ))}
      </SettingsRow>
      <SettingsBlock title={t('dictation.style.title')} description={t('dictation.style.desc')}>
        {verbatim && <p className={styles.paused}>{t('dictation.style.verbatimOn')}</p>}
        {writingContexts.map(category => (
          <SelectRow
            key={category}
            title={t(`dictation.style.${category}`)}
            value={settings.styles[category]}
            choices={WRITING_STYLES.map(style => [style, t(`dictation.style.${style}`)] as const)}
            disabled={verbatim}
            onChange={style => updateSettings({ styles: { ...settings.styles, [category]: style } })}
          />
        ))}
      </SettingsBlock>
      <SwitchRow
        title={t('dictation.context.title')}
        description={t('dictation.context.desc')}
        value={settings.useSurroundingText}
        onChange={useSurroundingText => updateSettings({ useSurroundingText })}
      />
      <SwitchRow
        title={t('dictation.names.title')}
        description={t('dictation.names.desc')}
        value={settings.latinNames}
        onChange={latinNames => updateSettings({ latinNames })}
      />
    </Section>
  )
}
