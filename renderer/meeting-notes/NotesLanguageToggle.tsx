import { languageDisplayName } from '../../common/languages.ts'
import { BASE_LANGUAGE } from '../../common/meeting-notes/language-mix.ts'
import { Spinner } from '../kit/Spinner.tsx'
import { ToggleButtons } from '../kit/ToggleButtons.tsx'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import styles from './NotesPanel.module.css'
import type { NotesTranslation } from './notes-translation.ts'

export function NotesLanguageToggle({
  language,
  secondary,
  translating,
  error,
  setLanguage,
}: NotesTranslation) {
  const t = useTranslate()
  const { lang } = useLanguage()
  if (!secondary) return null
  return (
    <div className={styles.language}>
      <ToggleButtons
        label={t('notes.language')}
        value={language}
        onChange={setLanguage}
        options={[
          { value: BASE_LANGUAGE, label: languageDisplayName(BASE_LANGUAGE, lang) },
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
