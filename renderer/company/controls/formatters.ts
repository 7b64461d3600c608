import type { UiLanguage } from '../../../common/text-lookup.ts'
import { formatDateWith, localeOf } from '../../texts/date-format.ts'

/** By the computer's own clock. */
const formatterOf = (options: Intl.DateTimeFormatOptions) => (time: string, language: UiLanguage) =>
  formatDateWith(new Date(time), localeOf(language), options)

export const formatDate = formatterOf({ year: 'numeric', month: 'short', day: 'numeric', weekday: 'short' })

export function formatMinutesShort(seconds: number, language: UiLanguage): string {
  return `${Math.max(1, Math.round(seconds / 60))} ${language === 'ja' ? '分' : 'min'}`
}

export const oneDecimal = (value: number) => Math.round(value * 10) / 10
