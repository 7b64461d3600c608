/*
 * Shows two lists of things to do: checklist lines from notes, which can be ticked here, and
 * action items from meetings. Each list has its own memory query, and one switch decides for both
 * whether settled entries appear. Ticking a note's task first changes the cached list and then
 * sends the change to memory. Action items are put into the shared commitment order before they
 * are drawn, and the rows link back to the note or meeting they came from.
 */
import { useState } from 'react'
import { localDay } from '../../common/clock.ts'
import { sortCommitments } from '../../common/memory/commitment-order.ts'
import type { MeetingActionItem, NoteTask } from '../../common/memory/notes.ts'
import { setQueryData } from '../bridge/query.ts'
import { Button } from '../kit/Button.tsx'
import { useSteadyOrder } from '../kit/behaviour/steady-order.ts'
import { Tag } from '../kit/Chip.tsx'
import { linkClass } from '../kit/fields.ts'
import layout from '../kit/layout.module.css'
import { VirtualList } from '../kit/VirtualList.tsx'
import { MemoryApi } from '../memory/client/api.ts'
import { changeMemory, useMemoryQuery } from '../memory/client/query.ts'
import { MemoryQueryState } from '../memory/display/MemoryQueryState.tsx'
import { MemorySection, MutedNote } from '../memory/display/Sections.tsx'
import { CommitmentLine, isSettled } from '../memory/lists/CommitmentLine.tsx'
import { shownName } from '../speakers/shown-name.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'
import styles from './NotesView.module.css'

const taskKey = ({ noteId, line }: NoteTask) => `${noteId}:${line}`

/** The checklist items of all notes, then the action items of recent meetings. */
export function NotesTasks({ onOpenNote }: { onOpenNote(noteId: string): void }) {
  const t = useTranslate()
  const [showDone, setShowDone] = useState(false)
  const tasks = useMemoryQuery(['notesTasks'], memory => memory.notesTasks())
  // Loading and failure both end up as an empty list here, so the meetings section is left out
  // rather than showing a state of its own.
  const actions = useMemoryQuery(['meetingActions'], memory => memory.meetingActions()).data ?? []
  // The key includes the switch, so `n1:4 false` becomes `n1:4 true` when it flips, and nothing
  // the hook holds under the old keys matches the new view. The last argument decides which tasks
  // belong in the list: the open ones, or all of them when done tasks are shown.
  const { rows, list } = useSteadyOrder(
    tasks.data ?? [],
    task => `${taskKey(task)} ${showDone}`,
    task => showDone || !task.done,
  )
  const shownActions = sortActions(actions.filter(({ item }) => showDone || !isSettled(item)))
  return (
    <div className={styles.column} {...list}>
      <MemorySection
        title={t('notesFeature.task.fromNotes')}
        action={
          <Button variant="ghost" size="sm" onClick={() => setShowDone(!showDone)}>
            {t(showDone ? 'notesFeature.task.hideDone' : 'notesFeature.task.showDone')}
          </Button>
        }
      >
        {tasks.isError && <MemoryQueryState query={tasks}>{() => null}</MemoryQueryState>}
        {tasks.isSuccess && rows.length === 0 && <MutedNote>{t('notesFeature.task.empty')}</MutedNote>}
        <VirtualList items={rows} itemKey={taskKey} height={() => 52}>
          {task => <TaskRow task={task} onOpenNote={onOpenNote} />}
        </VirtualList>
      </MemorySection>
      {shownActions.length > 0 && (
        <MemorySection title={t('notesFeature.task.fromMeetings')}>
          <div>
            {shownActions.map(action => (
              <ActionRow key={`${action.meetingId}:${action.bulletId}`} action={action} />
            ))}
          </div>
        </MemorySection>
      )}
    </div>
  )
}

function TaskRow({ task, onOpenNote }: { task: NoteTask; onOpenNote(noteId: string): void }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const { noteId, line, done, due, ownerLabel } = task
  // The comparison is strict, so a task due today isn't overdue yet, and a done task never is. It
  // compares text, which works as long as both days are written in the same format and that format
  // sorts by date.
  const isOverdue = !done && due !== null && due < localDay(new Date())
  const toggle = () => {
    // The checkbox is controlled by `done`, so changing the cached list lets the tick show without
    // waiting for memory. The key is written out with its `memory` prefix here, while
    // `useMemoryQuery` is given the part after it. Note id and line together pick the row, since a
    // line number alone occurs in many notes.
    setQueryData<NoteTask[]>(['memory', 'notesTasks'], tasks =>
      tasks?.map(other =>
        other.noteId === noteId && other.line === line ? { ...other, done: !done } : other,
      ),
    )
    // Sends the wanted state rather than a request to flip, taken from the same `done` as the
    // cache change above, so both agree.
    void changeMemory(MemoryApi.noteSetTask({ noteId, line, done: !done }))
  }
  return (
    <div className={styles.task}>
      <label data-done={done}>
        <input type="checkbox" checked={done} onChange={toggle} />
        <span dir="auto">{task.text}</span>
      </label>
      <div className={`${layout.meta} ${styles.facts}`}>
        {isOverdue ? (
          <Tag tone="warn">{t('notesFeature.task.overdue')}</Tag>
        ) : (
          due && <span>{t('notesFeature.task.due', { date: formatShortDate(due, lang) })}</span>
        )}
        {ownerLabel && <span>{t('notesFeature.task.owner', { name: ownerLabel })}</span>}
        <button type="button" className={linkClass} onClick={() => onOpenNote(noteId)}>
          {task.noteTitle || t('notesFeature.untitled')}
        </button>
      </div>
    </div>
  )
}

/** In the order of every list of promises. */
function sortActions(actions: MeetingActionItem[]): MeetingActionItem[] {
  // The shared sorter gets its fields at the top level, so each action is wrapped with them and
  // unwrapped afterwards. An action without an item takes part with no state, no due date and no
  // evidence; its meeting's date stands in as the time of observation.
  return sortCommitments(
    actions.map(action => ({
      action,
      commitmentState: action.item?.commitmentState ?? null,
      dueDate: action.item?.dueDate ?? null,
      observedAt: action.meetingDate,
      evidence: action.item?.evidence ?? [],
    })),
  ).map(({ action }) => action)
}

/**
 * The item is handed on even when it is missing, so the line has to cope with an action that has
 * only its text. The link opens the meeting it came from.
 */
function ActionRow({ action }: { action: MeetingActionItem }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const openMeetingReview = useMeetingStore(store => store.openMeetingReview)
  return (
    <div className={styles.task}>
      <CommitmentLine text={shownName(action.text)} commitment={action.item}>
        {action.owner && <span>{t('notesFeature.task.owner', { name: shownName(action.owner) })}</span>}
        <button
          type="button"
          className={linkClass}
          onClick={() => openMeetingReview(action.meetingId, 'notes')}
        >
          {shownTitle(action.meetingTitle)} · {formatShortDate(action.meetingDate, lang)}
        </button>
      </CommitmentLine>
    </div>
  )
}
