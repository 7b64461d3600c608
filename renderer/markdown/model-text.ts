import type { Token } from 'markdown-it'
import { markdownReader, TASK } from './markdown-reader.ts'

const reader = markdownReader().disable(['autolink', 'code', 'lheading'])
// whoever draws a link knows which addresses are safe
reader.validateLink = () => true

/** "\\server\share" and "C:\Users\.ssh": in a path, a backslash doesn't make the next sign plain. */
const PATH = /(?:\\\\|(?<=\b[a-z]:)\\)[^\s*`|<>[\]]+/iy
reader.inline.ruler.before('escape', 'path', (state, silent) => {
  PATH.lastIndex = state.pos
  const [path] = PATH.exec(state.src) ?? []
  if (!path) return false
  if (!silent) state.pending += path
  state.pos += path.length
  return true
})

const FENCE = /^(?:`{3,}|~{3,})/
const ITEM = /^(?:[-*+]|\d{1,9}[.)])\s{1,4}/
/** Models also write their points with these. */
const BULLET = /^[•・]\s*(?=\S)/

/** Models indent what belongs to an item by two spaces or by six, where Markdown counts from the item's text. */
function alignItems(markdown: string): string {
  const items: Array<{ indent: number; text: number }> = []
  let openFence: string | undefined
  const align = (line: string) => {
    const text = line.replace(/^[ \t]+/, '').replace(BULLET, '- ')
    const [fence] = FENCE.exec(text) ?? []
    if (openFence || fence) {
      if (!openFence) openFence = fence
      else if (fence?.startsWith(openFence) && fence === text.trimEnd()) openFence = undefined
      return line
    }
    if (!text) return ''
    const indent = line.slice(0, line.search(/\S/)).replaceAll('\t', '    ').length
    while (items.length > 0 && indent < items.at(-1)!.indent + 2) items.pop()
    const start = items.at(-1)?.text ?? 0
    const [marker] = ITEM.exec(text) ?? []
    if (marker) items.push({ indent, text: start + marker.length })
    return ' '.repeat(start) + text
  }
  return markdown
    .split(/\r\n?|\n/)
    .map(align)
    .join('\n')
}

// They leave no empty line before a list, or after a list, a quote or a table.
reader.block.ruler.before(
  'paragraph',
  'endOfBlock',
  ({ src, bMarks, tShift, eMarks, sCount, blkIndent, parentType }, line, _, silent) => {
    if (!silent || parentType === 'blockquote') return silent
    const text = src.slice(bMarks[line]! + tShift[line]!, eMarks[line])
    return parentType === 'paragraph' ? sCount[line]! < blkIndent || ITEM.test(text) : !text.includes('|')
  },
  { alt: ['paragraph', 'blockquote'] },
)

reader.core.ruler.before('inline', 'task', ({ tokens }) => {
  const lists: Token[] = []
  for (const [i, token] of tokens.entries()) {
    if (/_list_open$/.test(token.type)) lists.push(token)
    if (/_list_close$/.test(token.type)) lists.pop()
    const text = tokens[i + 2]
    const [box, sign] = (token.type === 'list_item_open' && TASK.exec(text?.content ?? '')) || []
    if (!box) continue
    lists.at(-1)!.meta = { isChecklist: true }
    token.meta = { checked: sign !== ' ' }
    text!.content = text!.content.slice(box.length)
  }
})

/** Some models put it all into a fence, which would show it as code. It may lack its end, or have a remark after it. */
function unwrapped(text: string): string {
  const inner = text.replace(/^\s*```(?:markdown|md)[ \t]*\n/i, '')
  const fences = inner.match(/^```/gm) ?? []
  return inner === text || fences.length % 2 === 0 ? inner : inner.replace(/^```[ \t]*$(?![\s\S]*^```)/m, '')
}

/** The blocks of what a language model wrote, each as its source, for `readBlock`. */
export function modelBlocks(text: string, isStreaming = false): string[] {
  const whole = unwrapped(text)
  const markdown = alignItems(isStreaming ? withoutHalfMarks(whole) : whole)
  const lines = markdown.split('\n')
  const tokens: Token[] = []
  reader.block.parse(markdown, reader, {}, tokens)
  return tokens
    .filter(({ level, nesting }) => level === 0 && nesting >= 0)
    .map(({ map }) => lines.slice(...map!).join('\n'))
}

export function readBlock(source: string): Token[] {
  return reader.parse(source, {})
}

const SIGNS = '[-+*•・_#>|=`~:.)[\\]\\dx \\t]*'
/** At the end: a line of signs alone, a table without its rows, a mark without its text, a link without its address. */
const UNDECIDED = new RegExp(
  [
    `(?:^|\\n)${SIGNS}$`,
    `(?:^|(?<!\\|[ \\t]*)\\n)[ \\t]*\\|.*(?:\\n[|:\\- ]*(?:\\n${SIGNS})?)?$`,
    '[*_`~[\\\\\\s]+$',
    '\\[[^\\]\\n]*(?:\\](?:\\([^)\\n]*)?)?$',
  ].join('|'),
)

/** What isn't decided yet waits, and open marks are closed, so that no sign shows and goes. */
function withoutHalfMarks(text: string): string {
  const decided = text.replace(UNDECIDED, '').trimEnd()
  const fences = decided.match(/^[ \t]*(?:```|~~~)/gm) ?? []
  // in code, every sign stands for itself
  if (fences.length % 2 === 1) return decided.replace(/(?:^|\n)[ \t]*[`~].*$/, '')
  const line = decided.slice(decided.lastIndexOf('\n') + 1)
  const closing = (mark: string) => (line.split(mark).length % 2 === 0 ? mark : '')
  const [, slanted = ''] = /(?:^|[\s、。（「])(?:\*\*)?([*_])(?=[^\s*_])(?:(?!\1).)*$/.exec(line) ?? []
  return decided + (closing('`') || slanted + closing('**') + closing('~~'))
}
