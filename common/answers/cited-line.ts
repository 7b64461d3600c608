/** Which line of a passage an answer's claim rests on. A passage may be a whole meeting. */
import { stemTokens } from '../search/full-text.ts'

export interface SpokenLine {
  startSec: number
  speaker: string
  words: string
}

/** What an answer says before a key, and words that it is known to quote. */
export interface CitedClaim {
  text: string
  quote?: string | null
}

const LINE = /^\[(\d{1,2}(?::\d{2}){1,2})\]\s+([^:]+): *(.*)$/
const QUOTED = /["“”「『]([^"“”「」『』]{2,300})["“”」』]/g
/** Answers write "80%" and "40,000" where people said "eighty percent" and "forty thousand". */
const NUMBER_WORDS = new Map(
  [
    ...'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'
      .split(' ')
      .map((word, n) => [word, n] as const),
    ...'twenty thirty forty fifty sixty seventy eighty ninety'
      .split(' ')
      .map((word, n) => [word, 10 * n + 20] as const),
  ].map(([word, n]) => [stemTokens(word)[0], String(n)]),
)

export function spokenLines(text: string): SpokenLine[] {
  return text.split('\n').flatMap(line => {
    const [, clock, speaker, words] = LINE.exec(line) ?? []
    if (!clock || !speaker || words === undefined) return []
    return { startSec: secondsOfClock(clock), speaker, words }
  })
}

/** "1:02:05" in seconds. */
export function secondsOfClock(clock: string): number {
  return clock.split(':').reduce((sum, part) => 60 * sum + Number(part), 0)
}

/** Scores every line by the words that it shares with the claim, the rare ones more, and by the quotes it holds. */
export function claimScorer(lines: readonly SpokenLine[]): (claim: CitedClaim) => number[] {
  const read = lines.map(({ speaker, words }) => ({
    text: folded(words),
    terms: termsOf(words),
    speaker: termsOf(speaker),
  }))
  const counts = new Map<string, number>()
  for (const term of read.flatMap(({ terms }) => [...terms])) counts.set(term, (counts.get(term) ?? 0) + 1)
  // squared, or a long line of common words would outweigh the one rare word that tells
  const weight = (term: string) => Math.log(1 + lines.length / counts.get(term)!) ** 2

  return ({ text, quote }) => {
    const wanted = termsOf(`${text} ${quote ?? ''}`)
    const quotes = [quote ?? '', ...Array.from(text.matchAll(QUOTED), ([, words]) => words!)]
      .map(folded)
      .filter(Boolean)
    return read.map(line => {
      const shared = [...line.terms]
        .filter(term => wanted.has(term))
        .reduce((sum, term) => sum + weight(term), 0)
      const quoted = quotes.filter(words => line.text.includes(words)).join(' ')
      // a name alone tells little, but more than the passage's first line does
      const isSpeaker = line.terms.size > 3 && [...line.speaker].some(term => wanted.has(term))
      return shared + 10 * quoted.split(' ').length * Number(quoted !== '') + (isSpeaker ? 0.5 : 0)
    })
  }
}

function folded(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}

function termsOf(text: string): Set<string> {
  const plain = text
    .normalize('NFKC')
    .replace(/(?<=\d),000\b/g, '')
    .replace(/(?<=\d),(?=\d{3}\b)/g, '')
  return new Set(stemTokens(plain).map(term => NUMBER_WORDS.get(term) ?? term))
}
