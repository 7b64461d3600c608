import { DOMSerializer, type Node, type Slice } from '@tiptap/pm/model'
import { noteSchema as schema } from './note-schema.ts'
import { boxOf, bulletOf, isBlank } from './write-markdown.ts'

/** What a program without formatting gets: the words as they are, with the signs of lists and quotes. */
export function copiedText({ content, openStart }: Slice): string {
  // words within one line are no list or quote
  let part = openStart > 0 && content.childCount === 1 ? content.firstChild : null
  while (part && !part.isTextblock) part = part.childCount === 1 ? part.firstChild : null
  if (part) return textOf(part)
  return content.content.map((block, i) => gapAbove(block, content.content[i - 1]) + textOf(block)).join('')
}

function gapAbove(block: Node, above: Node | undefined): string {
  if (!above) return ''
  // a list with some check boxes is several
  const isOneList = block.attrs.marker && block.attrs.marker === above.attrs.marker
  return isOneList || isBlank(block) ? '\n' : '\n\n'
}

function textOf(block: Node): string {
  if (block.isTextblock)
    return block.textBetween(0, block.content.size, '', leaf => leaf.type.spec.toText({ node: leaf }))
  if (block.type.name === 'horizontalRule') return '---'
  if (block.type.name === 'blockquote') return linesOf(block).replace(/^/gm, '> ')
  return block.children
    .map((item, i) => {
      const bullet = `${bulletOf(block, i, block.attrs.marker)} `
      // only the items below its own words were selected
      if (!item.firstChild?.isTextblock) return linesOf(item)
      return bullet + boxOf(item) + linesOf(item).replace(/\n(?=.)/g, `\n${' '.repeat(bullet.length)}`)
    })
    .join('\n')
}

const linesOf = (container: Node) => container.children.map(textOf).join('\n')

/** Other programs drop check boxes, or set them on lines of their own: there they are signs before the words. */
class ClipboardSerializer extends DOMSerializer {
  override serializeFragment(...[fragment, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const page = super.serializeFragment(fragment, options, target)
    for (const label of page.querySelectorAll('label')) {
      const sign = document.createElement('span')
      sign.dataset.checkSign = ''
      sign.textContent = label.querySelector('input')?.checked ? '☑ ' : '☐ '
      label.nextElementSibling?.querySelector('p')?.prepend(sign)
      label.remove()
    }
    return page
  }
}

export const clipboardSerializer = new ClipboardSerializer(
  DOMSerializer.nodesFromSchema(schema),
  DOMSerializer.marksFromSchema(schema),
)
