import type { Mark, Node } from '@tiptap/pm/model'
import { isVerbatim, writtenMarks } from './note-schema.ts'
import { type NoteTokenAttributes, readToken, writeToken } from './note-token.ts'
import { EDGE_SPACE } from './read-markdown.ts'

/**
 * `plain` is what people write. Where it would read as something else, `careful` escapes all punctuation and names the
 * marks with tags, which are as good Markdown but no pleasure to read.
 */
export type Style = 'plain' | 'careful'

const OTHER_MARKER: Record<string, string> = { '-': '*', '*': '-', '+': '-', '.': ')', ')': '.' }

export function writeBlock(block: Node, style: Style, marker = block.attrs.marker as string): string {
  switch (block.type.name) {
    case 'paragraph':
      return writeInline(block, style)
    case 'heading': {
      const text = writeInline(block, style)
      return text ? `${'#'.repeat(block.attrs.level)} ${text}` : '#'.repeat(block.attrs.level)
    }
    case 'blockquote':
      return writeBlocks(block.children, style)
        .replace(/^(?=.)/gm, '> ')
        .replace(/^$/gm, '>')
    case 'codeBlock':
      return writeCode(block)
    case 'horizontalRule':
      return '---'
    case 'noteSource':
      return block.textContent
    default:
      return block.children.map((item, i) => writeItem(item, bulletOf(block, i, marker), style)).join('\n')
  }
}

export function bulletOf(list: Node, index: number, marker: string): string {
  return isNumbered(list) ? `${list.attrs.start + index}${marker}` : marker
}

export function writeItem(item: Node, bullet: string, style: Style): string {
  const box = item.type.name === 'taskItem' ? `[${item.attrs.checked ? 'x' : ' '}] ` : ''
  const indent = ' '.repeat(bullet.length + 1)
  return `${bullet} ${box}${writeBlocks(item.children, style, box ? 'task' : 'item').replace(/\n(?=.)/g, `\n${indent}`)}`
}

/** In an item or a quote, where blank lines can't stand for empty paragraphs. */
function writeBlocks(blocks: readonly Node[], style: Style, container?: 'item' | 'task'): string {
  let markdown = ''
  let marker: string | undefined
  for (const [i, block] of blocks.entries()) {
    const above = blocks[i - 1]
    marker = markerOf(block, above, marker)
    const opensItem = container && i === 0 && blocks[1]?.type.name !== 'paragraph'
    const text = isBlank(block) && !opensItem ? '&nbsp;' : writeBlock(block, style, marker)
    markdown +=
      (i === 0 ? '' : canFollowDirectly(block, above!, container === 'item' && i === 1) ? '\n' : '\n\n') +
      text
  }
  return markdown
}

/**
 * Two lists in a row are told apart by their markers alone, unless one of them has checkboxes and no empty line stands
 * between them.
 */
export function markerOf(
  block: Node,
  above?: Node,
  markerAbove?: string,
  isApart = false,
): string | undefined {
  const { marker } = block.attrs
  const isSameKind =
    above?.type === block.type || (isApart && above && isNumbered(above) === isNumbered(block))
  return isSameKind && marker === markerAbove ? OTHER_MARKER[marker] : marker
}

const isNumbered = ({ type }: Node) => type.name === 'orderedList'

/** A list right below its item's text, as people write it. An item may not begin with two empty lines. */
function canFollowDirectly(block: Node, above: Node, opensItem: boolean): boolean {
  if (above.type.name !== 'paragraph') return false
  if (isBlank(above) && opensItem) return block.type.name !== 'paragraph'
  const first = block.attrs.marker && block.firstChild!.firstChild!
  return first && !isBlank(first) && (!isNumbered(block) || block.attrs.start === 1)
}

export const isBlank = (block: Node) => block.type.name === 'paragraph' && block.childCount === 0

function writeCode({ textContent: code, attrs }: Node): string {
  const language = attrs.language ?? ''
  const character = language.includes('`') ? '~' : '`'
  let fence = character.repeat(3)
  while (code.includes(fence)) fence += character
  return `${fence}${language}\n${code}\n${fence}`
}

