/*
 * Wraps a Tiptap editor that takes a note as markdown and reports it as markdown at each change.
 * The editor is built once per mount, and its callbacks reach the current props through effect
 * events, so new sources or a new resolver don't rebuild it. The parent steers it through a handle
 * that can focus it or merge in a text from elsewhere. Such a merge replaces just the differing
 * range, moves the selection along and isn't reported back. Most of the setup decides which keys,
 * pastes and undo events belong to the text and which to checkboxes or other fields.
 */
import { Editor, type JSONContent } from '@tiptap/core'
import { Placeholder } from '@tiptap/extensions'
import { ChangeSet } from '@tiptap/pm/changeset'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { NodeSelection, TextSelection } from '@tiptap/pm/state'
import { EditorContent, ReactNodeViewRenderer } from '@tiptap/react'
import { type Ref, useEffectEvent, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { isCommand } from '../../bridge/browser-controls.ts'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { useTranslate } from '../../texts/language.tsx'
import { clipboardSerializer, copiedText } from './copied-text.ts'
import { LongWords } from './long-words.ts'
import type { SuggestionSources } from './menu-items.ts'
import styles from './NoteEditor.module.css'
import { NoteTokenView, ResolverContext } from './NoteTokenView.tsx'
import { readNoteDocument } from './note-document.ts'
import { blockExtensions } from './note-schema.ts'
import { type MenuStore, noteSuggestions } from './note-suggestions.ts'
import { NoteToken, type NoteTokenAttributes } from './note-token.ts'
import { tablesAsLines } from './pasted-tables.ts'
import { isPreformatted, pastedText, withLinks } from './pasted-text.ts'
import { SuggestionMenu } from './SuggestionMenu.tsx'
import type { NoteTokenResolver } from './token-resolver.ts'
import { typing } from './typing.ts'

export interface NoteEditorHandle {
  focus(): void
  /** Takes over a text from elsewhere. The caret stays where it was, and so does what can be undone. */
  update(markdown: string, isOwnEdit: boolean): void
}

interface NoteEditorProps {
  ref: Ref<NoteEditorHandle | null>
  /** Read once: another note needs another `key`. */
  markdown: string
  /**
   * Looked at when the editor has been built; a later change does nothing.
   */
  autoFocus: boolean
  resolver: NoteTokenResolver
  sources: SuggestionSources
  /** Called at every key: a quit gives the page no time to catch up. */
  onChange(markdown: string): void
}

const TokenWithView = NoteToken.extend({ addNodeView: () => ReactNodeViewRenderer(NoteTokenView) })

/** Only what differs, or what can be undone would be lost. */
function replaceChanged({ state, schema, view }: Editor, content: JSONContent, isOwnEdit: boolean): void {
  const next = schema.nodeFromJSON(content).content
  const { content: shown } = state.doc
  const start = shown.findDiffStart(next)
  const end = shown.findDiffEnd(next)
  // `findDiffStart` gives null when both documents are equal, and then nothing is dispatched and
  // the selection isn't touched.
  if (start === null || !end) return
  // a repeated text can be found from both sides
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  // Turning a paragraph `aa` into `aaa` shows why the overlap is needed: the first difference from
  // the front is at 3, but from the back the ends are 1 and 2. The overlap of 2 moves them to 3
  // and 4, so one letter is inserted at 3. Without it, the range would end before it starts.
  const slice = next.size > 0 ? schema.nodeFromJSON(content).slice(start, end.b + overlap) : Slice.empty
  const tr = state.tr.replace(start, end.a + overlap, slice)
  // The replaced range can contain much text that is the same in both versions. The change set
  // breaks it into smaller changes, so a caret between two of them can keep its place.
  const { changes } = ChangeSet.create(state.doc).addSteps(tr.doc, tr.mapping.maps, null)
  const placeOf = (position: number) => {
    // Takes the last change that begins before the position. If old 5 to 8 became new 5 to 6,
    // position 12 moves to 6 + (12 - 8) = 10, while position 7, inside the change, goes to its new
    // end at 6. With no earlier change the position stays as it is.
    const change = changes.findLast(({ fromA }) => fromA < position)
    return tr.doc.resolve(change ? change.toB + Math.max(0, position - change.toA) : position)
  }
  const { anchor, head } = state.selection
  // `between` looks for a nearby place for text when a moved position can't hold a caret.
  tr.setSelection(TextSelection.between(placeOf(anchor), placeOf(head)))
  // An own edit can be undone here, another's can't. `preventUpdate` keeps Tiptap from emitting
  // `update`, so the incoming text doesn't come back through `onChange` as if it had been typed.
  view.dispatch(tr.setMeta('addToHistory', isOwnEdit).setMeta('preventUpdate', true))
}

/** Links keep the title that their meeting had when they were made; what is copied has those that are shown. */
function withLabels(content: Fragment, labelOf: (token: NoteTokenAttributes) => string): Fragment {
  // Goes down through the nested nodes and builds copies, so the document itself keeps its stored
  // labels. Text nodes are passed through as they are.
  const labelled = (node: Node): Node =>
    node.type.name === NoteToken.name
      ? node.type.create({ ...node.attrs, label: labelOf(node.attrs as NoteTokenAttributes) })
      : node.copy(withLabels(node.content, labelOf))
  return Fragment.from(content.content.map(node => (node.isText ? node : labelled(node))))
}

/** A task's box can have the focus, and what is typed there would change the text where the caret was left. */
const isForBox = (_: unknown, { target }: Event) => target instanceof HTMLInputElement

export function NoteEditor({ ref, markdown, autoFocus, resolver, sources, onChange }: NoteEditorProps) {
  const t = useTranslate()
  // Undefined until the layout effect has run. Editor, menu and handle share one state so that
  // they are replaced together.
  const [built, setBuilt] = useState<{ editor: Editor; menu: MenuStore; handle: NoteEditorHandle }>()
  // The effect below runs once per mount and would otherwise keep the props of the first render.
  // These four always see the latest ones.
  const report = useEffectEvent(onChange)
  const currentSources = useEffectEvent(() => sources)
  const openToken = useEffectEvent((token: NoteTokenAttributes) => resolver.open(token))
  const shownLabel = useEffectEvent((token: NoteTokenAttributes) => resolver.resolve(token).label)

  useLayoutEffect(() => {
    const note = readNoteDocument(markdown)
    // True just after an Escape that had nothing else to do; the next Tab then leaves the editor
    // instead of being handled by it.
    let leavesWithTab = false
    const { extension, menu } = noteSuggestions(currentSources)
    const placeholder = t('notesFeature.bodyPlaceholder')
    const editor = new Editor({
      content: note.content,
      injectCSS: false,
      extensions: [
        ...blockExtensions,
        Placeholder.configure({ placeholder }),
        TokenWithView,
        LongWords,
        extension,
        ...typing.extensions,
      ],
      enableInputRules: typing.enableInputRules,
      enablePasteRules: false,
      editorProps: {
        attributes: {
          spellcheck: 'true',
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': placeholder,
          'aria-description': t('notesFeature.leaveByKey'),
        },
        transformPastedHTML: tablesAsLines,
        clipboardTextParser: pastedText,
        transformPasted: withLinks,
        // The open depths are kept, since the labels change nothing about how the nodes are
        // nested.
        transformCopied: ({ content, openStart, openEnd }) =>
          new Slice(withLabels(content, shownLabel), openStart, openEnd),
        clipboardSerializer,
        clipboardTextSerializer: copiedText,
        // Returning false leaves the paste to the usual path with `pastedText` and `withLinks`.
        handlePaste(view, { clipboardData }) {
          if (!clipboardData || !isPreformatted(clipboardData.getData('text/html'))) return false
          // Line breaks at the end are dropped, so a single copied line such as `npm test` with a
          // break after it doesn't count as several lines.
          const code = clipboardData.getData('text/plain').replace(/[\r\n]+$/, '')
          // within other text, a block would be taken apart
          const isFree = view.state.selection.$from.parent.content.size === 0
          // The block has to exist before the text is pasted, so that the lines land inside it. A
          // single line is pasted without a block.
          if (isFree && code.includes('\n')) editor.commands.setCodeBlock()
          return view.pasteText(code)
        },
        handleDOMEvents: {
          mouseover({ dom }, { target }) {
            dom.title = target instanceof Element && target.closest('a') ? t('notesFeature.openLink') : ''
          },
          keydown(view, event) {
            // Returning true makes ProseMirror ignore the key, and the browser handles it for the
            // box. Undo and redo go on to the editor even from a box; if that removes the box, the
            // focus falls to the body and is brought back to the text.
            if (isForBox(view, event)) {
              if (!isCommand(event, 'z') && !isCommand(event, 'y')) return true
              // it may take the box away
              requestAnimationFrame(() => document.activeElement === document.body && view.focus())
            }
            // Read before the flag is set anew, as the Tab itself clears it. Shift leaves the flag
            // alone, so Escape followed by Shift+Tab works too. An Escape that closes the menu or
            // ends a composition doesn't count.
            const leaves = leavesWithTab && event.key === 'Tab'
            if (event.key !== 'Shift')
              leavesWithTab = event.key === 'Escape' && !menu.getState() && !isComposing(event)
            return leaves
          },
          keypress: isForBox,
          paste: isForBox,
          change(_, { target }) {
            // the library gives the focus to the text, where whoever ticked with the mouse goes on typing
            if (target instanceof HTMLInputElement && target.matches(':focus-visible'))
              requestAnimationFrame(() => target.focus())
          },
          beforeinput({ dom }, event) {
            // the browser takes back what was typed last, wherever that was
            const { activeElement } = document
            // The second case, an editor that isn't visible, occurs when the notes page hides it
            // behind the tasks tab; undo there must not change text that nobody sees.
            const isInOtherField = !dom.contains(activeElement) && activeElement?.matches(':read-write')
            if (event.inputType.startsWith('history') && (isInOtherField || !dom.checkVisibility()))
              event.preventDefault()
          },
        },
        // With a link selected as a node, Enter opens it. Returning true keeps the editor from
        // treating the key as a new line.
        handleKeyDown({ state: { selection } }, event) {
          const isToken = selection instanceof NodeSelection && selection.node.type.name === NoteToken.name
          if (!isToken || event.key !== 'Enter' || isComposing(event)) return false
          openToken(selection.node.attrs as NoteTokenAttributes)
          return true
        },
      },
    })
    // Tracking needs the document as the editor holds it, so it starts after the build. The
    // variable is replaced at each `update`, and the listener below picks up the current one.
    let serialize = note.track(editor.state.doc)
    editor.on('update', () => report(serialize(editor.state.doc)))
    // Null is the closed state, the same that the Escape check above tests for.
    editor.on('blur', () => menu.setState(null, true))
    const focus = () => {
      editor.commands.focus('end')
      // the command waits for the next frame, and keys typed until then would go elsewhere
      editor.view.focus()
    }
    const update = (markdown: string, isOwnEdit: boolean) => {
      const next = readNoteDocument(markdown)
      replaceChanged(editor, next.content, isOwnEdit)
      // Must follow the replacement, because the new serializer is tied to the document that
      // results from it.
      serialize = next.track(editor.state.doc)
    }
    setBuilt({ editor, menu, handle: { focus, update } })
    return () => editor.destroy()
  }, [])
  useImperativeHandle<NoteEditorHandle | null, NoteEditorHandle | null>(ref, () => built?.handle ?? null, [
    built,
  ])
  // Does nothing on the first pass, when there is no editor yet, and acts once `built` is set.
  useLayoutEffect(() => {
    if (autoFocus) built?.handle.focus()
  }, [built])

  // An effect that is run again, as in React's strict mode, destroys the first editor before the
  // state holds the second. Rendering a destroyed one has to be avoided in between.
  if (!built || built.editor.isDestroyed) return null
  return (
    <ResolverContext value={resolver}>
      <EditorContent editor={built.editor} className={styles.editor} />
      <SuggestionMenu menu={built.menu} field={built.editor.view.dom} />
    </ResolverContext>
  )
}
