import { DAY_MS, localDay } from '../../../common/clock.ts'

/** The ISO time so many days later; earlier for a negative number. */
export function addDays(iso: string, days: number): string {
  return new Date(Date.parse(iso) + days * DAY_MS).toISOString()
}

/** The user's day, for everything that people or models read. */
export const dayOf = localDay

let held: string | undefined

/** In a transaction, when it began: what is written together has one time, and keeps its order in lists by time. */
export const nowIso = () => held ?? new Date().toISOString()
export const today = () => localDay(nowIso())

export function atOneTime<T>(body: () => T): T {
  const before = held
  held = nowIso()
  try {
    return body()
  } finally {
    held = before
  }
}

/** For limits and caps, which are counted alike on all devices. */
export function utcDayOf(iso: string): string {
  return iso.slice(0, 10)
}

/** Sorts stored dates and times, which compare as text; a missing one counts as the earliest. */
export function newestFirst(a: string | null | undefined, b: string | null | undefined): number {
  const [first, second] = [a ?? '', b ?? '']
  return first === second ? 0 : first > second ? -1 : 1
}
