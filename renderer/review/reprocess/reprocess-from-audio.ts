import type { MeetingData } from '../../../common/meeting.ts'
import { mapSpeakerContinuity } from '../../../common/speaker-continuity.ts'
import { AUDIO_TOO_LARGE } from '../../../common/speakers/diarization.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { meetingAudioUrl } from '../meeting-audio.ts'
import {
  currentMeeting,
  failure,
  languageOf,
  replaceTranscript,
  runOnce,
  samplesToProcess,
} from './speaker-runs.ts'

/** Transcribes the recording again, and carries the user's names over to the new speakers. */
export function reprocessFromAudio(meetingId: string, meeting: MeetingData): Promise<void> {
  return runOnce(meetingId, 'reprocess', async isSameAccount => {
    const audioUrl = await meetingAudioUrl(meetingId, meeting)
    if (!audioUrl) return failure('review.reprocessNoAudio')
    const samples = await samplesToProcess(audioUrl)
    if (!samples || !isSameAccount()) return failure('review.reprocessFailed')
    const result = await resultOf(bridge()?.diarize.reprocess(samples, 0, languageOf(meeting)))
    if (!result.success)
      return failure(result.code === AUDIO_TOO_LARGE ? 'review.reprocessTooLong' : 'review.reprocessFailed')
    const { method, utterances } = result.data
    // names may have been given while it ran
    const current = await currentMeeting(meetingId)
    if (method !== 'stt-async' || utterances.length === 0 || !current || !isSameAccount())
      return failure('review.reprocessFailed')
    const { speakers, uncertain } = mapSpeakerContinuity(current.metadata.speakers, result.data.speakers, {
      before: current.utterances,
      after: utterances,
    })
    return replaceTranscript(
      meetingId,
      { utterances, speakers },
      { reprocessed_at: new Date().toISOString() },
      uncertain ? 'review.reprocessDoneUncertain' : 'review.reprocessDone',
    )
  })
}
