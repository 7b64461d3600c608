/*
 * Changes the lines, speaker names and title of the meeting in the review store. Each function
 * works out the new fields from the current state and hands them to storeChange along with the
 * library's request. Corrections and names report through the outcome of the meeting, a title
 * through a toast. The boolean results tell callers whether to go on or to offer the input again.
 */
import type { IpcResult } from '../../../bridge/contract.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import { editTranscript, type TranscriptEdit } from '../../../common/transcript/transcript-edit.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { showToast } from '../../kit/toast.ts'
import { reloadMeetings } from '../../store/meeting-list.ts'
import { refusalText } from '../../texts/refusal.ts'
import { useRefusedRuns } from '../reprocess/speaker-runs.ts'
import { showOutcome, storeChange, useReview } from '../reviewed-meeting.ts'

/** Shows a correction while the library makes it in the stored lines; returns whether it did. */
export async function correctTranscript(edit: TranscriptEdit): Promise<boolean> {
  const { meetingId, meeting } = useReview.getState()
  if (!meetingId || !meeting) return true
  const { utterances, metadata } = meeting
  const corrected = editTranscript(utterances, metadata.speakers, edit)
  // Null counts as done and sends nothing. Undefined passes this test: the shown lines and
  // speakers then stay as they are, but the library still gets the edit.
  if (corrected === null) return true
  // whoever corrects the present transcript keeps it
  useRefusedRuns.setState({ [meetingId]: undefined })
  const { lines = utterances, speakers = metadata.speakers } = corrected ?? {}
  return correct(
    meetingId,
    { utterances: lines, metadata: { ...metadata, speakers } },
    bridge()?.files.correctTranscript(meetingId, edit),
  )
}

/** Stores a speaker's name, and nothing that follows from it. */
export async function saveSpeakerLabel(speakerId: number, label: string): Promise<boolean> {
  const { meetingId, meeting } = useReview.getState()
  if (!meetingId || !meeting) return false
  // The renamed speaker loses its entityId, which belonged to the former name; the other speakers
  // keep theirs.
  const speakers = meeting.metadata.speakers.map(speaker => {
    const { entityId: _linked, ...others } = speaker
    return speaker.id === speakerId ? { ...others, label } : speaker
  })
  return correct(
    meetingId,
    { metadata: { ...meeting.metadata, speakers } },
    bridge()?.files.updateSpeakerLabel(meetingId, speakerId, label),
  )
}

async function correct(
  meetingId: string,
  fields: Partial<MeetingData>,
  request: Promise<IpcResult> | undefined,
): Promise<boolean> {
  // The outcome is set either way: null after a success, the refusal's text after a failure.
  const result = await storeChange(fields, request)
  showOutcome(
    meetingId,
    result.success ? null : { text: refusalText('failures.correction', result), failed: true },
  )
  return result.success
}

export async function saveTitle(typed: string): Promise<void> {
  const { meetingId, meeting } = useReview.getState()
  const title = typed.trim()
  // A blank title or one that differs only in outer spaces is dropped without a word.
  if (!meetingId || !meeting || !title || title === meeting.metadata.title) return
  const result = await storeChange(
    { metadata: { ...meeting.metadata, title } },
    bridge()?.files.updateMeetingTitle(meetingId, title),
  )
  // The list is loaded again after a refusal, too.
  if (!result.success) showToast(refusalText('failures.correction', result), 'error')
  await reloadMeetings()
}
