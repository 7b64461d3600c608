import { DAY_MS } from '../../../common/clock.ts'
import { datesIn, type WrittenDate } from '../../../common/memory/months.ts'
import { jsonEqual } from '../../../common/values.ts'
import { dayOf, utcDayOf } from '../db/times.ts'

interface Dated {
  statement: string
  date: string | null | undefined
  /** When it was said. */
  observedAt: string
}

const LANGUAGES = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl', 'ja']
const WEEKDAYS = Array.from({ length: 7 }, (_, weekday) =>
  LANGUAGES.map(language =>
    new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' })
      .format(Date.UTC(2026, 1, 1 + weekday))
      .toLowerCase(),
  ),
)

/** What a day is called so many days before: "today", "tomorrow", "in 3 days". */
const AHEAD = Array.from({ length: 15 }, (_, days) => {
  const names = LANGUAGES.map(language =>
    new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(days, 'day'),
  )
  return new RegExp(`(?<!\\p{Script=Latin})(?:${names.join('|')})(?!\\p{Script=Latin})`, 'iu')
})

/**
 * The date of a statement after its rewording: "until June 14" where "until June 12" stood, or "by Monday" for "by
 * Friday". It stays where the new words give none, or the old ones didn't give it.
 */
export function dateAfterRewording({ statement, date, observedAt }: Dated, reworded: string): string | null {
  const day = date && /^\d{4}-\d\d-\d\d$/.test(date) ? new Date(date) : null
  if (!day) return date ?? null
  const nearest = (times: number[]) =>
    times
      .sort((a, b) => Math.abs(a - +day) - Math.abs(b - +day))
      .map(time => utcDayOf(new Date(time).toISOString()))[0]

  /** In the years around it, unless one is written. */
  const timesOf = (written: WrittenDate | undefined) =>
    (written?.year ? [written.year] : [-1, 0, 1].map(years => day.getUTCFullYear() + years)).flatMap(year =>
      written ? Date.UTC(year, written.month - 1, written.day) : [],
    )
  const isIt = ({ year = day.getUTCFullYear(), ...other }: WrittenDate) =>
    year === day.getUTCFullYear() && other.month === day.getUTCMonth() + 1 && other.day === day.getUTCDate()
  const [former, written] = [datesIn(statement), datesIn(reworded)]
  const [formerWeekdays, weekdays] = [weekdaysIn(statement), weekdaysIn(reworded)]
  const isGiven = former.some(isIt)
  const said = Date.parse(dayOf(observedAt))
  const ahead = AHEAD[(+day - said) / DAY_MS]
  if (!isGiven && !formerWeekdays.includes(day.getUTCDay()) && !ahead?.test(statement)) return date!
  if (written.some(isIt)) return date!

  const lackedBy = (dates: WrittenDate[]) => (one: WrittenDate) => !dates.some(other => jsonEqual(one, other))
  const added = written.filter(lackedBy(former))
  const moved = nearest(timesOf(added[former.filter(lackedBy(written)).findIndex(isIt)] ?? added[0]))
  const isStillSaid = weekdays.includes(day.getUTCDay()) || ahead?.test(reworded)
  // "by Friday, March 20" is another Friday, but "the June 9 slides by Friday" is the same
  if (moved && (isGiven || !isStillSaid || new Date(moved).getUTCDay() === day.getUTCDay())) return moved
  if (isStillSaid) return date!

  const weekday = weekdays.find(each => !formerWeekdays.includes(each)) ?? weekdays[0]
  const week = Array.from({ length: 15 }, (_, i) => +day + (i - 7) * DAY_MS)
  return (
    nearest(week.filter(time => new Date(time).getUTCDay() === weekday && time > said)) ??
    nearest(AHEAD.flatMap((names, days) => (names.test(reworded) ? said + days * DAY_MS : []))) ??
    nearest(isGiven ? timesOf(written[0]) : []) ??
    date!
  )
}

function weekdaysIn(text: string): number[] {
  const words = text.toLowerCase().match(/[日月火水木金土]曜日|[\p{Script=Latin}\p{M}-]+/gu) ?? []
  return words.flatMap(word => {
    const weekday = WEEKDAYS.findIndex(names => names.includes(word))
    return weekday < 0 ? [] : weekday
  })
}