interface Piece {
  node: Node
  text: string
  marks: readonly Mark[]
}

function writeInline(parent: Node, style: Style): string {
  const pieces = splitInline(parent)
  const lineBreak = (i: number) => {
    if (parent.type.name === 'heading' || i === pieces.length - 1) return '<br>'
    if (i === 0 || pieces[i - 1]!.node.type.name === 'hardBreak') return '\\\n'
    return pieces[i]!.node.attrs.soft ? '\n' : '  \n'
  }
  const startsLine = (i: number) => i === 0 || pieces[i - 1]!.node.type.name === 'hardBreak'
  const write = (from: number, to: number, open: readonly Mark[]): string => {
    let markdown = ''
    for (let i = from; i < to; ) {
      const { node, text, marks } = pieces[i]!
      // the mark that lasts longest goes outside, and one whose text can't hold another inside, as an address can't
      const spans = marks
        .toReversed()
        .filter(mark => !mark.isInSet(open))
        .map(mark => ({ mark, end: endOf(pieces, mark, i, to) - (isVerbatim(mark) ? to : 0) }))
        .sort((a, b) => b.end - a.end)
      const [span] = spans
      if (span && isVerbatim(span.mark)) {
        const isCode = span.mark.type.name === 'code'
        markdown += isCode ? writeCodeSpan(text) : style === 'plain' ? text : escapeAll(text)
        i++
      } else if (span) {
        const isPlain = span.end === i + 1 && marks.length === open.length + 1
        markdown +=
          (isPlain && style === 'plain' && bareAddress(span.mark, text)) ||
          wrap(span.mark, write(i, span.end, [...open, span.mark]), style)
        i = span.end
      } else {
        const isLinkText = open.some(({ type }) => type.name === 'link')
        if (node.type.name === 'hardBreak') markdown += lineBreak(i)
        else if (!node.isText)
          // a backslash before it would make it text
          markdown = markdown.replace(/\\\\$/, '&#92;') + writeToken(node.attrs as NoteTokenAttributes)
        else if (!text.trim()) markdown += writeSpace(pieces, i, style)
        else
          markdown += escapeText(text, { style, isLinkText, startsLine: startsLine(i) && open.length === 0 })
        i++
      }
    }
    return markdown
  }
  return write(0, pieces.length, [])
}

function endOf(pieces: readonly Piece[], mark: Mark, from: number, to: number): number {
  let end = from
  while (end < to && mark.isInSet(pieces[end]!.marks)) end++
  return end
}

/** Words and the space around them. Space at the edge of a mark belongs outside it, or the mark would end there. */
function splitInline(parent: Node): Piece[] {
  const pieces = parent.children.flatMap((node): Piece[] => {
    const marks = writtenMarks(node)
    if (!node.isText || marks.some(isVerbatim)) return [{ node, text: node.text ?? '', marks }]
    const [, before = '', words = '', after = ''] = /^(\s*)(.*?)(\s*)$/s.exec(node.text!)!
    return [before, words, after].flatMap(text => (text ? [{ node, text, marks }] : []))
  })
  return pieces.map((piece, i) => {
    if (!isSpace(piece)) return piece
    const after = wordBeside(pieces, i, 1)?.marks ?? []
    const marks = wordBeside(pieces, i, -1)?.marks ?? []
    return { ...piece, marks: marks.filter(mark => mark.isInSet(after) && !isVerbatim(mark)) }
  })
}

const isSpace = ({ node, text, marks }: Piece) => node.isText && !marks.some(isVerbatim) && !text.trim()

/** Undefined at the edge of a line. */
function wordBeside(pieces: readonly Piece[], at: number, step: 1 | -1): Piece | undefined {
  let beside = at + step
  while (pieces[beside] && isSpace(pieces[beside]!)) beside += step
  const piece = pieces[beside]
  return piece?.node.type.name === 'hardBreak' ? undefined : piece
}

