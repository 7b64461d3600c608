import { Extension } from '@tiptap/core'
import type { ResolvedPos } from '@tiptap/pm/model'
import { PluginKey } from '@tiptap/pm/state'
import { Suggestion, type SuggestionMatch, type SuggestionProps } from '@tiptap/suggestion'
import { createStore, type StoreApi } from 'zustand'
import { IN_WORD } from '../../../common/scripts.ts'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { MENTION_SIGN } from '../../kit/behaviour/mention-sign.ts'
import type { SuggestionItem, SuggestionSources } from './menu-items.ts'

interface SuggestionMenuState {
  source: keyof SuggestionSources
  items: SuggestionItem[]
  /** -1 while none is. */
  active: number
  rect: DOMRect | null
  select(item: SuggestionItem): void
}

export type MenuStore = StoreApi<SuggestionMenuState | null>

/** With an input method for Japanese, the same keys type other signs. */
const TRIGGERS = [
  { name: 'noteMention', source: 'people', sign: new RegExp(MENTION_SIGN, 'gu') },
  { name: 'noteLink', source: 'links', sign: /\[\[|「「|［［/g },
  // none within addresses, paths and dates, nor in 「ジョン・スミス」
  { name: 'noteSlash', source: 'blocks', sign: new RegExp(`(?<![!-~]|${IN_WORD})[/／]|(?<!\\S)・`, 'gu') },
] as const

/** The three menus that open while typing, and the store of the one that is open. */
export function noteSuggestions(sources: () => SuggestionSources): { extension: Extension; menu: MenuStore } {
  const menu: MenuStore = createStore<SuggestionMenuState | null>(() => null)
  const extension = Extension.create({
    name: 'noteSuggestions',
    // ahead of the lists, which also take Enter and Tab
    priority: 200,
    addProseMirrorPlugins() {
      return TRIGGERS.map(({ name, source, sign }) => {
        const isOpen = () => menu.getState()?.source === source
        const show = (props: SuggestionProps<SuggestionItem, SuggestionItem>) => {
          const { editor, range, text, query, clientRect, command } = props
          const items = sources()[source](query)
          // between words without spaces, or as a bullet, the sign may be meant as it is
          const before = editor.state.doc.textBetween(range.from - 1, range.from)
          const isGuess = source !== 'links' && (/\S/.test(before) || text.startsWith('・'))
          if (items.length === 0 && isGuess) return isOpen() && menu.setState(null, true)
          // "write to @ home [[" is two triggers: the one with something to offer has the menu
          if (items.length === 0 && !isOpen() && menu.getState()?.items.length) return
          const active = isGuess && source === 'blocks' ? -1 : 0
          menu.setState({ source, items, active, rect: clientRect?.() ?? null, select: command }, true)
        }
        return Suggestion<SuggestionItem, SuggestionItem>({
          editor: this.editor,
          pluginKey: new PluginKey(name),
          allowSpaces: source !== 'blocks',
          findSuggestionMatch: ({ $position, allowSpaces }) => findMatch($position, sign, allowSpaces),
          allow: ({ state }) => !state.selection.$from.parent.type.spec.code,
          command: ({ editor, range, props: item }) => item.insert(editor.chain().deleteRange(range)).run(),
          render: () => ({
            onBeforeStart: show,
            onBeforeUpdate: show,
            onStart: props => isOpen() && menu.setState({ rect: props.clientRect?.() ?? null }),
            onExit: () => isOpen() && menu.setState(null, true),
            onKeyDown: ({ event }) => isOpen() && onMenuKey(menu, event),
          }),
        })
      })
    },
  })
  return { extension, menu }
}

/** From the last sign to the caret. */
function findMatch({ nodeBefore, pos }: ResolvedPos, sign: RegExp, allowSpaces: boolean): SuggestionMatch {
  const typed = nodeBefore?.text ?? ''
  const match = [...typed.matchAll(sign)].at(-1)
  if (!match) return null
  const text = typed.slice(match.index)
  const query = text.slice(match[0].length)
  if (!allowSpaces && /\s/.test(query)) return null
  return { range: { from: pos - text.length, to: pos }, query, text }
}

/** Returns whether the menu took the key. */
function onMenuKey(menu: MenuStore, event: KeyboardEvent): boolean {
  const state = menu.getState()
  if (!state?.items.length || isComposing(event)) return false
  const { items, active, select } = state
  const item = items[active]
  if (event.key === 'ArrowDown') menu.setState({ active: (active + 1) % items.length })
  else if (event.key === 'ArrowUp') menu.setState({ active: (active > 0 ? active : items.length) - 1 })
  else if (item && (event.key === 'Enter' || event.key === 'Tab')) select(item)
  else return false
  return true
}
