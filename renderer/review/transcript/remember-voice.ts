import type { MeetingData } from '../../../common/meeting.ts'
import { accountGuard } from '../../bridge/account.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { invalidate } from '../../bridge/query.ts'
import { resultOf } from '../../bridge/result.ts'
import { decodeStretches } from '../../capture/sound-files/decode-in-pieces.ts'
import { meetingAudioUrl } from '../meeting-audio.ts'

const MIN_SAMPLES = 16_000
/** As many as a voice is learned from; a long recording is not decoded for more. */
const LONGEST_LINES = 3

/** Enrolls a speaker who was just named, so that later meetings suggest the name. It fails without a word. */
export async function rememberVoice(
  meetingId: string,
  meeting: MeetingData,
  { speakerId, label, entityId }: { speakerId: number; label: string; entityId: string | null },
): Promise<void> {
  if ([`Speaker ${speakerId}`, `Speaker ${speakerId + 1}`].includes(label)) return
  const isSameAccount = accountGuard()
  const audioUrl = await meetingAudioUrl(meetingId, meeting)
  const longest = meeting.utterances
    .filter(line => line.speaker_id === speakerId)
    .sort((a, b) => b.end - b.start - (a.end - a.start))
    .slice(0, LONGEST_LINES)
  const voice = audioUrl && (await decodeStretches(audioUrl, longest).catch(() => null))
  if (!voice || voice.samples.length <= MIN_SAMPLES || !isSameAccount()) return
  const { samples, placed } = voice
  const result = await resultOf(bridge()?.voiceprint.enroll(label, samples, placed, speakerId, entityId))
  if (!result.success || result.data.enrolled === 0) return
  console.log(`[Voiceprint] remembered ${result.data.enrolled} samples of speaker ${speakerId}`)
  await invalidate(['voiceprint', 'list'])
}
