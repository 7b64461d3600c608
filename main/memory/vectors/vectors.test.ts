/*
 * Covers the way from a text to a search hit. The first tests check quantizing, TopK and batching
 * on plain values; the later ones open a memory and go through the vector cache, the embedding
 * jobs and the search. Those that embed use a service that records each text it is sent and whose
 * model name can be changed midway.
 */
import { expect, test } from 'vitest'
import { openTestMemory } from '../../../tests/support/memory.ts'
import { searchDetailed } from '../search/search.ts'
import { memoryStatus } from '../service/status.ts'
import { runEmbed } from './embed-jobs.ts'
import { embeddingBatches } from './embedding-inputs.ts'
import { int8Cosine, quantizeVector } from './quantize.ts'
import { TopK } from './top-k.ts'
import { vectorSearch } from './vector-search.ts'
import { upsertVector } from './vector-store.ts'

test('a vector is stored as bytes of its unit vector', () => {
  expect([...quantizeVector([3, 4]).data]).toEqual([95, 127])
  // With no largest component to scale by, the scale falls back to 1 / 127.
  expect(quantizeVector([0, 0]).scale).toBe(1 / 127)
  expect(int8Cosine(quantizeVector([0, 0]), quantizeVector([1, 2]))).toBe(0)
})

test('the best of many are kept', () => {
  // 137 and 500 share no factor, so each score from 0 to 499 occurs once, in mixed order. That
  // many entries also force TopK to cut its list repeatedly.
  const scores = Array.from({ length: 500 }, (_, i) => (i * 137) % 500)
  const best = new TopK<{ score: number }>(7)
  for (const score of scores) best.push({ score })
  expect(best.sorted().map(({ score }) => score)).toEqual([499, 498, 497, 496, 495, 494, 493])
})

test('batches are limited by count and by characters', () => {
  const sizes = (count: number, length: number) =>
    embeddingBatches([' ', ...Array(count).fill('x'.repeat(length))], text => text).map(
      ({ inputs }) => inputs.length,
    )
  expect(sizes(100, 10)).toEqual([96, 4])
  // Each text is cut to 8,000 characters. 37 of them make 296,000, and one more would pass the
  // limit of 300,000.
  expect(sizes(40, 10_000)).toEqual([37, 3])
})

test('the cache sees a vector that was replaced in the same millisecond', async () => {
  const { db } = await openTestMemory()
  const put = (i: number, vec: number[]) =>
    upsertVector(db, {
      ownerType: 'segment',
      ownerId: `${i}`,
      meetingId: 'm',
      model: 'a',
      vec,
      textHash: '',
    })
  const nearest = async () =>
    (await vectorSearch(db, quantizeVector([1, 0]), { ownerType: 'segment', model: 'a', k: 1 }))[0]!.ownerId
  // 600 rows need two pages. As text, "99" sorts after all the other ids, so it is found only if
  // the second page is read.
  for (let i = 0; i < 600; i++) put(i, [i === 99 ? 1 : 0, 1])
  expect(await nearest()).toBe('99')
  // The row count stays the same and the time may too, so the stamp alone could miss this. Owner 7
  // now scores 1 against about 0.71 for owner 99.
  put(7, [1, 0])
  expect(await nearest()).toBe('7')
})

async function embedding() {
  const service = { model: 'a', sent: [] as string[] }
  const embed = async (texts: string[]) => {
    service.sent.push(...texts)
    return { model: service.model, dims: 2, vectors: texts.map(() => Float32Array.of(1, 0)) }
  }
  return { ...(await openTestMemory({ llm: { embed } })), service }
}

test('nothing of an excluded meeting is sent', async () => {
  const { ctx, service, saveMeeting, runJobs } = await embedding()
  await ctx.identity.applyOps([{ op: 'setMeetingExcludedFromVault', meetingId: 'secret', excluded: true }])
  saveMeeting({ id: 'secret', lines: [['Me', 'My salary']] })
  saveMeeting({ id: 'open', lines: [['Me', 'The weather']] })
  await runJobs()
  // Called directly as well, to show that the job itself refuses and doesn't rely on never being
  // queued.
  await runEmbed(ctx, 'secret')
  expect(service.sent.join()).toContain('weather')
  expect(service.sent.join()).not.toContain('salary')
  // A meeting left out on purpose must not make the index look unfinished.
  expect(memoryStatus(ctx).semantic).toBe('ready')
})

test('only what changed is embedded again, never the placeholder; a new model replaces every vector', async () => {
  const { ctx, db, library, service, saveMeeting, runJobs } = await embedding()
  saveMeeting({ id: 'one', lines: [['Me', 'The weather']] })
  await runJobs()
  service.sent.length = 0
  // With only a placeholder, the opening lines go on standing in for the summary. Their hash is
  // unchanged, so nothing is sent.
  library.get('one')!.summary = '# Meeting Summary\n\n_Generating summary..._\n'
  await runEmbed(ctx, 'one')
  expect(service.sent).toEqual([])

  saveMeeting({ id: 'two', lines: [['Me', 'The harbour']] })
  await runJobs()
  const models = () => db.all('SELECT DISTINCT model, meeting_id FROM vectors ORDER BY meeting_id')
  service.model = 'b'
  // a question is the first to notice
  expect((await searchDetailed(ctx, { query: 'harbour' })).coverage.semantic).toBe('partial')
  // Neither meeting has changed, so only the work queued by the switch of model can fill the table
  // again.
  await runJobs()
  await runJobs()
  expect(models()).toEqual([
    { model: 'b', meeting_id: 'one' },
    { model: 'b', meeting_id: 'two' },
  ])
  expect((await searchDetailed(ctx, { query: 'harbour' })).coverage.semantic).toBe('complete')

  // This time no question is asked first: embedding the new meeting is what meets the new model.
  service.model = 'c'
  saveMeeting({ id: 'three', lines: [['Me', 'The lighthouse']] })
  await runJobs()
  await runJobs()
  // One row for each meeting, in order of id, means that no vector of an earlier model is left.
  expect(models()).toEqual(['one', 'three', 'two'].map(meeting_id => ({ model: 'c', meeting_id })))
})
