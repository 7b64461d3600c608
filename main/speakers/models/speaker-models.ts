/*
 * Gets voice embeddings and speaker segments from the two local models and prepares the audio for
 * them. `SpeakerModels` checks the audio and the model files before a request, then checks or
 * tidies the reply. The functions below it pick a speaker's longest line, cut its samples out of
 * the recording and add the embedding to the speaker. A null from a model is passed on, or leaves
 * a speaker as it was.
 */
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { MeetingSpeaker, StoredLine } from '../../../common/meeting.ts'
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { TimeSpan, Transcription } from '../../../common/speakers/diarization.ts'
import { foldMinorSpeakers } from '../segments/fold-minor-speakers.ts'
import { distinctSpeakers, type SpeakerSegment, sortedByStart } from '../segments/segment.ts'
import { ModelWorker } from './model-worker.ts'

const SHORTEST_SLICE_SEC = 0.5
const LONGEST_SLICE_SEC = 60

/** What separating and recognising speakers needs of the models. Null means that they couldn't tell. */
export type VoiceModels = Pick<SpeakerModels, 'embedSamples' | 'diarizeLocally'>

/** The two local speaker models, each in a worker process. Audio is mono at 16 kHz. Nothing here throws. */
export class SpeakerModels {
  readonly #embeddingPath: string
  readonly #segmentationPath: string
  readonly #embedding: ModelWorker<{ embedding?: number[] | null }>
  readonly #diarization: ModelWorker<{ segments?: SpeakerSegment[] }>

  constructor(modelFolder: string, workerFolder: string) {
    this.#embeddingPath = join(modelFolder, 'embedding.onnx')
    this.#segmentationPath = join(modelFolder, 'segmentation.onnx')
    // Each worker has its own queue, so an embedding with its limit of 15 s needn't wait behind a
    // diarization that may take 15 minutes.
    this.#embedding = new ModelWorker({
      tag: '[EmbeddingWorker]',
      program: join(workerFolder, 'embedding-worker.mjs'),
      timeoutMs: 15_000,
      staging: { prefix: 'tavrine-embed-', file: 'slice.f32' },
    })
    this.#diarization = new ModelWorker({
      tag: '[DiarWorker]',
      program: join(workerFolder, 'diarize-worker.mjs'),
      timeoutMs: 900_000,
      staging: { prefix: 'tavrine-diar-', file: 'audio.f32' },
    })
  }

  /**
   * Looks at the disk each time, so a model that is installed while the application runs is used
   * from the next call.
   */
  canEmbed(): boolean {
    return existsSync(this.#embeddingPath)
  }

  async embedSamples(samples: Float32Array): Promise<number[] | null> {
    if (samples.length < SHORTEST_SLICE_SEC * SAMPLE_RATE || !this.canEmbed()) return null
    const reply = await this.#embedding.request(samples.subarray(0, LONGEST_SLICE_SEC * SAMPLE_RATE), {
      sampleRate: SAMPLE_RATE,
      modelPath: this.#embeddingPath,
      sherpaModulePath: sherpaModulePath(),
    })
    // An empty vector or one with NaN or an infinite number counts as no answer, since it would
    // spoil any similarity computed from it.
    return reply?.embedding?.length && reply.embedding.every(Number.isFinite) ? reply.embedding : null
  }

  /** With 0 speakers the model chooses how many there are. */
  async requestDiarization(samples: Float32Array, numSpeakers: number): Promise<SpeakerSegment[] | null> {
    if (samples.length === 0 || ![this.#embeddingPath, this.#segmentationPath].every(existsSync)) return null
    const reply = await this.#diarization.request(samples, {
      numSpeakers: Math.max(0, Math.floor(numSpeakers)),
      segmentationPath: this.#segmentationPath,
      embeddingPath: this.#embeddingPath,
      sherpaModulePath: sherpaModulePath(),
    })
    return reply?.segments ?? null
  }

  /** Sorted by start. Where the model chose the count, speakers with hardly any talk time are folded away. */
  async diarizeLocally(samples: Float32Array, numSpeakers: number): Promise<SpeakerSegment[] | null> {
    const began = Date.now()
    const found = await this.requestDiarization(samples, numSpeakers)
    if (!found) return null
    // A requested count is left alone, as folding could lower it. A count of 0.5 folds too,
    // because the request rounds it down to 0.
    const segments = numSpeakers >= 1 ? sortedByStart(found) : foldMinorSpeakers(sortedByStart(found))
    console.log(
      `[Diar] sherpa-onnx diarized ${Math.round(samples.length / SAMPLE_RATE)} s: ${distinctSpeakers(segments)} speakers ` +
        `(${distinctSpeakers(found)} before folding), ${segments.length} segments, ${Date.now() - began} ms`,
    )
    return segments
  }

  async stop(): Promise<void> {
    await Promise.all([this.#embedding.stop(), this.#diarization.stop()])
  }
}

function sherpaModulePath(): string {
  return createRequire(import.meta.url).resolve('sherpa-onnx-node')
}

/**
 * A view on the same memory, not a copy. Rounding outward keeps partly covered samples: 0.5 to
 * 1.25 s is 8,000 to 20,000 at 16 kHz. Negative indexes become 0, as `subarray` would count them
 * from the end.
 */
export function samplesOf(samples: Float32Array, { start, end }: TimeSpan): Float32Array {
  const at = (index: number) => Math.max(0, index)
  return samples.subarray(at(Math.floor(start * SAMPLE_RATE)), at(Math.ceil(end * SAMPLE_RATE)))
}

/**
 * Sorts the new array from `filter`, so the caller's order stays; lines of equal length keep
 * theirs.
 */
export function longestLinesOf(lines: readonly StoredLine[], speakerId: number): StoredLine[] {
  return lines
    .filter(line => line.speaker_id === speakerId)
    .sort((a, b) => b.end - b.start - (a.end - a.start))
}

/** The embedding of the speaker's longest line. */
export async function embedSpeaker(
  models: VoiceModels,
  samples: Float32Array,
  lines: readonly StoredLine[],
  speakerId: number,
): Promise<number[] | null> {
  const [longest] = longestLinesOf(lines, speakerId)
  return longest ? models.embedSamples(samplesOf(samples, longest)) : null
}

export async function withEmbeddings(
  models: VoiceModels,
  samples: Float32Array,
  { utterances, speakers }: Transcription,
): Promise<MeetingSpeaker[]> {
  const embedded: MeetingSpeaker[] = []
  // One speaker at a time, in the given order. A speaker without an embedding stays in the list as
  // it was.
  for (const speaker of speakers) {
    const embedding = await embedSpeaker(models, samples, utterances, speaker.id)
    embedded.push(embedding ? { ...speaker, embedding } : speaker)
  }
  return embedded
}
