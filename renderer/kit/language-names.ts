import { useMemo } from 'react'
import { TranscriptionLanguages } from '../../common/languages.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { useLanguage } from '../texts/language.tsx'

/** The language's name as readers of the interface language know it, else its code in capitals. */
export function languageDisplayName(code: unknown, uiLanguage: string): string {
  const base = baseLanguage(code)
  if (!base) return ''
  try {
    const names = new Intl.DisplayNames([baseLanguage(uiLanguage) || 'en', 'en'], { type: 'language' })
    const name = names.of(base)
    if (name && name.toLowerCase() !== base) return name
  } catch {
    // a code that is none, or a system without names
  }
  return base.toUpperCase()
}

function baseLanguage(code: unknown): string {
  return typeof code === 'string' ? (code.trim().toLowerCase().split(/[-_]/)[0] ?? '') : ''
}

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
