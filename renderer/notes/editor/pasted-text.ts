import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import MarkdownIt from 'markdown-it'
import { isAddress, isVerbatim } from './note-schema.ts'

/** Plain text, with every line and space where it was. */
export function pastedText(text: string, at: ResolvedPos): Slice {
  const { schema } = at.doc.type
  const { paragraph, hardBreak } = schema.nodes
  // slides and forms break their lines with other characters
  const lines = text.split(/\r\n?|[\n\v\f\u2028\u2029]/)
  const stanzas: Node[][] = [[]]
  for (const [i, line] of lines.entries()) {
    const stanza = stanzas.at(-1)!
    if (!line && i > 0) stanzas.push([])
    else if (line)
      stanza.push(...(stanza.length > 0 ? [hardBreak!.create()] : []), schema.text(line, at.marks()))
  }
  return new Slice(Fragment.from(stanzas.map(stanza => paragraph!.create(null, stanza))), 1, 1)
}

/** What programs for code copy besides the text: its colours, with every line as a paragraph. */
export function isPreformatted(html: string): boolean {
  const { firstElementChild: first, childElementCount } = new DOMParser().parseFromString(
    html,
    'text/html',
  ).body
  return childElementCount === 1 && first instanceof HTMLDivElement && first.style.whiteSpace === 'pre'
}

const { linkify } = new MarkdownIt()
/** The search wants a space before an address, where Japanese and tables have none. A link's query may hold a list. */
const SIGN_BEFORE = /[^\s!-~](?=https?:\/\/)|(?<!\?\S{0,500})[,;](?=[\w.+-]+@)/gi

/** Addresses become links; signs stay. The editor's own rule copies the whole paragraph for each address. */
export function withLinks({ content, openStart, openEnd }: Slice): Slice {
  return new Slice(linkedContent(content), openStart, openEnd)
}

function linkedContent({ content }: Fragment): Fragment {
  return Fragment.from(
    content.flatMap(node => {
      if (node.isText) return linkedText(node)
      return node.type.spec.code ? node : node.copy(linkedContent(node.content))
    }),
  )
}

function linkedText(node: Node): Node[] {
  const { link } = node.type.schema.marks
  if (node.marks.some(mark => mark.type === link || isVerbatim(mark))) return [node]
  const parts: Node[] = []
  let end = 0
  for (const { index, lastIndex, text, url } of linkify.match(node.text!.replace(SIGN_BEFORE, ' ')) ?? []) {
    if (!isAddress(text)) continue
    if (index > end) parts.push(node.cut(end, index))
    parts.push(node.cut(index, lastIndex).mark(link!.create({ href: url }).addToSet(node.marks)))
    end = lastIndex
  }
  return end < node.nodeSize ? [...parts, node.cut(end)] : parts
}
