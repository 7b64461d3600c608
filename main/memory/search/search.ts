/*
 * Runs searches over one memory and gathers what they need from it. Both ways to search go through
 * the same dependencies, which include an embedding function if semantic search can be used at
 * that moment. That function turns the question into a vector, keeps recent vectors in a small
 * cache per memory, and gives null when no usable vector arrives, so a slow or failed call doesn't
 * fail the search. Names can also be resolved to entity ids without a search.
 */
import type { SearchAnswer, SearchRequest, SearchResult } from '../../../common/memory/search.ts'
import { distinctValues } from '../../../common/values.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import { getMeta } from '../db/meta.ts'
import { findEntitiesByName } from '../rows/entities.ts'
import { switchModel } from '../vectors/embed-jobs.ts'
import { resolveQueryEntities } from './names/query-entities.ts'
import { type SearchDeps, searchPassages } from './passages/search-passages.ts'

interface SearchOptions {
  /** How long the question's embedding may take before the search goes on without it. */
  semanticTimeoutMs?: number
}

const QUERY_CHARACTERS = 4_000
const CACHED_QUERIES = 32
const CACHED_MS = 600_000

/** Oldest first. */
const queryVectors = perMemory(() => new Map<string, { vector: Float32Array; at: number }>())

/** What pages get. */
export async function search(ctx: MemoryContext, request: SearchRequest): Promise<SearchAnswer> {
  // The fields are picked by name, so anything else that the detailed result carries stays out of
  // the answer for pages.
  const { status, passages, items, coverage, resolvedEntities, timeRange, tookMs } = await searchDetailed(
    ctx,
    request,
  )
  return { status, passages, items, coverage, resolvedEntities, timeRange, tookMs }
}

export function searchDetailed(
  ctx: MemoryContext,
  request: SearchRequest,
  options?: SearchOptions,
): Promise<SearchResult> {
  return searchPassages(searchDeps(ctx, options), request)
}

export function searchDeps(
  ctx: MemoryContext,
  { semanticTimeoutMs = 2_500 }: SearchOptions = {},
): SearchDeps {
  const model = getMeta(ctx.db, 'embed_model')
  // Worked out anew for each search, so a changed setting or model counts from the next one on.
  const enabled = ctx.settings.semanticIndex && model !== null && !ctx.embedUnavailable
  return {
    db: ctx.db,
    names: ctx.names(),
    semantic: {
      enabled,
      model,
      embedQuery: enabled ? query => embedQuery(ctx, model, query, semanticTimeoutMs) : undefined,
    },
  }
}

/** The ids of all entities that these names may mean. */
export function resolveNames(ctx: MemoryContext, names: readonly string[]): string[] {
  // The second lookup runs for a name without an exact match. One name can give several ids and
  // two names the same id, hence the distinct values.
  return distinctValues(
    names.flatMap(name => {
      const exact = findEntitiesByName(ctx.db, name).map(({ id }) => id)
      return exact.length ? exact : resolveQueryEntities(ctx.db, name, ctx.names()).flatMap(({ ids }) => ids)
    }),
  )
}

async function embedQuery(
  ctx: MemoryContext,
  model: string,
  query: string,
  timeoutMs: number,
): Promise<Float32Array | null> {
  const text = query.slice(0, QUERY_CHARACTERS)
  // The key holds the shortened text, so questions with the same first 4,000 characters share a
  // vector. It also holds the model, so a vector from another model is not found.
  const key = `${model}|${text}`
  const cache = queryVectors(ctx)
  const cached = cache.get(key)
  if (cached && Date.now() - cached.at < CACHED_MS) return cached.vector
  const signal = timeoutSignal(timeoutMs, ctx.signal)
  // without a vector, the search goes by words alone
  const answer = await ctx.llm.embed([text], 'query', signal).catch(() => null)
  // as when a key was entered: no stored vector can be compared with this one
  if (answer?.vectors.length && answer.model !== model && ctx.db.isOpen) switchModel(ctx, answer.model)
  const vector = answer?.model === model ? answer.vectors[0] : undefined
  if (!vector?.length) return null
  // Setting an existing key would leave it at its old place in the Map, so an expired entry is
  // deleted first and goes to the end. The first key is then the oldest: a 33rd entry drops the
  // vector stored longest ago, even if it was used a moment before.
  cache.delete(key)
  cache.set(key, { vector, at: Date.now() })
  if (cache.size > CACHED_QUERIES) cache.delete(cache.keys().next().value!)
  return vector
}
