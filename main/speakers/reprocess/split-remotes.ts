/*
 * Takes a saved transcript apart into the user's words and the others', spreads the others over
 * diarized segments of the system lane and joins both again. Null is returned when there is too
 * little to split, when the diarizer finds nothing or when the outcome would be a step back from
 * the saved lines.
 */
import type { SplitRemotesRequest } from '../../../bridge/diarize.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { Transcription } from '../../../common/speakers/diarization.ts'
import { replacementGuard } from '../../library/replacement-guard.ts'
import { mergeMeAndRemoteWords, wordsOf, wordsToSegmentUtterances } from '../lines/word-groups.ts'
import type { SpeakerModels } from '../models/speaker-models.ts'
import { speakersOf } from '../roster.ts'

/** Separates the people on the system's lane into a known number of speakers; null keeps the lines as they are. */
export async function splitRemotes(
  models: Pick<SpeakerModels, 'requestDiarization'>,
  { utterances: saved, numSpeakers = 0, systemSamples }: SplitRemotesRequest,
): Promise<Transcription | null> {
  // The number includes the user, so 3 gives 2 clusters. Below 2 there is at most one other person
  // to tell apart.
  const remoteClusters = Math.floor(numSpeakers) - 1
  // Only channel 0 is the user's. A line without a channel counts as remote.
  const wordsOn = (isOwn: boolean) =>
    saved.filter(line => (line.channel === 0) === isOwn).flatMap(line => wordsOf(line, 'en'))
  const remote = wordsOn(false)
  if (remoteClusters < 2 || remote.length === 0 || !systemSamples || systemSamples.length < SAMPLE_RATE)
    return null
  const segments = await models.requestDiarization(systemSamples, remoteClusters)
  if (!segments?.length) return null
  const utterances = mergeMeAndRemoteWords(wordsOn(true), wordsToSegmentUtterances(remote, segments))
  if (replacementGuard(saved, utterances)) {
    console.warn('[Diar] remote split REJECTED as a regression — keeping the saved transcript')
    return null
  }
  const speakers = speakersOf(utterances)
  console.log(
    `[Diar] remote split: ${remoteClusters} clusters, ${speakers.length} speakers, ${utterances.length} lines`,
  )
  return { utterances, speakers }
}
