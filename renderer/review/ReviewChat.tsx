/*
 * Sets up the chat about a recorded meeting. `MeetingChat` receives a function that builds the
 * context, not the context itself, together with the handler for clicks on citations.
 */
import { useCallback } from 'react'
import type { MeetingData } from '../../common/meeting.ts'
import { contextLine, type MeetingChatContext } from '../../common/meeting-chat.ts'
import { UNTITLED } from '../../common/meeting-title.ts'
import { withUserAsMe } from '../../common/speakers/speaker-labels.ts'
import { isSummaryFinished } from '../../common/summary/summary-text.ts'
import { MeetingChat } from '../chat/MeetingChat.tsx'
import { useVault } from '../store/vault.ts'
import { isFinalLine } from './transcript/line-numbers.ts'

interface ReviewChatProps {
  meetingId: string
  meeting: MeetingData
  /**
   * Takes a line number counted from 1 over the final lines, not an index into `utterances`.
   */
  onCite: (line: number) => void
}

export function ReviewChat({ meetingId, meeting, onCite }: ReviewChatProps) {
  const profile = useVault().data?.profile
  // Filtering by `isFinalLine` keeps positions in step with the line numbers: of a final, an empty
  // and a final line, the last one is number 2. A summary that isn't finished goes in as null.
  const getContext = useCallback((): MeetingChatContext => {
    const { metadata, utterances, summary } = meeting
    return {
      meetingId,
      title: metadata.title || UNTITLED,
      date: metadata.date,
      duration_seconds: metadata.duration_seconds,
      speakers: withUserAsMe(metadata.speakers, metadata, profile),
      utterances: utterances.filter(isFinalLine).map(contextLine),
      summary: isSummaryFinished(summary) ? summary : null,
      live: false,
    }
  }, [meetingId, meeting, profile])
  return (
    <MeetingChat
      live={false}
      meetingId={meetingId}
      getContext={getContext}
      onCitationClick={onCite}
      transcriptLength={meeting.utterances.length}
      contextKey={meeting.metadata.speakers}
    />
  )
}
