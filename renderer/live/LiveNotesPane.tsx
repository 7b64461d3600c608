/*
 * Grows the notes of the running meeting from its transcript and offers them in a second language.
 * The notes come from one hook, their translation from another that takes the first one's sections
 * and language, and the panel draws the outcome.
 */
import { useCallback, useMemo } from 'react'
import { languageMix } from '../../common/meeting-notes/language-mix.ts'
import { useLiveNotes } from '../meeting-notes/live-notes.ts'
import { NotesLanguageToggle } from '../meeting-notes/NotesLanguageToggle.tsx'
import { NotesPanel } from '../meeting-notes/NotesPanel.tsx'
import { useNotesTranslation } from '../meeting-notes/notes-translation.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useTranslate } from '../texts/language.tsx'
import { liveMeetingContext } from './live-context.ts'

/** Stays mounted behind the other panes, because the notes grow whether they are `shown` or not. */
export function LiveNotesPane({ shown, onCite }: { shown: boolean; onCite: (line: number) => void }) {
  const t = useTranslate()
  const meetingId = useMeetingStore(store => store.meetingId)
  const transcriptLength = useMeetingStore(store => store.utterances.length)
  const paused = useMeetingStore(store => store.isPaused)
  // Keeps its identity until the interface language changes, so the hook it goes to isn't handed a
  // new function at each render.
  const rangeLabel = useCallback((from: string, to: string) => t('notes.range', { from, to }), [t])
  const notes = useLiveNotes({ getContext: liveMeetingContext, transcriptLength, paused, rangeLabel })
  // Counted anew when the number of lines changes, not when a line's text does.
  const mix = useMemo(() => languageMix(useMeetingStore.getState().utterances), [transcriptLength])
  const translation = useNotesTranslation({
    meetingId,
    sections: notes.sections,
    primary: notes.language,
    mix,
    live: true,
  })
  // Must stay below the hooks, which have to run while the pane is hidden, too.
  if (!shown) return null
  // The headline is given only in the notes' primary language, so a translated view goes without
  // it.
  return (
    <NotesPanel
      sections={translation.view}
      headline={translation.language === translation.primary ? notes.headline : null}
      generating={notes.generating}
      mode={notes.mode}
      onRetry={notes.retry}
      onCite={onCite}
      toolbar={translation.offer && <NotesLanguageToggle {...translation} />}
    />
  )
}
