/*
 * Turns a recording into lines with named speakers by way of the backend. Each planned chunk is
 * encoded and transcribed, the results are merged per engine, and one engine is chosen, whose
 * lines make up the final transcript; the others only serve as a comparison. The passes that
 * follow feed one another, so their order is fixed. Transcription and the attribute pass must
 * succeed, while the other passes give an empty result when they fail.
 */
import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'
import type { UltraDiarizeResult, UltraOptions, UltraProgress } from '../../../common/speakers/diarization.ts'
import { fieldsOf, isRecord, messageOf, parseJson } from '../../../common/values.ts'
import { LlmReplyError } from '../../ai/llm-gateway.ts'
import { CodedError } from '../../basics/requests.ts'
import { mainText } from '../../texts/main-text.ts'
import {
  type BackendPost,
  type BatchBackend,
  backendPoster,
  recordOf,
  recordsIn,
  retryOnce,
} from '../batch/backend-requests.ts'
import { planChunks, RELAY_KBPS } from '../batch/chunks.ts'
import { encodeMp3 } from '../batch/encode-mp3.ts'
import { choosePrimaryEngine, type EngineResult, findOwnerLane, mergeEngineChunks } from './engines.ts'
import { assignLaneNames, buildUltraResult, joinUnnamedLanes } from './lane-names.ts'

/**
 * Has to match the `begin` calls after the chunks: a recording of 3 chunks has 7 steps. Consensus
 * counts even when skipped.
 */
const PASSES = 4
const RETRY_MS = 1500

type PassRequest = { stage: UltraProgress['key'] } & Record<string, unknown>
type PassResult = Record<string, unknown>

/** Has several engines transcribe a recording, then a language model name the speaker of every line. */
export class UltraDiarizer {
  readonly #deps: BatchBackend

  constructor(deps: BatchBackend) {
    this.#deps = deps
  }

  async run(
    samples: Float32Array,
    { language, inPerson, numSpeakers, roster = [], meRanges = [], earlier = [] }: UltraOptions,
    onProgress: (progress: UltraProgress) => void,
  ): Promise<UltraDiarizeResult> {
    if (samples.length === 0) throw new Error(mainText('ultra.noAudio'))
    const { signal } = this.#deps.account()
    // fails at once when signed out
    await this.#deps.backend.getSupabaseBearer()
    const post = backendPoster(this.#deps, signal)
    const plan = planChunks(samples.length)
    let step = 0
    const begin = (key: UltraProgress['key']) => {
      signal.throwIfAborted()
      onProgress({ step: ++step, total: plan.length + PASSES, key })
    }

    const chunks: EngineResult[][] = []
    // Chunks go in plan order, since `mergeEngineChunks` pairs results and plan by index.
    for (const { sliceStart, sliceEnd } of plan) {
      begin('transcribe')
      const mp3 = await encodeMp3(samples.subarray(sliceStart, sliceEnd), SAMPLE_RATE, RELAY_KBPS, signal)
      // Only the request is repeated; the MP3 is encoded once.
      const reply = await retryOnce(RETRY_MS, signal, () => postChunk(post, mp3))
      chunks.push(recordsIn(reply.engines) as unknown as EngineResult[])
    }
    const engines = mergeEngineChunks(plan, chunks)
    const chosen = choosePrimaryEngine(engines)
    if (!chosen) throw new Error(mainText('ultra.noResult'))
    const primary = chosen.utterances
    const alts = engines.filter(engine => engine !== chosen)
    // Without an owner lane, as in a meeting in person, every line ends up on channel 1.
    const ownerLane = inPerson ? undefined : findOwnerLane(primary, meRanges)
    // Undefined fields vanish in the JSON, so a count of 0 or an empty roster isn't sent.
    const meta = {
      language,
      numSpeakers: numSpeakers || undefined,
      inPerson,
      ownerLane,
      roster: roster.length ? roster : undefined,
    }

    begin('profile')
    const profiles = await pass(post, { stage: 'profile', meta, primary })
    begin('consensus')
    const consensus = alts.length ? await pass(post, { stage: 'consensus', meta, primary, alts }) : {}
    // Also covers the empty result of a skipped or failed pass.
    const consensusFlags = Array.isArray(consensus.flags) ? consensus.flags : []
    begin('attribute')
    const { lanes, turnOverrides, notes } = await passRequired(post, {
      stage: 'attribute',
      meta,
      primary,
      profiles,
      consensusFlags,
    })
    // Provisional names, shown only to the qa pass.
    const guessed = assignLaneNames(primary, { lanes, turnOverrides }, roster)
    begin('qa')
    const labeled = primary.map(({ text, start, end }, i) => ({ name: guessed[i], text, start, end }))
    const { issues, overallConfidence } = await pass(post, { stage: 'qa', meta, labeled })

    // Starts over from the same lanes and overrides, with the issues added. Unnamed lanes get the
    // same numbers as before, so a "Speaker 2" suggested by the qa pass still means the same lane.
    const assigned = assignLaneNames(primary, { lanes, turnOverrides, issues }, roster)
    // Lanes are kept apart between chunks, so only a recording of several needs joining.
    const names = plan.length > 1 ? joinUnnamedLanes(primary, assigned, earlier) : assigned
    return {
      ...buildUltraResult(primary, names, ownerLane, language),
      enginesUsed: engines.length,
      ...(typeof notes === 'string' && { notes }),
      ...(typeof overallConfidence === 'string' && { overallConfidence }),
    }
  }
}

async function postChunk(post: BackendPost, mp3: Uint8Array): Promise<Record<string, unknown>> {
  const response = await post('/api/ultra-diarize?language_hints=en,ja&format=mp3', 'audio/mpeg', mp3)
  return recordOf(response, 'Ultra transcription failed')
}

/** For the passes that only refine: the run goes on without them. */
function pass(post: BackendPost, request: PassRequest): Promise<PassResult> {
  return passRequired(post, request).catch(error => {
    console.warn(`[Ultra] ${request.stage} pass degraded:`, messageOf(error))
    return {}
  })
}

async function passRequired(post: BackendPost, request: PassRequest): Promise<PassResult> {
  const response = await post('/api/ultra-diarize/attribute', 'application/json', JSON.stringify(request))
  // Comes before `recordOf`, so that a refusal keeps the code worked out from the model's reply.
  if (!response.ok) throw await refusedPass(response)
  const { result } = await recordOf(response, 'Attribution pass failed')
  return fieldsOf(result)
}

async function refusedPass(response: Response): Promise<CodedError> {
  const { status, headers, statusText } = response
  // A body can be read only once, and both the parsing and the error class need the text.
  const text = await response.text()
  const body = parseJson(text)
  const reason = isRecord(body) && typeof body.error === 'string' ? body.error : statusText
  // the backend asks the language model, and hands on its refusals
  const { code } = new LlmReplyError(status, headers.get('X-Tavrine-Limit'), text)
  return new CodedError(code, `Attribution pass failed (${status}): ${reason}`)
}
