import { cjkRatio } from '../../../../common/memory/token-budget.ts'
import { lightStem, stemTokens } from '../../../../common/search/full-text.ts'
import { joinInitials, tokenize } from '../../../../common/search/tokenize.ts'
import {
  GENERIC_VERBS,
  JAPANESE_COMPOUND,
  JAPANESE_GRAMMAR,
  STOP_WORDS,
  SYNONYM_GROUPS,
} from '../../rules/word-lists.ts'

const groupByStem = new Map(
  SYNONYM_GROUPS.flatMap((group, index) => group.map(word => [lightStem(word), index + 1] as const)),
)
const genericStems = new Set(GENERIC_VERBS.map(lightStem))
const QUOTED = /"([^"]{2,200})"|“([^”]{2,200})”|「([^」]{2,200})」|『([^』]{2,200})』/g

/** Without the accents of Latin letters, as in the full-text index. */
export const foldQuestionText = (text: string) =>
  joinInitials(text.normalize('NFKC'))
    .toLowerCase()
    .normalize('NFD')
    .replace(/(?<=[a-z])\p{M}+/gu, '')
    .normalize('NFC')

export const isCjkText = (text: string) => cjkRatio(text) > 0.3

export function quotedPhrases(text: string): string[] {
  const phrases = [...text.matchAll(QUOTED)].map(([quoted]) => quoted.slice(1, -1).trim())
  return [...new Set(phrases.filter(Boolean))]
}

/** What a question is about: its tokens without stop words, grammar, the given names and the `removals`. */
export function contentTerms(
  text: string,
  names: readonly string[] = [],
  removals: readonly string[] = [],
): string[] {
  const rest = removals
    .filter(Boolean)
    .reduce((left, removal) => left.replaceAll(foldQuestionText(removal), ' '), foldQuestionText(text))
  const nameTokens = new Set(names.flatMap(name => tokenize(foldQuestionText(name))))
  const terms = [...new Set(tokenize(rest))].filter(
    token => !STOP_WORDS.has(token) && !nameTokens.has(token) && !/^\d{1,2}$/.test(token),
  )
  // a word that is written in hiragana alone can't be told from grammar
  const inCompound = new Set(tokenize(rest.match(JAPANESE_COMPOUND)?.join(' ') ?? ''))
  const words = terms.filter(term => inCompound.has(term) || !JAPANESE_GRAMMAR.test(term))
  return words.length || names.length || removals.some(Boolean) ? words : terms
}

export function dropGenericVerbs(terms: readonly string[]): string[] {
  return terms.filter(term => !genericStems.has(lightStem(term)))
}

export function coreTerms(terms: readonly string[]): string[] {
  const core = dropGenericVerbs(terms)
  return core.length ? core : [...terms]
}

/** Groups count from 1. */
export function synonymGroupOf(word: string): number | undefined {
  return groupByStem.get(lightStem(word))
}

export function synonymsOf(terms: readonly string[]): string[] {
  const others = terms.flatMap(term => {
    const group = synonymGroupOf(term)
    return group ? SYNONYM_GROUPS[group - 1]!.filter(word => word !== term) : []
  })
  return [...new Set(others)]
}

/** The stems to look for in the full-text index: the terms, then their synonyms. */
export function expandTerms(terms: readonly string[]): string[] {
  const own = terms.slice(0, 16).map(term => lightStem(term).replaceAll('"', ''))
  const synonyms = synonymsOf(terms)
    .slice(0, 16)
    .flatMap(word => stemTokens(word))
  return [...new Set([...own, ...synonyms].filter(Boolean))].slice(0, 24)
}

/** A question of stop words and names alone is searched by all its words. */
export function queryStems(question: string, content: readonly string[]): string[] {
  const words = content.length ? content : tokenize(foldQuestionText(question))
  const stems = content.length ? expandTerms(content) : words.map(lightStem)
  // the index holds "résumé" whole, without its accents: its stem was taken with them
  return [...new Set([...stems.slice(0, 24), ...words.slice(0, 16)])]
}

export function quotedOrQuery(stems: readonly string[]): string | null {
  return stems.length ? stems.map(stem => `"${stem}"`).join(' OR ') : null
}
