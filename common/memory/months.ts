/**
 * Finds dates written in several European languages, with digits only or in Japanese. `Intl`
 * supplies the month names once, at load, and `monthOf` looks words up among them. `datesIn`
 * returns the dates as numbers, while `withPlainDates` rewrites them within the text and leaves
 * Japanese ones alone. Both pass over a match whose word is no month, such as "room 12".
 */
const monthNames = (language: string, month: 'long' | 'short') => {
  const format = new Intl.DateTimeFormat(language, { month, timeZone: 'UTC' })
  return Array.from(
    { length: 12 },
    (_, i) => [format.format(Date.UTC(2026, i)).toLowerCase(), i + 1] as const,
  )
}
const MONTHS = new Map([
  ...monthNames('en', 'short'),
  ...['de', 'fr', 'es', 'it', 'pt', 'nl', 'en'].flatMap(language => monthNames(language, 'long')),
])
/** Verbs, but for a capital. */
const VERBS = new Set(['may', 'march'])
/**
 * Barred with or without a capital, unlike the verbs: neither "Jan 5" nor the French "3 mars"
 * gives a date, though the table has both words.
 */
const NOT_MONTHS = new Set(['mar', 'mars', 'jan'])

/** 10 for "October" and "Oktober". */
export function monthOf(word: string): number | undefined {
  const lower = word.toLowerCase()
  return NOT_MONTHS.has(lower) || (VERBS.has(lower) && word === lower) ? undefined : MONTHS.get(lower)
}

/**
 * The last lookahead keeps "May 2026" from being read as May 20.
 */
const YEAR = String.raw`(?:,? (?:de )?(?<year>\d{4}))?(?!\d)`
const DATES = [
  /(?<year>\d{4})[-/](?<month>\d\d)[-/](?<day>\d\d)/gu,
  new RegExp(String.raw`(?<month>\p{L}+) (?<day>\d{1,2})(?:st|nd|rd|th)?${YEAR}`, 'gu'),
  new RegExp(String.raw`(?<!\d)(?<day>\d{1,2})(?:st|nd|rd|th|\.)? (?:of |de )?(?<month>\p{L}+)${YEAR}`, 'gu'),
]

const JAPANESE_DATE = /(?:(?<year>\d{4})年)?(?<month>\d{1,2})月(?<day>\d{1,2})日/gu

export interface WrittenDate {
  year?: number
  month: number
  day: number
}

export function datesIn(text: string): WrittenDate[] {
  // Dates come pattern by pattern, not in the order of the text, and overlapping readings both
  // count: "5 May 6" gives May 6, then May 5.
  return [...DATES, JAPANESE_DATE].flatMap(pattern =>
    [...text.normalize('NFKC').matchAll(pattern)].flatMap(({ groups = {} }) => {
      const month = Number(groups.month) || monthOf(groups.month!)
      return month
        ? { month, day: Number(groups.day), ...(groups.year && { year: Number(groups.year) }) }
        : []
    }),
  )
}

/** Writes "December 1" and "1. Dezember 2026" as "12-01"; the year stands apart, as it may be left out. */
export function withPlainDates(text: string): { text: string; years: string[] } {
  const years: string[] = []
  const plain = DATES.reduce(
    (rest, pattern) =>
      rest.replace(pattern, (written, ...parts) => {
        // As the patterns have named groups, `replace` passes the object of groups as its last
        // argument.
        const { year, month, day } = parts.at(-1) as Record<string, string | undefined>
        const number = Number(month) || monthOf(month!)
        if (!number) return written
        if (year) years.push(year)
        // "December 1" and "2026-12-01" both become "#12#1", without leading zeros.
        return `#${number}#${Number(day)}`
      }),
    text,
  )
  return { text: plain, years }
}
