/*
 * Defines the inline unit for a mention or a link and converts it to and from its written form.
 * writeToken turns the attributes into Markdown, and readToken reads one token back at a given
 * position. parseHTML runs the two in turn to check a pasted span, whose data attributes are those
 * that renderHTML writes.
 */
import { Node } from '@tiptap/core'
import { parseInlineToken, serializeInline } from '../../../common/notes/note-markup.ts'

export interface NoteTokenAttributes {
  kind: 'mention' | 'meeting' | 'note'
  id: string
  label: string | null
}

/** A link or a mention, edited and removed as one unit. */
export const NoteToken = Node.create({
  name: 'noteToken',
  group: 'inline',
  inline: true,
  atom: true,
  draggable: false,

  addAttributes: () => ({ kind: attribute('mention'), id: attribute(''), label: attribute(null) }),

  parseHTML: () => [
    {
      tag: 'span[data-note-token]',
      // pasted HTML may claim anything: only what reads back as this one token counts
      getAttrs({ dataset: { kind = 'mention', id = '', label } }) {
        const source = writeToken({ kind, id, label: label || null } as NoteTokenAttributes)
        const token = readToken(source)
        // An id with signs that end the token early reads back shorter or not at all, and false
        // tells ProseMirror that the rule doesn't match.
        return token?.raw === source && token.attributes
      },
    },
  ],
  renderHTML({ node }) {
    const { kind, id, label } = node.attrs
    const data = { 'data-note-token': '', 'data-kind': kind, 'data-id': id, 'data-label': label ?? '' }
    return ['span', { ...data, class: 'note-token' }, `${kind === 'mention' ? '@' : ''}${label ?? id}`]
  },
  renderText: ({ node }) => node.attrs.label ?? node.attrs.id,
})

/**
 * Null makes Tiptap skip the attribute while parsing, so what getAttrs returned stands. Writing it
 * out is left to renderHTML.
 */
function attribute(value: string | null) {
  return { default: value, rendered: false, parseHTML: () => null }
}

export function readToken(
  text: string,
  position = 0,
): { raw: string; attributes: NoteTokenAttributes } | undefined {
  const token = parseInlineToken(text, position)
  if (!token || !('id' in token.part)) return undefined
  const { part, length } = token
  const kind = part.t === 'link' ? part.kind : 'mention'
  return {
    raw: text.slice(position, position + length),
    attributes: { kind, id: part.id, label: part.label },
  }
}

export function writeToken({ kind, id, label }: NoteTokenAttributes): string {
  return serializeInline([kind === 'mention' ? { t: 'mention', id, label } : { t: 'link', kind, id, label }])
}
