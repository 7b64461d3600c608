export const HOUR_MS = 3_600_000
export const DAY_MS = 24 * HOUR_MS

/** A length or a moment of a recording: "05:07", and from one hour on "1:05:07". */
export function formatElapsed(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds))
  const two = (value: number) => String(value).padStart(2, '0')
  const hours = Math.floor(whole / 3600)
  const rest = `${two(Math.floor(whole / 60) % 60)}:${two(whole % 60)}`
  return hours > 0 ? `${hours}:${rest}` : rest
}

/** "5:07", and from one hour on "1:05:07"; empty where the time isn't known. */
export function formatClock(seconds: number | null | undefined): string {
  if (seconds == null || !Number.isFinite(seconds) || seconds < 0) return ''
  return formatElapsed(seconds).replace(/^0/, '')
}

/** "YYYY-MM-DD" by the computer's own clock. A text that is only a day stays as it is. */
export function localDay(date: string | Date): string {
  const time = new Date(date)
  if (typeof date === 'string' && (date.length <= 10 || Number.isNaN(+time))) return date.slice(0, 10)
  const [year, month, day] = [time.getFullYear(), time.getMonth() + 1, time.getDate()].map(part =>
    String(part).padStart(2, '0'),
  )
  return `${year}-${month}-${day}`
}

/** "Monday", for prompts. */
export function weekdayOf(date: string | Date): string {
  return new Date(localDay(date)).toLocaleDateString('en-US', { weekday: 'long', timeZone: 'UTC' })
}

/** "Monday, 2026-03-02", for prompts: models are bad at working out weekdays. */
export function namedDay(date: string | Date): string {
  return `${weekdayOf(date)}, ${localDay(date)}`
}

/** "Monday, 2026-03-02, 09:30". */
export function namedMoment(date: string | Date): string {
  return `${namedDay(date)}, ${new Date(date).toTimeString().slice(0, 5)}`
}

/** "Sat 2026-03-07, Sun 2026-03-08, …": the two weeks after a day, from which models read what "next Friday" is. */
export function comingDays(date: string | Date): string {
  const first = Date.parse(localDay(date))
  if (Number.isNaN(first)) return ''
  return Array.from({ length: 14 }, (_, i) => {
    const day = new Date(first + (i + 1) * DAY_MS).toISOString().slice(0, 10)
    return `${weekdayOf(day).slice(0, 3)} ${day}`
  }).join(', ')
}
