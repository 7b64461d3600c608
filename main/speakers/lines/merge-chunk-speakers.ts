import type { MeetingSpeaker, StoredLine, Utterance } from '../../../common/meeting.ts'
import type { Transcription } from '../../../common/speakers/diarization.ts'
import {
  cosineSimilarity,
  joinRenumbered,
  sharedSeconds,
} from '../../../common/speakers/speaker-continuity.ts'
import { defaultSpeakerLabel } from '../../../common/speakers/speaker-labels.ts'
import { chunkOfSpeaker } from '../batch/chunks.ts'
import { maxBy, totals } from '../ranking.ts'
import { sortedByStart } from '../segments/segment.ts'
import { withSpeaker } from './word-groups.ts'

type Lines = readonly Pick<StoredLine, 'speaker_id' | 'start' | 'end'>[]

/** So much of what somebody said in a chunk before has to be one voice's now. */
const CLEARLY_ONE = 0.8
/** Below this similarity two voices are different people's, whoever the earlier lines took them for. */
const CLEARLY_TWO = 0.3

/**
 * A voice heard in two chunks of a long recording has two ids. This joins those that sound alike, and those that
 * talk when one speaker of the `earlier` lines did, and numbers the speakers from 0.
 */
export function mergeCrossChunkSpeakers(
  { utterances, speakers }: Transcription<Utterance>,
  threshold: number,
  earlier: Lines = [],
): Transcription<Utterance> {
  const known = earlierSpeakers(utterances, earlier, chunkOfSpeaker)
  const representatives: MeetingSpeaker[] = []
  const representativeOf = new Map<number, MeetingSpeaker>()
  for (const speaker of speakers) {
    const similarity = (other: MeetingSpeaker) => cosineSimilarity(speaker.embedding, other.embedding)
    const closest = maxBy(representatives, similarity)
    const before = known.get(speaker.id)
    const sameBefore = speakers.find(
      other =>
        known.get(other.id) === before &&
        representativeOf.has(other.id) &&
        !(speaker.embedding && other.embedding && similarity(other) < CLEARLY_TWO),
    )
    const joined =
      closest && similarity(closest) >= threshold
        ? closest
        : before !== undefined && sameBefore && representativeOf.get(sameBefore.id)
    if (!joined) representatives.push(speaker)
    representativeOf.set(speaker.id, joined || speaker)
  }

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

/** Who each speaker was in the earlier lines, where one voice of the chunk has nearly all that this one said. */
export function earlierSpeakers(
  utterances: Lines,
  earlier: Lines,
  chunkOf: (speaker: number) => number,
): Map<number, number> {
  // an interruption of the live text lies within one chunk, which hears who went on under another number
  const chunks = Map.groupBy(utterances, line => chunkOf(line.speaker_id)).values()
  const joined = [...chunks].reduce(
    (lines, chunk) => joinRenumbered(lines, chunk, { in_person: true }),
    earlier,
  )
  const shared = sharedSeconds(joined, utterances)
  const pairs = [...shared].flatMap(([speaker, withOld]) =>
    Array.from(withOld, ([before, seconds]) => ({
      speaker,
      before,
      seconds,
      chunk: `${chunkOf(speaker)} ${before}`,
    })),
  )
  const ofSpeaker = totals(pairs.map(({ speaker, seconds }) => [speaker, seconds]))
  const inChunk = totals(pairs.map(({ chunk, seconds }) => [chunk, seconds]))
  return new Map(
    pairs
      .filter(({ speaker, seconds }) => seconds > ofSpeaker.get(speaker)! / 2)
      .filter(({ chunk, seconds }) => seconds >= CLEARLY_ONE * inChunk.get(chunk)!)
      .map(({ speaker, before }) => [speaker, before]),
  )
}
