/*
 * Renders three lists for an entity's page: its projects, its notes, and the history of changes
 * and outdated statements. Each gets its records as props and keeps no state. Deleting a note and
 * undoing a change go to the backend, so the rows change only when new props arrive.
 */
import { Trash2 } from 'lucide-react'
import type { EntityNote, MemoryAuditEntry, MemoryItem } from '../../../common/memory/records.ts'
import type { EntityProject } from '../../../common/memory/views.ts'
import { Tag } from '../../kit/Chip.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeUndoably } from '../client/query.ts'
import { TextLink, UndoButton, useShortDate } from '../display/Links.tsx'
import { FoldedSection, MemorySection, MutedNote } from '../display/Sections.tsx'
import { changeText } from '../hub/hub-texts.ts'

/**
 * Without projects the whole section disappears, unlike the notes and the history, which stay and
 * say that they are empty.
 */
export function EntityProjects({ projects }: { projects: EntityProject[] }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // `getState` fetches the action without subscribing, so changes in the meeting store don't
  // render this list again.
  const { openProject } = useMeetingStore.getState()
  if (projects.length === 0) return null
  return (
    <MemorySection title={t('memory.person.projects')}>
      {projects.map(({ id, name, role, status, lastActivityAt }) => (
        <div key={id} className={layout.wrap}>
          <TextLink className={layout.strong} onClick={() => openProject(id)}>
            {name}
          </TextLink>
          {role && <MutedNote>{role}</MutedNote>}
          {status && <Tag>{status}</Tag>}
          {lastActivityAt && (
            <span className={layout.date}>
              {t('memory.projects.lastActivity', { date: shortDate(lastActivityAt) })}
            </span>
          )}
        </div>
      ))}
    </MemorySection>
  )
}

/**
 * `empty` is false as soon as there is one note, and otherwise the text to show. Deleting asks for
 * no confirmation because it goes through `changeUndoably`, which is given a message that quotes
 * the note's text.
 */
export function EntityNotes({ notes, name }: { notes: EntityNote[]; name: string }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  return (
    <MemorySection
      title={t('memory.person.notes')}
      empty={notes.length === 0 && t('memory.person.notesEmpty', { name })}
    >
      {notes.map(({ id, text, updatedAt }) => (
        <div key={id} className={layout.row}>
          <div className={layout.grow}>
            <p className={layout.verbatim}>{text}</p>
            <p className={layout.meta}>{shortDate(updatedAt)}</p>
          </div>
          <div className={layout.actions}>
            <IconButton
              icon={Trash2}
              variant="dangerSoft"
              label={t('memory.common.delete')}
              onClick={() =>
                changeUndoably(MemoryApi.deleteNote(id), t('memory.changed.deleted', { what: text }))
              }
            />
          </div>
        </div>
      ))}
    </MemorySection>
  )
}

/** What the user can still take back, then what no longer holds. */
export function ChangeHistory({ changes, history }: { changes: MemoryAuditEntry[]; history: MemoryItem[] }) {
  const t = useTranslate()
  const shortDate = useShortDate()
  // An item that a listed change refers to would otherwise appear twice, once with its undo button
  // and once struck through. With a change to item a, and a and b in the history, a gets only the
  // undo row and b the struck one.
  const listed = new Set(changes.map(({ targetId }) => targetId))
  const former = history.filter(({ id }) => !listed.has(id))
  // Tests what is left after the filter. An empty history is shown as an open section, since there
  // would be nothing to unfold.
  if (changes.length + former.length === 0)
    return <MemorySection title={t('memory.person.history')} empty={t('memory.person.historyEmpty')} />
  return (
    <FoldedSection title={t('memory.person.history')}>
      {changes.map(change => (
        <div key={change.id} className={layout.row}>
          <p className={layout.grow}>{changeText(change, t)}</p>
          <span className={layout.date}>{shortDate(change.at)}</span>
          <UndoButton undoToken={change.undoToken} />
        </div>
      ))}
      {former.map(({ id, statement, updatedAt }) => (
        <div key={id} className={layout.row}>
          <p className={layout.struck}>{statement}</p>
          <span className={layout.date}>{shortDate(updatedAt)}</span>
        </div>
      ))}
    </FoldedSection>
  )
}
