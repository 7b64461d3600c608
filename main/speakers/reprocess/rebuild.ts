/*
 * Keeps the words of a live transcript and works out anew who spoke them, with a local diarizer.
 * rebuildSpeakers settles the speaker count, then tries the system lane alone and after it the
 * mixed audio. An attempt without a usable answer returns null, which hands over to the next, and
 * the last resort groups the words by the speakers they already had. The method in the result
 * tells which way was taken.
 */
import type { StoredLine, TranscriptWord, Utterance } from '../../../common/meeting.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { DiarizationResult, TimeSpan } from '../../../common/speakers/diarization.ts'
import { distinctSpeakerCount } from '../../library/replacement-guard.ts'
import { attributeChannels } from '../channels/attribute-channels.ts'
import { type LaneEvidence, sideOf } from '../channels/sides.ts'
import { autoSpeakerCount, LONGEST_ANALYSED_SAMPLES } from '../counting/speaker-count.ts'
import {
  mergeMeAndRemoteWords,
  wordsOf,
  wordsOrWholeLine,
  wordsToSegmentUtterances,
  wordsToUtterances,
} from '../lines/word-groups.ts'
import type { VoiceModels } from '../models/speaker-models.ts'
import { speakersOf, speakersUpToMax } from '../roster.ts'
import { cleanSegments } from '../segments/clean-segments.ts'
import { distinctSpeakers, duration, overlap, type SpeakerSegment } from '../segments/segment.ts'

/**
 * Words from 0 to 30 s with segments from 0 to 10 s give a coverage of 0.33, so that rebuild is
 * dropped.
 */
const MIN_COVERAGE = 0.5

export interface RebuildOptions extends LaneEvidence {
  numSpeakers: number
  language: string
  liveUtterances: StoredLine[]
  systemSamples?: Float32Array | null
}

/** Keeps the live words and gives them speakers with the local models; without those, the live speakers stay. */
export async function rebuildSpeakers(
  models: VoiceModels,
  samples: Float32Array,
  options: RebuildOptions,
): Promise<DiarizationResult> {
  const words = options.liveUtterances.flatMap(line => wordsOrWholeLine(line, options.language))
  // reprocess takes 'unavailable' as the sign that nothing could be built, and may then throw the
  // service's own error.
  if (words.length === 0) return { utterances: [], speakers: [], method: 'unavailable' }
  const counted = { ...options, numSpeakers: await autoSpeakerCount(models, samples, options) }
  const rebuilt =
    (await rebuildPerChannel(models, counted)) ?? (await rebuildMixed(models, samples, words, counted))
  if (rebuilt) return rebuilt
  const utterances = wordsToUtterances(words)
  return { utterances, speakers: speakersOf(utterances), method: 'live-words' }
}

/** The user's words are known from the lanes, so only the others need separating, on the system's lane alone. */
async function rebuildPerChannel(
  models: VoiceModels,
  options: RebuildOptions,
): Promise<DiarizationResult | null> {
  const { systemSamples, liveUtterances, language, numSpeakers } = options
  // Less than a second of system audio is treated like none, and the mixed recording is tried
  // instead.
  if (!systemSamples || systemSamples.length < SAMPLE_RATE) return null
  // The answer of sideOf is the index into this pair: 0 for the user, 1 for the others.
  const sides: [own: TranscriptWord[], remote: TranscriptWord[]] = [[], []]
  for (const line of liveUtterances) {
    for (const word of wordsOf(line, language)) sides[sideOf(word, line.channel, options)].push(word)
  }
  const [own, remote] = sides
  let remoteLines: Utterance[] = []
  if (remote.length > 0) {
    // The count includes the user, who isn't separated here: 3 speakers ask for 2 clusters. A
    // count of 0 stays 0 instead of becoming -1.
    const segments = await models.diarizeLocally(systemSamples, Math.max(0, numSpeakers - 1))
    if (!segments?.length) return null
    remoteLines = wordsToSegmentUtterances(remote, segments)
  }
  const utterances = mergeMeAndRemoteWords(own, remoteLines)
  if (utterances.length === 0) return null
  console.log(
    `[Diar] per channel: ${own.length} own and ${remote.length} remote words, ${utterances.length} lines`,
  )
  return { utterances, speakers: speakersUpToMax(utterances), method: 'sherpa+channel' }
}

async function rebuildMixed(
  models: VoiceModels,
  samples: Float32Array,
  words: TranscriptWord[],
  options: RebuildOptions,
): Promise<DiarizationResult | null> {
  const hasLanes = Boolean(options.meRanges?.length)
  // With the user's ranges known, the segments are used as they come and attributeChannels works
  // on the lines afterwards. Cleanup runs only without those ranges.
  const segments = await (hasLanes
    ? models.diarizeLocally(samples, options.numSpeakers)
    : diarizeWithCleanup(models, samples, options.numSpeakers))
  if (!segments?.length) return null
  const lines = wordsToSegmentUtterances(words, segments)
  const coverage = segmentCoverage(words, segments)
  const [live, rebuilt] = [distinctSpeakers(words), distinctSpeakerCount(lines)]
  // Two or more speakers were expected and the live words had as many, yet the rebuild found fewer
  // than two, so the live speakers tell more.
  const isCollapsedRebuild = options.numSpeakers >= 2 && live >= 2 && rebuilt < 2
  if (coverage < MIN_COVERAGE || isCollapsedRebuild) {
    console.warn(
      `[Diar] sherpa rebuild REJECTED (coverage ${coverage.toFixed(2)}, ${live} -> ${rebuilt} speakers), using live-word fallback`,
    )
    return null
  }
  const utterances = hasLanes ? attributeChannels(lines, options) : lines
  return { utterances, speakers: speakersUpToMax(utterances), method: 'sherpa+live' }
}

async function diarizeWithCleanup(
  models: VoiceModels,
  samples: Float32Array,
  numSpeakers: number,
): Promise<SpeakerSegment[] | null> {
  const segments = await models.diarizeLocally(samples, numSpeakers)
  // Cleaning reads through all the samples, so recordings over the limit keep their raw segments.
  // Null and an empty list pass through for the caller to refuse.
  return segments?.length && samples.length <= LONGEST_ANALYSED_SAMPLES
    ? cleanSegments(samples, segments)
    : segments
}

/** How much of the time from the first to the last word the segments reach over. */
function segmentCoverage(words: TimeSpan[], segments: TimeSpan[]): number {
  // This reduce has no initial value and would throw on an empty list. The callers rule that out:
  // rebuildSpeakers returns early without words, rebuildMixed without segments.
  const extent = (spans: TimeSpan[]) =>
    spans.reduce((all, { start, end }) => ({
      start: Math.min(all.start, start),
      end: Math.max(all.end, end),
    }))
  const spoken = extent(words)
  // Words that all sit at one instant give 0 / 0, and the NaN becomes 0, which rejects the
  // rebuild.
  return overlap(spoken, extent(segments)) / duration(spoken) || 0
}
