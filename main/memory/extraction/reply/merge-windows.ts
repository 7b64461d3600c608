import { normalizeQuoteText } from '../../prompts/quotes.ts'
import type { ExtractionReply, VerifiedQuote } from './reply.ts'

/** One reply for the meeting: what overlapping windows both found is listed once. */
export function mergeExtractionWindows(replies: readonly ExtractionReply[]): ExtractionReply {
  return {
    items: mergeBy(
      replies.flatMap(reply => reply.items),
      item => [item.subject.toLowerCase(), item.predicate, normalizeQuoteText(item.object ?? item.statement)],
      (kept, repeat) => ({
        ...kept,
        confidence: Math.max(kept.confidence, repeat.confidence),
        evidence: withNewLines(kept.evidence, repeat.evidence),
      }),
    ),
    relations: mergeBy(
      replies.flatMap(reply => reply.relations),
      ({ from, type, to }) => [from.toLowerCase(), type, to.toLowerCase()],
      (kept, repeat) => ({
        ...kept,
        role: kept.role ?? repeat.role,
        context: kept.context ?? repeat.context,
        validFrom: kept.validFrom ?? repeat.validFrom,
        validTo: kept.validTo ?? repeat.validTo,
        evidence: withNewLines(kept.evidence, repeat.evidence),
      }),
    ),
    people: mergeBy(
      replies.flatMap(reply => reply.people),
      ({ name }) => [name.toLowerCase()],
      (kept, repeat) => ({ ...kept, org: kept.org ?? repeat.org, speaker: kept.speaker ?? repeat.speaker }),
    ),
    projects: mergeBy(
      replies.flatMap(reply => reply.projects),
      ({ name }) => [name.toLowerCase()],
      kept => kept,
    ),
    completions: replies.flatMap(reply => reply.completions),
    reminders: replies.flatMap(reply => reply.reminders),
    gists: mergeBy(
      replies.flatMap(reply => reply.gists).map(({ speaker, gist }) => ({ speaker, texts: [gist] })),
      ({ speaker }) => [speaker],
      (kept, repeat) => ({ ...kept, texts: [...new Set([...kept.texts, ...repeat.texts])] }),
    ).map(({ speaker, texts }) => ({ speaker, gist: texts.slice(0, 2).join('; ').slice(0, 240) })),
  }
}

function mergeBy<T>(entries: T[], keyOf: (entry: T) => unknown[], merge: (kept: T, repeat: T) => T): T[] {
  const merged = new Map<string, T>()
  for (const entry of entries) {
    const key = JSON.stringify(keyOf(entry))
    const kept = merged.get(key)
    merged.set(key, kept ? merge(kept, entry) : entry)
  }
  return [...merged.values()]
}

function withNewLines(kept: VerifiedQuote[], more: VerifiedQuote[]): VerifiedQuote[] {
  const all = [...kept]
  for (const quote of more) if (!all.some(known => known.utteranceId === quote.utteranceId)) all.push(quote)
  return all
}
