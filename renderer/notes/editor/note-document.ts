/**
 * A note's Markdown as an editor document and back. Each block remembers its source, so only a block that was edited
 * is written anew: the rest keeps every byte, and a key in a long note costs one paragraph's work. A block that
 * wouldn't read back as it was written is edited as plain source.
 */
import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { noteSchema as schema } from './note-schema.ts'
import { readMarkdown, unescapeMarkdown } from './read-markdown.ts'
import { isSameDocument } from './same-document.ts'
import { bulletOf, isBlank, markerOf, type Style, writeBlock, writeItem } from './write-markdown.ts'

interface Block {
  source: string
  /** The line breaks after it. */
  gap: string
  nodes: Node[]
}

interface NoteDocument {
  content: JSONContent
  /** Takes the document made from `content`, and returns the serializer of its later versions. */
  track(opened: Node): (doc: Node) => string
}

const BLANK_LINE = '\n\n'

export function readNoteDocument(markdown: string): NoteDocument {
  const lineEnd = markdown.includes('\r\n') ? '\r\n' : '\n'
  const blocks = splitBlocks(markdown.replace(/\r\n?/g, '\n'))
  return {
    content: { type: 'doc', content: blocks.flatMap(({ nodes }) => nodes.map(node => node.toJSON())) },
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
    start += block.nodes.length
  }
  const unclosed = unclosedCode(blocks)
  // fills the cache of items now, or the first key in a long list would pay for it
  for (const node of opened) if (node.attrs.marker && node.childCount > 100) writeChecked(node)

  return nodes => {
    let markdown = ''
    // a list goes on across empty paragraphs, which are blank lines
    let above: { node: Node; marker: string | undefined } | undefined
    for (let at = 0, node = nodes[0]; node; node = nodes[at]) {
      const { block, start } = originals.get(node) ?? {}
      const isInPlace = (offset: number) => nodes[at + offset] === opened[start! + offset]
      const marker = markerOf(node, above?.node, above?.marker, above?.node !== nodes[at - 1])
      const end = block?.nodes.every((_, i) => isInPlace(i)) ? block.nodes.length : 0
      const keepsGap = end > 0 && isInPlace(end)
      const isOpen = block && block === unclosed && nodes.slice(at + end).some((_, i) => !isInPlace(end + i))
      const isKept = end > 0 && marker === node.attrs.marker && !isOpen
      at += isKept ? end : 1
      markdown += isKept ? block!.source : writeChecked(node, marker)
      markdown += isKept && keepsGap ? block!.gap : nodes[at] ? BLANK_LINE : ''
      const last = nodes[at - 1]!
      if (!isBlank(last)) above = { node: last, marker }
    }
    return markdown
  }
}

/** Code at the end may lack its last fence, and would take in what is written below it. */
function unclosedCode(blocks: readonly Block[]): Block | undefined {
  const last = blocks.findLast(({ source }) => source)
  return last?.nodes[0]?.type.spec.code && readMarkdown(`${last.source}\n\nx`).length === 1 ? last : undefined
}

const written = new WeakMap<Node, { marker: string | undefined; markdown: string }>()

/** A whole note may be one list, so its items are checked and cached one by one. */
function writeChecked(block: Node, marker?: string): string {
  const cached = written.get(block)
  if (cached && cached.marker === marker) return cached.markdown
  const markdown =
    marker === undefined
      ? check(block, style => writeBlock(block, style))
      : block.children.map((item, i) => writeItemChecked(block, item, i, marker)).join('\n')
  written.set(block, { marker, markdown })
  return markdown
}

const writtenItems = new WeakMap<Node, { bullet: string; markdown: string }>()

function writeItemChecked(list: Node, item: Node, index: number, marker: string): string {
  const bullet = bulletOf(list, index, marker)
  const cached = writtenItems.get(item)
  if (cached?.bullet === bullet) return cached.markdown
  const alone = list.type.create(
    { ...list.attrs, ...(list.attrs.start && { start: list.attrs.start + index }) },
    item,
  )
  const markdown = check(alone, style => writeItem(item, bullet, style))
  writtenItems.set(item, { bullet, markdown })
  return markdown
}

function check(block: Node, write: (style: Style) => string): string {
  const markdown = write('plain')
  if (block.type.name === 'noteSource' || readsAs(markdown, [block])) return markdown
  return write('careful')
}

function readsAs(markdown: string, nodes: readonly Node[]): boolean {
  const read = readMarkdown(markdown).flatMap(block => block.nodes)
  return isSameDocument(read.length > 0 ? read : [schema.nodes.paragraph!.create()], nodes)
}

/** Joined, sources and gaps are the text. */
function splitBlocks(markdown: string): Block[] {
  const empty = [schema.nodes.paragraph!.create()]
  const offsets = lineOffsets(markdown)
  const read = readMarkdown(markdown).map(({ lines, nodes }) => ({ start: offsets[lines[0]]!, nodes }))
  if (read[0]?.start !== 0) read.unshift({ start: 0, nodes: empty })
  return read.flatMap(({ start, nodes }, i) =>
    withEmptyParagraphs(markdown.slice(start, read[i + 1]?.start), i === read.length - 1, nodes),
  )
}

function lineOffsets(text: string): number[] {
  const offsets = [0]
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) offsets.push(at + 1)
  return offsets
}

/** Further blank lines after a block are empty paragraphs. */
function withEmptyParagraphs(text: string, isLast: boolean, nodes: Node[]): Block[] {
  let end = text.length
  while (text[end - 1] === '\n') end--
  const source = text.slice(0, end)
  const breaks = text.length - end
  const empties = Math.max(0, Math.floor(breaks / 2) - (isLast ? 0 : 1))
  const blocks = [{ source, gap: BLANK_LINE, nodes: editable(source, nodes) }]
  for (let i = 0; i < empties; i++)
    blocks.push({ source: '', gap: BLANK_LINE, nodes: [schema.nodes.paragraph!.create()] })
  return blocks.map((block, i) =>
    i < empties ? block : { ...block, gap: '\n'.repeat(breaks - 2 * empties) },
  )
}

function editable(source: string, nodes: Node[]): Node[] {
  let above: Node | undefined
  const markdown = nodes
    .map(node => {
      const marker = markerOf(node, above, above?.attrs.marker)
      above = node
      return writeChecked(node, marker)
    })
    .join(BLANK_LINE)
  // one node alone was checked as it was written
  if (wordsOf(markdown) === wordsOf(source) && (nodes.length === 1 || readsAs(markdown, nodes))) return nodes
  return [schema.nodes.noteSource!.create(null, schema.text(source))]
}

/** Without what may be written in another way: the numbers of lists, tags, and links that show their own address. */
function wordsOf(markdown: string): string {
  return unescapeMarkdown(markdown.replace(/^(?:[\s>]|[-*+]\s|\d+[.)]\s)+/gm, ''))
    .replace(/<\/?(?:em|strong|s|br ?\/?)>/g, '')
    .replace(/\[([^[\]\s]+)\]\((?:mailto:)?\1\)/g, '$1')
    .replace(/[^\p{L}\p{N}]+/gu, '')
    .toLowerCase()
}
