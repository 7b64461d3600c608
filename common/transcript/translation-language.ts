import { baseLanguage } from '../languages.ts'
import type { StoredLine } from '../meeting.ts'
import { BASE_LANGUAGE } from '../meeting-notes/language-mix.ts'
import { CJK, KANA } from '../scripts.ts'

const CJK_LANGUAGES = ['ja', 'zh', 'ko']

/** The recogniser's language mark counts only when the script agrees with it; else this is empty. Japanese alone needs none. */
export function spokenLanguage({ text, language }: Pick<StoredLine, 'text' | 'language'>): string {
  const code = baseLanguage(language) || (/^[^a-z]*[ぁ-ゖ][^a-z]*$/i.test(text) ? 'ja' : '')
  return CJK.test(text) === CJK_LANGUAGES.includes(code) ? code : ''
}

/** False while the lines only stand for themselves, as those spoken in the language of the translations do. */
export function isTranslated(lines: readonly StoredLine[]): boolean {
  return lines.some(({ text, translation }) => translation && translation.trim() !== text.trim())
}

/** Tells which lines have no translation into this language yet. */
export function lacksTranslation(lines: readonly StoredLine[], language: string) {
  const standForThemselves = !isTranslated(lines)
  return (line: StoredLine): boolean => {
    if (!line.text?.trim()) return false
    return !line.translation?.trim() || (standForThemselves && !['', language].includes(spokenLanguage(line)))
  }
}

/**
 * The language that a transcript's translations are in, so that missing ones match them. The files don't record it,
 * but lines spoken in that language are their own translation. Without any sign it is the wanted one, if it can be.
 */
export function translationLanguage(lines: readonly StoredLine[], wanted: string): string {
  if (!isTranslated(lines)) return wanted
  const translated = lines.filter(line => line.translation)
  const holdsForMost = (some: StoredLine[], holds: (line: StoredLine) => boolean) =>
    some.filter(holds).length > some.length / 2
  if (holdsForMost(translated, line => KANA.test(line.translation ?? ''))) return 'ja'
  const unchanged = [...Map.groupBy(translated, line => baseLanguage(line.language))]
    .filter(([code, spoken]) => code && holdsForMost(spoken, line => line.translation === line.text.trim()))
    .sort((a, b) => b[1].length - a[1].length)
  if (unchanged[0]) return unchanged[0][0]
  const canBe = (language: string) =>
    holdsForMost(
      translated,
      line =>
        spokenLanguage(line) !== language &&
        spokenLanguage({ text: line.translation ?? '', language }) === language,
    )
  return [wanted, BASE_LANGUAGE].find(canBe) ?? wanted
}
