import { UNSPACED } from '../scripts.ts'

const SEPARATORS = /[^\p{L}\p{N}]+/u
const CJK_RUNS = new RegExp(`${UNSPACED.source}+`, 'g')

/** "R&D" is one word, which its letters alone are too short for. Japanese follows it without a space. */
export function joinInitials(text: string): string {
  return text.replace(/(?<![\p{sc=Latin}\d])(\p{sc=Latin})[&＆](?=\p{sc=Latin}(?![\p{sc=Latin}\d]))/gu, '$1')
}

/** The words of a text in lower case, repeats kept. Japanese and Chinese give overlapping character pairs. */
export function tokenize(text: string): string[] {
  const tokens: string[] = []
  for (const piece of joinInitials(text.toLowerCase()).split(SEPARATORS)) {
    if (!UNSPACED.test(piece)) {
      if (piece.length >= 2) tokens.push(piece)
      continue
    }
    for (const run of piece.split(CJK_RUNS)) if (run.length >= 2) tokens.push(run)
    const characters = piece.match(CJK_RUNS)!.join('')
    if (characters.length === 1) tokens.push(characters)
    for (let i = 0; i + 1 < characters.length; i++) tokens.push(characters.slice(i, i + 2))
  }
  return tokens
}

/** The share of the distinct tokens of `a` that occur in `b`. */
export function tokenOverlap(a: readonly string[], b: readonly string[]): number {
  const wanted = new Set(a)
  if (wanted.size === 0) return 0
  const present = new Set(b)
  return [...wanted].filter(token => present.has(token)).length / wanted.size
}
