/*
 * Compares the recording with the known voices and attaches the matching names to the speakers as
 * hints. The cheap checks come first, so the sound is decoded only if there are lines, speakers
 * and at least one known voice. Whenever a check fails, nothing matches or an error is thrown, the
 * speakers come back as they were, so saving a meeting never depends on this step.
 */
import type { MeetingSpeaker, Utterance } from '../../common/meeting.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOrNull } from '../bridge/result.ts'
import { decodeWhole } from '../capture/sound-files/decode-in-pieces.ts'

/** In a second or less nobody is recognised. */
const MIN_SAMPLES = 16_000

/** The speakers with the names that known voices suggest for them. Labels stay: only the user names people. */
export async function withVoiceHints(
  speakers: MeetingSpeaker[],
  lines: readonly Utterance[],
  recording: Uint8Array | null,
): Promise<MeetingSpeaker[]> {
  if (!recording || !lines.length || !speakers.length) return speakers
  const known = await resultOrNull(bridge()?.voiceprint.list())
  if (!known?.success || !known.data?.length) return speakers
  try {
    const samples = await decodeWhole(recording)
    if (samples.length <= MIN_SAMPLES) return speakers
    // Lines whose speaker was edited by hand are left out of what the voices are compared with.
    const byRecogniser = lines.filter(line => !line.speakerEdited)
    const result = await bridge()?.voiceprint.identify(samples, byRecogniser, speakers)
    const matches = (result?.success && result.data?.matches) || []
    if (!matches.length) return speakers
    const found = matches.map(match => `spk${match.speakerId}~${match.name}(${match.similarity.toFixed(2)})`)
    console.log(`[Voiceprint] voice hints (silent suggestions, NOT applied to labels): ${found.join(', ')}`)
    return speakers.map(speaker => {
      // One speaker may match several times; the Set below keeps each name once, in the order of
      // the matches.
      const names = matches.filter(match => match.speakerId === speaker.id).map(match => match.name)
      return names.length ? { ...speaker, voiceHint: [...new Set(names)] } : speaker
    })
  } catch (error) {
    console.warn('[Voiceprint] identify failed, keeping labels:', error)
    return speakers
  }
}
