import type { UiLanguage } from '../../common/text-lookup.ts'

/** All dates and numbers of one language are written alike: "21 Dec" everywhere, never "Dec 21" beside it. */
export const localeOf = (language: UiLanguage) => (language === 'ja' ? 'ja-JP' : 'en-GB')

const formatters = new Map<string, Intl.DateTimeFormat>()

/** Making one takes far longer than using it, and lists format a date in every row. Empty for a date that is none. */
export function formatDateWith(date: Date, locale: string, options: Intl.DateTimeFormatOptions): string {
  if (Number.isNaN(date.getTime())) return ''
  // a formatter keeps the time zone in which it was made, and the computer may travel
  const key = `${locale} ${date.getTimezoneOffset()} ${JSON.stringify(options)}`
  const formatter = formatters.get(key) ?? new Intl.DateTimeFormat(locale, options)
  formatters.set(key, formatter)
  return formatter.format(date)
}
