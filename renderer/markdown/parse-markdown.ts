export type Inline =
  | { type: 'text'; value: string }
  | { type: 'code'; value: string }
  | { type: 'link'; href: string; content: Inline[] }
  | { type: 'strong'; content: Inline[] }
  | { type: 'em'; content: Inline[] }

export interface ListItem {
  /** Null without a task box. */
  checked: boolean | null
  content: Inline[]
  /** Indented lists below it. */
  children: List[]
}

export interface List {
  type: 'list'
  ordered: boolean
  /** The number that its first item was written with. */
  start: number | null
  items: ListItem[]
}

export type Block =
  | { type: 'heading'; level: number; content: Inline[] }
  | { type: 'hr' }
  | { type: 'blockquote'; content: Inline[] }
  | List
  /** The first row is the heading. */
  | { type: 'table'; rows: Inline[][][] }
  | { type: 'code'; value: string }
  | { type: 'paragraph'; content: Inline[] }

const FENCE = /^\s{0,3}(```|~~~)/
const RULE = /^\s{0,3}([-*_])(?:\s*\1){2,}\s*$/
const HEADING = /^(#{1,6})\s+(.*)$/
const QUOTE = /^\s{0,3}>\s?(.*)$/
const BULLET = /^\s{0,3}[-*+]\s+(.*)$/
const NUMBER = /^\s{0,3}\d+[.)]\s+(.*)$/
const ITEM = /^(\s*)(?:[-*+]|(\d+)[.)])\s+(.*)$/
/** An item that is indented by this much more belongs to the one above it. */
const NESTED = 2
const TABLE_RULE = /^\s*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/
const TASK = /^\[([ xX])\]\s+(.*)$/

/** The Markdown that language models write. What isn't recognised stays text; markup never passes through. */
export function parseMarkdown(source: string): Block[] {
  const lines = source.split(/\r\n?|\n/)
  const blocks: Block[] = []
  let at = 0

  /** The first groups of the lines from here on that match. */
  const takeWhile = (pattern: RegExp): string[] => {
    const taken: string[] = []
    for (let match = pattern.exec(lines[at] ?? ''); match; match = pattern.exec(lines[at] ?? '')) {
      taken.push(match[1] ?? '')
      at += 1
    }
    return taken
  }

  const itemAt = (i: number) => {
    const [, indentation = '', number, text] = ITEM.exec(lines[i] ?? '') ?? []
    return text === undefined
      ? null
      : { indent: indentation.replaceAll('\t', '    ').length, ordered: number !== undefined, number, text }
  }
  const takeList = (): List => {
    const { indent, ordered, number } = itemAt(at)!
    const items: ListItem[] = []
    for (let item = itemAt(at); item; item = itemAt(at)) {
      const parent = item.indent >= indent + NESTED && items.at(-1)
      if (parent) parent.children.push(takeList())
      else if (item.ordered !== ordered || item.indent <= indent - NESTED) break
      else {
        items.push(listItem(item.text))
        at += 1
      }
      // models like to leave a blank line before the points of an item
      let next = at
      while (lines[next]?.trim() === '') next += 1
      if ((itemAt(next)?.indent ?? 0) >= indent + NESTED) at = next
    }
    return { type: 'list', ordered, start: number === undefined ? null : Number(number), items }
  }
  const isTableAt = (i: number) => lines[i]?.includes('|') && isTableRule(lines[i + 1])

  while (at < lines.length) {
    const line = lines[at] ?? ''
    if (!line.trim()) {
      at += 1
      continue
    }
    const fence = FENCE.exec(line)?.[1]
    if (fence) {
      const closing = lines.findIndex((each, i) => i > at && each.trim().startsWith(fence))
      const end = closing < 0 ? lines.length : closing
      blocks.push({ type: 'code', value: lines.slice(at + 1, end).join('\n') })
      at = end + 1
      continue
    }
    if (RULE.test(line)) {
      blocks.push({ type: 'hr' })
      at += 1
      continue
    }
    const heading = HEADING.exec(line)
    if (heading) {
      const [, marks = '', text = ''] = heading
      blocks.push({ type: 'heading', level: marks.length, content: parseInline(text.trim()) })
      at += 1
      continue
    }
    const quoted = takeWhile(QUOTE)
    if (quoted.length) {
      blocks.push({ type: 'blockquote', content: parseInline(quoted.join(' ')) })
      continue
    }
    if (BULLET.test(line) || NUMBER.test(line)) {
      blocks.push(takeList())
      continue
    }
    if (isTableAt(at)) {
      const rows = [tableCells(line)]
      for (at += 2; lines[at]?.includes('|'); at++) rows.push(tableCells(lines[at]!))
      blocks.push({ type: 'table', rows })
      continue
    }
    const paragraph = [line.trim()]
    at += 1
    while (at < lines.length && !endsParagraph(lines[at] ?? '') && !isTableAt(at))
      paragraph.push((lines[at++] ?? '').trim())
    blocks.push({ type: 'paragraph', content: parseInline(paragraph.join(' ')) })
  }
  return blocks
}

function endsParagraph(line: string): boolean {
  return !line.trim() || [FENCE, RULE, HEADING, QUOTE, BULLET, NUMBER].some(pattern => pattern.test(line))
}

/** One dash alone under a line with a bar in it may be anything. */
function isTableRule(line = ''): boolean {
  return line.includes('|') && TABLE_RULE.test(line)
}

function tableCells(row: string): Inline[][] {
  return row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map(cell => parseInline(cell.trim().replaceAll('\\|', '|')))
}

function listItem(text: string): ListItem {
  const task = TASK.exec(text)
  return {
    checked: task ? task[1] !== ' ' : null,
    content: parseInline((task?.[2] ?? text).trim()),
    children: [],
  }
}

/** A code span, a link, strong text or emphasis, in this order where several begin at one place. */
const MARKED = /`([^`]+)`|\[([^\]]*)\]\(([^)\s]+)\)|(\*\*|__)(.+?)\4|([*_])([^*_]+)\6/g

function parseInline(text: string): Inline[] {
  const nodes: Inline[] = []
  let plain = ''
  const endPlain = () => {
    if (plain) nodes.push({ type: 'text', value: plain })
    plain = ''
  }
  let at = 0
  for (const match of text.matchAll(MARKED)) {
    const [whole, code, label, href, , strong, , emphasis] = match
    plain += text.slice(at, match.index)
    at = match.index + whole.length
    if (href !== undefined && !isSafeAddress(href)) {
      plain += label
      continue
    }
    endPlain()
    if (code !== undefined) nodes.push({ type: 'code', value: code })
    else if (href !== undefined) nodes.push({ type: 'link', href, content: parseInline(label ?? '') })
    else if (strong !== undefined) nodes.push({ type: 'strong', content: parseInline(strong) })
    else nodes.push({ type: 'em', content: parseInline(emphasis ?? '') })
  }
  plain += text.slice(at)
  endPlain()
  return nodes
}

/** Everything else could run code, or open a file of this computer. */
export function isSafeAddress(address: string): boolean {
  return /^(?:https?:|mailto:|#|\/)/i.test(address.trim())
}
