import { Extension, InputRule, markInputRule, nodeInputRule, wrappingInputRule } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'

/**
 * The library's rules for typed signs that are kept. Those for marks would take single signs from formulas, file names
 * and code, and those for lists and quotes would take the indentation as well.
 */
const RULES = ['heading', 'orderedList', 'codeBlock']
const CHECKBOX = /^\[([ x]?)\] $/i

/** What typed signs do. Everything else that is typed stays as it is. */
const Typing = Extension.create({
  name: 'typing',

  addInputRules() {
    const { marks, nodes } = this.editor.schema
    const isChecked = (match: RegExpMatchArray) => match[1]?.toLowerCase() === 'x'
    return [
      markInputRule({ find: enclosedIn('\\*\\*'), type: marks.bold! }),
      markInputRule({ find: enclosedIn('~~'), type: marks.strike! }),
      wrappingInputRule({ find: /^[-+*] $/, type: nodes.bulletList! }),
      wrappingInputRule({ find: /^> $/, type: nodes.blockquote! }),
      // with Enter: "--- a/file" and "-----" go on
      nodeInputRule({ find: /^---\n$/, type: nodes.horizontalRule! }),
      wrappingInputRule({
        find: CHECKBOX,
        type: nodes.taskItem!,
        getAttributes: match => ({ checked: isChecked(match) }),
      }),
      new InputRule({
        find: CHECKBOX,
        handler: ({ state, range, match }) =>
          makeTask(state, state.tr.delete(range.from, range.to), isChecked(match)) ? undefined : null,
      }),
    ]
  },
})

const TabKey = Extension.create({
  name: 'tabKey',
  // behind the menus and lists, which have their own use for it
  priority: 1,

  // a key that edits in one place must not leave the text in the next; Escape and then Tab does
  addKeyboardShortcuts: () => ({
    Tab: ({ editor }) => {
      const { empty, $from } = editor.state.selection
      const isInList = /Item$/.test($from.node(-1)?.type.name ?? '')
      if (empty && !isInList) editor.view.dispatch(editor.state.tr.insertText('\t').scrollIntoView())
      return true
    },
    'Shift-Tab': () => true,
  }),
})

export const typing = {
  extensions: [Typing, TabKey],
  enableInputRules: [...RULES, Typing.name],
}

/** Around words, as in "**Owner:**", and not in "2 ** 3 ** 4" or a path with wildcards. */
function enclosedIn(sign: string): RegExp {
  return new RegExp(`(?:^|\\s)(${sign}(?=[\\p{L}\\p{N}])((?:(?!${sign}).)*[^\\s*/~])${sign})$`, 'u')
}

/** Turns the bullet at the selection into a checkbox, and leaves its neighbours as they are. */
function makeTask(state: EditorState, tr: Transaction, checked: boolean): boolean {
  const { $from } = tr.selection
  const depth = $from.depth - 2
  const list = depth > 0 ? $from.node(depth) : undefined
  if (list?.type.name !== 'bulletList' || $from.index(depth + 1) > 0) return false
  const { taskList, taskItem } = state.schema.nodes
  const index = $from.index(depth)
  const part = (items: readonly Node[]) => (items.length > 0 ? [list.copy(Fragment.from(items))] : [])
  const [before, after] = [part(list.children.slice(0, index)), part(list.children.slice(index + 1))]
  const task = taskList!.create(null, taskItem!.create({ checked }, list.child(index).content))
  const start = $from.before(depth)
  tr.replaceWith(start, $from.after(depth), [...before, task, ...after])
  // into the list, its item and the item's text
  tr.setSelection(TextSelection.create(tr.doc, start + (before[0]?.nodeSize ?? 0) + 3))
  return true
}
