/*
 * Turns the finished recording and the meeting in the page store into one bundle of metadata,
 * lines and sound, then tries the ways of storing it in turn. With automatic saving on, the
 * library comes first, then a dialog for a place, and at last a retry in the background. With it
 * off, only the dialog is tried. The bundle is built once and passed unchanged to whichever way is
 * used.
 */
import type { IpcResult } from '../../bridge/contract.ts'
import type { MeetingMetadata, Utterance } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { readSetting } from '../bridge/setting.ts'
import type { CaptureResult } from '../capture/capture.ts'
import { showToast } from '../kit/toast.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'
import { finishedMetadata, linesToKeep, speakersToKeep } from './finished-meeting.ts'
import { saveLater } from './save-later.ts'
import { withVoiceHints } from './voice-hints.ts'

/**
 * Puts the meeting of the page store into the library. With "retrying" nothing could be written, and the home screen
 * says so until it could. `gapAfter`: so many seconds at its end have no text.
 */
export async function saveRecording(
  recording: CaptureResult,
  gapAfter = 0,
): Promise<'saved' | 'retrying' | 'unsaved'> {
  // Read once, before the first await, so that id, lines and speakers all come from the same
  // moment.
  const meeting = useMeetingStore.getState()
  const { meetingId, startTime } = meeting
  if (!meetingId || !startTime) return 'unsaved'
  // The lines are cut first, because the speakers to keep are worked out from the lines that
  // remain.
  const lines = linesToKeep(meeting.utterances, gapAfter)
  const heard = speakersToKeep(meeting.speakers, lines)
  // The length is the smaller of clock and sound: with 3700 seconds on the clock and 3599.2 of
  // sound it becomes 3600. Where the sound's length is unknown, Infinity lets the clock win.
  const metadata = finishedMetadata({
    ...meeting,
    meetingId,
    startTime,
    // a clock goes on while the computer stands still
    elapsedSeconds: Math.min(meeting.elapsedSeconds, Math.ceil(recording.soundSeconds ?? Infinity)),
    lines,
    speakers: await withVoiceHints(heard, lines, recording.audioData),
    videoSeconds: recording.videoData ? recording.videoSeconds : null,
  })
  const recorded: Recorded = [metadata, lines, recording]
  // Only a stored false turns automatic saving off; a setting that was never written counts as on.
  const byItself = (await readSetting('autoSave')) !== false
  const saved = (byItself && (await saveByItself(recorded))) || (await askForPlace(recorded))
  // Not awaited, since it repeats until a save succeeds. The closure keeps the whole recording in
  // memory until then.
  if (saved) trackCompleted(recorded)
  else if (byItself) void saveLater(meetingId, () => save(recorded))
  return saved ? 'saved' : byItself ? 'retrying' : 'unsaved'
}

type Recorded = [metadata: MeetingMetadata, lines: Utterance[], recording: CaptureResult]

function save([metadata, lines, { audioData, videoData }]: Recorded): Promise<IpcResult<string>> {
  return resultOf(bridge()?.files.saveMeeting(metadata.meeting_id, metadata, lines, audioData, videoData))
}

/**
 * Success without a folder counts as a failure too, so the caller goes on to the dialog.
 */
async function saveByItself(recorded: Recorded): Promise<boolean> {
  const result = await save(recorded)
  if (result.success && result.data) return true
  console.error('Auto-save failed, trying Save As:', result.success ? 'no folder' : result.error)
  showToast(translateNow('capture.autoSaveFailed'), 'error')
  return false
}

async function askForPlace([metadata, lines, { audioData, videoData }]: Recorded): Promise<boolean> {
  const result = await resultOf(
    bridge()?.files.saveMeetingAs(metadata.meeting_id, metadata, lines, audioData, videoData),
  )
  // Success without data means that no place came back, so the meeting does not count as saved.
  return result.success && !!result.data
}

/**
 * Called only after a save that succeeded at once; a meeting that saveLater stores is not counted
 * here.
 */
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
