/*
 * Gives a phone recording that has no lines a transcript, without telling the user.
 * `autoRediarizeMobile` runs inside `runOnce`, so it gives way to a run already under way for the
 * meeting. Progress lives in the meeting's metadata: `rediarize_attempts` is raised before the
 * work and `rediarized` ends it for good. Both go through `store`, which reads the meeting afresh
 * each time and writes nothing once the account has changed or lines exist.
 */
import type { MeetingData, MeetingMetadata } from '../../../common/meeting.ts'
import type { Transcription } from '../../../common/speakers/diarization.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { reloadMeetings } from '../../store/meeting-list.ts'
import { meetingAudioUrl } from '../meeting-audio.ts'
import { currentMeeting, languageOf, runOnce, samplesToProcess, storeTranscript } from './speaker-runs.ts'

const MAX_REDIARIZE_ATTEMPTS = 2

/**
 * Either sign is enough: the file's ending in any case, or the source. A missing path counts as no
 * match.
 */
function isMobileStyleRecording({ audio_path, metadata }: MeetingData): boolean {
  return /\.(?:mp4|m4a)$/i.test(audio_path ?? '') || metadata.source === 'mobile'
}

/** Transcribes, once and without a message, a phone's recording that arrived without lines. */
export async function autoRediarizeMobile(meetingId: string, meeting: MeetingData): Promise<void> {
  if (!isMobileStyleRecording(meeting) || meeting.utterances.length > 0 || meeting.metadata.rediarized) return
  await runOnce(meetingId, 'automatic', async isSameAccount => {
    const store = async (patch: Partial<MeetingMetadata>, found?: Transcription) => {
      const current = isSameAccount() && (await currentMeeting(meetingId))
      // a transcript that a sync brought meanwhile stays
      if (!current || current.utterances.length > 0) return false
      // Without a find the list stays empty and the speakers stay as stored, so the patch alone
      // changes.
      const lines = found ?? { utterances: [], speakers: current.metadata.speakers }
      return (await storeTranscript(meetingId, lines, { ...patch, source: 'mobile' }, current)).success
    }
    // With nothing stored this is 1. If the second attempt never returned, 2 is stored, so this is
    // 3: no more transcribing, just the final mark.
    const attempt = (meeting.metadata.rediarize_attempts ?? 0) + 1
    let found: Transcription | undefined
    if (attempt <= MAX_REDIARIZE_ATTEMPTS) {
      const audioUrl = await meetingAudioUrl(meetingId, meeting)
      // counted first, so that an attempt which takes the application down counts too
      if (!audioUrl || !(await store({ rediarize_attempts: attempt }))) return null
      try {
        found = await transcribe(audioUrl, meeting, isSameAccount)
      } catch (error) {
        console.warn(`[Rediarize] attempt ${attempt} of ${MAX_REDIARIZE_ATTEMPTS} failed:`, error)
        // A first failure leaves `rediarized` unset, so a later call tries again; a second one
        // falls through and is marked as done.
        if (attempt < MAX_REDIARIZE_ATTEMPTS) return null
      }
    }
    if ((await store({ rediarized: true }, found)) && found) {
      console.log(`[Rediarize] found ${found.speakers.length} speakers`)
      await reloadMeetings()
    }
    return null
  })
}

async function transcribe(audioUrl: string, meeting: MeetingData, isSameAccount: () => boolean) {
  const samples = await samplesToProcess(audioUrl)
  if (!(samples instanceof Float32Array) || !isSameAccount()) return
  const result = await bridge()?.diarize.reprocess(samples, 0, languageOf(meeting), null, [])
  // No usable lines gives undefined rather than an error, so the caller sets `rediarized` even on
  // the first attempt.
  return result?.success && result.data.utterances.length > 0 ? result.data : undefined
}
