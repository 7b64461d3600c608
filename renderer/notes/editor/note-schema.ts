import { getSchema, Mark, Node } from '@tiptap/core'
import { Code } from '@tiptap/extension-code'
import { CodeBlock } from '@tiptap/extension-code-block'
import { HardBreak } from '@tiptap/extension-hard-break'
import { BulletList, OrderedList, TaskItem, TaskList } from '@tiptap/extension-list'
import type { Mark as DocumentMark, Node as DocumentNode } from '@tiptap/pm/model'
import { StarterKit } from '@tiptap/starter-kit'
import { NoteToken } from './note-token.ts'

/** Remembered so that an edit elsewhere in the block doesn't change it, and never part of a page or the clipboard. */
const kept = (fallback: string | boolean) => ({
  default: fallback,
  rendered: false,
  parseHTML: () => fallback,
})

/** A block that couldn't be written back as it was read: shown and edited as the text that it is. */
const NoteSource = Node.create({
  name: 'noteSource',
  group: 'block',
  content: 'text*',
  marks: '',
  code: true,
  defining: true,
  parseHTML: () => [{ tag: 'pre[data-note-source]', preserveWhitespace: 'full' }],
  renderHTML: () => ['pre', { 'data-note-source': '' }, 0],
})

/** What the editor has no form for (an image, a tag of HTML): shown as the text that it is, and written as it stands. */
const Source = Mark.create({
  name: 'source',
  excludes: 'code',
  inclusive: false,
  parseHTML: () => [{ tag: 'span[data-note-source]' }],
  renderHTML: () => ['span', { 'data-note-source': '' }, 0],
})

/** Puts the bullet, the box or the bar on the side where the text begins. */
const byText = { HTMLAttributes: { dir: 'auto' } }

/** A file name such as main.py is none. */
export const isAddress = (text: string) => /:\/\/|@|^www\./i.test(text)

export const blockExtensions = [
  // a trailing paragraph would be an edit that the user never made
  StarterKit.configure({
    link: { openOnClick: false, shouldAutoLink: isAddress },
    underline: false,
    listItem: byText,
    blockquote: byText,
    trailingNode: false,
    code: false,
    codeBlock: false,
    hardBreak: false,
    bulletList: false,
    orderedList: false,
  }),
  // code may be bold or a link
  Code.extend({ excludes: '' }),
  // functions stand two blank lines apart; the arrow key leaves the code
  CodeBlock.configure({ exitOnTripleEnter: false }),
  HardBreak.extend({ addAttributes: () => ({ soft: kept(false) }) }),
  BulletList.extend({ addAttributes: () => ({ marker: kept('-') }) }),
  // letters and Roman numbers have no form in Markdown, so pasted lists lose them while the user can see it
  OrderedList.extend({
    addAttributes() {
      const { type: _, ...attributes } = (this.parent?.() ?? {}) as Record<string, object>
      return { ...attributes, marker: kept('.') }
    },
  }),
  TaskList.extend({ addAttributes: () => ({ marker: kept('-') }) }),
  // what stands for the box in other programs is no text of the item
  TaskItem.extend({
    parseHTML() {
      return [...(this.parent?.() ?? []), { tag: 'span[data-check-sign]', ignore: true }]
    },
    // the library's own label is English
  }).configure({
    ...byText,
    nested: true,
    a11y: { checkboxLabel: item => item.firstChild?.textContent ?? '' },
  }),
  NoteSource,
  Source,
]

export const noteSchema = getSchema([...blockExtensions, NoteToken])

/** Code and source: their text stands as it is. */
export const isVerbatim = ({ type }: DocumentMark) => type.name === 'code' || type.name === 'source'

/** Only text can be verbatim, and a link to a meeting can't be part of another link. */
export function writtenMarks({ isText, type, marks }: DocumentNode): readonly DocumentMark[] {
  if (isText) return marks
  return marks.filter(
    mark => !isVerbatim(mark) && (mark.type.name !== 'link' || type.name !== NoteToken.name),
  )
}
