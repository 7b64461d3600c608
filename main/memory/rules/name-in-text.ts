import { containsName, countName, countPerson, isLatinText } from '../../../common/identity/name-in-text.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { STOP_WORDS } from './word-lists.ts'

export { containsName, isLatinText }

/** Shorter keys would turn up in every text. */
export function isSearchableKey(key: string): boolean {
  return isLatinText(key) ? key.replace(/\s/g, '').length >= 3 : key.length >= 2
}

/** A contact called Will or "The Chair" isn't meant by every "will" and "the": only by a capital inside a sentence. */
export function countWrittenName(
  written: string,
  normalized: string,
  key: string,
  isPerson: boolean,
): number {
  if (!STOP_WORDS.has(key) || !isLatinText(key))
    return isPerson ? countPerson(written, normalized, key) : countName(normalized, key)
  const capitalised = key[0]!.toUpperCase() + key.slice(1)
  return written.match(new RegExp(String.raw`(?<=[^.!?\s] )${capitalised}\b`, 'g'))?.length ?? 0
}

/** "Mark" may be the verb, so a first name needs its capital where the text has any, or where `strict` asks for it. */
export function containsFirstName(
  written: string,
  normalized: string,
  first: string,
  strict = false,
): boolean {
  if (countWrittenName(written, normalized, first, true) === 0) return false
  if (!isLatinText(first) || !(strict || /\p{Lu}/u.test(written))) return true
  const capitalised = written.match(/(?<![\p{L}\p{N}])\p{Lu}[\p{Script=Latin}\p{M}\p{N}]*/gu) ?? []
  const parts = first.split(/[^\p{L}\p{M}\p{N}]+/u)
  return capitalised.some(word => parts.includes(normalizeNameKey(word)))
}

/** Both "Otto" and "Iris" may be somebody's first name, and that of a firm or a project. */
export const isSingleWord = (key: string) => isLatinText(key) && !key.includes(' ')

export const firstWord = (key: string) => key.split(' ', 1)[0]!
