import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

/** Such as a picture's code. */
const LONG_WORD = /(?<![!-~])[!-~]{2000}/
const known = new WeakMap<Node, boolean>()

/**
 * Where letters stand closer in pairs, the browser measures a word to its end for each of its lines. In one of 40,000
 * characters that would take seconds at every key.
 */
export const LongWords = Extension.create({
  name: 'longWords',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        decorations({ doc }) {
          const blocks: Decoration[] = []
          doc.descendants((node, at) => {
            if (!node.isTextblock) return true
            if (hasLongWord(node))
              blocks.push(Decoration.node(at, at + node.nodeSize, { style: 'font-kerning: none' }))
            return false
          })
          return blocks.length > 0 ? DecorationSet.create(doc, blocks) : null
        },
      },
    }),
  ],
})

function hasLongWord(block: Node): boolean {
  let isLong = known.get(block)
  if (isLong === undefined) {
    isLong = LONG_WORD.test(block.textBetween(0, block.content.size, undefined, ' '))
    known.set(block, isLong)
  }
  return isLong
}
