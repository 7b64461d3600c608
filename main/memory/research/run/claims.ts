/*
 * Divides the gathered passages into portions for one model call each, and parses the claims that
 * come back. Passage keys such as "S3" link the two: a claim names keys, and the map given to the
 * parser decides which of them count.
 */
import { parseLlmList, trimClip } from '../../../../common/language-model/model-json.ts'
import type { Passage } from '../../../../common/memory/search.ts'
import { distinctValues, isRecord } from '../../../../common/values.ts'
import { passageTokens } from '../../prompts/evidence-blocks.ts'
import { quoteFoundIn } from '../../prompts/quotes.ts'
import { exactDay } from './plan.ts'

export interface ResearchClaim {
  claim: string
  keys: string[]
  speaker: string | null
  date: string | null
  stance: string | null
  quote: string | null
}

const RESEARCH_CHUNK_TOKENS = 10_000
const RESEARCH_MAX_CHUNKS = 12
const CLAIMS_PER_REPLY = 60

/** What one model call reads; a meeting's passages stay next to each other. */
export function readingChunks(passages: readonly Passage[]): Passage[][] {
  const chunks: Passage[][] = []
  // Infinity makes the first passage open the first chunk. Passages of 6,000, 5,000 and 4,000
  // tokens give two chunks, as the second would make 11,000 and the third fits at 9,000. One
  // passage above the limit gets a chunk of its own.
  let tokens = Number.POSITIVE_INFINITY
  for (const passage of [...Map.groupBy(passages, ({ meetingId }) => meetingId).values()].flat()) {
    if (tokens + passageTokens(passage) > RESEARCH_CHUNK_TOKENS) {
      chunks.push([])
      tokens = 0
    }
    chunks.at(-1)!.push(passage)
    tokens += passageTokens(passage)
  }
  // Passages past the twelfth chunk are left out of the result.
  return chunks.slice(0, RESEARCH_MAX_CHUNKS)
}

/** A claim needs a passage that exists; a quote that its passages don't hold is dropped. */
export function parseResearchClaims(reply: string, passages: ReadonlyMap<string, Passage>): ResearchClaim[] {
  return parseLlmList(reply, 'claim')
    .slice(0, CLAIMS_PER_REPLY)
    .filter(isRecord)
    .flatMap(entry => {
      const claim = trimClip(entry.claim, 500)
      const keys = passageKeysOf(entry.keys).filter(key => passages.has(key))
      if (!claim || keys.length === 0) return []
      const quote = trimClip(entry.quote, 300)
      return {
        claim,
        keys,
        speaker: trimClip(entry.speaker, 80),
        date: exactDay(entry.date),
        stance: trimClip(entry.stance, 40),
        quote: quote && keys.some(key => quoteFoundIn(quote, passages.get(key)!.text)) ? quote : null,
      }
    })
}

/** From ["S3"], but also from "[S3 12:05], S4". */
function passageKeysOf(value: unknown): string[] {
  // As JSON text, a list, a string and a missing value can all be searched alike. Number() removes
  // leading zeros, so "s03" becomes "S3".
  return distinctValues(
    Array.from(JSON.stringify(value ?? '').matchAll(/\bS(\d{1,3})\b/gi), ([, n]) => `S${Number(n)}`),
  )
}
