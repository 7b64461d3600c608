import { isRecord } from '../../../common/values.ts'

const MAX_VALUE_LENGTH = 60

/** A tool's arguments for people to read: without ids, empty values and nested records. */
export function summarizeFields(fields: Record<string, unknown>): string {
  return Object.entries(fields)
    .flatMap(([key, value]) => {
      const shown = Array.isArray(value) ? value.join(', ') : isRecord(value) ? '' : String(value ?? '')
      if (!shown || /(^|_)id$/i.test(key)) return []
      return `${key}: ${shown.length > MAX_VALUE_LENGTH ? `${shown.slice(0, MAX_VALUE_LENGTH)}…` : shown}`
    })
    .join(' · ')
}
