import type { UiLanguage } from '../../common/text-lookup.ts'
import { formatDateWith, localeOf } from './date-format.ts'

/** "Dec 21, 2026". A date without a time is that day here, whatever the time zone. */
export function formatShortDate(date: string, language: UiLanguage): string {
  return format(date, language, 'numeric')
}

/** "Dec 21". */
export function formatMonthDay(date: string, language: UiLanguage): string {
  return format(date, language)
}

function format(date: string, language: UiLanguage, year?: 'numeric'): string {
  const day = new Date(/^\d{4}-\d{2}-\d{2}$/.test(date) ? `${date}T00:00` : date)
  return formatDateWith(day, localeOf(language), { year, month: 'short', day: 'numeric' }) || date
}
