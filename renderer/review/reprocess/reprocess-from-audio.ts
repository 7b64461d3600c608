/*
 * Transcribes a meeting's recording anew and puts the result in place of its lines. Each step can
 * end the run with an outcome for `runOnce` to show: no audio, unusable samples, a refusal by the
 * backend, or a result without lines. Storing, and the question whether corrections made meanwhile
 * forbid it, are left to `replaceTranscript`.
 */
import type { MeetingData } from '../../../common/meeting.ts'
import { AUDIO_TOO_LARGE } from '../../../common/speakers/diarization.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { meetingAudioUrl } from '../meeting-audio.ts'
import {
  failure,
  languageOf,
  replaceTranscript,
  runOnce,
  samplesToProcess,
  speechFailure,
} from './speaker-runs.ts'

/** Transcribes the recording again. */
export function reprocessFromAudio(meetingId: string, meeting: MeetingData): Promise<void> {
  return runOnce(meetingId, 'reprocess', async isSameAccount => {
    const audioUrl = await meetingAudioUrl(meetingId, meeting)
    if (!audioUrl) return failure('review.reprocessNoAudio')
    const samples = await samplesToProcess(audioUrl)
    if (!(samples instanceof Float32Array)) return samples
    if (!isSameAccount()) return null
    // These lines go both to the backend and to `replaceTranscript`, which compares them with the
    // stored ones to notice corrections made during the run.
    const { utterances: earlier } = meeting
    const result = await resultOf(
      bridge()?.diarize.reprocess(
        samples,
        0,
        languageOf(meeting),
        null,
        null,
        null,
        null,
        null,
        null,
        earlier,
      ),
    )
    // A speech problem with a text of its own comes first; then excessive size is told apart from
    // other failures.
    if (!result.success)
      return (
        speechFailure(result) ??
        failure(result.code === AUDIO_TOO_LARGE ? 'review.reprocessTooLong' : 'review.reprocessFailed')
      )
    const { method, utterances, speakers } = result.data
    // A success by another method is turned down as well, so the stored transcript stays.
    if (method !== 'stt-async' || utterances.length === 0 || !isSameAccount())
      return failure('review.reprocessFailed')
    return replaceTranscript('reprocess', meetingId, {
      earlier,
      utterances,
      speakers,
      patch: { reprocessed_at: new Date().toISOString() },
      done: 'review.reprocessDone',
      doneUncertain: 'review.reprocessDoneUncertain',
    })
  })
}
