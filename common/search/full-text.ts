/** What the full-text tables hold and how they are asked: both sides use the same stemmed tokens. */
import { tokenize } from './tokenize.ts'

const SUFFIXES = ['ing', 'ed', 'es', 's', 'e']
const SHORTEST_STEM = 4

export function lightStem(token: string): string {
  if (!/^[a-z]{5,}$/.test(token)) return token
  const suffix = SUFFIXES.find(end => token.endsWith(end) && token.length - end.length >= SHORTEST_STEM)
  return suffix ? token.slice(0, -suffix.length) : token
}

export function stemTokens(text: string | null | undefined): string[] {
  return tokenize(text ?? '').map(lightStem)
}

export function ftsTokenText(text: string | null | undefined): string {
  return indexTokens(text).join(' ')
}

/** Any of the text's first `max` distinct tokens. Tokens hold only letters and digits, so none is an operator. */
export function ftsOrQuery(text: string, max = 40): string | null {
  const terms = [...new Set(indexTokens(text))].slice(0, max)
  return terms.length > 0 ? terms.map(term => `"${term}"`).join(' OR ') : null
}

export function ftsPhraseQuery(text: string): string | null {
  const phrase = ftsTokenText(text)
  return phrase ? `"${phrase}"` : null
}

/** Full-width and half-width forms find each other. */
function indexTokens(text: string | null | undefined): string[] {
  return stemTokens(text?.normalize('NFKC'))
}
