import { isRecord, parseJson } from '../values.ts'

/**
 * The JSON object in a model's reply, also behind prose or in a fence. A bare list is found under `items`. Of a reply
 * that can't be parsed as a whole, the complete entries and texts.
 */
export function parseLlmJson(
  reply: string | null | undefined,
  { whole = false } = {},
): Record<string, unknown> | null {
  const text = reply ?? ''
  let list: unknown[] | null = null
  for (let at = nextBracket(text, 0); at >= 0; ) {
    const slice = balancedJsonSlice(text, at)
    const value = parseJson(slice ?? '')
    if (isRecord(value)) return value
    if (Array.isArray(value)) {
      // the shorter one is a citation in the prose
      if (value.length >= (list?.length ?? 0)) list = value
    } else if (!whole) {
      const rest = salvage(slice ?? text.slice(at))
      if (rest) return rest
    }
    at = slice ? nextBracket(text, at + slice.length) : -1
  }
  return list && { items: list }
}

/** The list in a model's reply, bare or as the first of an object; empty without one. */
export function parseLlmList(reply: string | null | undefined): unknown[] {
  return Object.values(parseLlmJson(reply) ?? {}).find(Array.isArray) ?? []
}

function nextBracket(text: string, from: number): number {
  const offset = text.slice(from).search(/[{[]/)
  return offset < 0 ? -1 : from + offset
}

function salvage(text: string): Record<string, unknown> | null {
  if (text.startsWith('[')) {
    const items = readJsonElements(text, 0)
    return items.length ? { items } : null
  }
  const lists = new Map<string, number>()
  for (const match of text.matchAll(/"([a-z_]+)"\s*:\s*\[/g))
    lists.set(match[1]!, match.index + match[0].length - 1)
  const found = new Map<string, unknown>([...lists].map(([key, at]) => [key, readJsonElements(text, at)]))
  for (const [, key, value] of text.matchAll(/"([a-z_]+)"\s*:\s*"((?:[^"\\]|\\.)*)"/gs)) {
    // models leave line breaks as they are
    const parsed = parseJson(`"${value!.replaceAll('\n', '\\n')}"`)
    if (!found.has(key!) && parsed !== undefined) found.set(key!, parsed)
  }
  return found.size ? Object.fromEntries(found) : null
}

function balancedJsonSlice(text: string, start: number): string | null {
  let depth = 0
  let inString = false
  for (let i = start; i < text.length; i++) {
    const character = text[i]
    if (inString) {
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
