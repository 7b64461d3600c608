import { text } from '../../common/company/readers.ts'
import { isRecord } from '../../common/values.ts'

// What a page sends is cut to size here, whatever its declared type.

export const shortText = (value: unknown) => text(value).slice(0, 400).toWellFormed()
export const shortTexts = (values: unknown) => (Array.isArray(values) ? values.map(shortText) : [])
export const requestIdOf = (value: unknown) => text(value).slice(0, 64)
export const objectOf = <T extends object>(value: T): Partial<T> => (isRecord(value) ? value : {})

/** Null for an id that would lead to another route even when encoded: "", "." and "..". */
export function pathSegment(id: unknown): string | null {
  const given = shortText(id)
  return /^\.{0,2}$/.test(given) ? null : encodeURIComponent(given)
}
