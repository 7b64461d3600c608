import type { EmploymentEntry } from '../../../common/memory/views.ts'

/** Current first, then by start, newest first and undated last. */
export function sortEmployment(entries: readonly EmploymentEntry[]): EmploymentEntry[] {
  return entries.toSorted(
    (a, b) => Number(b.current) - Number(a.current) || (b.validFrom ?? '').localeCompare(a.validFrom ?? ''),
  )
}
