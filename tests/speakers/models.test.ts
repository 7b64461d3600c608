/*
 * Runs the speaker models in their worker processes on tiny model files and synthetic
 * conversations, and checks embeddings, the splitting of speech by voice, and recovery from bad
 * files and failing workers. Every test gets its own folder, which holds the models and also
 * serves as the temporary folder, so leftovers can be found at the end.
 */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cosineSimilarity } from '../../common/speakers/speaker-continuity.ts'
import { ModelWorker } from '../../main/speakers/models/model-worker.ts'
import { SpeakerModels } from '../../main/speakers/models/speaker-models.ts'
import { rebuildSpeakers } from '../../main/speakers/reprocess/rebuild.ts'
import { root } from '../support/launch.ts'
import { conversation, SPOKEN_SEC, TURN_SEC, writeTinyModels } from '../support/tiny-models.ts'

let folder: string
let models: SpeakerModels
beforeEach(() => {
  folder = writeTinyModels(mkdtempSync(join(tmpdir(), 'tavrine-models-')))
  mkdirSync(join(folder, 'temp'))
  // Staged files go here instead of into the system's shared folder, where other programs would
  // disturb the check for leftovers.
  vi.stubEnv('TMPDIR', join(folder, 'temp'))
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'log').mockReturnValue()
  models = new SpeakerModels(folder, join(root, 'resources', 'workers'))
})
afterEach(async () => {
  // The workers stop first; after that no staged file may be left, whatever the test did to them.
  await models.stop()
  expect(readdirSync(join(folder, 'temp'))).toEqual([])
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test('embeddings are alike for one voice, and need half a second', async () => {
  // The second sample is the same voice from a later point on. The last has 7999 samples, one less
  // than half a second at 16,000 a second.
  const [first, again, other, short] = await Promise.all(
    [conversation([0]), conversation([0]).subarray(9000), conversation([2]), new Float32Array(7999)].map(
      samples => models.embedSamples(samples),
    ),
  )
  expect(cosineSimilarity(first!, again!)).toBeGreaterThan(0.95)
  expect(cosineSimilarity(first!, other!)).toBeLessThan(0.5)
  expect(short).toBeNull()
})

test('live words that all had one speaker get the voices that the models hear', async () => {
  const voices = [0, 2, 0, 2, 2, 0]
  const liveUtterances = voices.map((_, i) => ({
    speaker_id: 0,
    text: `turn${i}`,
    start: i * TURN_SEC,
    end: i * TURN_SEC + SPOKEN_SEC,
  }))
  const result = await rebuildSpeakers(models, conversation(voices), {
    numSpeakers: 0,
    language: 'en',
    liveUtterances,
  })
  expect(result.method).toBe('sherpa+live')
  // Speakers are numbered in the order in which they are first heard, so voice 2 becomes 1. Turns
  // 3 and 4 have the same voice and are joined into one line.
  expect(result.utterances.map(line => `${line.speaker_id}: ${line.text}`)).toEqual([
    '0: turn0',
    '1: turn1',
    '0: turn2',
    '1: turn3 turn4',
    '0: turn5',
  ])
  // the same worker, now with a given count
  const three = await models.diarizeLocally(conversation([0, 1, 2, 0]), 3)
  // The labels themselves may be any, so each is compared with the first: voices 0, 1, 2, 0 give
  // true, false, false, true.
  expect(three?.map(({ speaker }) => speaker === three[0]?.speaker)).toEqual([true, false, false, true])
  // Silence gives an empty list; null is kept for models that can't be used.
  expect(await models.diarizeLocally(new Float32Array(48_000), 0)).toEqual([])
})

test.each<[string, (file: string) => void]>([
  ['missing', file => rmSync(file)],
  ['damaged', file => writeFileSync(file, 'no model')],
  ['the other model', file => copyFileSync(join(folder, 'segmentation.onnx'), file)],
])('a model file that is %s gives nothing, and works again once it is right', async (_, spoil) => {
  // Only the embedding model is spoiled, yet splitting by speaker must give null too, as it needs
  // both.
  spoil(join(folder, 'embedding.onnx'))
  expect(await models.embedSamples(conversation([0]))).toBeNull()
  expect(await models.diarizeLocally(conversation([0]), 0)).toBeNull()
  // The same `SpeakerModels` goes on being used, so a failure must not be remembered once the
  // files are right.
  writeTinyModels(folder)
  expect(await models.embedSamples(conversation([0]))).toHaveLength(80)
})

test('a worker that dies or hangs costs only its own request', async () => {
  const program = join(folder, 'worker.mjs')
  // Echoes each order. The endless loop also blocks the worker's own event loop, so it can't
  // answer a message any more and has to be killed.
  writeFileSync(
    program,
    `process.on('message', ({ id, order }) => {
      if (order === 'die') process.exit(3)
      while (order === 'hang');
      process.send({ id, order })
    })`,
  )
  const worker = new ModelWorker<{ order: string }>({
    tag: '',
    program,
    timeoutMs: 4000,
    staging: { prefix: 'a-', file: 'a' },
  })
  // All four are sent at once, with a good order behind each bad one, to show that waiting
  // requests survive the loss of the worker.
  const orders = ['die', 'one', 'hang', 'two']
  const replies = await Promise.all(orders.map(order => worker.request(new Float32Array(4), { order })))
  expect(replies.map(reply => reply?.order)).toEqual([undefined, 'one', undefined, 'two'])
  await worker.stop()
})
