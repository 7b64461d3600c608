/*
 * Turns Markdown into editor nodes, one entry for each block at the top level, along with the
 * lines it came from. The reader is set up once with extra inline rules, whose order among
 * markdown-it's own matters. readMarkdown then hands the flat token list to a TokenReader, which
 * walks it with one shared position and recurses into quotes and lists. A token that has no form
 * here throws, so the caller gets no partial result.
 */
import type { Mark, Node } from '@tiptap/pm/model'
import type { StateInline, Token } from 'markdown-it'
import { markdownReader, TASK } from '../../markdown/markdown-reader.ts'
import { noteSchema as schema } from './note-schema.ts'
import { readToken } from './note-token.ts'

/** The editor has no block for tables either. */
const reader = markdownReader({ linkify: true }).disable('table')
reader.linkify.set({ fuzzyLink: false, fuzzyEmail: false })
// addresses stay as they were written
reader.normalizeLink = url => url
reader.normalizeLinkText = text => text

/** An image, a tag or the start of a comment of HTML, and what a link refers to. */
const SOURCE = /!\[[^[\]\n]*\]\([^()\n]*\)|<(?:[/!?]?[a-z][^<>]*>|!--)|(?<=^|\n *)\[[^[\]\n]+\]:/iy
/** A space at the edge of a line: every program shows it, where it would drop a plain one. */
export const EDGE_SPACE = '&nbsp;'

/**
 * The patterns are sticky and shared, so lastIndex is set before each use. Searching the whole
 * source, not a slice, lets the lookbehinds see what stands before the position.
 */
function matchAt(pattern: RegExp, { src, pos }: StateInline): RegExpExecArray | null {
  pattern.lastIndex = pos
  return pattern.exec(src)
}

// Comes before entity, which would decode the reference as a non-breaking space. When silent, a
// rule moves pos but pushes no token, as markdown-it asks of it.
reader.inline.ruler.before('entity', 'edgeSpace', (state, silent) => {
  const spaces = matchAt(/(?<=^|\n)(?:&nbsp;)+|(?:&nbsp;)+(?= *(?:$|\n))/y, state)?.[0]
  if (!spaces) return false
  // as text of its own, or a line break after it would take it away
  if (!silent) state.push('text_special', '', 0).content = ' '.repeat(spaces.length / EDGE_SPACE.length)
  state.pos += spaces.length
  return true
})

// Comes before link, so that a link to a note or a meeting isn't read as an ordinary one.
reader.inline.ruler.before('link', 'noteToken', (state, silent) => {
  const token = readToken(state.src, state.pos)
  if (!token || state.pos + token.raw.length > state.posMax) return false
  if (!silent) state.push('noteToken', '', 0).meta = token.attributes
  state.pos += token.raw.length
  return true
})

// The form that remains where asterisks can't tell what belongs together. They are paired as asterisks are, so that
// both nest.
const TAGS = ['em', 'strong', 's']
/**
 * Added to the index in TAGS, it gives each tag a marker of its own, such as 0xe001 for strong.
 * The code of an asterisk minus this is negative and finds no tag.
 */
const FIRST_MARKER = 0xe000
reader.inline.ruler.before('html_inline', 'markTag', (state, silent) => {
  const [raw, slash, tag = ''] = matchAt(/<(\/?)(em|strong|s)>/y, state) ?? []
  if (!raw) return false
  if (!silent) {
    state.push('text', '', 0).content = raw
    const marker = FIRST_MARKER + TAGS.indexOf(tag)
    const token = state.tokens.length - 1
    state.delimiters.push({ marker, length: 0, token, end: -1, open: !slash, close: Boolean(slash) })
  }
  state.pos += raw.length
  return true
})
// Runs once the pairs are known, but before neighbouring texts are joined, which would shift the
// token indexes. A tag without a partner stays the text that was pushed for it.
reader.inline.ruler2.after('balance_pairs', 'markTag', state => {
  const lists = [state.delimiters, ...state.tokens_meta.map(meta => meta?.delimiters ?? [])]
  for (const { marker, end, token } of lists.flat().filter(({ end }) => end >= 0)) {
    const tag = TAGS[marker - FIRST_MARKER]
    if (!tag) continue
    // The end is an index into the opener's own list, and a link's text has a list apart, so the
    // right list has to be found first.
    const closing = lists.find(list => list.some(other => other.token === token))![end]!
    Object.assign(state.tokens[token]!, { type: `${tag}_open`, tag, nesting: 1, content: '' })
    Object.assign(state.tokens[closing.token]!, { type: `${tag}_close`, tag, nesting: -1, content: '' })
  }
  return true
})

// Comes after markTag, since SOURCE matches the tags of marks too and would show them as text.
reader.inline.ruler.after('markTag', 'source', (state, silent) => {
  const source = matchAt(SOURCE, state)
  if (!source) return false
  if (!silent) state.push('source', '', 0).content = source[0]
  state.pos += source[0].length
  return true
})

export const unescapeMarkdown = reader.utils.unescapeAll

interface MarkdownBlock {
  /** The first line, and the one after the last. */
  lines: [from: number, to: number]
  nodes: Node[]
}

export function readMarkdown(markdown: string): MarkdownBlock[] {
  const tokens = new TokenReader(reader.parse(markdown, {}), markdown.split('\n'))
  const blocks: MarkdownBlock[] = []
  while (tokens.next) {
    const lines = tokens.next.map ?? [0, 0]
    blocks.push({ lines, nodes: tokens.readBlock() })
  }
  return blocks
}

class TokenReader {
  readonly #tokens: Token[]
  readonly #lines: string[]
  #at = 0

