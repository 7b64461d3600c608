/*
 * Loads the notes and shows them as a filtered, searchable list. A typed query goes to the search;
 * otherwise the list is fetched as an update against the notes last held, and the two are combined
 * here. The filter lives with the parent: each control reports a complete new filter, which comes
 * back as props and changes the query key.
 */
import type { UseQueryResult } from '@tanstack/react-query'
import { ListChecks, Pin } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { NoteFilter, NoteSummary } from '../../common/memory/notes.ts'
import type { ProjectOverview } from '../../common/memory/views.ts'
import { applyNoteListUpdate, noteRowVersion } from '../../common/notes/note-list-update.ts'
import { useSteadyOrder } from '../kit/behaviour/steady-order.ts'
import { selectClass } from '../kit/fields.ts'
import layout from '../kit/layout.module.css'
import { SearchField } from '../kit/SearchField.tsx'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { VirtualList } from '../kit/VirtualList.tsx'
import { MemoryApi } from '../memory/client/api.ts'
import { useMemoryQuery } from '../memory/client/query.ts'
import { MutedNote } from '../memory/display/Sections.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import styles from './NotesView.module.css'
import { NO_PROJECT, SOURCE_LABELS } from './note-labels.ts'

/**
 * One shared array, so a list that hasn't loaded is the same value on each render and doesn't look
 * like a change.
 */
const NO_NOTES: NoteSummary[] = []

export interface NoteListFilter {
  query: string
  pinnedOnly: boolean
  /** Empty for every project. */
  project: string
}

/** A search ignores the other filters. */
export function useNoteList({
  query: typed,
  pinnedOnly,
  project,
}: NoteListFilter): UseQueryResult<NoteSummary[]> {
  // Blanks alone don't count as a search.
  const query = typed.trim()
  // Three cases: an empty project leaves projectId out, NO_PROJECT sends null, and anything else
  // is sent as the id itself.
  const filter = { pinnedOnly, ...(project && { projectId: project === NO_PROJECT ? null : project }) }
  // A ref, because the fetch needs the latest notes when it runs, and keeping them must not cause
  // a render.
  const shown = useRef(NO_NOTES)
  const list = useMemoryQuery(
    query ? ['notesSearch', query] : ['notesList', filter],
    memory => (query ? memory.notesSearch({ query, limit: 100 }) : reloadList(filter, shown.current)),
    { keepPrevious: true },
  )
  // Search results are kept here too, so the next plain list may be built on them. That works
  // because the request names exactly the versions that are known.
  useEffect(() => {
    shown.current = list.data ?? NO_NOTES
  }, [list.data])
  return list
}

/**
 * The same array supplies the versions sent and the base the update is applied to. Reading the ref
 * again after the wait could pair the update with other notes. A failure is passed on unchanged.
 */
async function reloadList(filter: NoteFilter, known: NoteSummary[]): Promise<IpcResult<NoteSummary[]>> {
  const result = await MemoryApi.notesListUpdate({ filter, knownVersions: known.map(noteRowVersion) })
  return result.success ? { success: true, data: applyNoteListUpdate(known, result.data) } : result
}

interface NoteListProps {
  notes: NoteSummary[] | undefined
  /** They are still those of the search before. */
  isSearching: boolean
  /**
   * Offered in the project filter, after the choices for any project and for none.
   */
  projects: ProjectOverview[]
  filter: NoteListFilter
  onFilter(filter: NoteListFilter): void
  /** Opened by keyboard, a note takes the caret: the rest of the list stands between its row and its text. */
  onOpen(id: string, byKeyboard: boolean): void
}

export function NoteList({ notes, isSearching, projects, filter, onFilter, onOpen }: NoteListProps) {
  const t = useTranslate()
  const n = notes?.length ?? 0
  const query = filter.query.trim()
  // While a search is pending, the key of note n1 is "n1 true" whatever is being typed; once the
  // results for "plan" are in, it is "n1 plan". So keys change with finished results and not with
  // each keystroke.
  const { rows, list } = useSteadyOrder(notes ?? NO_NOTES, note => `${note.id} ${isSearching || query}`)
  // The text for no results needs both a loaded, empty list and a query, so it doesn't appear
  // while notes are undefined. The list is told a fixed height of 88 for each row, so a change to
  // the row's layout has to be matched there.
  return (
    <>
      <SearchField
        label={t('notesFeature.search')}
        value={filter.query}
        onChange={query => onFilter({ ...filter, query })}
      />
      <div className={styles.filters}>
        <SegmentedControl
          label={t('notesFeature.pinnedFilter')}
          options={[
            ['all', t('notesFeature.all')],
            ['pinned', t('notesFeature.pinnedFilter')],
          ]}
          value={filter.pinnedOnly ? 'pinned' : 'all'}
          onChange={value => onFilter({ ...filter, pinnedOnly: value === 'pinned' })}
        />
        <select
          className={selectClass}
          aria-label={t('notesFeature.project')}
          value={filter.project}
          onChange={event => onFilter({ ...filter, project: event.target.value })}
        >
          <option value="">{t('notesFeature.anyProject')}</option>
          <ProjectOptions projects={projects} />
        </select>
      </div>
      <MutedNote>{n === 1 ? t('notesFeature.countOne') : t('notesFeature.count', { n })}</MutedNote>
      <div className={styles.list} {...list}>
        {notes?.length === 0 && query && <MutedNote>{t('notesFeature.noResults', { query })}</MutedNote>}
        <VirtualList items={rows} itemKey={note => note.id} height={() => 88} label={t('notesFeature.title')}>
          {note => <NoteRow note={note} onOpen={onOpen} />}
        </VirtualList>
      </div>
    </>
  )
}

/**
 * The option for any project is left to the caller. NO_PROJECT is a marker for the select, which
 * needs a string; useNoteList turns it into null.
 */
export function ProjectOptions({ projects }: { projects: ProjectOverview[] }) {
  const t = useTranslate()
  return (
    <>
      <option value={NO_PROJECT}>{t('notesFeature.noProject')}</option>
      {projects.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </>
  )
}

function NoteRow({ note, onOpen }: { note: NoteSummary } & Pick<NoteListProps, 'onOpen'>) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Selects a boolean rather than the id, so opening another note renders just the rows whose
  // state changes.
  const isOpen = useMeetingStore(store => store.selectedNoteId === note.id)
  // A source may have no label, and then nothing is shown for it.
  const source = SOURCE_LABELS[note.source]
  // A click caused by Enter or Space has a detail of 0, one by mouse at least 1; this is how
  // onOpen learns of the keyboard. The direction of title and preview is set from their own text,
  // as notes may be in a different script than the interface.
  return (
    <button
      type="button"
      className={styles.row}
      aria-current={isOpen}
      onClick={({ detail }) => onOpen(note.id, detail === 0)}
    >
      <strong dir="auto">
        {note.pinned && <Pin size={12} role="img" aria-label={t('notesFeature.pinned')} />}
        {note.displayTitle || t('notesFeature.untitled')}
      </strong>
      <span dir="auto" className={`${layout.twoLines} ${styles.preview}`}>
        {note.preview}
      </span>
      <span className={`${layout.meta} ${styles.facts}`}>
        <span>{formatShortDate(note.updatedAt, lang)}</span>
        {source && <span>{t(source)}</span>}
        {note.openTasks > 0 && (
          <span>
            <ListChecks size={12} role="img" aria-label={t('notesFeature.tasks')} /> {note.openTasks}
          </span>
        )}
      </span>
    </button>
  )
}
