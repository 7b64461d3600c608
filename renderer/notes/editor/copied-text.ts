/*
 * Turns copied note content into DOM and into plain text. Both go through one serializer, which
 * replaces the checkbox label of a task by a sign in the text.
 */
import { DOMSerializer, type Slice } from '@tiptap/pm/model'
import { checkSign, plainText } from '../../bridge/copied-page.ts'
import { noteSchema as schema } from './note-schema.ts'

class ClipboardSerializer extends DOMSerializer {
  override serializeFragment(...[fragment, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const page = super.serializeFragment(fragment, options, target)
    // `querySelectorAll` returns a fixed list, so removing labels on the way skips none. The sign
    // must go in first, as a removed label has no next sibling.
    for (const label of page.querySelectorAll('label')) {
      label.nextElementSibling?.querySelector('p')?.prepend(checkSign(label.querySelector('input')?.checked))
      label.remove()
    }
    return page
  }
}

export const clipboardSerializer = new ClipboardSerializer(
  DOMSerializer.nodesFromSchema(schema),
  DOMSerializer.marksFromSchema(schema),
)

export function copiedText({ content, openStart }: Slice): string {
  const page = document.createElement('div')
  page.append(clipboardSerializer.serializeFragment(content))
  const [line, ...others] = page.querySelectorAll<HTMLElement>('p, pre, h1, h2, h3, h4, h5, h6')
  // An `openStart` of 0 means that the slice begins with a whole block, so a single task copied
  // that way keeps its sign.
  if (!line || others.length > 0 || openStart === 0) return plainText(page)
  // words within one line are no item of a list
  line.querySelector('[data-check-sign]')?.remove()
  return plainText(line)
}
