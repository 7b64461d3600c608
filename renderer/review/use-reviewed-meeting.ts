/*
 * Ties the review store to one meeting for as long as a page shows it. The first effect opens the
 * meeting and listens for changes from sync and notes, each of which loads it again into the
 * store, from where the hook reads it. Once the meeting is there, a second effect asks for
 * whatever summary or notes it still lacks.
 */
import { useEffect, useRef } from 'react'
import { lacksFinalNotes } from '../../common/meeting-notes/final-notes.ts'
import { isSummaryFinished } from '../../common/summary/summary-text.ts'
import type { MeetingText } from '../../common/transcript/meeting-text.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { reloadMeetings } from '../store/meeting-list.ts'
import { generateMeetingNotes } from './notes-writing.ts'
import { autoRediarizeMobile } from './reprocess/auto-rediarize.ts'
import { loadReviewMeeting, openMeeting, useReview } from './reviewed-meeting.ts'
import { forgetSummaryError, writeSummary } from './summary-writing.ts'
import { endSummaryDelay } from './transcript/rename-speaker.ts'

/** The meeting as the library has it, read again whenever something changed it. */
export function useReviewedMeeting(meetingId: string | null): {
  meeting: MeetingText | null
  loading: boolean
} {
  // On the first render after a change of id the store still holds the former meeting, because
  // effects run later. Comparing ids yields null and loading instead of showing the wrong meeting.
  const meeting = useReview(review => (review.meetingId === meetingId ? review.meeting : null))
  const loading = useReview(review => review.meetingId !== meetingId || review.loading)

  useEffect(() => {
    void openMeeting(meetingId)
    if (!meetingId) return
    forgetSummaryError(meetingId)
    const reload = () => void loadReviewMeeting(meetingId)
    const pellwyn = bridge()
    const ends = [
      pellwyn?.sync.onRecordings(reload),
      // one whose folder was deleted comes back
      pellwyn?.sync.onPulled(() => {
        if (!useReview.getState().meeting) reload()
      }),
      pellwyn?.sync.onUpdated(event => {
        void reloadMeetings()
        // The event is untyped here, so a missing list of ids counts as not concerning this
        // meeting. The meeting list is reloaded either way.
        if ((event as { ids?: string[] } | null)?.ids?.includes(meetingId)) reload()
      }),
      pellwyn?.notes.onUpdated(event => {
        if (event.id === meetingId) reload()
      }),
    ]
    return () => {
      // Also runs when the id changes, before the next meeting is opened. Without a bridge the
      // entries are undefined, hence the optional call.
      for (const end of ends) end?.()
      endSummaryDelay()
      void openMeeting(null)
    }
  }, [meetingId])

  useWindowEvent('pellwyn:meeting-updated', ({ detail }) => {
    if (meetingId && detail?.id === meetingId) void loadReviewMeeting(meetingId)
  })

  // once for each time the page opens: a summary that fails is asked for again by the user, not by every event
  const asked = useRef(false)
  useEffect(() => {
    if (!meetingId || !meeting || asked.current) return
    asked.current = true
    // Without utterances there is nothing to summarise, so no summary is asked for.
    if (!isSummaryFinished(meeting.summary) && meeting.utterances.length > 0) void writeSummary(meetingId)
    void autoRediarizeMobile(meetingId, meeting)
    if (lacksFinalNotes(meeting.notes, meeting.utterances)) void generateMeetingNotes(meetingId)
  }, [meetingId, meeting])

  return { meeting, loading }
}
