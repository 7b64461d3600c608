/*
 * Checks which source wins when a recording is processed again, and which speaker each line ends
 * up with. A table of cases runs through one helper that builds a fake transcriber and fake models
 * from a few numbers, so every row describes only what the service, the diarizer and the voices
 * would answer. Two more tests cover the error for oversized recordings and the splitting of
 * remote speakers.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Utterance } from '../../../common/meeting.ts'
import { line, turns } from '../../../tests/support/spoken-lines.ts'
import { AudioTooLargeForProxyError } from '../batch/batch-transcriber.ts'
import { speakersOf } from '../roster.ts'
import { type ReprocessOptions, reprocess } from './reprocess.ts'
import { splitRemotes } from './split-remotes.ts'

// Many cases go through fallbacks that log, so the console is silenced before each test.
beforeEach(() => {
  for (const output of ['log', 'warn', 'error'] as const) vi.spyOn(console, output).mockReturnValue()
})

/** Each sample holds the number of its turn, by which the stand-in model knows whose embedding is asked for. */
const samples = new Float32Array(40 * 16_000).map((_, i) => Math.floor(i / 160_000))
/**
 * Built with the same helper as the lines, so segment n covers the same time as line n: [2, 0, 1]
 * gives the second turn to speaker 0.
 */
const segmentsOf = (speakers: number[]) =>
  turns(...speakers).map(({ start, end, speaker_id }) => ({ start, end, speaker: speaker_id }))

/**
 * An Error as `cloud` makes the service fail, and a missing `local` makes the diarizer return
 * null. Giving `voices` also marks the service's result as needing its chunks merged, so an empty
 * list means merging without any embedding to go by.
 */
interface Case extends Partial<ReprocessOptions> {
  cloud: Utterance[] | Error
  local?: number[]
  voices?: number[][]
}

function run({ cloud, local, voices, ...options }: Case) {
  const transcribe = async () => {
    if (cloud instanceof Error) throw cloud
    return { utterances: cloud, speakers: speakersOf(cloud), needsSpeakerMerge: voices !== undefined }
  }
  const models = {
    diarizeLocally: async () => (local ? segmentsOf(local) : null),
    // The first sample of the slice is its turn number, which picks the vector. A turn without one
    // gives null.
    embedSamples: async (slice: Float32Array) => voices?.[slice[0]!] ?? null,
  }
  const deps = { transcriber: { transcribe }, models, signal: new AbortController().signal }
  return reprocess(deps, samples, { numSpeakers: 0, language: 'en', liveUtterances: [], ...options })
}

const down = new Error('down')
/**
 * All three have length 1. The third has a dot product of 0.68 with the first and 0 with the
 * second, which is enough to join the first in English but not in Japanese.
 */
const voices = [
  [1, 0, 0],
  [0, 1, 0],
  [0.68, 0, Math.sqrt(1 - 0.68 ** 2)],
]

