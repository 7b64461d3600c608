import type { JSONContent } from '@tiptap/core'
import { CodeBlock } from '@tiptap/extension-code-block'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { MarkdownManager } from '@tiptap/markdown'
import { StarterKit } from '@tiptap/starter-kit'
import { NoteToken } from './note-token.ts'

/** The library always writes three backticks, so a fence inside the code would end the block. */
const FencedCode = CodeBlock.extend({
  renderMarkdown({ attrs, content = [] }) {
    const code = content.map(({ text }) => text).join('')
    let fence = '```'
    while (code.includes(fence)) fence += '`'
    return `${fence}${attrs?.language ?? ''}\n${code}\n${fence}`
  },
})

export const blockExtensions = [
  // a trailing paragraph would be an edit that the user never made
  StarterKit.configure({
    link: { openOnClick: false },
    underline: false,
    trailingNode: false,
    codeBlock: false,
  }),
  FencedCode,
  TaskList,
  // the library's own label is English
  TaskItem.configure({ nested: true, a11y: { checkboxLabel: item => item.firstChild?.textContent ?? '' } }),
]

/** Reads and writes the Markdown of notes. What the editor has no block for (HTML, tables, images) stays text. */
export const noteMarkdown = new MarkdownManager({
  extensions: [...blockExtensions, NoteToken],
  indentation: { style: 'space', size: 2 },
  markedOptions: { breaks: true },
})

const IMAGE = /!\[[^\]\n]*\]\([^)\n]*\)/
const LEADING_IMAGE = new RegExp(`^${IMAGE.source}`)
const SPECIAL = new RegExp(String.raw`(${IMAGE.source})|[\\\x60*[\]]|(?<![\p{L}\d])_|_(?![\p{L}\d])`, 'gu')
const EMPHASIS = /^(\*{1,2}|~~)([^\s*~](?:[^*~\n]*[^\s*~\\])?)\1(?![*~])/
const WIDE_PUNCTUATION_AT_EDGE = /^[、-〿・！-･]|[、-〿・！-･]$/

const never = () => undefined
noteMarkdown.instance.use({
  tokenizer: { html: never, tag: never, table: never, def: never },
  extensions: [
    {
      name: 'imageAsText',
      level: 'inline',
      tokenizer(source) {
        const raw = LEADING_IMAGE.exec(source)?.[0]
        return raw ? { type: 'text', raw, text: raw } : undefined
      },
    },
    {
      // Markdown wants a space beside emphasis that starts or ends with punctuation, and Japanese has no spaces
      name: 'japaneseEmphasis',
      level: 'inline',
      tokenizer(source) {
        const [raw = '', marker, text = ''] = EMPHASIS.exec(source) ?? []
        if (!WIDE_PUNCTUATION_AT_EDGE.test(text)) return undefined
        const type = marker === '~~' ? 'del' : marker === '*' ? 'em' : 'strong'
        return { type, raw, text, tokens: this.lexer.inlineTokens(text) }
      },
    },
  ],
})

// The library has no option for this. Its own rule writes "R&D" as "R&amp;D", which titles, search and the model
// would see, and leaves a typed "# " to come back as a heading.
Object.assign(noteMarkdown, {
  encodeTextForMarkdown(text: string, node: JSONContent, parent?: JSONContent): string {
    if (parent?.type === 'codeBlock' || node.marks?.some(({ type }) => type === 'code')) return text
    const startsLine = parent && lineStartsOf(parent).has(text)
    return startsLine ? escapeBlockMarker(escapeInline(text)) : escapeInline(text)
  },
})

const lineStarts = new WeakMap<JSONContent, Set<string | undefined>>()

function lineStartsOf(block: JSONContent): Set<string | undefined> {
  const nodes = block.content ?? []
  const texts =
    lineStarts.get(block) ??
    new Set(nodes.filter((_, i) => i === 0 || nodes[i - 1]?.type === 'hardBreak').map(({ text }) => text))
  lineStarts.set(block, texts)
  return texts
}

function escapeInline(text: string): string {
  return text
    .replace(SPECIAL, (match, image) => image ?? `\\${match}`)
    .replace(/~/g, text.indexOf('~') === text.lastIndexOf('~') ? '~' : '\\~')
    .replace(/&(?=#?\w+;)/g, '&amp;')
}

function escapeBlockMarker(line: string): string {
  return line
    .replace(/^(\s*)(?=(?:#{1,6}|\+|-+|=+)(?:\s|$)|>)/, '$1\\')
    .replace(/^(\s*(?:\d+|[a-zA-Z]))(?=[.)](?:\s|$))/, '$1\\')
}
