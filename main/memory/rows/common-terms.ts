import { ID_LIST, idList } from '../db/id-list.ts'
/** Thins out a full-text query: in a large memory, terms that occur nearly everywhere cost more time than they tell. */
import type { MemoryDb } from '../db/memory-db.ts'

type Vocabulary = 'items_vocab' | 'segments_vocab'
type Frequencies = Map<string, number>
type TermRow = { term: string; doc: number }

const FEWEST_ROWS = 200
/** What a query may read: the rows of all its terms together. */
const MOST_ROWS_READ = 30_000
const MOST_CACHED_TERMS = 50_000
const caches = new WeakMap<MemoryDb, Map<Vocabulary, { rows: number; df: Frequencies }>>()

/** The terms worth asking for, rarest first. The `keep` rarest stay however common they are. */
export function pruneCommonTerms(
  db: MemoryDb,
  table: Vocabulary,
  rowCount: number,
  terms: string[],
  keep = 3,
  mostRowsRead = MOST_ROWS_READ,
): string[] {
  if (terms.length <= keep || rowCount < FEWEST_ROWS) return terms
  const df = docFrequencyCache(db, table, rowCount)
  const unknown = terms.filter(term => !df.has(term))
  try {
    remember(df, db.all<TermRow>(frequencyQuery(table), idList(unknown)))
  } catch {
    return terms
  }
  const count = (term: string) => df.get(term) ?? 0
  let rowsRead = 0
  const kept = terms
    .filter(term => count(term) > 0)
    .sort((a, b) => count(a) - count(b))
    .filter((term, index) => {
      rowsRead += count(term)
      return index < keep || rowsRead <= mostRowsRead
    })
  return kept.length > 0 ? kept : terms
}

/** The same, with the vocabulary read on the reader thread. */
export async function pruneCommonTermsAsync(
  db: MemoryDb,
  table: Vocabulary,
  rowCount: number,
  terms: string[],
  keep = 3,
  mostRowsRead = MOST_ROWS_READ,
): Promise<string[]> {
  if (terms.length > keep && rowCount >= FEWEST_ROWS) await termFrequencies(db, table, rowCount, terms)
  return pruneCommonTerms(db, table, rowCount, terms, keep, mostRowsRead)
}

/** In how many rows each term occurs, without those that occur nowhere. */
export async function termFrequencies(
  db: MemoryDb,
  table: Vocabulary,
  rowCount: number,
  terms: readonly string[],
): Promise<ReadonlyMap<string, number>> {
  const df = docFrequencyCache(db, table, rowCount)
  const unknown = terms.filter(term => !df.has(term))
  remember(df, await db.allAsync<TermRow>(frequencyQuery(table), idList(unknown)).catch(() => []))
  return df
}

/** In how many rows each term occurs; good until the table has grown or shrunk by 5%. */
function docFrequencyCache(db: MemoryDb, table: Vocabulary, rowCount: number): Frequencies {
  const tables = caches.get(db) ?? new Map()
  caches.set(db, tables)
  const cached = tables.get(table)
  if (cached && Math.abs(cached.rows - rowCount) <= 0.05 * rowCount && cached.df.size < MOST_CACHED_TERMS)
    return cached.df
  const df: Frequencies = new Map()
  tables.set(table, { rows: rowCount, df })
  return df
}

const frequencyQuery = (table: Vocabulary) => `SELECT term, doc FROM ${table} WHERE term IN ${ID_LIST}`

/** A term found nowhere isn't cached: the next meeting may be the first to use it, and then it is the best one. */
function remember(df: Frequencies, rows: TermRow[]): void {
  for (const { term, doc } of rows) df.set(term, doc)
}
