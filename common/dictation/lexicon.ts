/*
 * Holds the user's dictionary and snippets as plain data and gives the functions that clean,
 * extend and trim them. Stored data goes through `normalizeLexicon`, which drops unusable items;
 * the merge and remove functions then take a lexicon and return a new one without changing the
 * old. Two spellings are the same word when their `termKey` is equal, and that rule decides
 * duplicates throughout.
 */
import { isRecord, listOf } from '../values.ts'

export const DICTIONARY_SOURCES = ['manual', 'contacts', 'meetings', 'user_edits'] as const
export type DictionarySource = (typeof DICTIONARY_SOURCES)[number]

/**
 * Both limits count UTF-16 units, and longer text is cut off, not refused.
 */
export const MAX_TERM_CHARS = 80
export const MAX_SNIPPET_CHARS = 4000

/** What the text rules need of a dictionary entry. */
export interface CleanupTerm {
  /** How the word is written. */
  to: string
  /** What recognition hears in its place. */
  from: string[]
  /** Japanese readings; absent when there are none. */
  reading?: string[]
}

interface LexiconEntry extends CleanupTerm {
  id: string
  source: DictionarySource
  starred: boolean
  createdAt: number
  usedAt: number | null
}

export interface Snippet {
  id: string
  trigger: string
  text: string
}

export interface Lexicon {
  entries: LexiconEntry[]
  snippets: Snippet[]
}

/**
 * A function and not a constant, so that no two callers share the same arrays.
 */
export const emptyLexicon = (): Lexicon => ({ entries: [], snippets: [] })

/**
 * For comparing, not for display. NFKC folds full-width letters into plain ones: ' ＴＡＶＲＩＮＥ ' and
 * 'Tavrine' both give 'tavrine'.
 */
export const termKey = (text: string): string => text.normalize('NFKC').trim().toLowerCase()

/**
 * Anything but a string becomes '', which the callers filter out.
 */
const termText = (value: unknown) =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, MAX_TERM_CHARS) : ''

export function normalizeLexicon(value: unknown): Lexicon {
  if (!isRecord(value)) return emptyLexicon()
  const entries = new Map<string, LexiconEntry>()
  for (const given of listOf(value.entries).filter(isRecord)) {
    const to = termText(given.to)
    const key = termKey(to)
    // The first entry with a given key wins. One without a string id is dropped, because removal
    // finds entries by id.
    if (!to || entries.has(key) || typeof given.id !== 'string') continue
    // A form that equals the word itself would replace it with itself, so it is left out.
    const otherForms = (list: unknown) =>
      listOf(list)
        .map(termText)
        .filter(text => text && termKey(text) !== key)
    const reading = [...new Set(otherForms(given.reading))]
    // `reading` is spread in only when it has items, which keeps the field absent and not an empty
    // list.
    entries.set(key, {
      id: given.id,
      to,
      from: otherForms(given.from),
      ...(reading.length > 0 && { reading }),
      source: DICTIONARY_SOURCES.find(source => source === given.source) ?? 'manual',
      starred: given.starred === true,
      createdAt: typeof given.createdAt === 'number' ? given.createdAt : 0,
      usedAt: typeof given.usedAt === 'number' ? given.usedAt : null,
    })
  }
  const snippets = listOf(value.snippets)
    .filter(isRecord)
    .flatMap(({ id, ...given }) => {
      const trigger = termText(given.trigger)
      // The text is tested for being blank but stored untrimmed, so line breaks and indentation at
      // its edges survive.
      const text = typeof given.text === 'string' ? given.text.slice(0, MAX_SNIPPET_CHARS) : ''
      return trigger && text.trim() && typeof id === 'string' ? { id, trigger, text } : []
    })
  return { entries: [...entries.values()], snippets }
}

/** Adds the entry, or folds it into the one with the same spelling. */
export function mergeLexiconEntry(
  lexicon: Lexicon,
  entry: Omit<LexiconEntry, 'usedAt'> & { usedAt?: number | null },
): Lexicon {
  const known = lexicon.entries.find(each => termKey(each.to) === termKey(entry.to))
  // The null comes before the spread so that a `usedAt` in the given entry overrides it.
  if (!known) return { ...lexicon, entries: [...lexicon.entries, { usedAt: null, ...entry }] }
  const reading = withNew(known.reading ?? [], entry.reading ?? [])
  // The known entry keeps its id, source, spelling and times; merging adds variants and readings
  // and can set a star but not take one away.
  const merged = {
    ...known,
    from: withNew(
      known.from,
      entry.from.filter(variant => termKey(variant) !== termKey(known.to)),
    ),
    ...(reading.length > 0 && { reading }),
    starred: known.starred || entry.starred,
  }
  return { ...lexicon, entries: lexicon.entries.map(each => (each === known ? merged : each)) }
}

/**
 * Each text is checked against the growing list, so duplicates within `more` are dropped as well.
 * The known spelling stays.
 */
function withNew(known: readonly string[], more: readonly string[]): string[] {
  const all = [...known]
  for (const text of more) if (!all.some(each => termKey(each) === termKey(text))) all.push(text)
  return all
}

export function removeLexiconEntry(lexicon: Lexicon, id: string): Lexicon {
  return { ...lexicon, entries: lexicon.entries.filter(entry => entry.id !== id) }
}

/** A learned entry goes with its last variant. */
export function removeLexiconVariant(lexicon: Lexicon, id: string, variant: string): Lexicon {
  const entries = lexicon.entries.flatMap(entry => {
    if (entry.id !== id) return entry
    const from = entry.from.filter(each => termKey(each) !== termKey(variant))
    // A learned entry exists for the sake of its variants; one from another source stays in the
    // dictionary with an empty list.
    return from.length === 0 && entry.source === 'user_edits' ? [] : { ...entry, from }
  })
  return { ...lexicon, entries }
}
