/*
 * Recovers structured data from a model's reply, tolerating prose, code fences and cut-off JSON.
 * The first balanced object is sliced out and parsed; when that gives no record, a salvage pass
 * collects lists and strings by pattern. Both passes rely on one bracket scanner that skips string
 * contents.
 */
import { isRecord, parseJson } from '../../../common/values.ts'

/** The JSON object in a model's text, also behind prose or a fence; of a reply that was cut off, the complete entries. */
export function parseLlmJson(reply: string | null | undefined): Record<string, unknown> | null {
  const text = withoutFence((reply ?? '').trim())
  const brace = text.indexOf('{')
  if (brace < 0) {
    const bracket = text.indexOf('[')
    if (bracket < 0) return null
    // A bare array comes back under items, so the caller gets an object here too; if the array was
    // cut off, its complete leading elements remain.
    return { items: parseJson(balancedJsonSlice(text, bracket) ?? '') ?? readJsonElements(text, bracket) }
  }
  const whole = parseJson(balancedJsonSlice(text, brace) ?? '')
  return isRecord(whole) ? whole : salvage(text)
}

function withoutFence(text: string): string {
  const fenced = /```(?:json)?([\s\S]*?)(?:```|$)/i.exec(text)?.[1]?.trim()
  return fenced?.startsWith('{') ? fenced : text
}

function salvage(text: string): Record<string, unknown> | null {
  // Holds the index of each opening bracket; a repeated key keeps its last one. For
  // {"items":[{"u":1},{"u": the index is 9 and the result is {"items":[{"u":1}]}.
  const lists = new Map<string, number>()
  for (const match of text.matchAll(/"([a-z_]+)"\s*:\s*\[/g))
    lists.set(match[1]!, match.index + match[0].length - 1)
  const found = new Map<string, unknown>([...lists].map(([key, at]) => [key, readJsonElements(text, at)]))
  // A string never replaces a list, and the first string under a key wins.
  for (const [, key, value] of text.matchAll(/"([a-z_]+)"\s*:\s*"([^"]*)"/g)) {
    if (!found.has(key!)) found.set(key!, value)
  }
  return found.size ? Object.fromEntries(found) : null
}

function balancedJsonSlice(text: string, start: number): string | null {
  let depth = 0
  let inString = false
  for (let i = start; i < text.length; i++) {
    const character = text[i]
    if (inString) {
      // Steps over the escaped character, so that \" does not end the string.
      if (character === '\\') i++
      else if (character === '"') inString = false
    } else if (character === '"') inString = true
    else if (character === '{' || character === '[') depth++
    else if ((character === '}' || character === ']') && --depth === 0) {
      return character === (text[start] === '{' ? '}' : ']') ? text.slice(start, i + 1) : null
    }
  }
  return null
}

function readJsonElements(text: string, bracket: number): unknown[] {
  const elements: unknown[] = []
  // Only objects and arrays are read; the first other or incomplete element ends the list.
  for (let at = bracket + 1; ; ) {
    while (/[\s,]/.test(text[at] ?? '')) at++
    const slice = text[at] === '{' || text[at] === '[' ? balancedJsonSlice(text, at) : null
    const element = parseJson(slice ?? '')
    if (!slice || element === undefined) return elements
    elements.push(element)
    at += slice.length
  }
}

/** A text of a reply, trimmed and cut; null for anything else and for a blank one. */
export function trimClip(value: unknown, length = 600): string | null {
  return (typeof value === 'string' && value.trim().slice(0, length)) || null
}
