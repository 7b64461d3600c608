import type { UiLanguage } from '../../../common/text-lookup.ts'

export const localeOf = (language: UiLanguage) => (language === 'ja' ? 'ja-JP' : 'en-US')

/** By the computer's own clock. */
function formatterOf(options: Intl.DateTimeFormatOptions) {
  const formats: Partial<Record<UiLanguage, Intl.DateTimeFormat>> = {}
  return (time: string, language: UiLanguage): string => {
    const moment = Date.parse(time)
    formats[language] ??= new Intl.DateTimeFormat(localeOf(language), options)
    return Number.isNaN(moment) ? '' : formats[language].format(moment)
  }
}

export const formatDate = formatterOf({ year: 'numeric', month: 'short', day: 'numeric', weekday: 'short' })
export const formatDateTime = formatterOf({
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
})

export function formatMinutesShort(seconds: number, language: UiLanguage): string {
  return `${Math.max(1, Math.round(seconds / 60))} ${language === 'ja' ? '分' : 'min'}`
}

export const oneDecimal = (value: number) => Math.round(value * 10) / 10
