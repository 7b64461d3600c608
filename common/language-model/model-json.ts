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
  for (const { at, end, value } of bracketedIn(text)) {
    if (isRecord(value)) return unwrapped(value)
    if (Array.isArray(value)) {
      // the shorter one is a citation in the prose
      if (value.length >= (list?.length ?? 0)) list = value
    } else if (!whole) {
      const rest = salvage(text.slice(at, end))
      if (rest) return rest
    }
  }
  return list && { items: list }
}

const WRAPPERS = ['arguments', 'parameters', 'result', 'response', 'output', 'data']

/** Some models answer as if they called a tool: {"name":"reply","arguments":{…}}. */
function unwrapped(value: Record<string, unknown>): Record<string, unknown> {
  const written = value[WRAPPERS.find(name => Object.hasOwn(value, name)) ?? '']
  const inner = typeof written === 'string' ? parseJson(written) : written
  return isRecord(inner) && Object.keys(value).length <= 2 ? inner : value
}

/**
 * The list in a model's reply, bare or as the first of an object. Entries may also stand there one by one; `field` is
 * one that each of them has.
 */
export function parseLlmList(reply: string | null | undefined, field = ''): unknown[] {
  const json = parseLlmJson(reply) ?? {}
  const list = Object.hasOwn(json, field) ? undefined : Object.values(json).find(Array.isArray)
  return list ?? parseLlmValues(reply).filter(isRecord)
}

/** Every object and list of a reply, in order. */
export function parseLlmValues(reply: string | null | undefined): unknown[] {
  return [...bracketedIn(reply ?? '')].flatMap(({ value }) => (value === undefined ? [] : [value]))
}

interface Bracketed {
  at: number
  /** Undefined when the bracket is never closed. */
  end?: number
  /** Undefined for what is no JSON. */
  value?: unknown
}

function* bracketedIn(text: string): Generator<Bracketed> {
  for (let at = nextBracket(text, 0); at >= 0; ) {
    const found = readBracketed(text, at)
    yield found
    at = found.end ? nextBracket(text, found.end) : -1
  }
}

function nextBracket(text: string, from: number): number {
  const offset = text.slice(from).search(/[{[]/)
  return offset < 0 ? -1 : from + offset
}

function readBracketed(text: string, at: number): Bracketed {
  const slice = balancedJsonSlice(text, at)
  const value = parseJson(slice ?? '')
  if (slice && value !== undefined) return { at, end: at + slice.length, value }
  const loose = readLooseJson(text, at)
  return loose.value === undefined && slice ? { at, end: at + slice.length } : loose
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
    const parsed = parseJson(`"${escapedText(value!)}"`)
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
    if (text[at] !== '{' && text[at] !== '[') return elements
    const { end, value } = readBracketed(text, at)
    if (!end) return elements
    if (value !== undefined) elements.push(value)
    at = end
  }
}

const TOKEN = /\s+|\/\/.*|\/\*[\s\S]*?\*\/|["“”]|[A-Za-z_]\w*(\s*:)?|[\s\S]/y
const LITERALS: Record<string, string> = {
  None: 'null',
  True: 'true',
  False: 'false',
  NaN: 'null',
  undefined: 'null',
}
/** What follows a text. A quote in front of anything else belongs to the text. */
const AFTER_TEXT = /\s*(?:[:}\]]|,\s*(?:["“”{}[\]\d/-]|true\b|false\b|null\b|None\b|\w+\s*:)|\/\/|$)/y

/** Models write JSON like people: with line breaks and bare quotes in texts, comments, or a comma too many. */
function readLooseJson(text: string, at: number): Bracketed {
  const tokens: string[] = []
  let depth = 0
  for (TOKEN.lastIndex = at; TOKEN.lastIndex < text.length; ) {
    const [token, colon] = TOKEN.exec(text)!
    if (/^(?:\s|\/[/*])/.test(token)) continue
    if (/^["“”]/.test(token)) {
      const from = TOKEN.lastIndex
      const end = endOfText(text, from, token)
      if (end < 0) return { at }
      tokens.push(`"${escapedText(text.slice(from, end))}"`)
      TOKEN.lastIndex = end + 1
      continue
    }
    if (colon) {
      tokens.push(JSON.stringify(token.slice(0, -colon.length)), ':')
      continue
    }
    if (/[}\]]/.test(token) && tokens.at(-1) === ',') tokens.pop()
    tokens.push(LITERALS[token] ?? token)
    if (/[{[]/.test(token)) depth++
    if (/[}\]]/.test(token) && --depth === 0)
      return { at, end: TOKEN.lastIndex, value: parseJson(tokens.join('')) }
  }
  return { at }
}

function endOfText(text: string, from: number, opening: string): number {
  const closing = opening === '"' ? /["\\]/g : /["“”\\]/g
  for (closing.lastIndex = from; ; ) {
    const found = closing.exec(text)
    if (!found) return -1
    if (found[0] === '\\') closing.lastIndex++
    else {
      AFTER_TEXT.lastIndex = closing.lastIndex
      if (AFTER_TEXT.test(text)) return found.index
    }
  }
}

function escapedText(text: string): string {
  return text.replace(/\\(?:["'\\/bfnrt]|u[\da-f]{4})|["\\\p{Cc}]/giu, part => {
    if (part === "\\'") return "'"
    return part.length > 1 ? part : JSON.stringify(part).slice(1, -1)
  })
}

/** A text of a reply, trimmed and cut; null for anything else and for a blank one. */
export function trimClip(value: unknown, length = 600): string | null {
  return (typeof value === 'string' && value.trim().slice(0, length)) || null
}
