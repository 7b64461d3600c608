import type { UiLanguage } from '../../common/text-lookup.ts'
import { formatDateWith } from './date-format.ts'

const locales: Record<UiLanguage, string> = { en: 'en-GB', ja: 'ja-JP' }

function format(date: Date, lang: UiLanguage, options: Intl.DateTimeFormatOptions): string {
  return formatDateWith(date, locales[lang], options)
}

/** "Monday, 21 December" or "12月21日 月曜日". */
export function formatWeekdayHeading(date: Date, lang: UiLanguage): string {
  const weekday = format(date, lang, { weekday: 'long' })
  return lang === 'ja'
    ? `${date.getMonth() + 1}月${date.getDate()}日 ${weekday}`
    : `${weekday}, ${date.getDate()} ${format(date, lang, { month: 'long' })}`
}

/** "09:05" in every language. */
export function formatTimeOfDay(date: Date, lang: UiLanguage): string {
  return format(date, lang, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
}

/** "21 Dec" or "12月21日", with the year only where it isn't the current one. */
export function formatListDate(date: Date, lang: UiLanguage, now = new Date()): string {
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return format(date, lang, { day: 'numeric', month: 'short', year })
}
