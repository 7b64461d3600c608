import { localDay } from '../clock.ts'

interface Validity {
  validFrom?: string | null
  validTo?: string | null
}

/** A month or a year counts from its first day. */
export function holdsToday({ validFrom, validTo }: Validity): boolean {
  return (validFrom ?? '') <= localDay(new Date()) && !isOver(validTo)
}

export function isOver(validTo: string | null | undefined): boolean {
  return Boolean(validTo && validTo <= localDay(new Date()))
}

/** Of a month or a year: "until December" is over when December is. */
export function lastDayOf(period: string): string {
  const [year = 0, month = 12, day] = period.split('-').map(Number)
  return day ? period : new Date(Date.UTC(year, month, 0)).toISOString().slice(0, 10)
}
