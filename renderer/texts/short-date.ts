import type { UiLanguage } from '../../common/text-lookup.ts'

/** "Dec 21, 2026". A date without a time is that day here, whatever the time zone. */
export function formatShortDate(date: string, language: UiLanguage): string {
  return format(date, language, 'numeric')
}

/** "Dec 21". */
export function formatMonthDay(date: string, language: UiLanguage): string {
  return format(date, language)
}

/** Making one takes far longer than using it, and lists format a date in every row. */
const formatters = new Map<string, Intl.DateTimeFormat>()

function format(date: string, language: UiLanguage, year?: 'numeric'): string {
  const day = new Date(/^\d{4}-\d{2}-\d{2}$/.test(date) ? `${date}T00:00` : date)
  if (Number.isNaN(day.getTime())) return date
  const key = `${language} ${year}`
  const formatter =
    formatters.get(key) ??
    new Intl.DateTimeFormat(language === 'ja' ? 'ja-JP' : 'en-US', { year, month: 'short', day: 'numeric' })
  formatters.set(key, formatter)
  return formatter.format(day)
}
