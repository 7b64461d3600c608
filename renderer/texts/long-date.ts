import type { UiLanguage } from '../../common/text-lookup.ts'

/** "December 21", with the year only when it isn't the current one. */
export function formatLongDate(date: Date | string | number, language: UiLanguage, withTime = false): string {
  const day = new Date(date)
  return day.toLocaleString(language === 'ja' ? 'ja-JP' : 'en-US', {
    month: 'long',
    day: 'numeric',
    ...(day.getFullYear() !== new Date().getFullYear() && { year: 'numeric' }),
    ...(withTime && { hour: 'numeric', minute: '2-digit' }),
  })
}
