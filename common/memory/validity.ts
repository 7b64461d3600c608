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
