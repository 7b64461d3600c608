/*
 * Lays out a running meeting as one column with the chosen pane and a chat, which stands beside
 * that column from 1040px on and inside it below that. A citation clicked in the notes asks the
 * parent to switch the pane through onPane and then jumps to the line. What the chat needs to know
 * of the meeting comes from the meeting store and not from props.
 */
import { useCallback } from 'react'
import { MeetingChat } from '../chat/MeetingChat.tsx'
import { useMediaQuery } from '../kit/behaviour/media-query.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { LiveContextPane } from './context/LiveContextPane.tsx'
import styles from './LiveMeetingView.module.css'
import { LiveNotesPane } from './LiveNotesPane.tsx'
import { LiveTranscript } from './LiveTranscript.tsx'
import { jumpToLiveLine, liveMeetingContext } from './live-context.ts'

export type LivePane = 'transcript' | 'notes' | 'context'

export interface MeetingPanesProps {
  pane: LivePane
  onPane: (pane: LivePane) => void
  showTranslation: boolean
}

/** The chosen pane of a running meeting, with the chat beside it or, in a narrow window, below it. */
export function MeetingPanes({ pane, onPane, showTranslation }: MeetingPanesProps) {
  // Crossing this width moves the chat to another parent, so React mounts a new one and drops what
  // the old one held in local state.
  const wide = useMediaQuery('(min-width: 1040px)')
  const meetingId = useMeetingStore(store => store.meetingId)
  // The transcript is mounted only while its pane is chosen, so the switch has to come before the
  // jump.
  const citeFromNotes = useCallback(
    (line: number) => {
      onPane('transcript')
      jumpToLiveLine(line)
    },
    [onPane],
  )
  // The notes pane stays mounted and is told whether it is shown; the transcript and the context
  // are unmounted when the user leaves them.
  return (
    <div className={styles.body}>
      <div className={styles.column}>
        {pane === 'transcript' && <LiveTranscript showTranslation={showTranslation} />}
        <LiveNotesPane shown={pane === 'notes'} onCite={citeFromNotes} />
        {pane === 'context' && <LiveContextPane meetingId={meetingId} />}
        {!wide && <LiveChat variant="drawer" />}
      </div>
      {wide && <LiveChat variant="pane" />}
    </div>
  )
}

function LiveChat({ variant }: { variant: 'drawer' | 'pane' }) {
  const meetingId = useMeetingStore(store => store.meetingId)
  const transcriptLength = useMeetingStore(store => store.utterances.length)
  const speakers = useMeetingStore(store => store.speakers)
  if (!meetingId) return null
  return (
    <MeetingChat
      live
      variant={variant}
      meetingId={meetingId}
      getContext={liveMeetingContext}
      onCitationClick={jumpToLiveLine}
      transcriptLength={transcriptLength}
      contextKey={speakers}
    />
  )
}