  constructor(tokens: Token[], lines: string[]) {
    this.#tokens = tokens
    this.#lines = lines
  }

  get next(): Token | undefined {
    return this.#tokens[this.#at]
  }

  /** Several, where a list has items with and without a checkbox. */
  readBlock(): Node[] {
    const token = this.#tokens[this.#at++]!
    const { nodes } = schema
    switch (token.type) {
      case 'paragraph_open':
        return [nodes.paragraph!.create(null, this.#readInline())]
      case 'heading_open':
        return [nodes.heading!.create({ level: Number(token.tag.slice(1)) }, this.#readInline())]
      case 'blockquote_open':
        return [nodes.blockquote!.createChecked(null, this.#readUntil('blockquote_close'))]
      case 'bullet_list_open':
      case 'ordered_list_open':
        return this.#readList(token)
      case 'hr':
        return [nodes.horizontalRule!.create()]
      case 'fence':
      case 'code_block': {
        // markdown-it ends the code with a line break that is no part of it. Empty code gets no
        // text node, as ProseMirror forbids empty ones.
        const code = token.content.replace(/\n$/, '')
        return [
          nodes.codeBlock!.create({ language: token.info.trim() || null }, code ? schema.text(code) : null),
        ]
      }
      default:
        throw new Error(`No block for ${token.type}`)
    }
  }

  /**
   * Starts behind the opening token and steps over the closing one. Nested blocks consume their
   * own end, so the first match is the right one. Quotes and items can't be empty, hence the
   * paragraph.
   */
  #readUntil(end: string): Node[] {
    const nodes: Node[] = []
    while (this.next!.type !== end) nodes.push(...this.readBlock())
    this.#at++
    return nodes.length > 0 ? nodes : [schema.nodes.paragraph!.create()]
  }

  #readList({ type, markup, attrs }: Token): Node[] {
    const isOrdered = type === 'ordered_list_open'
    const start = Number(attrs?.find(([name]) => name === 'start')?.[1] ?? 1)
    const lists: Array<{ isTask: boolean; items: Node[] }> = []
    while (this.#tokens[this.#at++]!.type === 'list_item_open') {
      const [, inline] = this.#tokens.slice(this.#at, this.#at + 2)
      const box = !isOrdered && this.next!.type === 'paragraph_open' ? TASK.exec(inline!.content) : null
      // the box is no text of the item
      if (box) {
        inline!.content = inline!.content.slice(box[0].length)
        inline!.children = reader.parseInline(inline!.content, {})[0]!.children
      }
      const content = this.#readUntil('list_item_close')
      // An item must begin with a paragraph, so one that opens with a heading or code gets an
      // empty one in front.
      if (content[0]!.type.name !== 'paragraph') content.unshift(schema.nodes.paragraph!.create())
      const item = box
        ? schema.nodes.taskItem!.createChecked({ checked: box[1] !== ' ' }, content)
        : schema.nodes.listItem!.createChecked(null, content)
      // Items with box, box, none, box become a task list of two, a bullet list of one and a task
      // list of one.
      const list = lists.at(-1)
      if (list && list.isTask === Boolean(box)) list.items.push(item)
      else lists.push({ isTask: Boolean(box), items: [item] })
    }
    // In a numbered list box is null throughout, so all items are in the first list.
    if (isOrdered)
      return [schema.nodes.orderedList!.createChecked({ start, marker: markup }, lists[0]!.items)]
    return lists.map(({ isTask, items }) =>
      schema.nodes[isTask ? 'taskList' : 'bulletList']!.createChecked({ marker: markup }, items),
    )
  }

  /** And passes over the token that closes the block. */
  #readInline(): Node[] {
    const { children, content, map } = this.#tokens[this.#at]!
    // Moves on before the early return, or the next block would start at the inline token.
    this.#at += 2
    // an empty paragraph inside a quote or an item
    if (content === EDGE_SPACE) return []
    let marks: readonly Mark[] = []
    const nodes: Node[] = []
    for (const token of children ?? []) {
      const mark = markOf(token)
      if (token.nesting === 1 && mark) marks = mark.addToSet(marks)
      else if (token.nesting === -1 && mark) marks = mark.type.removeFromSet(marks)
      else if (mark) nodes.push(schema.text(token.content, mark.addToSet(marks)))
      else if (token.type === 'text') token.content && nodes.push(schema.text(token.content, marks))
      else nodes.push(leafOf(token).mark(marks))
    }
    // markdown-it trims the end of a block, so the space is fetched from its last source line.
    // With "# Title ##  " the words end in ## and not in Title, so nothing is added.
    const [words = '', space] = this.#lines[map![1] - 1]!.split(/([ \t]+)$/)
    if (content && space && words.endsWith(content.slice(content.lastIndexOf('\n') + 1)))
      nodes.push(schema.text(space))
    return nodes
  }
}

/**
 * Undefined for a token that is no mark. A closing link has no attributes, but then only the type
 * of the mark is used.
 */
function markOf({ type, attrs }: Token): Mark | undefined {
  const { marks } = schema
  const kind = type.replace(/_(open|close)$/, '')
  if (kind === 'link') return marks.link!.create(Object.fromEntries(attrs ?? []))
  const names: Record<string, string> = {
    em: 'italic',
    strong: 'bold',
    s: 'strike',
    code_inline: 'code',
    source: 'source',
  }
  return marks[names[kind] ?? '']?.create()
}

function leafOf({ type, meta }: Token): Node {
  if (type === 'noteToken') return schema.nodes.noteToken!.create(meta)
  if (type === 'softbreak' || type === 'hardbreak')
    return schema.nodes.hardBreak!.create({ soft: type === 'softbreak' })
  throw new Error(`No text for ${type}`)
}
