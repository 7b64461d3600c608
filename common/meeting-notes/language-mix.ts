import { baseLanguage, languageName } from '../languages.ts'
import type { StoredLine } from '../meeting.ts'

/** What notes are written in when nothing else is known, and what they can always be had in. */
export const BASE_LANGUAGE = 'en'

export interface LanguageShare {
  code: string
  seconds: number
  share: number
}

type Timed = { language?: string; start: number; end: number }

/** Runs over every word of a live meeting with each new line, so it allocates nothing for a word. */
function secondsByLanguage(lines: readonly StoredLine[], spansOf: (line: StoredLine) => readonly Timed[]) {
  const asMarked = new Map<string | undefined, number>()
  for (const line of lines) {
    for (const { language, start, end } of spansOf(line)) {
      const length = end - start
      if (Number.isFinite(length) && length > 0)
        asMarked.set(language, (asMarked.get(language) ?? 0) + length)
    }
  }
  const seconds = new Map<string, number>()
  for (const [language, length] of asMarked) {
    const code = baseLanguage(language)
    if (code) seconds.set(code, (seconds.get(code) ?? 0) + length)
  }
  return seconds
}

/** Each language's share of the talking time, the largest first. */
export function languageMix(lines: readonly StoredLine[], detected: readonly string[] = []): LanguageShare[] {
  const byWord = secondsByLanguage(lines, line => line.words ?? [])
  const seconds = byWord.size > 0 ? byWord : secondsByLanguage(lines, line => [line])
  const total = [...seconds.values()].reduce((sum, each) => sum + each, 0)
  const known = [...new Set(detected.map(baseLanguage).filter(Boolean))]
  if (seconds.size === 1 && known.length > 1) {
    // some recognisers mark every word with one language, though they heard several
    const codes = [...[...seconds.keys()].filter(code => !known.includes(code)), ...known]
    return codes.map(code => ({ code, seconds: total / codes.length, share: 1 / codes.length }))
  }
  return [...seconds]
    .map(([code, each]) => ({ code, seconds: each, share: each / total }))
    .sort((a, b) => b.share - a.share)
}

export function languageShares(mix: readonly LanguageShare[]): Record<string, number> {
  return Object.fromEntries(mix.map(({ code, share }) => [code, share]))
}

const MIN_SHARE = 0.1
const MIN_SECONDS = 30
const TOLERANCE = 1e-9

/** The language beside that of the notes that was spoken enough for them to be translated into it. */
export function secondaryLanguage(mix: readonly LanguageShare[], primary = BASE_LANGUAGE): string | null {
  const second = mix.find(
    ({ code, share, seconds }) =>
      code && code !== primary && share >= MIN_SHARE - TOLERANCE && seconds >= MIN_SECONDS - TOLERANCE,
  )
  return second?.code ?? null
}

/** The language that notes are written in: the user's choice, or with "auto" the one spoken most. */
export function notesLanguage(setting: string | undefined, mostSpoken: string | undefined): string {
  return baseLanguage(setting && setting !== 'auto' ? setting : mostSpoken) || BASE_LANGUAGE
}

/** How the notes prompt names a language; a code that has no name stays as it is. */
export function notesLanguageName(code: string): string {
  const name = languageName(code)
  return name === code.toUpperCase() ? code : name
}
