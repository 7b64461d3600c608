// The dictionary as rows of the memory database, which record sync carries to other devices.
import {
  DICTIONARY_SOURCES,
  type DictionarySource,
  type Lexicon,
  mergeLexiconEntry,
  normalizeLexicon,
  termKey,
} from '../../../common/dictation/lexicon.ts'
import { fieldsOf, listOf, parseJson } from '../../../common/values.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { getMeta, setMeta } from '../../memory/db/meta.ts'

interface DictionaryRow {
  id: string
  /** Other clients also write "replacement": a heard phrase and its written term. */
  kind: string
  phrase: string
  /**
   * Its form depends on `kind`: a JSON list of variants for a term, the plain text for a snippet,
   * the written term for a replacement.
   */
  replacement: string | null
  starred: number
  source: string
  lang: string | null
  created_at: string
}

const SEEN_IDS_KEY = 'dictionary_seen_ids'
/**
 * A row counts as changed only when one of these differs; a new time alone causes no write. The
 * upsert takes both its column names and its values from this list, so they stay in the same
 * order.
 */
const DICTIONARY_COMPARE_COLUMNS = ['kind', 'phrase', 'replacement', 'starred', 'source', 'lang'] as const

/**
 * An unreadable date parses to NaN, which becomes 0.
 */
const parseEntryTime = (text: string): number => Date.parse(text) || 0
export const formatEntryTime = (ms: number): string =>
  new Date(Number.isFinite(ms) && ms > 0 ? ms : 0).toISOString()

/**
 * Known sources pass unchanged, 'auto' becomes 'user_edits', and anything else counts as 'manual'.
 */
function normalizeEntrySource(source: string): DictionarySource {
  return DICTIONARY_SOURCES.find(known => known === source) ?? (source === 'auto' ? 'user_edits' : 'manual')
}

/**
 * The variants 'a' and 'b' with the reading 'c' become `["a","b",{"reading":["c"]}]`. Wrapping the
 * readings in an object keeps them apart: the variant parser takes only strings, the reading
 * parser only the object's list. With neither, the column is null.
 */
function encodeEntryVariants(variants: string[], reading: string[] = []): string | null {
  const members = reading.length > 0 ? [...variants, { reading }] : variants
  return members.length > 0 ? JSON.stringify(members) : null
}

const membersOf = (encoded: string | null) => listOf(parseJson(encoded ?? ''))
const isString = (value: unknown): value is string => typeof value === 'string'

const parseEntryVariants = (encoded: string | null): string[] => membersOf(encoded).filter(isString)
const parseEntryReadings = (encoded: string | null): string[] =>
  membersOf(encoded).flatMap(member => listOf(fieldsOf(member).reading).filter(isString))

/**
 * Snippets carry no creation time, so they all get the 1970 one and come back from the table
 * ordered by id.
 */
function lexiconToRows({ entries, snippets }: Lexicon): DictionaryRow[] {
  return [
    ...entries.map(entry => ({
      id: entry.id,
      kind: 'term',
      phrase: entry.to,
      replacement: encodeEntryVariants(entry.from, entry.reading),
      starred: entry.starred ? 1 : 0,
      source: entry.source,
      lang: null,
      created_at: formatEntryTime(entry.createdAt),
    })),
    ...snippets.map(snippet => ({
      id: snippet.id,
      kind: 'snippet',
      phrase: snippet.trigger,
      replacement: snippet.text,
      starred: 0,
      source: 'manual',
      lang: null,
      created_at: formatEntryTime(0),
    })),
  ]
}

/**
 * Terms go in first, so that a replacement row can join the term it writes. With 'Tanaka' stored,
 * the replacement of 'tan acre' by 'tanaka' becomes a variant of that entry instead of a second
 * one.
 */
function rowsToLexicon(rows: DictionaryRow[]): Lexicon {
  const ofKind = (kind: string) => rows.filter(row => row.kind === kind)
  const facts = (row: DictionaryRow) => ({
    id: row.id,
    source: normalizeEntrySource(row.source),
    starred: Boolean(row.starred),
    createdAt: parseEntryTime(row.created_at),
  })
  let lexicon = normalizeLexicon({
    entries: ofKind('term').map(row => ({
      ...facts(row),
      to: row.phrase,
      from: parseEntryVariants(row.replacement),
      reading: parseEntryReadings(row.replacement),
    })),
    snippets: ofKind('snippet').map(row => ({ id: row.id, trigger: row.phrase, text: row.replacement })),
  })
  for (const row of ofKind('replacement')) {
    if (!row.phrase.trim() || !row.replacement?.trim()) continue
    lexicon = mergeLexiconEntry(lexicon, { ...facts(row), to: row.replacement, from: [row.phrase] })
  }
  return normalizeLexicon(lexicon)
}

