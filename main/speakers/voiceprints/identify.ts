/*
 * Scores each speaker's embedding against the remembered voices and hands out names greedily, from
 * the closest pair down. One sorted list of pairs serves twice: it decides the matches, and it
 * supplies the best guess for speakers who got none. Labels are changed on copies, so the speakers
 * passed in stay as they were.
 */
import type { IdentifiedVoices, VoiceprintMatch } from '../../../bridge/voiceprint.ts'
import type { MeetingSpeaker } from '../../../common/meeting.ts'
import { cosineSimilarity, isDefaultLabelOf } from '../../../common/speakers/speaker-continuity.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { matchThreshold } from '../match-thresholds.ts'
import { isOwnVoice, type Voiceprint, voiceDisplayName } from './gallery.ts'

interface Pair {
  speaker: MeetingSpeaker
  voice: Voiceprint
  similarity: number
}

/** The most similar pairs first, each speaker and each voice once. A speaker who has a name keeps it. */
export function identifyVoiceprints(
  speakers: readonly MeetingSpeaker[],
  voices: readonly Voiceprint[],
  threshold = matchThreshold('enrollment-match', 'en'),
): IdentifiedVoices {
  // A speaker without an embedding forms no pair, and so appears neither among the matches nor
  // below the threshold.
  const pairs = speakers
    .filter(({ embedding }) => embedding?.length)
    .flatMap(speaker =>
      voices.map(voice => ({ speaker, voice, similarity: voiceSimilarity(speaker, voice) })),
    )
    .sort((a, b) => b.similarity - a.similarity)
  const matched: Pair[] = []
  for (const pair of pairs) {
    const { speaker, voice, similarity } = pair
    const isFree = matched.every(other => other.speaker !== speaker && other.voice !== voice)
    // A named speaker is passed over without using up the voice, which stays free for a less
    // similar speaker.
    if (isFree && similarity >= threshold && isDefaultLabelOf(speaker.label, speaker.id)) matched.push(pair)
  }

  const user = matched.find(({ voice }) => isOwnVoice(voice))?.speaker
  // Both lists run from most to least similar, so the first hit among `pairs` is the speaker's
  // closest voice, even one that went to somebody else.
  const pairOf = (among: Pair[], speaker: MeetingSpeaker) => among.find(pair => pair.speaker === speaker)
  return {
    speakers: speakers.map(speaker => {
      const match = pairOf(matched, speaker)
      const label = match ? voiceDisplayName(match.voice) : speaker.label
      const isSecondMe = user && speaker !== user && label === 'Me'
      return { ...speaker, label: isSecondMe ? defaultSpeakerLabel(speaker.id) : label }
    }),
    matches: matched.map(matchOf),
    belowThreshold: speakers
      .flatMap(speaker => (pairOf(matched, speaker) ? [] : (pairOf(pairs, speaker) ?? [])))
      .map(matchOf),
  }
}

function voiceSimilarity({ embedding }: MeetingSpeaker, { vectors }: Voiceprint): number {
  // The 0 keeps a voice without vectors from scoring minus infinity, and lifts negative
  // similarities to 0.
  return Math.max(0, ...vectors.map(vector => cosineSimilarity(embedding, vector)))
}

function matchOf({ speaker, voice, similarity }: Pair): VoiceprintMatch {
  return { speakerId: speaker.id, name: voiceDisplayName(voice), entityId: voice.entityId, similarity }
}
