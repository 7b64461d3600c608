import type { IpcResult } from '../../../bridge/contract.ts'
import type { MeetingData, MeetingSpeaker, StoredLine } from '../../../common/meeting.ts'
import { withoutWords } from '../../../common/transcript/meeting-text.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { showToast } from '../../kit/toast.ts'
import { reloadMeetings } from '../../store/meeting-list.ts'
import { refusalText } from '../../texts/refusal.ts'
import { useRefusedRuns } from '../reprocess/speaker-runs.ts'
import { showOutcome, storeChange, useReview } from '../reviewed-meeting.ts'

/** Stores corrected lines; returns whether the library took them. `seen`: the lines as the user knew them. */
export async function saveTranscriptEdits(
  lines: StoredLine[],
  speakers?: MeetingSpeaker[],
  seen?: StoredLine[],
): Promise<boolean> {
  const { meetingId, meeting } = useReview.getState()
  if (!meetingId || !meeting) return false
  // whoever corrects the present transcript keeps it
  useRefusedRuns.setState({ [meetingId]: undefined })
  const metadata = { ...meeting.metadata, speakers: speakers ?? meeting.metadata.speakers }
  return correct(
    meetingId,
    { utterances: lines, metadata },
    bridge()?.files.updateTranscript(
      meetingId,
      lines.map(withoutWords),
      metadata.speakers,
      undefined,
      (seen ?? meeting.utterances).map(withoutWords),
    ),
  )
}

/** Stores a speaker's name, and nothing that follows from it. */
export async function saveSpeakerLabel(speakerId: number, label: string): Promise<boolean> {
  const { meetingId, meeting } = useReview.getState()
  if (!meetingId || !meeting) return false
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
  if (!meetingId || !meeting || !title || title === meeting.metadata.title) return
  const result = await storeChange(
    { metadata: { ...meeting.metadata, title } },
    bridge()?.files.updateMeetingTitle(meetingId, title),
  )
  if (!result.success) showToast(refusalText('failures.correction', result), 'error')
  await reloadMeetings()
}
