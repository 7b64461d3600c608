/** The small Markdown subset of chat answers. Unlike in a summary, every line is a block of its own. */

export interface ListItem {
  ordered: boolean
  /** As written, for an ordered item. */
  number: number | null
  content: string
  children: ListItem[]
}

type AnswerBlock = { type: 'paragraph' | 'heading'; content: string } | { type: 'list'; items: ListItem[] }

type AnswerPiece =
  { type: 'text' | 'bold' | 'code' | 'passage'; text: string } | { type: 'line'; text: string; line: number }

const ITEM = /^(\s*)(?:[-*•]|(\d{1,2})[.)])\s+(.*)$/
const HEADING = /^#{1,4}\s+(.*)$/
const RULE = /^\s*([-*_])\s*\1\s*\1[\s*_-]*$/

const WRAPPED = /^\s*```(?:markdown|md)?$|^\s*```(?:markdown|md)[ \t]*\n([\s\S]*?)(?:\n```\s*)?$/i

/** Some models put a whole answer into a fence, which would show it as code. It may still lack its end. */
export function withoutWrapping(answer: string): string {
  const wrapped = WRAPPED.exec(answer)
  return wrapped ? (wrapped[1] ?? '') : answer
}

export function parseAnswer(text: string): AnswerBlock[] {
  const blocks: AnswerBlock[] = []
  let list: ListItem[] | null = null
  for (const line of withoutWrapping(text)
    .split('\n')
    .map(each => each.trimEnd())) {
    // a blank line doesn't end a list: models like to space their items
    if (!line) continue
    const [, indentation = '', number, content] = ITEM.exec(line) ?? []
    if (content === undefined) {
      list = null
      const heading = HEADING.exec(line)?.[1]
      if (heading) blocks.push({ type: 'heading', content: heading })
      else if (!RULE.test(line)) blocks.push({ type: 'paragraph', content: line })
      continue
    }
    if (!list) {
      list = []
      blocks.push({ type: 'list', items: list })
    }
    const parent = indentation.replaceAll('\t', '  ').length >= 2 ? list.at(-1) : undefined
    const siblings = parent?.children ?? list
    siblings.push({ ordered: Boolean(number), number: number ? Number(number) : null, content, children: [] })
  }
  return blocks
}

/** A change between bullets and numbers starts a new list. */
export function groupByKind(items: readonly ListItem[]): ListItem[][] {
  const groups: ListItem[][] = []
  for (const item of items) {
    const group = groups.at(-1)
    if (group && group[0]?.ordered === item.ordered) group.push(item)
    else groups.push([item])
  }
  return groups
}

const TOKEN = /(\*\*[^*]+\*\*|`[^`]+`|\[[SHN]\d{1,3}\]|\[\d{1,4}(?:\s*[-–,]\s*\d{1,4})*\])/

/** *Slanted* or _slanted_, which an answer shows upright; "5 * 3 * 2" and snake_case_names are neither. */
const EMPHASIS = /(?<![\w*])\*([^*\s](?:[^*]*[^*\s])?)\*(?![\w*])|(?<!\w)_([^_\s](?:[^_]*[^_\s])?)_(?!\w)/g

export function parseAnswerLine(text: string, withPassages: boolean): AnswerPiece[] {
  // splitting at a pattern with one group puts the matches at the odd places
  return text.split(TOKEN).flatMap((part, i): AnswerPiece[] => {
    if (i % 2 === 0) return part ? [{ type: 'text', text: part.replace(EMPHASIS, '$1$2') }] : []
    if (part.startsWith('*')) {
      return parseAnswerLine(part.slice(2, -2), withPassages).map(piece =>
        piece.type === 'text' ? { ...piece, type: 'bold' } : piece,
      )
    }
    if (part.startsWith('`')) return [{ type: 'code', text: part.slice(1, -1) }]
    if (/[SHN]/.test(part))
      return [withPassages ? { type: 'passage', text: part.slice(1, -1) } : { type: 'text', text: part }]
    return part.slice(1, -1).split(',').flatMap(lineCitation)
  })
}

function lineCitation(part: string): AnswerPiece[] {
  const [, first, last = first] = /^(\d+)(?:\s*[-–]\s*(\d+))?$/.exec(part.trim()) ?? []
  const line = Number(first)
  if (!(line >= 1)) return []
  return [{ type: 'line', line, text: Number(last) === line ? `${line}` : `${line}–${Number(last)}` }]
}
