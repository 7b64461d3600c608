/*
 * Shows the notes written for a meeting and lets the user have them written or rewritten. The
 * notes arrive with the meeting, while a running or failed pass is read from the `useNotesWriting`
 * store under the meeting's id, so a pass doesn't depend on this tab staying open. The sections go
 * through the translation hook before the panel draws them, and a memory query tells the panel
 * which bullets are settled. The bar on top follows the same state: a spinner, the heading with
 * its buttons, or an offer to generate.
 */
import { RefreshCw, Sparkles } from 'lucide-react'
import { useMemo } from 'react'
import type { NotesSection } from '../../common/meeting.ts'
import { areUnfinished } from '../../common/meeting-notes/final-notes.ts'
import type { MeetingText } from '../../common/transcript/meeting-text.ts'
import { Button } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { NotesLanguageToggle } from '../meeting-notes/NotesLanguageToggle.tsx'
import { NotesPanel } from '../meeting-notes/NotesPanel.tsx'
import { useNotesTranslation } from '../meeting-notes/notes-translation.ts'
import { useMemoryQuery } from '../memory/client/query.ts'
import { isSettled } from '../memory/lists/CommitmentLine.tsx'
import { NoteMentions } from '../notes/NoteMentions.tsx'
import { useTranslate } from '../texts/language.tsx'
import { generateMeetingNotes, useNotesWriting } from './notes-writing.ts'
import styles from './SummaryTab.module.css'

/**
 * One shared array, so that a meeting without notes passes the same reference on each render; a
 * fresh `[]` would look like changed sections to whatever compares by identity.
 */
const NO_SECTIONS: NotesSection[] = []

interface NotesTabProps {
  meetingId: string
  meeting: MeetingText
  onCite: (line: number) => void
}

export function NotesTab({ meetingId, meeting, onCite }: NotesTabProps) {
  const { notes, utterances, metadata, languageMix } = meeting
  const t = useTranslate()
  // Undefined when nothing is under way, 'writing' during a pass, an object with `error` after a
  // failed one. The last case is recognised below by `typeof state === 'object'`.
  const state = useNotesWriting(states => states[meetingId])
  const sections = notes?.sections ?? NO_SECTIONS
  // The panel draws `translation.view`, not `sections`. The headline goes along only while the
  // shown language is the primary one; in any other the panel gets null.
  const translation = useNotesTranslation({
    meetingId,
    sections,
    primary: notes?.primary_language,
    mix: languageMix,
    stored: notes?.renderings,
    live: false,
  })
  const { data: actions } = useMemoryQuery(['meetingActions', meetingId], memory =>
    memory.meetingActions(meetingId),
  )
  // Before the query has answered, `actions` is undefined and the set is empty, so no bullet
  // counts as settled. Afterwards, a settled item on bullet a and an open one on bullet b give a
  // set with a alone. The memo keeps the set's identity until the actions change.
  const settledIds = useMemo(
    () => new Set(actions?.filter(({ item }) => isSettled(item)).map(({ bulletId }) => bulletId)),
    [actions],
  )
  // Also the panel's `onRetry`, and the panel stays on screen during a pass. A call at that moment
  // starts no second pass beside the first; it is remembered and runs when the first has ended.
  const regenerate = () => void generateMeetingNotes(meetingId, true)
  const isWriting = state === 'writing'
  // Bullets count, not sections: two sections with empty `bullets` still give false, and the user
  // sees the offer to generate.
  const hasNotes = sections.some(({ bullets }) => bullets.length > 0)
  return (
    <section className={styles.summary}>
      {isWriting ? (
        <p role="status" className={`${styles.bar} ${styles.writing}`}>
          <Spinner />
          {t('review.generatingNotes')}
        </p>
      ) : hasNotes ? (
        <div className={styles.bar}>
          <h2 className={`${layout.label} ${layout.grow}`}>{t('meeting.notes')}</h2>
          <NotesLanguageToggle {...translation} />
          <Button variant="ghost" size="sm" onClick={regenerate}>
            <RefreshCw size={15} aria-hidden />
            {t('review.regenerate')}
          </Button>
        </div>
      ) : (
        <div className={`${styles.empty} ${styles.notes}`}>
          <p>{t('review.notesEmpty')}</p>
          <Button disabled={utterances.length === 0} onClick={() => void generateMeetingNotes(meetingId)}>
            <Sparkles size={16} aria-hidden />
            {t('review.generateNotes')}
          </Button>
        </div>
      )}
      {notes && hasNotes && (
        // the earlier notes can be read while the next ones are written
        <div className={classNames(styles.notes, isWriting && layout.soft)}>
          {notes.source === 'backfill' && <p className={styles.origin}>{t('review.notesFromTranscript')}</p>}
          {areUnfinished(notes) && <p className={styles.origin}>{t('review.notesUnfinished')}</p>}
          <NotesPanel
            sections={translation.view}
            headline={(translation.language === translation.primary && notes.headline) || null}
            generating={false}
            mode="live"
            onRetry={regenerate}
            onCite={onCite}
            speakers={metadata.speakers}
            settledIds={settledIds}
            scroll={false}
          />
        </div>
      )}
      {typeof state === 'object' && <Message kind="error">{state.error}</Message>}
      <NoteMentions meetingId={meetingId} className={styles.notes} />
    </section>
  )
}
