import { DAY_MS, localDay } from '../../common/clock.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import type { Translate } from './language.tsx'
import { formatShortDate } from './short-date.ts'

/** "Today", "Yesterday", "3 days ago", or a short date from a week on. Days are those of the local calendar. */
export function formatRelativeDay(
  date: string | number,
  language: UiLanguage,
  t: Translate,
  now = Date.now(),
): string {
  const day = new Date(date)
  const ago = Math.round((Date.parse(localDay(new Date(now))) - Date.parse(localDay(day))) / DAY_MS)
  if (ago === 0) return t('date.today')
  if (ago === 1) return t('date.yesterday')
  if (ago > 1 && ago < 7) return t('date.daysAgo', { n: ago })
  return formatShortDate(day, language, new Date(now))
}
