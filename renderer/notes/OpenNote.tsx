/*
 * Draws the open note: toolbar, title, text editor, suggestions and the notes that link here. The
 * session owns the draft, and every change goes back to it through `edit` with a delay, so nothing
 * is kept in local state. The text is left out of the store subscription on purpose, since the
 * editor holds its own copy and reports each change. A new `version` in the session replaces the
 * editor with a fresh one built from the current draft.
 */
import { Pin, PinOff, Trash2, User } from 'lucide-react'
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { ProjectOverview } from '../../common/memory/views.ts'
import { isComposing } from '../kit/behaviour/composing.ts'
import { Chip, Tag } from '../kit/Chip.tsx'
import { selectClass } from '../kit/fields.ts'
import { IconButton } from '../kit/IconButton.tsx'
import { MemorySection } from '../memory/display/Sections.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { type LinkTargets, suggestionSources } from './editor/menu-items.ts'
import { NoteEditor } from './editor/NoteEditor.tsx'
import { tokenResolver } from './editor/token-resolver.ts'
import { ProjectOptions } from './NoteList.tsx'
import { NoteLinkList } from './NoteMentions.tsx'
import { NoteSuggestionChips } from './NoteSuggestionChips.tsx'
import styles from './NotesView.module.css'
import { NO_PROJECT, SOURCE_LABELS } from './note-labels.ts'
import type { NoteSession } from './note-session.ts'

/**
 * Typing calls `edit` at each key, so title and body pass a delay in milliseconds. Pinning and
 * choosing a project pass 0, as one action is already the whole change.
 */
const TITLE_DELAY_MS = 800
const BODY_DELAY_MS = 1_200

/**
 * There is no entry for `idle`; the status line checks for it before it looks here.
 */
const STATUS_TEXTS = {
  saving: 'notesFeature.saving',
  saved: 'notesFeature.saved',
  error: 'notesFeature.saveFailed',
  tooLarge: 'notesFeature.tooLarge',
} as const

interface OpenNoteProps {
  session: NoteSession
  projects: ProjectOverview[]
  targets: LinkTargets
}

export function OpenNote({ session, projects, targets }: OpenNoteProps) {
  const t = useTranslate()
  // The draft's fields are spread over the state so that the shallow comparison sees each of them,
  // and `markdown` is fixed to null so that new text compares as equal. Returning `draft` itself
  // would undo this if an edit replaces the object. A null draft spreads to nothing.
  const { lang } = useLanguage()
  // not the text: each render makes React walk the whole editor to note the selection
  const { detail, version, autoFocus, status, decidingChip } = useStore(
    session.store,
    useShallow(({ draft, ...state }) => ({ ...state, ...draft, markdown: null })),
  )
  // Read without subscribing, so its `markdown` is as old as the last render. The editor reads
  // that text just when it is built, and the other fields do cause a render when they change.
  const { draft } = session.store.getState()
  // Without detail these are new arrays at each render, which is why the resolver below depends on
  // their joined text and not on the arrays.
  const { deletedMeetingIds = [], mergedEntityIds = [] } = detail ?? {}
  // every save reloads the list, and a new resolver renders every token again
  const noteTitles = useMemo(
    () => targets.notes.map(note => note.id + note.displayTitle).join(),
    [targets.notes],
  )
  // Compares ids and titles by content: a reloaded list with a new array but the same notes gives
  // the same `noteTitles`, and the old resolver stays. A renamed note changes the text and so
  // leads to a new resolver.
  const resolver = useMemo(
    () => tokenResolver(targets, deletedMeetingIds, mergedEntityIds),
    [targets.entities, targets.meetings, noteTitles, deletedMeetingIds.join(), mergedEntityIds.join()],
  )
  // Has to come after the hooks, because React needs the same hooks in the same order at each
  // render.
  if (!draft) return null

  // Stays empty for a note about nobody and also when the entity isn't among the loaded targets;
  // the chip is then left out.
  const about = draft.entityId && targets.entities.find(({ id }) => id === draft.entityId)
  const source = SOURCE_LABELS[draft.source]
  return (
    <article className={styles.column}>
      <div className={styles.toolbar}>
        <IconButton
          icon={draft.pinned ? PinOff : Pin}
          label={t(draft.pinned ? 'notesFeature.unpin' : 'notesFeature.pin')}
          aria-pressed={draft.pinned}
          onClick={() => session.edit({ pinned: !draft.pinned }, 0)}
        />
        <label>
          {t('notesFeature.project')}
          <select
            className={selectClass}
            aria-label={t('notesFeature.moveToProject')}
            value={draft.projectId ?? NO_PROJECT}
            onChange={({ target: { value } }) =>
              session.edit({ projectId: value === NO_PROJECT ? null : value }, 0)
            }
          >
            <ProjectOptions projects={projects} />
          </select>
        </label>
        {about && (
          <Chip icon={User} onClick={() => useMeetingStore.getState().openPerson(about.id, 'notes')}>
            {t('notesFeature.about', { name: about.name })}
          </Chip>
        )}
        {source && <Tag>{t(source)}</Tag>}
        <span role="status" className={styles.status} data-status={status}>
          {status !== 'idle' && t(STATUS_TEXTS[status])}
        </span>
        <IconButton icon={Trash2} label={t('notesFeature.delete')} onClick={() => void session.delete()} />
      </div>
      <input
        dir="auto"
        className={styles.title}
        aria-label={t('notesFeature.titlePlaceholder')}
        placeholder={(!detail?.title && detail?.displayTitle) || t('notesFeature.titlePlaceholder')}
        value={draft.title ?? ''}
        onChange={event => session.edit({ title: event.target.value || null }, TITLE_DELAY_MS)}
        onKeyDown={event => {
          // An Enter that confirms a word in an input method belongs to the title, so it must not
          // move the caret to the body.
          if (event.key !== 'Enter' || isComposing(event)) return
          event.preventDefault()
          // The handle is null until the editor has been built.
          session.editor.current?.focus()
        }}
      />
      <NoteEditor
        key={version}
        ref={session.editor}
        markdown={draft.markdown}
        autoFocus={autoFocus}
        resolver={resolver}
        sources={suggestionSources(targets, draft.id, t, lang)}
        onChange={markdown => {
          // `version` is the one this editor was rendered with. If an editor of version 3 still
          // reports when the session is at 4, its text is dropped instead of overwriting the newer
          // draft.
          if (session.store.getState().version === version) session.edit({ markdown }, BODY_DELAY_MS)
        }}
      />
      <NoteSuggestionChips
        chips={detail?.suggestions ?? []}
        busy={decidingChip}
        onDecide={(chip, accept) => void session.decide(chip, accept)}
      />
      {detail && detail.backlinks.length > 0 && (
        <MemorySection title={t('notesFeature.backlinks')}>
          <NoteLinkList notes={detail.backlinks} />
        </MemorySection>
      )}
    </article>
  )
}
