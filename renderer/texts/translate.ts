import { interpolate, type TextParams, type UiLanguage } from '../../common/text-lookup.ts'
import { usesLocalServices } from '../bridge/local-services.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { lookupText, type TextKey } from './dictionary.ts'

let activeUiLanguage: UiLanguage | undefined

/** Only the language provider calls this, with every render. */
export function setActiveUiLanguage(language: UiLanguage): void {
  activeUiLanguage = language
}

/** The first of the system's preferred languages that is Japanese or English; English when none is. */
export function detectLanguage(): UiLanguage {
  try {
    const preferred = navigator.languages?.length ? navigator.languages : [navigator.language ?? '']
    for (const tag of preferred) {
      const lower = tag.toLowerCase()
      if (lower.startsWith('ja')) return 'ja'
      if (lower.startsWith('en')) return 'en'
    }
  } catch {
    // a page without such a list speaks English
  }
  return 'en'
}

/**
 * A text that isn't right everywhere has further forms beside it: `intro_local` while the local services play the
 * backend, `intro_notMac` on other systems, `count_one` where {n} is 1.
 */
function formsFor(params?: TextParams): string[] {
  const pellwyn = bridge()
  return [
    ...(usesLocalServices() ? ['local'] : []),
    ...(pellwyn && pellwyn.platform !== 'darwin' ? ['notMac'] : []),
    ...(String(params?.n) === '1' ? ['one'] : []),
  ]
}

export function translateTo(language: UiLanguage, key: TextKey, params?: TextParams): string {
  return interpolate(lookupText(language, key, formsFor(params)), params)
}

/** For code that is no component. Components use `useTranslate`, which follows a change of language. */
export function translateNow(key: TextKey, params?: TextParams): string {
  return translateTo(currentLanguage(), key, params)
}

export function currentLanguage(): UiLanguage {
  return activeUiLanguage ?? detectLanguage()
}
