/*
 * Builds the query strings for the meeting list and the audit log. Both take their text fields
 * through `queryOf`, then add the numbers they need as whole ones.
 */
import { AUDIT_PAGE_SIZE, type AuditQuery, auditFilterFields } from '../../common/company/audit.ts'
import {
  type CompanyMeetingFilter,
  MAX_LISTED_MEETINGS,
  meetingFilterFields,
} from '../../common/company/meetings.ts'
import { count, text } from '../../common/company/readers.ts'

/** The text fields that are set, trimmed, in the order of `names`. */
function queryOf<Name extends string>(
  names: readonly Name[],
  values: Partial<Record<Name, unknown>>,
): URLSearchParams {
  return new URLSearchParams(
    names.map((name): [string, string] => [name, text(values[name]).trim()]).filter(([, value]) => value),
  )
}

/**
 * Between 1 and 500, 7.9 gives 7 and 900 gives 500. NaN would stay NaN, so the callers apply
 * `count` first.
 */
export const wholeBetween = (value: number, min: number, max: number) =>
  Math.max(min, Math.min(max, Math.trunc(value)))

export function meetingFilterQuery(filter: CompanyMeetingFilter): string {
  const query = queryOf(meetingFilterFields, filter)
  const limit = count(filter.limit)
  if (limit > 0) query.set('limit', String(wholeBetween(limit, 0, MAX_LISTED_MEETINGS)))
  return query.size > 0 ? `?${query}` : ''
}

export function auditQuery(filter: AuditQuery, format?: 'csv'): string {
  const query = queryOf(auditFilterFields, filter)
  // A CSV query carries neither `before` nor `limit`, so it isn't tied to one page.
  if (format) query.set('format', format)
  else {
    const { before, limit } = filter
    if (typeof before === 'number' && Number.isFinite(before)) query.set('before', String(Math.trunc(before)))
    // A missing limit means the page size, while 0 is raised to 1.
    query.set('limit', String(wholeBetween(count(limit ?? AUDIT_PAGE_SIZE), 1, 500)))
  }
  return `?${query}`
}
