/*
 * Words dates, durations and numbers for company pages.
 */
import type { UiLanguage } from '../../../common/text-lookup.ts'
import { formatDateWith, localeOf } from '../../texts/date-format.ts'

/** By the computer's own clock. */
export function formatDate(time: string, language: UiLanguage): string {
  const parts = { year: 'numeric', month: 'short', day: 'numeric', weekday: 'short' } as const
  return formatDateWith(new Date(time), localeOf(language), parts)
}

export function formatMinutesShort(seconds: number, language: UiLanguage): string {
  // Never less than one minute: 20 seconds give 1, 90 give 2.
  return `${Math.max(1, Math.round(seconds / 60))} ${language === 'ja' ? '分' : 'min'}`
}

/**
 * Stays a number, so 3.04 becomes 3, not "3.0".
 */
export const oneDecimal = (value: number) => Math.round(value * 10) / 10
