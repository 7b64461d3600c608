/*
 * Lays out the notes page: a side column with tabs, search and list, and a pane with the open
 * note, the tasks or an empty state. One note session per account holds the draft and the deleted
 * note, and the page subscribes to little more than whether they exist. Opening a note goes
 * through both the session and the meeting store, and a selection made elsewhere in the app
 * reaches the session through an effect. Changes in memory are passed on as a tick that makes the
 * session refresh.
 */
import { NotebookPen, Plus } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import { useStore } from 'zustand'
import { useAccountId } from '../bridge/account.ts'
import { Button } from '../kit/Button.tsx'
import { EmptyState } from '../kit/QueryState.tsx'
import { Tabs } from '../kit/Tabs.tsx'
import { isMemoryUnavailable } from '../memory/client/api.ts'
import { useMemoryQuery } from '../memory/client/query.ts'
import { MemoryQueryState } from '../memory/display/MemoryQueryState.tsx'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { DictationHint } from './DictationHint.tsx'
import { NoteList, type NoteListFilter, useNoteList } from './NoteList.tsx'
import { NotesTasks } from './NotesTasks.tsx'
import styles from './NotesView.module.css'
import { NO_PROJECT } from './note-labels.ts'
import { NoteSession } from './note-session.ts'
import { OpenNote } from './OpenNote.tsx'
import { autosaveQueueOf } from './saving/account-queue.ts'

export function NotesView() {
  const userId = useAccountId()
  // The key remounts the page when the account changes, so the session, tab and filter of one
  // account are not carried over to the next. Without an account id nothing is rendered.
  return userId && <NotesPage key={userId} userId={userId} />
}

function NotesPage({ userId }: { userId: string }) {
  const t = useTranslate()
  // The initializer keeps one session for as long as the page is mounted. Building it in the
  // render body would lose the draft at each render.
  const [session] = useState(() => new NoteSession(autosaveQueueOf(userId)))
  const [tab, setTab] = useState<'notes' | 'tasks'>('notes')
  const [filter, setFilter] = useState<NoteListFilter>({ query: '', pinnedOnly: false, project: '' })
  const meetings = useMeetingStore(store => store.meetings)
  const selectedNoteId = useMeetingStore(store => store.selectedNoteId)
  const openNote = useMeetingStore(store => store.openNote)
  const changeTick = useMemoryStore(store => store.changeTick)
  // Selecting a boolean instead of the draft keeps this page from rendering at every key typed in
  // the note.
  const hasDraft = useStore(session.store, state => state.draft !== null)
  const hasDeleted = useStore(session.store, state => state.deleted !== null)

  const list = useNoteList(filter)
  const notes = list.data
  // A query of spaces alone doesn't count as a filter.
  const isFiltered = Boolean(filter.query.trim() || filter.pinnedOnly || filter.project)
  const projects = useMemoryQuery(['listProjects'], memory => memory.listProjects()).data ?? []
  const entities = useMemoryQuery(['listEntities', { limit: 2000 }], memory =>
    memory.listEntities({ limit: 2000 }),
  ).data
  // The memo keeps one object until one of its parts changes. The fallback arrays are made inside
  // it, as they would otherwise be new at each render.
  const targets = useMemo(
    () => ({ entities: entities ?? [], meetings, notes: notes ?? [] }),
    [entities, meetings, notes],
  )

  // What `connect` returns goes back to React as the cleanup. The order of these three effects
  // matters on mount: the session is connected first, then refreshed, then told to open the
  // selected note.
  useEffect(() => session.connect(), [session])
  useEffect(() => void session.refresh(), [session, changeTick])
  useEffect(() => {
    // Rows such as those of `NoteLinkList` change just the meeting store, and this effect is how
    // their choice gets to the session.
    if (selectedNoteId) void session.open(selectedNoteId)
  }, [session, selectedNoteId])

  const open = (id: string, withCaret = false) => {
    // a hidden editor can't take the caret
    flushSync(() => setTab('notes'))
    // The session is called directly because the effect above can't pass on `withCaret`, and
    // because it doesn't run when the same id is selected again.
    void session.open(id, withCaret)
    openNote(id)
  }
  const openNew = () => {
    setTab('notes')
    // A new note starts in the project that the list is filtered by. Both no filter and the
    // `NO_PROJECT` choice become null.
    session.openNew(filter.project && filter.project !== NO_PROJECT ? filter.project : null)
  }

  // An error of the list disables the button for a new note, except when it means that memory is
  // unavailable. An open draft stays in the pane through such an error, while the empty state
  // gives way to the message in the side column.
  return (
    <div data-fills-window className={styles.page}>
      <div className={styles.side}>
        <header className={styles.header}>
          <h1>{t('notesFeature.title')}</h1>
          <Button size="sm" disabled={list.isError && !isMemoryUnavailable(list.error)} onClick={openNew}>
            <Plus size={15} aria-hidden />
            {t('notesFeature.newNote')}
          </Button>
        </header>
        <DictationHint />
        <Tabs
          label={t('notesFeature.title')}
          tabs={[
            { value: 'notes', label: t('notesFeature.title') },
            { value: 'tasks', label: t('notesFeature.tasks') },
          ]}
          value={tab}
          onChange={next => {
            // Pending edits are handed over before the tab changes. The switch itself doesn't wait
            // for the result.
            void session.flush()
            setTab(next)
          }}
        />
        {tab === 'notes' &&
          (list.isError ? (
            <MemoryQueryState query={list}>{() => null}</MemoryQueryState>
          ) : (
            <NoteList
              notes={notes}
              isSearching={list.isPlaceholderData}
              projects={projects}
              filter={filter}
              onFilter={setFilter}
              onOpen={open}
            />
          ))}
      </div>
      <div tabIndex={-1} className={styles.pane}>
        {hasDeleted && (
          <p role="status" className={styles.banner}>
            {t('notesFeature.deleted')}
            <Button autoFocus size="sm" variant="secondary" onClick={() => void session.undoDelete()}>
              {t('notesFeature.undo')}
            </Button>
          </p>
        )}
        {tab === 'tasks' && <NotesTasks onOpenNote={open} />}
        {/* hidden, not removed, or the editor would forget what can be undone */}
        {hasDraft && (
          <div className={styles.open} hidden={tab === 'tasks'}>
            <OpenNote session={session} projects={projects} targets={targets} />
          </div>
        )}
        {tab === 'notes' && !hasDraft && !list.isError && (
          <EmptyState
            icon={NotebookPen}
            text={
              <>
                <strong className={styles.emptyTitle}>
                  {t(notes?.length || isFiltered ? 'notesFeature.title' : 'notesFeature.emptyTitle')}
                </strong>
                {t('notesFeature.emptyBody')}
              </>
            }
          >
            <Button variant="secondary" onClick={openNew}>
              {t('notesFeature.newNote')}
            </Button>
          </EmptyState>
        )}
      </div>
    </div>
  )
}
