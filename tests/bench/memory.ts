/*
 * Measures the memory at 1,000 meetings of an hour: how long indexing holds the main loop, how a
 * search compares with its bare parts, and how long opening takes. `fill` builds a database file,
 * indexes every meeting under a delay monitor and then embeds them. The measures share that one
 * memory, so whichever runs first pays for the filling, outside its own timing.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { ftsOrQuery } from '../../common/search/full-text.ts'
import { embed } from '../../local-services/language-model/embeddings.ts'
import { setMeta } from '../../main/memory/db/meta.ts'
import { openMemoryDb } from '../../main/memory/db/open.ts'
import { yieldToEventLoop } from '../../main/memory/db/time-slices.ts'
import { runIndex } from '../../main/memory/jobs/run-index.ts'
import { search } from '../../main/memory/search/search.ts'
import { runEmbed } from '../../main/memory/vectors/embed-jobs.ts'
import { int8Cosine, quantizeVector } from '../../main/memory/vectors/quantize.ts'
import { loadVectorCache } from '../../main/memory/vectors/vector-store.ts'
import { generatedLibrary, PEOPLE, word } from '../support/generated-meetings.ts'
import { openTestMemory } from '../support/memory.ts'
import { type Measure, middle, milliseconds } from './measure.ts'

const MEETINGS = 1_000
const MAX_PAUSE_MS = 50
const MODEL = 'bench'

/** A memory of 1,000 meetings of an hour, and the longest that indexing them held the main loop. */
async function fill() {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-bench-'))
  // The folder is still needed after `fill` returns, as the last measure opens the file again, so
  // it is removed only when the process exits.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'memory.sqlite')
  const meetings = generatedLibrary(MEETINGS, 60)
  const { ctx } = await openTestMemory({
    db: openMemoryDb(path),
    meetings,
    llm: {
      // The vectors are computed in this process by the local `embed`, so no model service takes
      // part. The model's name must be the one that `loadVectorCache` asks for later.
      embed: async texts => ({
        model: MODEL,
        dims: 256,
        vectors: texts.map(text => Float32Array.from(embed(text))),
      }),
    },
  })
  await ctx.identity.applyOps(PEOPLE.map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  const entries = await meetings.list()
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  const indexingMs = await milliseconds(async () => {
    // Giving way before each meeting keeps the work on several meetings from adding up to one long
    // pause. What the monitor finds is then the stretch that `runIndex` itself holds the loop.
    for (const { id } of entries) {
      await yieldToEventLoop()
      await runIndex(ctx, { meetingId: id })
    }
  })
  // The monitor stops before the embedding, which runs here on the main loop and would be counted
  // as a pause of the indexing.
  delays.disable()
  for (const { id } of entries) await runEmbed(ctx, id)
  // The monitor counts in nanoseconds, so 30,000,000 becomes 30 ms.
  return { ctx, path, meetings, indexingMs, longestPauseMs: delays.max / 1e6 }
}

/**
 * Keeping the promise lets measures that overlap wait for the same filling.
 */
let filled: ReturnType<typeof fill> | undefined
function memory() {
  filled ??= fill()
  return filled
}

export const measures: Measure[] = [
  {
    name: 'longest pause of the main loop while 1,000 meetings are indexed, to 50 ms',
    limit: 1,
    async run() {
      const { longestPauseMs, indexingMs } = await memory()
      return {
        ratio: longestPauseMs / MAX_PAUSE_MS,
        detail: `${longestPauseMs.toFixed(0)} ms; ${(indexingMs / 1000).toFixed(0)} s for all`,
      }
    },
  },
  {
    name: 'a search in 1,000 meetings, to its bare full-text query and vector scan',
    limit: 5,
    async run() {
      const { ctx } = await memory()
      // The vectors are loaded ahead of the timing, so the bare scan is charged only for comparing
      // them.
      const vectors = await loadVectorCache(ctx.db, 'segment', MODEL)
      const [whole, bare]: [number[], number[]] = [[], []]
      for (let i = 0; i < 21; i++) {
        // The three steps differ so that each round asks for other words: round 0 takes words 40,
        // 300 and 1,500, round 20 takes 60, 440 and 2,120.
        const topic = [word(40 + i), word(300 + 7 * i), word(1_500 + 31 * i)].join(' ')
        const query = `What did ${i % 2 ? PEOPLE[i] : 'we'} say about ${topic}?`
        // as in the application, where the usage row of the question's embedding ends every memo
        setMeta(ctx.db, 'bench', String(i))
        whole.push(await milliseconds(() => search(ctx, { query })))
        // Both sides are timed in the same round, so a slow moment tends to meet both. The bare
        // side makes one full-text query, embeds the question and passes once over all vectors,
        // keeping just the best score.
        bare.push(
          await milliseconds(() => {
            ctx.db.all(
              'SELECT rowid FROM segments_fts WHERE segments_fts MATCH ? ORDER BY rank LIMIT 1000',
              ftsOrQuery(topic),
            )
            const wanted = quantizeVector(embed(query))
            return vectors.reduce((best, { q }) => Math.max(best, int8Cosine(wanted, q)), -1)
          }),
        )
      }
      // The two middle times are found separately and then divided; it is not the middle of 21
      // ratios.
      return {
        ratio: middle(whole) / middle(bare),
        detail: `${middle(whole).toFixed(0)} ms to ${middle(bare).toFixed(0)} ms`,
      }
    },
  },
  {
    name: 'opening a memory of 1,000 meetings, to a pause of 50 ms',
    limit: 1,
    async run() {
      const { ctx, path, meetings } = await memory()
      // `openMemoryDb` is called inside the timed function, so opening the file counts too. The
      // identity store is handed over from the filled memory, as the database alone is reopened
      // from the disk.
      const ms = await milliseconds(() =>
        openTestMemory({ db: openMemoryDb(path), meetings, store: ctx.identity.store }),
      )
      return { ratio: ms / MAX_PAUSE_MS, detail: `${ms.toFixed(0)} ms` }
    },
  },
]
