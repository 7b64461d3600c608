/** The keys by which a statement or a quote is recognised again. Every device must compute the same ones. */
import { hash64 } from './hash64.ts'

/** Punctuation goes after blanks were squeezed, so double blanks can remain: stored keys rely on that order. */
export function normalizeStatement(text: string | null | undefined): string {
  return (text ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .replace(/[.,;:!?。、！？「」『』"'()（）]/g, '')
    .trim()
}

/** `text` is the item's object, else its statement. */
export function itemDedupeKey(
  subjectId: string,
  predicate: string | null | undefined,
  text: string | null | undefined,
): string {
  return `${subjectId}|${(predicate ?? '').toLowerCase()}|${hash64(normalizeStatement(text))}`
}

/** Stands in an evidence key for whatever a line says of the subject under that predicate, in any words. */
export function wordlessKey(
  subjectId: string,
  { kind, predicate }: { kind: string; predicate?: string },
): string {
  return `${subjectId}|${kind === 'commitment' ? kind : (predicate ?? kind).toLowerCase()}|`
}

/** `sourceId` is the transcript line, else the note. */
export function evidenceKey(
  meetingId: string | null | undefined,
  sourceId: string | null | undefined,
  dedupeKey: string,
): string {
  return hash64(`${meetingId ?? ''}|${sourceId ?? ''}|${dedupeKey}`)
}

/** What the tombstone of a deleted relation refers to. */
export function relationKey(fromId: string, type: string, toId: string): string {
  return `${fromId}|${type}|${toId}`
}

/** Stands for somebody who has no entity yet: an unnamed speaker, an ambiguous name or an unknown one. */
export function isPlaceholderId(id: string): boolean {
  return /^(?:speaker|ambiguous|name):/.test(id)
}
