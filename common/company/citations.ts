import { count, orNull, record, text } from './readers.ts'

export const readCitation = record({
  n: count,
  meetingId: text,
  title: text,
  date: text,
  ownerName: text,
  /** Null when the passage is the meeting's summary. */
  line: orNull(count),
  start: count,
  speaker: text,
  text,
})
export type CompanyCitation = ReturnType<typeof readCitation>

/** "[1]" or "[1, 2]", unless it is the label of a link. */
const MARKER = /\[(\d{1,3}(?:\s*[,、，]\s*\d{1,3})*)\](?!\()/g

const numbersOf = (list = '') => list.split(/[,、，]/).map(Number)

/** Writes the markers as the passage keys that the markdown view turns into buttons. */
export function normalizeCitations(answer: string): string {
  return answer.replace(MARKER, (_, list: string) =>
    numbersOf(list)
      .map(n => `[S${n}]`)
      .join(''),
  )
}

export function findCitedSource(
  token: string,
  citations: readonly CompanyCitation[] = [],
): CompanyCitation | undefined {
  return /^S\d{1,3}$/.test(token) ? citations.find(({ n }) => n === Number(token.slice(1))) : undefined
}

/** `fallback`: the numbers that the stream reported as used, for an answer without markers. */
export function citedSources(
  answer: string,
  citations: readonly CompanyCitation[] = [],
  fallback: readonly number[] = [],
): CompanyCitation[] {
  const cited = [...answer.matchAll(MARKER)].flatMap(([, list]) => numbersOf(list))
  return [...new Set(cited.length > 0 ? cited : fallback)].flatMap(
    n => citations.find(each => each.n === n) ?? [],
  )
}
