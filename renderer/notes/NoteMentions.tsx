/*
 * Shows the notes that point at one meeting or one entity as a section of clickable rows. The
 * backlinks come from a memory query, lose those the caller already has on the page, and go to the
 * plain row list, which opens a note through the meeting store. That list does no query of its
 * own, so a caller that already holds notes can render it directly.
 */
import type { NoteSummary } from '../../common/memory/notes.ts'
import layout from '../kit/layout.module.css'
import { useMemoryQuery } from '../memory/client/query.ts'
import { MemorySection } from '../memory/display/Sections.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './NotesView.module.css'

interface NoteMentionsProps {
  meetingId?: string
  entityId?: string
  /** Notes that already stand in the page beside these. */
  except?: ReadonlyArray<{ id: string }>
  className?: string
}

/** The notes that link to a meeting or mention a contact; nothing when there are none. */
export function NoteMentions({ meetingId, entityId, except = [], className }: NoteMentionsProps) {
  const t = useTranslate()
  // A meeting id wins when both ids are given. The same object is part of the query key, so each
  // target has its own cached result.
  const target = meetingId ? { meetingId } : { entityId }
  const { data } = useMemoryQuery(['notesBacklinks', target], memory => memory.notesBacklinks(target))
  const notes = data?.filter(({ id }) => !except.some(each => each.id === id))
  // Catches both undefined, while there is no data yet, and 0, when `except` removed the last
  // note, so no empty heading appears.
  if (!notes?.length) return null
  return (
    <MemorySection title={t('notesFeature.mentionsTitle')} className={className}>
      <NoteLinkList notes={notes} withPreview />
    </MemorySection>
  )
}

export function NoteLinkList({ notes, withPreview }: { notes: NoteSummary[]; withPreview?: boolean }) {
  const t = useTranslate()
  const openNote = useMeetingStore(store => store.openNote)
  return (
    <div>
      {notes.map(({ id, displayTitle, preview }) => (
        <button key={id} type="button" className={styles.row} onClick={() => openNote(id)}>
          <strong dir="auto">{displayTitle || t('notesFeature.untitled')}</strong>
          {withPreview && (
            <span dir="auto" className={`${layout.twoLines} ${styles.preview}`}>
              {preview}
            </span>
          )}
        </button>
      ))}
    </div>
  )
}
