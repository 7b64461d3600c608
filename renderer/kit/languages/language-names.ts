import { useMemo } from 'react'
import { languageDisplayName, TranscriptionLanguages } from '../../../common/languages.ts'
import type { UiLanguage } from '../../../common/text-lookup.ts'
import { useLanguage } from '../../texts/language.tsx'

export interface LanguageOption {
  code: string
  label: string
  /** The language's own name. */
  native: string
  englishLabel: string
}

/** The languages of transcription, in the table's order, named in the interface language. */
export function languageOptions(uiLanguage: UiLanguage): LanguageOption[] {
  return TranscriptionLanguages.map(({ code, label, native }) => {
    const name = languageDisplayName(code, uiLanguage)
    return { code, label: name === code.toUpperCase() ? label : name, native, englishLabel: label }
  })
}

/** Sorted as readers of the interface language look for them. */
export function useLanguageOptions(): LanguageOption[] {
  const { lang } = useLanguage()
  return useMemo(() => languageOptions(lang).sort((a, b) => a.label.localeCompare(b.label, lang)), [lang])
}
