import { baseLanguage } from '../languages.ts'
import type { StoredLine } from '../meeting.ts'
import { BASE_LANGUAGE } from '../meeting-notes/language-mix.ts'
import { KANA } from '../scripts.ts'

/**
 * The language that a transcript's translations are in, so that missing ones match them. The files don't record it,
 * but lines spoken in that language are their own translation. Without any sign it is English.
 */
export function translationLanguage(lines: readonly StoredLine[]): string {
  const translated = lines.filter(line => line.translation)
  const holdsForMost = (some: StoredLine[], holds: (line: StoredLine) => boolean) =>
    some.filter(holds).length > some.length / 2
  if (holdsForMost(translated, line => KANA.test(line.translation ?? ''))) return 'ja'
  const unchanged = [...Map.groupBy(translated, line => baseLanguage(line.language))]
    .filter(([code, spoken]) => code && holdsForMost(spoken, line => line.translation === line.text.trim()))
    .sort((a, b) => b[1].length - a[1].length)
  return unchanged[0]?.[0] ?? BASE_LANGUAGE
}
