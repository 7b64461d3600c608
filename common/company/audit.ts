/*
 * Gives the shape of an audit page and of its query, and turns text into values: an action into
 * its family, a date field into a UTC instant.
 */
import { count, list, orNull, record, text } from './readers.ts'

export const auditActorKinds = ['user', 'mcp', 'ai', 'system'] as const
export const AUDIT_PAGE_SIZE = 100

export const readAuditPage = record({
  rows: list(
    record({
      id: text,
      created_at: text,
      actor_name: text,
      actor_email: text,
      actor_kind: text,
      action: text,
      target_type: text,
      target_id: text,
      target_name: text,
      ip: text,
    }),
  ),
  nextBefore: orNull(count),
})
export type AuditPage = ReturnType<typeof readAuditPage>
export type AuditRow = AuditPage['rows'][number]

export const auditFilterFields = ['action', 'actor', 'kind', 'since', 'until'] as const
export type AuditQuery = Partial<Record<(typeof auditFilterFields)[number], string | null>> & {
  /** The cursor of the next older page. */
  before?: number | null
  limit?: number
}

export function eventFamily(action: string): string {
  // 'meeting.share' gives 'meeting', but 'Login' gives 'other', as only a-z and underscores may
  // come before the dot or the end.
  return /^([a-z_]+)(\.|$)/.exec(action)?.[1] ?? 'other'
}

/** The first or the last moment of a local day, from the text of a date field. */
export function dayBoundIso(date: string, endOfDay: boolean): string | undefined {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(date)) return undefined
  // With a time but no zone the text is parsed as local time; a bare date would be taken as UTC.
  const bound = new Date(`${date}T${endOfDay ? '23:59:59.999' : '00:00:00'}`)
  // '2024-13-01' fits the pattern but makes an invalid date, on which toISOString would throw.
  return Number.isNaN(bound.getTime()) ? undefined : bound.toISOString()
}
