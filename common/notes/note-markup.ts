// A note is Markdown with three tokens of its own: [[meeting:id|label]] (or note), @[person:id|label], due:2026-01-31.

const MENTION_KINDS = ['person', 'org', 'project', 'tool'] as const

/** A label is null when the token has no "|" part. */
export type InlinePart =
  | { t: 'text'; text: string }
  | { t: 'link'; kind: 'meeting' | 'note'; id: string; label: string | null }
  | { t: 'mention'; id: string; label: string | null }
  | { t: 'due'; date: string }

/** Keeps every byte, so that a note that is parsed and written again is the same text. */
export type NoteLine =
  | {
      type: 'task'
      indent: string
      bullet: string
      check: string
      sep: string
      inline: InlinePart[]
      cr: boolean
    }
  | { type: 'text'; inline: InlinePart[]; cr: boolean }

interface NoteDocument {
  lines: NoteLine[]
}

/**
 * Blanks, "|" and brackets are excluded, so an id ends where its label or the closing bracket
 * begins.
 */
const ID = String.raw`[^\s|[\]\\]+`
/** Bounded, or a line of unfinished tokens would be read to its end for each of them. */
const LABEL = String.raw`(?:\|((?:\\[^\r\n]|[^\]\\\r\n]){0,2000}))?`
/**
 * Sticky, so it matches at the given position or not at all. A backslash before the brackets
 * leaves them as text.
 */
const LINK = new RegExp(String.raw`(?<!\\)\[\[(meeting|note):(${ID})${LABEL}\]\]`, 'y')
const MENTION = new RegExp(String.raw`@\[((?:${MENTION_KINDS.join('|')}):${ID})${LABEL}\]`, 'y')
/**
 * The date has to stand between blanks or the edges of the text, so nothing is read from
 * "overdue:2026-01-31".
 */
const DUE = /(?<=^|\s)due:(\d{4}-\d\d-\d\d)(?=\s|$)/y
const TASK = /^([ \t]*)([-*+]) \[([ xX])\]( ?)(.*)$/s

export function isValidIsoDate(text: string): boolean {
  // An impossible day such as 2026-02-30 may be parsed as one in March; writing the time back and
  // comparing exposes it.
  const time = /^\d{4}-\d\d-\d\d$/.test(text) ? Date.parse(text) : Number.NaN
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}

export function parseInlineToken(
  text: string,
  position: number,
  allowDue = false,
): { part: InlinePart; length: number } | null {
  const first = text[position]
  // The first character picks the only pattern that could match, so most positions cost no regular
  // expression.
  const pattern = first === '[' ? LINK : first === '@' ? MENTION : first === 'd' && allowDue && DUE
  if (!pattern) return null
  // The patterns are shared and remember lastIndex, so it is set before every use.
  pattern.lastIndex = position
  const match = pattern.exec(text)
  if (!match) return null
  const [{ length }, a = '', b, c] = match
  // No label gives null, but "[[note:7|]]" gives an empty one; serializeInline writes the "|" only
  // for the latter.
  const label = (escaped: string | undefined) => (escaped === undefined ? null : unescapeMarkupLabel(escaped))
  if (pattern === LINK)
    return { part: { t: 'link', kind: a as 'meeting' | 'note', id: b ?? '', label: label(c) }, length }
  // The id of a mention includes its kind, as in "person:7", while a link keeps the two apart.
  if (pattern === MENTION) return { part: { t: 'mention', id: a, label: label(b) }, length }
  return isValidIsoDate(a) ? { part: { t: 'due', date: a }, length } : null
}

/**
 * In "Ask @[person:7|Ann] now" the token starts at 4 and is 15 long, which gives "Ask ", the
 * mention and " now".
 */
function parseInline(text: string, allowDue = false): InlinePart[] {
  const parts: InlinePart[] = []
  let plainFrom = 0
  for (let at = 0; at < text.length; at++) {
    const token = parseInlineToken(text, at, allowDue)
    if (!token) continue
    if (at > plainFrom) parts.push({ t: 'text', text: text.slice(plainFrom, at) })
    parts.push(token.part)
    plainFrom = at + token.length
    // One less, because the loop adds one before the next round.
    at = plainFrom - 1
  }
  if (plainFrom < text.length) parts.push({ t: 'text', text: text.slice(plainFrom) })
  return parts
}

export function serializeInline(parts: readonly InlinePart[]): string {
  const serialize = (part: InlinePart) => {
    if (part.t === 'text') return part.text
    if (part.t === 'due') return `due:${part.date}`
    const target = part.id + (part.label === null ? '' : `|${escapeMarkupLabel(part.label)}`)
    return part.t === 'link' ? `[[${part.kind}:${target}]]` : `@[${target}]`
  }
  return parts.map(serialize).join('')
}

function escapeMarkupLabel(label: string): string {
  // A line break would tear the token apart, as notes are split into lines first. A "]" would end
  // the label early, so it gets a backslash, and so does a backslash itself.
  return label.replace(/[\r\n]+/g, ' ').replace(/[\\\]]/g, '\\$&')
}

function unescapeMarkupLabel(text: string): string {
  return text.replace(/\\(.)/gs, '$1')
}

export function parseNoteLine(line: string): NoteLine {
  // The carriage return is taken off before parsing, or it would end up in the last text part;
  // serializeNoteLine puts it back.
  const cr = line.endsWith('\r')
  const text = cr ? line.slice(0, -1) : line
  const task = TASK.exec(text)
  if (!task) return { type: 'text', inline: parseInline(text), cr }
  const [, indent = '', bullet = '', check = '', sep = '', rest = ''] = task
  // Due dates are read in tasks only; in other lines "due:2026-01-31" remains text.
  return { type: 'task', indent, bullet, check, sep, inline: parseInline(rest, true), cr }
}

export function serializeNoteLine(line: NoteLine): string {
  const box = line.type === 'task' ? `${line.indent}${line.bullet} [${line.check}]${line.sep}` : ''
  return box + serializeInline(line.inline) + (line.cr ? '\r' : '')
}

export function parseNoteDocument(markdown: string | null): NoteDocument {
  // Null counts as an empty note, which has one empty line, not none.
  return { lines: (markdown ?? '').split('\n').map(parseNoteLine) }
}
