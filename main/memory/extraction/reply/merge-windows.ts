/*
 * Joins the replies for the windows of one meeting into a single reply. Items are folded in window
 * by window, first by equal content and then by likeness on a shared transcript line; relations,
 * people, projects and gists are grouped by a key. Throughout, the first finding keeps its place
 * and wording, and later ones only fill gaps and add evidence, so the order of the replies
 * matters.
 */
import { distinctValues } from '../../../../common/values.ts'
import { normalizeQuoteText } from '../../prompts/quotes.ts'
import { mayBeSameName } from '../../rules/commitment-terms.ts'
import { areForOtherYears } from '../../rules/each-year.ts'
import { isOtherPromise, jaccardScore, nameTokenSet, promiseTerms } from '../../rules/promise-terms.ts'
import { isSameMatter } from '../../rules/same-matter.ts'
import { mayBeSamePromise, partialDay, wordingOf } from '../../rules/same-promise.ts'
import type { ExtractedItem, ExtractionReply, VerifiedQuote } from './parse-reply.ts'

/** One reply for the meeting: what overlapping windows both found is listed once. */
export function mergeExtractionWindows(replies: readonly ExtractionReply[]): ExtractionReply {
  // In the gists below, two texts of 150 characters make 302 with the separator and are cut to
  // 240.
  return {
    items: replies.reduce<ExtractedItem[]>((items, reply) => withItemsOfWindow(items, reply), []),
    relations: mergeBy(
      replies.flatMap(reply => reply.relations),
      // who is promoted ends one role and begins another at the same company
      ({ from, type, to, role, context }) => [
        from.toLowerCase(),
        type,
        to.toLowerCase(),
        type === 'works_at' && role,
        type === 'client_of' && context?.toLowerCase(),
      ],
      (kept, repeat) => ({
        ...kept,
        known: kept.known ?? repeat.known,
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
    organizations: distinctValues(replies.flatMap(reply => reply.organizations)),
    projects: mergeBy(
      replies.flatMap(reply => reply.projects),
      ({ name }) => [name.toLowerCase()],
      (kept, repeat) => ({
        ...kept,
        formerly: kept.formerly ?? repeat.formerly,
        evidence: withNewLines(kept.evidence, repeat.evidence),
      }),
    ),
    completions: replies.flatMap(reply => reply.completions),
    reminders: replies.flatMap(reply => reply.reminders),
    withdrawn: replies.flatMap(reply => reply.withdrawn),
    gists: mergeBy(
      replies.flatMap(reply => reply.gists).map(({ speaker, gist }) => ({ speaker, texts: [gist] })),
      ({ speaker }) => [speaker],
      (kept, repeat) => ({ ...kept, texts: [...new Set([...kept.texts, ...repeat.texts])] }),
    ).map(({ speaker, texts }) => ({ speaker, gist: texts.slice(0, 2).join('; ').slice(0, 240) })),
  }
}

/** The lines that two windows share are read twice, and worded differently each time. */
export function withItemsOfWindow(earlier: ExtractedItem[], { items }: ExtractionReply): ExtractedItem[] {
  // A copy that is only appended to or replaced in place, so an index into `earlier` means the
  // same entry in `merged`.
  const merged = [...earlier]
  const repeated = new Set<number>()
  for (const item of items) {
    let at = merged.findIndex(each => isSameItem(each, item))
    if (at < 0) {
      // Likeness is measured against earlier windows only, and an entry that this window has
      // already repeated scores 0. Two similar promises from one line of the same window therefore
      // stay two.
      const scores = earlier.map((known, i) => (repeated.has(i) ? 0 : likenessOnSameLine(known, item)))
      const best = Math.max(0, ...scores)
      // Without the check for 0, `indexOf` would pick the first entry when nothing is alike.
      at = best > 0 ? scores.indexOf(best) : -1
    }
    const kept = merged[at]
    if (!kept) {
      merged.push(item)
      continue
    }
    repeated.add(at)
    // A repeated item becomes a new object. `withPromiseChanges` finds promises by identity, so
    // changes that were read for the old object no longer apply to this one.
    merged[at] = {
      ...kept,
      due: kept.due ?? item.due,
      known: kept.known ?? item.known,
      confidence: Math.max(kept.confidence, item.confidence),
      evidence: withNewLines(kept.evidence, item.evidence),
    }
  }
  return merged
}

/**
 * A promise belongs to its owner, whatever subject the model wrote; without an owner the subject
 * counts.
 */
const subjectOf = ({ owner, subject }: ExtractedItem) => (owner ?? subject).toLowerCase()
const promiseOf = ({ statement, object, due }: ExtractedItem) => ({
  text: wordingOf(statement, object),
  dueDate: partialDay(due),
})

const namesOf = (a: ExtractedItem, b: ExtractedItem) =>
  distinctValues([a.subject, a.owner, b.owner, a.counterparty, b.counterparty])

function isSameItem(a: ExtractedItem, b: ExtractedItem): boolean {
  // Compares the values where there are any, so two facts with the same object match even if their
  // statements are worded differently.
  const value = a.object ?? a.statement
  return (
    a.predicate === b.predicate &&
    subjectOf(a) === subjectOf(b) &&
    normalizeQuoteText(value) === normalizeQuoteText(b.object ?? b.statement) &&
    (a.kind !== 'commitment' ||
      (mayBeSameName(a.counterparty, b.counterparty) &&
        mayBeSamePromise(promiseOf(a), promiseOf(b)) &&
        !isOtherPromise(a.statement, b.statement, nameTokenSet(namesOf(a, b))))) &&
    !areForOtherYears(a, b) &&
    isSameMatter(a, b, distinctValues([a.subject, a.project, b.project]))
  )
}

/**
 * Returns 0 for a pair that must not be merged, otherwise the share of terms in common: two shared
 * terms out of three in all give 2/3.
 */
function likenessOnSameLine(a: ExtractedItem, b: ExtractedItem): number {
  const shareLine = a.evidence.some(({ utteranceId }) =>
    b.evidence.some(other => other.utteranceId === utteranceId),
  )
  if (!shareLine || subjectOf(a) !== subjectOf(b) || a.kind !== b.kind) return 0
  // The key of a promise may differ between readings, so only other kinds need the same predicate.
  if (
    (a.kind !== 'commitment' && a.predicate !== b.predicate) ||
    !mayBeSamePromise(promiseOf(a), promiseOf(b))
  )
    return 0
  const names = namesOf(a, b)
  return jaccardScore(promiseTerms(promiseOf(a).text, names), promiseTerms(promiseOf(b).text, names))
}

/**
 * A map keeps the place of the first entry with a key, also when the merged one is set again.
 */
function mergeBy<T>(entries: T[], keyOf: (entry: T) => unknown[], merge: (kept: T, repeat: T) => T): T[] {
  const merged = new Map<string, T>()
  for (const entry of entries) {
    // Written as JSON, the parts of a key stay separate: "a", "bc" is not "ab", "c".
    const key = JSON.stringify(keyOf(entry))
    const kept = merged.get(key)
    merged.set(key, kept ? merge(kept, entry) : entry)
  }
  return [...merged.values()]
}

/**
 * Keeps one quote for each line, the first one found, and leaves both input lists unchanged.
 */
function withNewLines(kept: VerifiedQuote[], more: VerifiedQuote[]): VerifiedQuote[] {
  const all = [...kept]
  for (const quote of more) if (!all.some(known => known.utteranceId === quote.utteranceId)) all.push(quote)
  return all
}
