// Recognition takes only a few hint words; these rules choose them.
import { fieldsOf, isRecord } from '../../values.ts'
import { type Lexicon, termKey } from '../lexicon.ts'
import { JAPANESE } from '../text/japanese.ts'
import type { AppCategory } from '../types.ts'

/**
 * Counted in the units of `estimateTermTokens`, which are an estimate and not a real tokenizer's
 * count.
 */
const TERM_TOKEN_BUDGET = 150

/** By `termKey`: how often a term was used, when last, and in which kinds of application. */
export type TermUseMap = Record<string, { n: number; at: number; apps: Record<string, number> }>

/**
 * Only `term` is required: people's names come without use data and rank as never used.
 */
export interface TermPoolEntry {
  term: string
  from?: string[]
  starred?: boolean
  uses?: number
  appUses?: Record<string, number>
  usedAt?: number
}

// a term may be called "constructor"
const usageOf = (use: TermUseMap, key: string) => (Object.hasOwn(use, key) ? use[key] : undefined)

/**
 * Returns a new map and leaves `use` as it was. Spellings with the same key count once per call:
 * ['Osaka', 'osaka'] raises `n` by 1, not 2.
 */
export function recordTermUse(
  use: TermUseMap,
  terms: readonly string[],
  category: AppCategory,
  now: number,
): TermUseMap {
  const counted = [...new Set(terms.map(termKey))].map(key => {
    const { n = 0, apps = {} } = usageOf(use, key) ?? {}
    return [key, { n: n + 1, at: now, apps: { ...apps, [category]: (apps[category] ?? 0) + 1 } }]
  })
  return { ...use, ...Object.fromEntries(counted) }
}

export function normalizeTermUse(value: unknown): TermUseMap {
  // The comparison also turns away NaN, which is of type number.
  const isCount = (count: unknown) => typeof count === 'number' && count > 0
  const entries = Object.entries(fieldsOf(value)).flatMap(([term, use]) => {
    if (!isRecord(use)) return []
    const apps = Object.fromEntries(
      Object.entries(isRecord(use.apps) ? use.apps : {}).filter(([, n]) => isCount(n)),
    )
    // Keys are normalised again, and of two that become equal the later one replaces the earlier;
    // their counts aren't added. A bad `n` or `at` becomes 0 and doesn't cost the entry.
    return [
      [termKey(term), { n: isCount(use.n) ? use.n : 0, at: typeof use.at === 'number' ? use.at : 0, apps }],
    ]
  })
  return Object.fromEntries(entries)
}

export function buildTermPool(lexicon: Lexicon, people: readonly string[], use: TermUseMap): TermPoolEntry[] {
  const pool = lexicon.entries.map(({ to, from, starred, usedAt, createdAt }) => {
    const used = usageOf(use, termKey(to))
    // The time of last use falls back from the use map to the lexicon entry, then to its creation,
    // so a new word isn't treated as the oldest.
    return {
      term: to,
      from,
      starred,
      uses: used?.n ?? 0,
      appUses: used?.apps ?? {},
      usedAt: used?.at ?? usedAt ?? createdAt,
    }
  })
  const known = new Set(pool.map(entry => termKey(entry.term)))
  // A person who is already in the lexicon is left out, so that the entry with its variants and
  // star stands for the name.
  return [...pool, ...people.filter(name => !known.has(termKey(name))).map(term => ({ term }))]
}

/** The hints for the language model: starred words, then the latest, then people. */
export function hintTerms({ entries }: Lexicon, people: readonly string[]): string[] {
  // `filter` makes a new array, so the sort doesn't reorder the lexicon's own entries.
  const others = entries
    .filter(entry => !entry.starred)
    .sort((a, b) => (b.usedAt ?? b.createdAt) - (a.usedAt ?? a.createdAt))
  const starred = entries.filter(entry => entry.starred).map(entry => entry.to)
  return packTerms({ starred, recent: others.map(entry => entry.to), people })
}

/**
 * The `g` flag makes `match` return every character found, which is what the count below relies
 * on.
 */
const JAPANESE_CHARACTERS = new RegExp(JAPANESE, 'gu')

/**
 * Four other characters count as one token, rounded up, each Japanese character as one, plus one
 * per term. 'Kubernetes' gives 3 + 0 + 1 = 4 and '田中' gives 0 + 2 + 1 = 3. Blank text gives 0,
 * which `packTerms` takes as a sign to skip it.
 */
function estimateTermTokens(term: string): number {
  const characters = [...term.replace(/\s/g, '')].length
  const japanese = term.match(JAPANESE_CHARACTERS)?.length ?? 0
  return characters === 0 ? 0 : Math.ceil((characters - japanese) / 4) + japanese + 1
}

type TermLists = Partial<Record<'starred' | 'recent' | 'people' | 'app', readonly string[]>>

/** A term that doesn't fit is skipped; a later, shorter one may still fit. */
export function packTerms(
  { starred = [], recent = [], people = [], app = [] }: TermLists,
  budget = TERM_TOKEN_BUDGET,
): string[] {
  // Keyed by `termKey`, so the first spelling wins; a Map also keeps the order in which terms were
  // taken.
  const taken = new Map<string, string>()
  let spent = 0
  for (const term of [...starred, ...recent, ...people, ...app]) {
    const cost = estimateTermTokens(term)
    if (cost === 0 || spent + cost > budget || taken.has(termKey(term))) continue
    taken.set(termKey(term), term.trim())
    spent += cost
  }
  return [...taken.values()]
}

/**
 * Compares normalised forms. A single character is never looked for, as it would match nearly
 * anywhere.
 */
export function termOccursIn(text: string, term: string): boolean {
  const wanted = termKey(term)
  if (wanted.length < 2) return false
  const field = termKey(text)
  // Japanese is written without spaces, so a word boundary is asked for only when the term starts
  // with a Latin letter or a digit.
  const wholeWordOnly = /^[\p{sc=Latin}\d]/u.test(wanted)
  // Moves on by one after a rejected hit: in 'start art' the first 'art' stands inside a word, the
  // second one counts.
  for (let at = field.indexOf(wanted); at >= 0; at = field.indexOf(wanted, at + 1)) {
    // `charAt` gives an empty string outside the text, so its start and end count as boundaries.
    if (!wholeWordOnly || !/[\p{L}\p{N}]/u.test(field.charAt(at - 1) + field.charAt(at + wanted.length)))
      return true
  }
  return false
}

export function rankSttTerms(
  pool: readonly TermPoolEntry[],
  { field = '', category, maxTokens }: { field?: string; category?: AppCategory; maxTokens?: number } = {},
): string[] {
  const ranked = pool.map(({ term, from = [], starred, uses = 0, usedAt = 0, appUses }) => {
    const here = (category && appUses?.[category]) ?? 0
    const inField = field !== '' && [term, ...from].some(form => termOccursIn(field, form))
    // The lowest number goes first, and the first rule that holds decides: a starred term found in
    // the field is in tier 0.
    const tier = inField ? 0 : starred ? 1 : here > 0 ? 2 : 3
    // Uses in this application matter within tier 2 alone; zeroing them elsewhere lets total uses
    // decide there.
    return { term, tier, here: tier === 2 ? here : 0, uses, usedAt }
  })
  ranked.sort((a, b) => a.tier - b.tier || b.here - a.here || b.uses - a.uses || b.usedAt - a.usedAt)
  // The order is already settled, so everything goes into one list. An undefined `maxTokens`
  // brings in the default budget.
  return packTerms({ starred: ranked.map(entry => entry.term) }, maxTokens)
}
