import type { Node } from '@tiptap/pm/model'
import { isVerbatim, writtenMarks } from './note-schema.ts'

/** To the character. Only whether a space is bold can't always be written, and shows nowhere. */
export function isSameDocument(a: readonly Node[], b: readonly Node[]): boolean {
  return a.length === b.length && a.every((node, i) => formOf(node) === formOf(b[i]!))
}

export function formOf(node: Node): string {
  const { marker: _, soft: _soft, ...attrs } = node.attrs
  const isText = node.isTextblock && !node.type.spec.code
  const content = isText ? textForm(node) : node.isText ? node.text : node.children.map(formOf).join()
  return `${node.type.name}${JSON.stringify(attrs)}(${content})`
}

/** Names marks where they change, however the text is split into nodes. */
function textForm(block: Node): string {
  let last = ''
  return block.children
    .map(node => {
      if (node.type.name === 'hardBreak') return '\n'
      const marks = writtenMarks(node)
        .map(({ type, attrs }) => [type.name, attrs.href, attrs.title].join(' '))
        .sort()
        .join()
      const marked = (text: string) => {
        if (marks === last) return text
        last = marks
        return `\u0001${marks}\u0002${text}`
      }
      if (!node.isText) return marked(formOf(node))
      return node.marks.some(isVerbatim) ? marked(node.text!) : node.text!.replace(/\S+/g, marked)
    })
    .join('')
}
