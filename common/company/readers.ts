import { isRecord } from '../values.ts'

/** Turns any value of a backend answer into one of a known type, so that a missing or null field breaks no page. */
export type Reader<T> = (value: unknown) => T

export const text: Reader<string> = value =>
  typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''

export const count: Reader<number> = value => {
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return Number.isFinite(number) ? number : 0
}

export const flag: Reader<boolean> = value => value === true

export const orNull =
  <T>(read: Reader<T>): Reader<T | null> =>
  value =>
    value === null || value === undefined ? null : read(value)

export const list =
  <T>(read: Reader<T>): Reader<T[]> =>
  value =>
    Array.isArray(value) ? value.filter(item => item !== null && item !== undefined).map(read) : []

export const oneOf =
  <const T extends string, const Fallback extends T | null>(
    allowed: readonly T[],
    fallback: Fallback,
  ): Reader<T | Fallback> =>
  value =>
    allowed.find(each => each === value) ?? fallback

/** Fields that the shape doesn't name are passed on as they came. */
export function record<Shape extends Record<string, Reader<unknown>>>(
  shape: Shape,
): Reader<{ [Name in keyof Shape]: ReturnType<Shape[Name]> }> {
  const fields = Object.entries(shape)
  return value => {
    const result = isRecord(value) ? { ...value } : {}
    for (const [name, read] of fields) result[name] = read(result[name])
    return result as { [Name in keyof Shape]: ReturnType<Shape[Name]> }
  }
}

/** Reads one field of an answer that wraps its content, such as {teams: […]}. */
export const field =
  <T>(name: string, read: Reader<T>): Reader<T> =>
  value =>
    read(isRecord(value) ? value[name] : undefined)