// Each row holds a name, the input, the expected method and the expected speaker of each line in
// order. In the dominance case the service gives one speaker 19 of 20 s, a share of 0.95, which is
// over the 0.88 limit, and the local split into two equal turns brings it down to 0.5.
test.each<[string, Case, string, number[]]>([
  ['nothing to fall back on', { cloud: down }, 'unavailable', []],
  ['no service and no models', { cloud: down, liveUtterances: turns(0, 1000) }, 'live-words', [0, 1000]],
  [
    'too few speakers from the service',
    { cloud: turns(0, 0, 0), local: [2, 0, 1], liveUtterances: turns(0, 1, 2) },
    'sherpa+live',
    [0, 1, 2],
  ],
  [
    'one speaker dominates',
    { cloud: [line(0, 0, 19), line(1, 19, 20)], local: [0, 1], liveUtterances: turns(1, 0) },
    'sherpa+live',
    [0, 1],
  ],
  [
    'segments cover too little',
    { cloud: down, local: [0], liveUtterances: turns(1, 1, 1) },
    'live-words',
    [1],
  ],
  [
    'a rebuild is worse than the live lines',
    { cloud: down, local: [0, 1, 1], liveUtterances: turns(2, 1, 0) },
    'live-words',
    [2, 1, 0],
  ],
  ['chunks share a voice in English', { cloud: turns(0, 1, 100), voices }, 'stt-async', [0, 1, 0]],
  [
    'the same likeness is too little in Japanese',
    { cloud: turns(0, 1, 100), voices, language: 'ja' },
    'stt-async',
    [0, 1, 2],
  ],
  [
    'without voices, who spoke before joins the chunks',
    { cloud: turns(0, 1, 100, 101, 200, 201), voices: [], earlier: turns(7, 5, 7, 5, 5, 7) },
    'stt-async',
    [0, 1, 0, 1, 1, 0],
  ],
  [
    'the chunks also join whom the live text numbered anew after an interruption',
    { cloud: turns(0, 1, 0, 1, 100, 101, 101, 100), voices: [], earlier: turns(0, 1, 2, 3, 2, 3, 5, 4) },
    'stt-async',
    [0, 1, 0, 1, 0, 1, 1, 0],
  ],
  [
    'two voices that were one speaker before stay apart',
    { cloud: turns(0, 1, 100, 101), voices: [], earlier: turns(0, 0, 0, 0) },
    'stt-async',
    [0, 1, 2, 3],
  ],
  [
    'clearly different voices stay apart, whoever they were taken for',
    { cloud: turns(0, 100, 200), voices, earlier: turns(7, 7, 7) },
    'stt-async',
    [0, 1, 0],
  ],
  [
    'the microphone tells who the user is',
    { cloud: turns(0, 1, 2, 1), meRanges: [{ start: 10, end: 20 }] },
    'stt-async',
    [1, 0, 2, 2],
  ],
  [
    'the system lane is separated alone',
    {
      cloud: down,
      local: [1, 1, 0],
      systemSamples: samples,
      liveUtterances: [line(0, 0, 10, 'me', 0), line(1, 10, 30, 'one two')],
    },
    'sherpa+channel',
    [0, 1, 2],
  ],
])('%s', async (_, given, method, ids) => {
  const result = await run(given)
  expect([result.method, result.utterances.map(({ speaker_id }) => speaker_id)]).toEqual([method, ids])
  // The roster must list exactly the speakers that occur in the lines, in ascending order.
  expect(result.speakers.map(({ id }) => id)).toEqual([...new Set(ids)].sort((a, b) => a - b))
})

// Without live lines the local rebuild is 'unavailable', so the service's error is thrown. A
// single live line is enough to return a result instead. The plain Error in the first table row
// gives an empty result, as only coded errors are passed on.
test('a recording too large for the relay is a failure only when nothing else can be built', async () => {
  const cloud = new AudioTooLargeForProxyError(5 * 2 ** 20, 4 * 2 ** 20)
  await expect(run({ cloud })).rejects.toThrow('too large for the online re-process relay (5.0 MB > 4.0 MB')
  expect((await run({ cloud, liveUtterances: turns(0) })).method).toBe('live-words')
})

test('remote speakers are split only when there are several', async () => {
  // The segments change speaker at 20 s, so of the two words spoken from 10 to 30 s the first
  // falls to one cluster and the second to the other.
  const models = { requestDiarization: async () => segmentsOf([0, 0, 1]) }
  const request = {
    utterances: [line(0, 0, 10, 'me', 0), line(1, 10, 30, 'one two')],
    systemSamples: samples,
  }
  // Two speakers leave one besides the user, so there is nothing to split. Three leave two, and
  // the user keeps id 0 ahead of them.
  expect(await splitRemotes(models, { ...request, numSpeakers: 2 })).toBeNull()
  const split = await splitRemotes(models, { ...request, numSpeakers: 3 })
  expect(split?.utterances.map(({ speaker_id, text }) => speaker_id + text)).toEqual(['0me', '1one', '2two'])
})
