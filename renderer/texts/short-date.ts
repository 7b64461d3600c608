import { labelIn } from '../../common/speakers/speaker-labels.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { formatDateWith, localeOf } from './date-format.ts'

const PARTS: Intl.DateTimeFormatOptions[] = [
  { year: 'numeric' },
  { month: 'short', year: 'numeric' },
  { day: 'numeric', month: 'short', year: 'numeric' },
]

/**
 * "21 Dec" or "12月21日", with the year only where it isn't the current one. A date without a time is that day here,
 * whatever the time zone; "2025-06" is only a month, and "2025" a year. What is no date stays as it is.
 */
export function formatShortDate(
  date: string | number | Date,
  language: UiLanguage,
  now = new Date(),
): string {
  const written = typeof date === 'string' ? date : ''
  const dayless = /^\d{4}(?:-\d{2}){0,2}$/.test(written)
  const known = dayless ? written.split('-').length : 3
  const day = new Date(dayless ? `${written}${'-01'.repeat(3 - known)}T00:00` : date)
  const { year, ...parts } = PARTS[known - 1]!
  const isThisYear = known === 3 && day.getFullYear() === now.getFullYear()
  return formatDateWith(day, localeOf(language), { ...parts, year: isThisYear ? undefined : year }) || written
}

/** "21 Dec, 09:05", by the computer's own clock. Empty for what is no date. */
export function formatDateTime(time: string | number, language: UiLanguage, now = new Date()): string {
  const date = new Date(time)
  return formatDateWith(date, localeOf(language), {
    day: 'numeric',
    month: 'short',
    year: date.getFullYear() === now.getFullYear() ? undefined : 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  })
}

/** Texts that the main process stored hold their dates as "2026-12-21", and "Speaker 2" in English. */
export function shownRecord(text: string, language: UiLanguage): string {
  return labelIn(language, text).replace(/(?<![\d-])\d{4}-\d{2}-\d{2}(?![\d-])/g, date =>
    formatShortDate(date, language),
  )
}
