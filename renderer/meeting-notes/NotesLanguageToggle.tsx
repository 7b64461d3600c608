/*
 * Shows a switch between the two languages of the notes, with a spinner on the second one while
 * its translation is under way and an alert after a failure. Its props are the result of the
 * translation hook, which holds the state.
 */
import { languageDisplayName } from '../../common/languages.ts'
import { Spinner } from '../kit/Spinner.tsx'
import { ToggleButtons } from '../kit/ToggleButtons.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import styles from './NotesPanel.module.css'
import type { NotesTranslation } from './notes-translation.ts'

export function NotesLanguageToggle({
  language,
  primary,
  secondary,
  translating,
  error,
  setLanguage,
}: NotesTranslation) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // With no second language there is nothing to switch to, so the whole control is left out.
  if (!secondary) return null
  return (
    <div className={styles.language}>
      <ToggleButtons
        label={t('notes.language')}
        value={language}
        onChange={setLanguage}
        options={[
          { value: primary, label: languageDisplayName(primary, lang) },
          {
            value: secondary,
            label: languageDisplayName(secondary, lang),
            ...(translating && { icon: <Spinner size={12} />, title: t('notes.translating') }),
          },
        ]}
      />
      {error && <p role="alert">{t('notes.translationFailed')}</p>}
    </div>
  )
}