/** Markdown drops space at the edges of lines, except where it is written as a character reference. */
function writeSpace(pieces: readonly Piece[], at: number, style: Style): string {
  const { text } = pieces[at]!
  const isInside = wordBeside(pieces, at, -1) && wordBeside(pieces, at, 1)
  // what people leave behind their last word does no harm there, and our own reader keeps it
  const isBehindAll = wordBeside(pieces, at, -1) && at === pieces.length - 1
  if (isInside || isBehindAll) return text
  const space = style === 'plain' ? EDGE_SPACE : '&#32;'
  return text.replace(/\s/g, sign => (sign === ' ' ? space : `&#${sign.charCodeAt(0)};`))
}

const DELIMITERS: Record<string, [sign: string, tag: string]> = {
  bold: ['**', 'strong'],
  italic: ['*', 'em'],
  strike: ['~~', 's'],
}

/** A link that shows its own address needs no other text. */
function bareAddress({ attrs: { href, title } }: Mark, text: string): string | undefined {
  if (title || (href !== text && href !== `mailto:${text}`) || /[\s<>]/.test(text)) return undefined
  if (/^https?:[\w\-./?=%#]+[\w/]$/.test(text)) return text
  return /^[a-z][a-z0-9+.-]*:|@/i.test(text) ? `<${text}>` : undefined
}

function wrap(mark: Mark, content: string, style: Style): string {
  const [sign, tag] = DELIMITERS[mark.type.name] ?? []
  if (sign) return style === 'plain' ? sign + content + sign : `<${tag}>${content}</${tag}>`
  const { href, title } = mark.attrs as { href: string; title: string | null }
  const address = /^[^\s<>()\\]+$/.test(href)
    ? href
    : `<${href.replace(/[<>\\]/g, '\\$&').replace(/\s/g, ' ')}>`
  return `[${content}](${address}${title ? ` "${title.replace(/["\\]/g, '\\$&')}"` : ''})`
}

function writeCodeSpan(code: string): string {
  const longest = Math.max(0, ...[...code.matchAll(/`+/g)].map(([run]) => run.length))
  const fence = '`'.repeat(longest + 1)
  const needsSpace = /^`|`$|^ .*\S.* $/s.test(code)
  return needsSpace ? `${fence} ${code} ${fence}` : fence + code + fence
}

const escapeAll = (text: string) => text.replace(/[!-/:-@[-`{-~]/g, '\\$&')

const SPECIAL = new RegExp(
  [
    String.raw`([[\]])`,
    String.raw`\\(?=[!-/:-@[-\x60{-~]|$)`,
    String.raw`[\x60*]`,
    String.raw`(?<![\p{L}\d])_|_(?![\p{L}\d])`,
    '(~)',
    // of an address that is no link
    '(?<=https?|ftp):(?=//)',
    String.raw`<(?=[/!?a-z]|[^\s<>]+@)`,
  ].join('|'),
  'giu',
)

interface TextPlace {
  style: Style
  isLinkText: boolean
  startsLine: boolean
}

function escapeText(text: string, { style, isLinkText, startsLine }: TextPlace): string {
  if (style === 'careful') return escapeAll(text)
  const isSpecial = (bracket: string, at: number) =>
    isLinkText ||
    (bracket === ']' ? text[at + 1] === '(' : Boolean(readToken(text, at) ?? readToken(text, at - 1)))
  // one alone strikes nothing
  const hasTildes = text.indexOf('~') !== text.lastIndexOf('~')
  const escaped = text
    .replace(SPECIAL, (match, bracket, tilde, at) =>
      (bracket && !isSpecial(bracket, at)) || (tilde && !hasTildes) || (match === ':' && isLinkText)
        ? match
        : `\\${match}`,
    )
    .replace(/&(?=#?\w+;)/g, '&amp;')
  return startsLine ? escapeBlockMarker(escaped) : escaped
}

/** `[word]:` would define where links lead, and not be shown. */
function escapeBlockMarker(line: string): string {
  return line
    .replace(/^(?=(?:#{1,6}|\+|-+|=+)(?:\s|$)|>|- ?-|\[[ x]\](?:\s|$)|\[[^[\]]+\]:)/i, '\\')
    .replace(/^(\d+)(?=[.)](?:\s|$))/, '$1\\')
}
