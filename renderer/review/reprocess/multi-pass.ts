/*
 * Runs the multi-pass speaker search over the whole recording and hands its lines to
 * `replaceTranscript`. The backend gets the samples, the user's hints and the present lines, and
 * reports progress into `useSpeakerRuns` meanwhile. Whatever is returned becomes the outcome that
 * `runOnce` shows; null shows nothing.
 */
import type { MeetingData } from '../../../common/meeting.ts'
import type { UltraOptions } from '../../../common/speakers/diarization.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { refusalText } from '../../texts/refusal.ts'
import {
  failure,
  languageOf,
  replaceTranscript,
  runOnce,
  samplesToProcess,
  speechFailure,
  useSpeakerRuns,
} from './speaker-runs.ts'

/** Has the backend find the speakers, and name those whom it can. */
export function runMultiPassDiarization(
  meetingId: string,
  meeting: MeetingData,
  audioUrl: string,
  hints: Pick<UltraOptions, 'roster' | 'numSpeakers'>,
): Promise<void> {
  return runOnce(meetingId, 'multiPass', async isSameAccount => {
    const samples = await samplesToProcess(audioUrl)
    if (!(samples instanceof Float32Array)) return samples
    if (!isSameAccount()) return null
    // Each report replaces the meeting's whole entry, so `kind` has to be given again. The
    // listener must go before `runOnce` clears the entry, or a late report would make the meeting
    // look busy and block further runs.
    const unsubscribe = bridge()?.diarize.onUltraProgress(progress =>
      useSpeakerRuns.setState({ [meetingId]: { kind: 'multiPass', progress } }),
    )
    const { utterances: earlier, metadata } = meeting
    const options = {
      ...hints,
      language: languageOf(meeting),
      inPerson: metadata.in_person === true,
      earlier,
    }
    const result = await resultOf(bridge()?.diarize.ultra(samples, options))
    unsubscribe?.()
    if (!result.success)
      return speechFailure(result) ?? { text: refusalText('review.ultraFailed', result), failed: true }
    if (result.data.utterances.length === 0 || !isSameAccount()) return failure('review.ultraFailed')
    const { utterances, speakers, overallConfidence } = result.data
    // Speakers are counted by the lines they have, not by the speaker list. If the user said 2 and
    // the lines hold 2 ids, the result is stored as accepted; without a number it never is.
    const count = new Set(utterances.map(line => line.speaker_id)).size
    return replaceTranscript('multiPass', meetingId, {
      earlier,
      utterances,
      speakers,
      patch: { ultra_diarized_at: new Date().toISOString(), rediarized: true },
      done: overallConfidence === 'low' ? 'review.ultraDoneLowConf' : 'review.ultraDone',
      doneUncertain: 'review.ultraDoneLowConf',
      isAccepted: count === hints.numSpeakers,
    })
  })
}
