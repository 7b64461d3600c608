/**
 * A note's Markdown as an editor document and back. Each block remembers its source, so only a block that was edited
 * is written anew: the rest keeps every byte, and a key in a long note costs one paragraph's work.
 */
import { getSchema, type JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { blockExtensions, noteMarkdown } from './markdown-dialect.ts'
import { NoteToken } from './note-token.ts'

interface Block {
  source: string
  /** The line breaks after it. */
  gap: string
  content: JSONContent[]
}

export interface NoteDocument {
  content: JSONContent
  /** Takes the document made from `content`, and returns the serializer of its later versions. */
  track(opened: Node): (doc: Node) => string
}

const BLANK_LINE = '\n\n'
const LISTS = ['bulletList', 'orderedList', 'taskList']
const schema = getSchema([...blockExtensions, NoteToken])

export function readNoteDocument(markdown: string): NoteDocument {
  const lineEnd = markdown.includes('\r\n') ? '\r\n' : '\n'
  const sources = splitBlocks(markdown.replaceAll('\r\n', '\n'))
  const blocks = sources.flatMap((source, i) => readBlock(source, i === sources.length - 1))
  return {
    content: { type: 'doc', content: blocks.flatMap(block => block.content) },
    track(opened) {
      const write = blockWriter(opened.children, blocks)
      return doc => (doc.eq(opened) ? markdown : write(doc.children).replaceAll('\n', lineEnd))
    },
  }
}

function blockWriter(opened: readonly Node[], blocks: Block[]): (nodes: readonly Node[]) => string {
  const originals = new Map<Node | undefined, { block: Block; start: number }>()
  let start = 0
  for (const block of blocks) {
    originals.set(opened[start], { block, start })
    start += block.content.length
  }
  const written = new WeakMap<Node, string>()
  // fills the cache of items now, or the first key in a long list would pay for it
  for (const node of opened) if (LISTS.includes(node.type.name) && node.childCount > 100) writeBlock(node)

  return nodes => {
    let markdown = ''
    for (let at = 0, node = nodes[0]; node; node = nodes[at]) {
      const original = originals.get(node)
      const isInPlace = (offset: number) => original && nodes[at + offset] === opened[original.start + offset]
      if (original?.block.content.every((_, i) => isInPlace(i))) {
        const { source, gap, content } = original.block
        const keepsGap = isInPlace(content.length)
        at += content.length
        markdown += source + (keepsGap ? gap : nodes[at] ? BLANK_LINE : '')
      } else {
        if (!written.has(node)) written.set(node, writeBlock(node))
        markdown += written.get(node) + (nodes[++at] ? BLANK_LINE : '')
      }
    }
    return markdown
  }
}

const writtenItems = new WeakMap<Node, { listJson: string; markdown: string }>()

/** A whole note may be one list, so its items are cached too. */
function writeBlock(block: Node): string {
  const write = (json: JSONContent) => noteMarkdown.serialize({ type: 'doc', content: [json] })
  const type = block.type.name
  if (!LISTS.includes(type)) return write(block.toJSON())
  const items = block.children.map((item, i) => {
    const attrs = type === 'orderedList' ? { ...block.attrs, start: block.attrs.start + i } : block.attrs
    const listJson = JSON.stringify({ type, attrs })
    const cached = writtenItems.get(item)
    if (cached?.listJson === listJson) return cached.markdown
    const markdown = write({ type, attrs, content: [item.toJSON()] })
    writtenItems.set(item, { listJson, markdown })
    return markdown
  })
  return items.join('\n')
}

/** Each with the blank lines after it; joined, they are the text. */
function splitBlocks(markdown: string): string[] {
  const sources: string[] = []
  let at = 0
  for (const { type, raw } of new noteMarkdown.instance.Lexer({ gfm: true }).blockTokens(markdown)) {
    if (!markdown.startsWith(raw, at)) break
    sources.push(type === 'space' ? (sources.pop() ?? '') + raw : raw)
    at += raw.length
  }
  return at < markdown.length || at === 0 ? [...sources, markdown.slice(at)] : sources
}

/** Further blank lines after a block are empty paragraphs. */
function readBlock(text: string, isLast: boolean): Block[] {
  let end = text.length
  while (text[end - 1] === '\n') end--
  const source = text.slice(0, end)
  const breaks = text.length - end
  const empties = Math.max(0, Math.floor(breaks / 2) - (isLast ? 0 : 1))
  const blocks = [{ source, gap: BLANK_LINE, content: parseBlock(source) }]
  for (let i = 0; i < empties; i++)
    blocks.push({ source: '', gap: BLANK_LINE, content: [{ type: 'paragraph' }] })
  return blocks.map((block, i) =>
    i < empties ? block : { ...block, gap: '\n'.repeat(breaks - 2 * empties) },
  )
}

function parseBlock(source: string): JSONContent[] {
  if (!source.trim()) return [{ type: 'paragraph' }]
  try {
    const doc = noteMarkdown.parse(source)
    schema.nodeFromJSON(doc).check()
    return doc.content ?? []
  } catch {
    // the editor would drop what doesn't fit its schema; as code, every character is there to see
    return [{ type: 'codeBlock', content: [{ type: 'text', text: source }] }]
  }
}
