import { Editor } from '@tiptap/core'
import { Placeholder } from '@tiptap/extensions'
import { NodeSelection } from '@tiptap/pm/state'
import { EditorContent, ReactNodeViewRenderer } from '@tiptap/react'
import { type Ref, useEffectEvent, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { useTranslate } from '../../texts/language.tsx'
import type { SuggestionSources } from './menu-items.ts'
import styles from './NoteEditor.module.css'
import { NoteTokenView, ResolverContext } from './NoteTokenView.tsx'
import { readNoteDocument } from './note-document.ts'
import { blockExtensions } from './note-schema.ts'
import { type MenuStore, noteSuggestions } from './note-suggestions.ts'
import { NoteToken, type NoteTokenAttributes } from './note-token.ts'
import { tablesAsLines } from './pasted-tables.ts'
import { SuggestionMenu } from './SuggestionMenu.tsx'
import type { NoteTokenResolver } from './token-resolver.ts'

export interface NoteEditorHandle {
  focus(): void
  hasFocus(): boolean
}

interface NoteEditorProps {
  ref: Ref<NoteEditorHandle | null>
  /** Read once: another text needs another `key`. */
  markdown: string
  autoFocus: boolean
  resolver: NoteTokenResolver
  sources: SuggestionSources
  /** Called at every key: a quit gives the page no time to catch up. */
  onChange(markdown: string): void
}

const TokenWithView = NoteToken.extend({ addNodeView: () => ReactNodeViewRenderer(NoteTokenView) })

export function NoteEditor({ ref, markdown, autoFocus, resolver, sources, onChange }: NoteEditorProps) {
  const t = useTranslate()
  const [built, setBuilt] = useState<{ editor: Editor; menu: MenuStore; handle: NoteEditorHandle }>()
  const report = useEffectEvent(onChange)
  const currentSources = useEffectEvent(() => sources)
  const openToken = useEffectEvent((token: NoteTokenAttributes) => resolver.open(token))

  useLayoutEffect(() => {
    const note = readNoteDocument(markdown)
    const { extension, menu } = noteSuggestions(currentSources)
    const placeholder = t('notesFeature.bodyPlaceholder')
    const editor = new Editor({
      content: note.content,
      injectCSS: false,
      extensions: [...blockExtensions, Placeholder.configure({ placeholder }), TokenWithView, extension],
      editorProps: {
        attributes: {
          spellcheck: 'true',
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': placeholder,
        },
        transformPastedHTML: tablesAsLines,
        handleKeyDown({ state: { selection } }, event) {
          const isToken = selection instanceof NodeSelection && selection.node.type.name === NoteToken.name
          if (!isToken || event.key !== 'Enter' || isComposing(event)) return false
          openToken(selection.node.attrs as NoteTokenAttributes)
          return true
        },
      },
    })
    const serialize = note.track(editor.state.doc)
    editor.on('update', () => report(serialize(editor.state.doc)))
    editor.on('blur', () => menu.setState(null, true))
    const focus = () => {
      editor.commands.focus('end')
      // the command waits for the next frame, and keys typed until then would go elsewhere
      editor.view.focus()
    }
    setBuilt({ editor, menu, handle: { focus, hasFocus: () => editor.isFocused } })
    return () => editor.destroy()
  }, [])
  useImperativeHandle<NoteEditorHandle | null, NoteEditorHandle | null>(ref, () => built?.handle ?? null, [
    built,
  ])
  useLayoutEffect(() => {
    if (autoFocus) built?.handle.focus()
  }, [built])

  if (!built || built.editor.isDestroyed) return null
  return (
    <ResolverContext value={resolver}>
      <EditorContent editor={built.editor} className={styles.editor} />
      <SuggestionMenu menu={built.menu} field={built.editor.view.dom} />
    </ResolverContext>
  )
}
