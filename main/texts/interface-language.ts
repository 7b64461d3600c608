import { languageHintsFrom, normalizeLanguageList } from '../../common/languages.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'

interface LanguageSettings {
  get: (key: 'uiLanguage' | 'primaryLanguages') => unknown
}

/** The user's choice, else what the system speaks. */
export function interfaceLanguage(settings: LanguageSettings, systemLocale: () => string): UiLanguage {
  const chosen = settings.get('uiLanguage')
  if (chosen === 'en' || chosen === 'ja') return chosen
  return systemLocale().toLowerCase().startsWith('ja') ? 'ja' : 'en'
}

/** The languages that speech recognition should expect; nothing leaves it free. */
export function sttLanguageHints(
  settings: LanguageSettings,
  preferredLanguages: () => string[],
): string[] | undefined {
  const chosen = settings.get('primaryLanguages')
  const own = normalizeLanguageList(Array.isArray(chosen) ? chosen : null)
  if (own) return own
  const uiLanguage = settings.get('uiLanguage')
  let system: string[] = []
  try {
    system = preferredLanguages()
  } catch {
    // the interface language alone is hint enough
  }
  return languageHintsFrom(typeof uiLanguage === 'string' ? uiLanguage : undefined, system)
}
