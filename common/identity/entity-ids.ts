/*
 * Derives entity, fact and relationship ids from the slug of a normalized name, so spellings with
 * one name key share an id: "Kim Lee" of kind person gives "person:kim-lee".
 */
import { normalizeNameKey } from './name-key.ts'
import type { VaultEntityKind } from './vault-store.ts'

const SLUG_LENGTH = 48

function entitySlug(name: string): string {
  // Letters and digits of every script stay, other runs become one hyphen; a name of punctuation
  // alone leaves an empty slug.
  return normalizeNameKey(name)
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
    .slice(0, SLUG_LENGTH)
}

export function entityIdFor(kind: VaultEntityKind, name: string): string {
  return `${kind}:${entitySlug(name)}`
}

export function factIdFor(subjectId: string, predicate: string): string {
  return `${subjectId}|${entitySlug(predicate)}`
}

export function relationshipIdFor(fromId: string, type: string, toId: string): string {
  return `${fromId}|${entitySlug(type)}|${toId}`
}

/** A fixed locale: pages, main process and other devices must order ids alike. */
export const compareIds: (a: string, b: string) => number = new Intl.Collator('en').compare
