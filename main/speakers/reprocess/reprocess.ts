/*
 * Works out again who spoke in a recording and settles which of several results to keep. A result
 * from the speech service passes through recovered, which may swap it for a local rebuild; without
 * one, rebuildSpeakers is asked directly. The winner must then hold up against the live lines in
 * unlessRegression, and only after that does withEmbeddings complete its speakers. An aborted
 * signal makes the run throw instead of returning a result.
 */
import type { StoredLine, Utterance } from '../../../common/meeting.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { DiarizationResult, Transcription } from '../../../common/speakers/diarization.ts'
import { logError } from '../../basics/error-log.ts'
import { CodedError } from '../../basics/requests.ts'
import {
  distinctSpeakerCount,
  dominantSpeakerShare,
  replacementGuard,
} from '../../library/replacement-guard.ts'
import type { BatchTranscriber, ImportUsage } from '../batch/batch-transcriber.ts'
import { attributeChannels } from '../channels/attribute-channels.ts'
import { mergeCrossChunkSpeakers } from '../lines/merge-chunk-speakers.ts'
import { matchThreshold } from '../match-thresholds.ts'
import { type VoiceModels, withEmbeddings } from '../models/speaker-models.ts'
import { speakersOf } from '../roster.ts'
import { type RebuildOptions, rebuildSpeakers } from './rebuild.ts'

/** One speaker with more of the talk time than this has probably swallowed the others. */
const DEGENERATE_SHARE = 0.88
/**
 * How far the top share must fall for a rebuild to win without finding more speakers: from 0.95 it
 * has to get below 0.85.
 */
const BETTER_BY = 0.1

interface ReprocessDeps {
  transcriber: Pick<BatchTranscriber, 'transcribe'>
  models: VoiceModels
  /** The account's. */
  signal: AbortSignal
}

/**
 * The live lines serve twice: they supply the words for a local rebuild, and they are the standard
 * the final result is held to.
 */
export interface ReprocessOptions extends RebuildOptions {
  imported?: { locale: string } | null
  /** What the result is to replace. Only who spoke when counts: the words are heard anew. */
  earlier?: StoredLine[] | null
}

/** The speech service first, the local models when it fails or finds too few; never worse than the live lines. */
export async function reprocess(
  deps: ReprocessDeps,
  samples: Float32Array,
  options: ReprocessOptions,
): Promise<DiarizationResult> {
  const { models, signal } = deps
  let failure: unknown
  // A failed service leaves the candidate undefined, which is handled like its null. The abort
  // check comes first, so that a cancelled run throws here and doesn't start on the local models.
  const candidate = await cloudPass(deps, samples, options).catch(error => {
    signal.throwIfAborted()
    logError('diarize', 'stt-async failed — falling back to local diarizer', error)
    failure = error
  })
  const found = candidate
    ? await recovered({ ...candidate, method: 'stt-async' }, models, samples, options)
    : await rebuildSpeakers(models, samples, options)
  // The service's error reaches the caller only if it is a CodedError and the rebuild had no words
  // to work with. Otherwise it has been logged and the fallback stands.
  if (failure instanceof CodedError && found.method === 'unavailable') throw failure
  const result = unlessRegression(found, options.liveUtterances)
  // The guard may have put the live lines back, so the speakers are completed only now, for the
  // lines that are really returned.
  const speakers = await withEmbeddings(models, samples, result)
  // The signal may have fired during the awaits above, and a late result must not be delivered.
  signal.throwIfAborted()
  return { ...result, speakers }
}

async function cloudPass(
  { transcriber, models }: ReprocessDeps,
  samples: Float32Array,
  options: ReprocessOptions,
): Promise<Transcription | null> {
  const { language, meRanges } = options
  // Without ranges for the user's own voice, the recording is treated as people in one room, and
  // no speaker is marked as the user.
  const inPerson = !meRanges?.length
  const batch = await transcriber.transcribe(samples, {
    language,
    inPerson,
    import: importUsage(samples, options),
  })
  if (!batch) return null
  let result: Transcription<Utterance> = { utterances: batch.utterances, speakers: batch.speakers }
  if (batch.needsSpeakerMerge) {
    const speakers = await withEmbeddings(models, samples, batch)
    const threshold = matchThreshold('merge-cross-chunk', language)
    // What is about to be replaced helps to join speakers across chunks; the live lines do so when
    // nothing earlier is given.
    const earlier = options.earlier ?? options.liveUtterances
    result = mergeCrossChunkSpeakers({ ...result, speakers }, threshold, earlier)
  }
  if (inPerson) return result
  // This has to follow the merge, as until then one person may have a different id in each chunk.
  const utterances = attributeChannels(result.utterances, options)
  return { utterances, speakers: speakersOf(utterances, { zeroIsUser: true }) }
}

function importUsage(
  samples: Float32Array,
  { imported, liveUtterances }: ReprocessOptions,
): ImportUsage | undefined {
  // Usage is reported only for an imported file that has no live lines.
  if (!imported || liveUtterances.length > 0) return
  // Lengths are rounded up, so 90.2 s counts as 91 and even an empty recording as 1. Locales other
  // than 'ja' count as 'en'.
  return {
    fileSec: Math.max(1, Math.ceil(samples.length / SAMPLE_RATE)),
    locale: imported.locale === 'ja' ? 'ja' : 'en',
  }
}

/** Tries the local models on a candidate that tells fewer voices apart than the live transcript did. */
async function recovered(
  candidate: DiarizationResult,
  models: VoiceModels,
  samples: Float32Array,
  options: RebuildOptions,
): Promise<DiarizationResult> {
  const { language, liveUtterances } = options
  const live = distinctSpeakerCount(liveUtterances)
  const [count, share] = [
    distinctSpeakerCount(candidate.utterances),
    dominantSpeakerShare(candidate.utterances),
  ]
  const isUnderDetected = count < live
  // With fewer than two live speakers there is nothing to recover. Otherwise either sign is
  // enough: fewer speakers than live, or one with more than 0.88 of the talk.
  if (live < 2 || !(isUnderDetected || share > DEGENERATE_SHARE)) return candidate
  try {
    // with all speakers found and one dominating, the lanes are what misled
    const evidence = isUnderDetected ? options : { language, liveUtterances }
    const rebuilt = await rebuildSpeakers(models, samples, { ...evidence, numSpeakers: live })
    const lines = rebuilt.utterances
    console.log(
      `[Diar] recovery (${rebuilt.method}): ${describe(candidate.utterances)} -> ${describe(lines)}`,
    )
    // One gain is enough. More speakers win even if the top share stays high, and a clearly lower
    // share wins even with the same count.
    const isBetter = distinctSpeakerCount(lines) > count || dominantSpeakerShare(lines) < share - BETTER_BY
    return isBetter ? rebuilt : candidate
  } catch (error) {
    // Recovery is an extra, so its failure leaves the service's result in place.
    logError('diarize', 'degenerate/under-detect recovery failed', error)
    return candidate
  }
}

/**
 * A truthy answer from replacementGuard means the result must not replace the live lines, which
 * are then returned unchanged.
 */
function unlessRegression(result: DiarizationResult, live: StoredLine[]): DiarizationResult {
  if (!replacementGuard(live, result.utterances)) return result
  console.warn(`[Diar] rebuild REJECTED as a regression: ${describe(live)} -> ${describe(result.utterances)}`)
  return { utterances: live, speakers: speakersOf(live), method: 'live-words' }
}

function describe(lines: StoredLine[]): string {
  return `${distinctSpeakerCount(lines)} speakers, top share ${dominantSpeakerShare(lines).toFixed(2)}`
}
