import type { UiLanguage } from '../../common/text-lookup.ts'

/** All dates and numbers of one language are written alike: "21 Dec" everywhere, never "Dec 21" beside it. */
export const localeOf = (language: UiLanguage) => (language === 'ja' ? 'ja-JP' : 'en-GB')

const formatters = new Map<string, Intl.DateTimeFormat>()

/** Making one takes far longer than using it, and lists format a date in every row. Empty for a date that is none. */
export function formatDateWith(date: Date, locale: string, options: Intl.DateTimeFormatOptions): string {
  if (Number.isNaN(date.getTime())) return ''
  const key = `${locale} ${JSON.stringify(options)}`
  // the local time is written as one of UTC: a formatter keeps the time zone that it was made in, and computers travel
  const formatter = formatters.get(key) ?? new Intl.DateTimeFormat(locale, { ...options, timeZone: 'UTC' })
  formatters.set(key, formatter)
  return formatter.format(date.getTime() - date.getTimezoneOffset() * 60_000)
}
