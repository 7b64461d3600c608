/*
 * Measures how much of a question's terms a text holds, as the terms themselves or through their
 * synonyms. `countTermHits` compares the stems of ready tokens, while `termFinder` builds its
 * tests once and runs them over each folded text; `lexicalMatcher` turns its marks into the same
 * counts. `reachesTerms` and `coreSatisfied` then decide whether such counts are enough.
 */
import { lightStem, stemTokens } from '../../../../common/search/full-text.ts'
import { DEADLINE_PATTERN } from '../../rules/word-lists.ts'
import { foldQuestionText, synonymGroupOf, synonymsOf } from './terms.ts'

export interface TermHits {
  /** Terms found as themselves. */
  exact: number
  /** Further terms, found only through a synonym. */
  synonym: number
}

export function countTermHits(terms: readonly string[], tokens: readonly string[]): TermHits {
  const stems = new Set(tokens.map(lightStem))
  const groups = new Set(tokens.map(synonymGroupOf))
  // Tokens without a group leave undefined in the set; kept there, it would count each missing
  // term without a group as a synonym hit.
  groups.delete(undefined)
  const missing = terms.filter(term => !stems.has(lightStem(term)))
  return {
    exact: terms.length - missing.length,
    synonym: missing.filter(term => groups.has(synonymGroupOf(term))).length,
  }
}

/**
 * One or two terms are all needed, of more only half, rounded up: 3 need 2, and 5 need 3. For 3
 * terms, one exact hit and one synonym are enough; two synonyms alone are not.
 */
function termsNeeded(count: number): number {
  return count <= 2 ? count : Math.ceil(count / 2)
}

/** Synonyms help out, but never stand alone. */
export function reachesTerms({ exact, synonym }: TermHits, needed: number): boolean {
  return exact >= needed || (exact >= 1 && exact + synonym >= needed)
}

export function coreSatisfied(hits: TermHits, count: number): boolean {
  return count > 0 && reachesTerms(hits, termsNeeded(count))
}

type TextTest = (text: string) => boolean

/** How well a text holds each term: 1 as itself, 0.5 by a synonym. A stem also finds the longer words that it begins. */
export function termFinder(terms: readonly string[]): (text: string) => number[] {
  const tests = terms.map(term => ({ exact: stemTest(lightStem(term)), synonyms: synonymTests(term) }))
  return text => {
    const folded = foldQuestionText(text)
    return tests.map(({ exact, synonyms }) =>
      exact(folded) ? 1 : synonyms.some(holds => holds(folded)) ? 0.5 : 0,
    )
  }
}

export function lexicalMatcher(terms: readonly string[]): (text: string) => TermHits {
  const find = termFinder(terms)
  return text => {
    const found = find(text)
    return {
      exact: found.filter(held => held === 1).length,
      synonym: found.filter(held => held === 0.5).length,
    }
  }
}

function synonymTests(term: string): TextTest[] {
  const tests = synonymsOf([term])
    .filter(word => lightStem(word) !== lightStem(term))
    .flatMap(word => stemTokens(word))
    .map(stemTest)
  if (synonymGroupOf(term) === synonymGroupOf('deadline')) tests.push(text => DEADLINE_PATTERN.test(text))
  return tests
}

function stemTest(stem: string): TextTest {
  // a Japanese verb changes its ending: 送り, 送る, 送った
  if (/^\p{Script=Han}[ぁ-ん]$/u.test(stem)) return text => text.includes(stem[0]!)
  if (!/^[a-z0-9]+$/.test(stem)) return text => text.includes(stem)
  return text => {
    for (let at = text.indexOf(stem); at >= 0; at = text.indexOf(stem, at + 1)) {
      // A letter or digit before the hit means the middle of a word, so "agreed" isn't found in
      // "disagree", and the search goes on from the next character.
      if (!/[a-z0-9]/.test(text[at - 1] ?? '')) return true
    }
    return false
  }
}
