import { containsName } from './name-in-text.ts'

const FULL_STOP = /[.。]$/

/**
 * The value of a statement after its rewording: "Ben is now CFO." says "CFO" where "Ben is now CEO." said "CEO". Null
 * when it can't be told, so that no value stays that the user has just corrected.
 */
export function objectAfterRewording(
  before: { statement: string; objectText?: string | null },
  statement: string,
): string | null {
  const old = before.statement.trim()
  const now = statement.trim()
  const object = before.objectText?.trim()
  if (!object || now === old) return before.objectText ?? null
  const start = old.toLowerCase().lastIndexOf(object.toLowerCase())
  const lead = old.slice(0, start)
  const tail = old.slice(start + object.length).replace(FULL_STOP, '')
  const rest = now.replace(FULL_STOP, '')
  if (start >= 0 && rest.startsWith(lead) && rest.endsWith(tail) && rest.length > lead.length + tail.length)
    return rest.slice(lead.length, rest.length - tail.length).trim()
  return containsName(now.toLowerCase(), object.toLowerCase()) ? object : null
}
