import type { JSONContent } from '@tiptap/core'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { MarkdownManager } from '@tiptap/markdown'
import { StarterKit } from '@tiptap/starter-kit'
import { NoteToken } from './note-token.ts'

export const blockExtensions = [
  // a trailing paragraph would be an edit that the user never made
  StarterKit.configure({ link: { openOnClick: false }, underline: false, trailingNode: false }),
  TaskList,
  TaskItem.configure({ nested: true }),
]

/** Reads and writes the Markdown of notes. What the editor has no block for (HTML, tables, images) stays text. */
export const noteMarkdown = new MarkdownManager({
  extensions: [...blockExtensions, NoteToken],
  indentation: { style: 'space', size: 2 },
  markedOptions: { breaks: true },
})

const never = () => undefined
noteMarkdown.instance.use({
  tokenizer: { html: never, tag: never, table: never, def: never },
  extensions: [
    {
      name: 'imageAsText',
      level: 'inline',
      tokenizer(source) {
        const raw = /^!\[[^\]\n]*\]\([^)\n]*\)/.exec(source)?.[0]
        return raw ? { type: 'text', raw, text: raw } : undefined
      },
    },
  ],
})

// The library has no option for this. Its own rule writes "R&D" as "R&amp;D", which titles, search and the model
// would see, and leaves a typed "# " to come back as a heading.
Object.assign(noteMarkdown, {
  encodeTextForMarkdown(text: string, node: JSONContent, parent?: JSONContent): string {
    if (parent?.type === 'codeBlock' || node.marks?.some(({ type }) => type === 'code')) return text
    const siblings = parent?.content ?? []
    const startsLine = siblings.some(
      (sibling, i) => sibling.text === text && (i === 0 || siblings[i - 1]?.type === 'hardBreak'),
    )
    return startsLine ? escapeBlockMarker(escapeInline(text)) : escapeInline(text)
  },
})

function escapeInline(text: string): string {
  return text
    .replace(/[\\`*[\]]|(?<![\p{L}\d])_|_(?![\p{L}\d])/gu, '\\$&')
    .replace(/~/g, text.indexOf('~') === text.lastIndexOf('~') ? '~' : '\\~')
    .replace(/&(?=#?\w+;)/g, '&amp;')
}

function escapeBlockMarker(line: string): string {
  return line
    .replace(/^(\s*)(?=(?:#{1,6}|\+|-+|=+)(?:\s|$)|>)/, '$1\\')
    .replace(/^(\s*\d+)(?=[.)](?:\s|$))/, '$1\\')
}
