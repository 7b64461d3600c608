import {
  findText,
  interpolate,
  type KeysOf,
  type TextDictionary,
  type TextParams,
  type UiLanguage,
} from '../../common/text-lookup.ts'
import { escapeRegExp } from '../../common/values.ts'
import { MainTextsEn } from './en.ts'
import { MainTextsJa } from './ja.ts'

export type MainTextKey = KeysOf<typeof MainTextsEn>

/** The main process's own texts: dialogs, menus and the messages of its errors. */
export const MainTexts = { en: MainTextsEn, ja: MainTextsJa }

let known: RegExp | undefined
let languageProvider: () => UiLanguage = () => 'en'
const listeners = new Set<() => void>()

/** Text in that language, else in English, else the key itself. */
function lookupMainText(language: string, key: string, params?: TextParams): string {
  const own = language === 'ja' ? MainTexts.ja : MainTexts.en
  return interpolate(findText(own, key) ?? findText(MainTexts.en, key) ?? key, params)
}

/** The text in the language that the interface has right now. */
export function mainText(key: MainTextKey, params?: TextParams): string {
  return lookupMainText(currentLanguage(), key, params)
}

/** Whether a message is one of these texts, in either language. Any other is a diagnostic, and not for the user. */
export function isMainText(message: string): boolean {
  known ??= new RegExp(`^(?:${Object.values(MainTexts).flatMap(patternsOf).join('|')})$`)
  return known.test(message)
}

function patternsOf(texts: TextDictionary): string[] {
  return Object.values(texts).flatMap(text =>
    typeof text === 'string' ? escapeRegExp(text).replace(/\\\{\w+\\\}/g, '[^]*') : patternsOf(text),
  )
}

export function setLanguageProvider(provider: () => UiLanguage): void {
  languageProvider = provider
}

export function currentLanguage(): UiLanguage {
  try {
    return languageProvider()
  } catch {
    return 'en'
  }
}

export function onLanguageChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function notifyLanguageChange(): void {
  for (const listener of listeners) {
    try {
      listener()
    } catch (error) {
      console.warn('[Texts] a menu could not follow the new language:', error)
    }
  }
}