const storedRows = (db: MemoryDb) =>
  db.all<DictionaryRow>('SELECT * FROM dictionary_entries ORDER BY created_at, id')

export const loadStoredLexicon = (db: MemoryDb): Lexicon => rowsToLexicon(storedRows(db))

/** The ids that this table has held. One that it lacks now was deleted, whatever the dictionary's file says. */
const seenIds = (db: MemoryDb) => new Set(membersOf(getMeta(db, SEEN_IDS_KEY)).filter(isString))

export function rememberStoredIds(db: MemoryDb): void {
  const ids = new Set([...seenIds(db), ...db.column('SELECT id FROM dictionary_entries')])
  setMeta(db, SEEN_IDS_KEY, JSON.stringify([...ids]))
}

/** Makes the table equal to the lexicon, deletions included. Returns the number of changed rows. */
export function storeLexicon(db: MemoryDb, lexicon: Lexicon): number {
  // Starts with every stored row; each row of the lexicon takes its own id out, changed or not.
  // What remains is no longer in the lexicon and gets deleted below.
  const left = new Map(storedRows(db).map(row => [row.id, row]))
  const changed = lexiconToRows(lexicon).filter(row => {
    const stored = left.get(row.id)
    left.delete(row.id)
    return !stored || DICTIONARY_COMPARE_COLUMNS.some(column => stored[column] !== row[column])
  })
  // With `id` and `created_at` these make nine columns, matching the nine placeholders; a new
  // compared column needs one more. On a conflict `created_at` keeps its stored value.
  const columns = [...DICTIONARY_COMPARE_COLUMNS, 'updated_at']
  db.tx(() => {
    for (const row of changed) {
      db.run(
        `INSERT INTO dictionary_entries (id, created_at, ${columns.join(', ')}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET ${columns.map(column => `${column} = excluded.${column}`).join(', ')}`,
        ...[
          row.id,
          row.created_at,
          ...DICTIONARY_COMPARE_COLUMNS.map(column => row[column]),
          new Date().toISOString(),
        ],
      )
    }
    for (const id of left.keys()) db.run('DELETE FROM dictionary_entries WHERE id = ?', id)
    // Inside the transaction, so the rows and the ids remembered for them are saved together or
    // not at all.
    rememberStoredIds(db)
  })
  return changed.length + left.size
}

/** When a word was last used is known only on this device. */
export function withLocalUse(stored: Lexicon, local: Lexicon): Lexicon {
  // Matched by term instead of id, since the same word may be stored under another id. A word that
  // the local lexicon lacks gets null.
  const usedAt = new Map(local.entries.map(entry => [termKey(entry.to), entry.usedAt]))
  return {
    ...stored,
    entries: stored.entries.map(entry => ({ ...entry, usedAt: usedAt.get(termKey(entry.to)) ?? null })),
  }
}

/** The stored lexicon together with what only the local one has. Nothing is deleted. */
export function adoptLexicon(db: MemoryDb, local: Lexicon): Lexicon {
  const stored = withLocalUse(loadStoredLexicon(db), local)
  // Must come before `seenIds`, so that ids now in the table count as seen too. A local word is
  // new only if the table never held its id: if 'Bob' was stored and then deleted elsewhere, his
  // id is still remembered and the file's copy stays out, while a never stored 'Cy' is added.
  rememberStoredIds(db)
  const seen = seenIds(db)
  const isNew = (each: { id: string }) => !seen.has(each.id)
  // normalising drops a local entry whose term is stored under another id
  const merged = normalizeLexicon({
    entries: [...stored.entries, ...local.entries.filter(isNew)],
    snippets: [...stored.snippets, ...local.snippets.filter(isNew)],
  })
  // Writes only if a new entry or snippet survived the merge; otherwise the table already has them
  // all.
  if ([...merged.entries, ...merged.snippets].some(isNew)) storeLexicon(db, merged)
  return merged
}
