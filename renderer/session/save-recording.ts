import type { IpcResult } from '../../bridge/contract.ts'
import type { MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import type { CaptureResult } from '../capture/capture.ts'
import { showToast } from '../kit/toast.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'
import { finishedMetadata, linesToKeep, speakersToKeep } from './finished-meeting.ts'
import { saveLater } from './save-later.ts'
import { withVoiceHints } from './voice-hints.ts'

/**
 * Puts the meeting of the page store into the library. False when it isn't there: the user cancelled, or nothing could
 * be written. `gapAfter`: so many seconds at its end have no text.
 */
export async function saveRecording(recording: CaptureResult, gapAfter = 0): Promise<boolean> {
  const meeting = useMeetingStore.getState()
  const { meetingId, startTime } = meeting
  if (!meetingId || !startTime) return false
  const lines = linesToKeep(meeting.utterances, gapAfter)
  const heard = speakersToKeep(meeting.speakers, lines)
  const metadata = finishedMetadata({
    ...meeting,
    meetingId,
    startTime,
    lines,
    speakers: await withVoiceHints(heard, lines, recording.audioData),
    videoSeconds: recording.videoData ? recording.videoSeconds : null,
  })
  const recorded: Recorded = [metadata, lines, recording]
  const autoSave = await answerOf(bridge()?.settings.get('autoSave'))
  const byItself = !autoSave.success || autoSave.data !== false
  const saved = (byItself && (await saveByItself(recorded))) || (await askForPlace(recorded))
  if (saved) trackCompleted(recorded)
  else if (byItself) void saveLater(meetingId, () => save(recorded))
  return saved
}

type Recorded = [metadata: MeetingMetadata, lines: Utterance[], recording: CaptureResult]

function save([metadata, lines, { audioData, videoData }]: Recorded): Promise<IpcResult<string>> {
  return answerOf(bridge()?.files.saveMeeting(metadata.meeting_id, metadata, lines, audioData, videoData))
}

async function saveByItself(recorded: Recorded): Promise<boolean> {
  const answer = await save(recorded)
  if (answer.success && answer.data) return true
  console.error('Auto-save failed, trying Save As:', answer.success ? 'no folder' : answer.error)
  showToast(translateNow('capture.autoSaveFailed'), 'error')
  return false
}

async function askForPlace([metadata, lines, { audioData, videoData }]: Recorded): Promise<boolean> {
  const answer = await answerOf(
    bridge()?.files.saveMeetingAs(metadata.meeting_id, metadata, lines, audioData, videoData),
  )
  return answer.success && !!answer.data
}

function trackCompleted([metadata, lines, { videoData }]: Recorded): void {
  const analytics = bridge()?.analytics
  analytics?.track('Recording Completed', {
    duration_seconds: metadata.duration_seconds,
    speaker_count: metadata.speakers.length,
    utterance_count: lines.length,
    in_person: metadata.in_person,
    has_video: videoData !== null,
    source: 'desktop',
  })
  analytics?.track('Transcription Completed', {
    language: metadata.languages_detected[0],
    utterance_count: lines.length,
  })
  analytics?.track('First Recording Completed', {}, 'account')
}
