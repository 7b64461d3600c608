import type { MeetingSpeaker, Utterance } from '../../../common/meeting.ts'
import { cosineSimilarity } from '../../../common/speaker-continuity.ts'
import { defaultSpeakerLabel } from '../../../common/speaker-labels.ts'
import type { Transcription } from '../../../common/speakers/diarization.ts'
import { maxBy } from '../ranking.ts'
import { sortedByStart } from '../segments/segment.ts'
import { withSpeaker } from './word-groups.ts'

/** A voice heard in two chunks of a long recording has two ids; this joins them. */
export function mergeCrossChunkSpeakers(
  { utterances, speakers }: Transcription<Utterance>,
  threshold: number,
): Transcription<Utterance> {
  const representatives: MeetingSpeaker[] = []
  const representativeOf = new Map<number, MeetingSpeaker>()
  for (const speaker of speakers) {
    const similarity = (other: MeetingSpeaker) => cosineSimilarity(speaker.embedding, other.embedding)
    const closest = maxBy(representatives, similarity)
    const joined = closest && similarity(closest) >= threshold ? closest : null
    if (!joined) representatives.push(speaker)
    representativeOf.set(speaker.id, joined ?? speaker)
  }
  if (representatives.length === speakers.length) return { utterances, speakers }

  const heard = sortedByStart(utterances).flatMap(line => representativeOf.get(line.speaker_id) ?? [])
  const order = [...new Set([...heard, ...representatives])]
  const newId = (id: number) => Math.max(0, order.indexOf(representativeOf.get(id)!))
  return {
    utterances: utterances.map(line => withSpeaker(line, newId(line.speaker_id))),
    speakers: order.map(({ embedding }, id) => ({
      id,
      label: defaultSpeakerLabel(id),
      ...(embedding && { embedding }),
    })),
  }
}
