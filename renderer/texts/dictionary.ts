import { findText, type KeysOf, type TextDictionary, type UiLanguage } from '../../common/text-lookup.ts'
import * as TextsEn from './en/index.ts'
import * as TextsJa from './ja/index.ts'

export type TextKey = KeysOf<typeof TextsEn>

/** A Japanese tree that lacks a key of the English one does not compile. */
export const UiTexts: Readonly<Record<UiLanguage, typeof TextsEn>> = { en: TextsEn, ja: TextsJa }

/** The text in that language, in the first of these forms that it has; else in English, else the key itself. */
export function lookupText(language: string, key: string, forms: string[] = []): string {
  const dictionaries: Record<string, TextDictionary | undefined> = UiTexts
  const own = Object.hasOwn(dictionaries, language) ? dictionaries[language] : undefined
  for (const form of forms) {
    const text = findText(own, `${key}_${form}`)
    if (text) return text
  }
  return findText(own, key) ?? findText(TextsEn, key) ?? key
}
