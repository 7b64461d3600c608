import { Extension } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import { Suggestion, type SuggestionProps } from '@tiptap/suggestion'
import { createStore, type StoreApi } from 'zustand'
import { isComposing } from '../../kit/behaviour/composing.ts'
import type { SuggestionItem, SuggestionSources } from './menu-items.ts'

interface SuggestionMenuState {
  source: keyof SuggestionSources
  items: SuggestionItem[]
  active: number
  rect: DOMRect | null
  select(item: SuggestionItem): void
}

export type MenuStore = StoreApi<SuggestionMenuState | null>

const TRIGGERS = [
  { name: 'noteMention', source: 'people', char: '@', allowSpaces: true, allowedPrefixes: [' '] },
  { name: 'noteLink', source: 'links', char: '[[', allowSpaces: true, allowedPrefixes: null },
  { name: 'noteSlash', source: 'blocks', char: '/', allowSpaces: false, allowedPrefixes: [' '] },
] as const

/** The three menus that open while typing, and the store of the one that is open. */
export function noteSuggestions(sources: () => SuggestionSources): { extension: Extension; menu: MenuStore } {
  const menu: MenuStore = createStore<SuggestionMenuState | null>(() => null)
  const extension = Extension.create({
    name: 'noteSuggestions',
    // ahead of the lists, which also take Enter and Tab
    priority: 200,
    addProseMirrorPlugins() {
      return TRIGGERS.map(({ name, source, allowedPrefixes, ...trigger }) => {
        const isOpen = () => menu.getState()?.source === source
        const show = ({ query, clientRect, command }: SuggestionProps<SuggestionItem, SuggestionItem>) => {
          const items = sources()[source](query)
          // "write to @ home [[" is two triggers: the one with something to offer has the menu
          if (items.length === 0 && !isOpen() && menu.getState()?.items.length) return
          menu.setState({ source, items, active: 0, rect: clientRect?.() ?? null, select: command }, true)
        }
        return Suggestion<SuggestionItem, SuggestionItem>({
          ...trigger,
          editor: this.editor,
          pluginKey: new PluginKey(name),
          allowedPrefixes: allowedPrefixes && [...allowedPrefixes],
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

/** Returns whether the menu took the key. */
function onMenuKey(menu: MenuStore, event: KeyboardEvent): boolean {
  const state = menu.getState()
  const item = state?.items[state.active]
  if (!state || !item || isComposing(event)) return false
  const step = { ArrowDown: 1, ArrowUp: state.items.length - 1 }[event.key]
  if (step !== undefined) menu.setState({ active: (state.active + step) % state.items.length })
  else if (event.key === 'Enter' || event.key === 'Tab') state.select(item)
  else return false
  return true
}
