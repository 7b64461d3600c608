import { isRecord } from '../../../common/values.ts'

/** Two versions of a record are equal exactly when these texts are. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson)}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null'
  const keys = Object.keys(value).filter(key => value[key] !== undefined)
  return `{${keys.sort().map(key => `${JSON.stringify(key)}:${canonicalJson(value[key])}`)}}`
}
