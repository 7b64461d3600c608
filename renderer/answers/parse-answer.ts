/** The small Markdown subset of chat answers. Unlike in a summary, every line is a block of its own. */
import type { Block, Inline, List, ListItem } from '../markdown/parse-markdown.ts'

const ITEM = /^(\s*)(?:[-*•]|(\d{1,2})[.)])\s+(.*)$/
const HEADING = /^(#{1,4})\s+(.*)$/
const RULE = /^\s*([-*_])\s*\1\s*\1[\s*_-]*$/

const WRAPPED = /^\s*```(?:markdown|md)?$|^\s*```(?:markdown|md)[ \t]*\n([\s\S]*?)(?:\n```\s*)?$/i

/** Some models put a whole answer into a fence, which would show it as code. It may still lack its end. */
export function withoutWrapping(answer: string): string {
  const wrapped = WRAPPED.exec(answer)
  return wrapped ? (wrapped[1] ?? '') : answer
}

export function parseAnswer(text: string): Block[] {
  const blocks: Block[] = []
  let parent: ListItem | undefined
  for (const line of withoutWrapping(text)
    .split('\n')
    .map(each => each.trimEnd())) {
    // a blank line doesn't end a list: models like to space their items
    if (!line) continue
    const [, indentation = '', number, content] = ITEM.exec(line) ?? []
    if (content !== undefined) {
      const item = { checked: null, content: parseInline(content), children: [] }
      const isNested = parent && indentation.replaceAll('\t', '  ').length >= 2
      addItem(isNested ? parent!.children : blocks, item, number)
      if (!isNested) parent = item
      continue
    }
    parent = undefined
    const [, marks, heading = ''] = HEADING.exec(line) ?? []
    if (marks) blocks.push({ type: 'heading', level: marks.length, content: parseInline(heading) })
    else if (RULE.test(line)) blocks.push({ type: 'hr' })
    else blocks.push({ type: 'paragraph', content: parseInline(line) })
  }
  return blocks.filter(({ type }) => type !== 'hr')
}

/** A change between bullets and numbers starts a new list. */
function addItem(blocks: Array<Block | List>, item: ListItem, number: string | undefined): void {
  const ordered = number !== undefined
  const list = blocks.at(-1)
  if (list?.type === 'list' && list.ordered === ordered) list.items.push(item)
  else blocks.push({ type: 'list', ordered, start: Number(number) || null, items: [item] })
}

const MARKED = /(\*\*[^*]+\*\*|`[^`]+`)/

/** *Slanted* or _slanted_, which an answer shows upright; "5 * 3 * 2" and snake_case_names are neither. */
const EMPHASIS = /(?<![\w*])\*([^*\s](?:[^*]*[^*\s])?)\*(?![\w*])|(?<!\w)_([^_\s](?:[^_]*[^_\s])?)_(?!\w)/g

function parseInline(text: string): Inline[] {
  // every second part is marked
  return text.split(MARKED).flatMap((part, i): Inline[] => {
    if (i % 2 === 0) return part ? [{ type: 'text', value: part.replace(EMPHASIS, '$1$2') }] : []
    if (part.startsWith('`')) return [{ type: 'code', value: part.slice(1, -1) }]
    return [{ type: 'strong', content: parseInline(part.slice(2, -2)) }]
  })
}

export const PASSAGE_KEY = /\[([SHN]\d{1,3})\]/
/** "[3]", "[3-5]" or "[2, 7]". */
export const LINE_CITATION = /\[(\d{1,4}(?:\s*[-–,]\s*\d{1,4})*)\]/

export function citedLines(citation: string): Array<{ line: number; label: string }> {
  return citation.split(',').flatMap(part => {
    const [, first, last = first] = /^(\d+)(?:\s*[-–]\s*(\d+))?$/.exec(part.trim()) ?? []
    const line = Number(first)
    if (!(line >= 1)) return []
    return { line, label: Number(last) === line ? `${line}` : `${line}–${Number(last)}` }
  })
}
