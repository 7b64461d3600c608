/*
 * Writes a meeting's day and time in the interface language, through one helper that turns the
 * language into a locale.
 */
import type { UiLanguage } from '../../common/text-lookup.ts'
import { formatDateWith, localeOf } from './date-format.ts'

function format(date: Date, lang: UiLanguage, options: Intl.DateTimeFormatOptions): string {
  return formatDateWith(date, localeOf(lang), options)
}

/** "Monday, 21 December" or "12月21日 月曜日". */
export function formatWeekdayHeading(date: Date, lang: UiLanguage): string {
  const weekday = format(date, lang, { weekday: 'long' })
  // Put together by hand to fix the order. `getMonth` counts from 0, so 11 becomes 12月.
  return lang === 'ja'
    ? `${date.getMonth() + 1}月${date.getDate()}日 ${weekday}`
    : `${weekday}, ${date.getDate()} ${format(date, lang, { month: 'long' })}`
}

/** "09:05" in every language. */
export function formatTimeOfDay(date: Date, lang: UiLanguage): string {
  // With h23, five past midnight is "00:05", not "24:05" or "12:05 AM".
  return format(date, lang, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
}
