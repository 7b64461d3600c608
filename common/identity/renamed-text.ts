import { CJK } from '../scripts.ts'
import { escapeRegExp } from '../values.ts'
import { normalizeNameKey } from './name-key.ts'

/** A first name alone may be somebody else's too. */
const FULL_NAME = /\S[\s・]+\S|^\p{Script=Han}{4}/u
/** Chinese, Japanese and Korean put the next word right behind a name. */
const LETTER = `(?!${CJK.source})[\\p{L}\\p{M}\\p{N}_]`

/**
 * Puts a contact's new name into texts that have the former one. Null when either could mean somebody else: renamed to a
 * namesake by mistake, nobody could tell the two apart any more. The contact itself is among `contacts`.
 */
export function nameReplacer(
  from: string,
  name: string,
  contacts: ReadonlyArray<{ name: string }>,
): ((text: string) => string) | null {
  if (!FULL_NAME.test(from)) return null
  const keys = [from, name].map(normalizeNameKey)
  if (contacts.filter(contact => keys.includes(normalizeNameKey(contact.name))).length > 1) return null
  // the new name, another person's or a company's may hold the former one
  const longer = contacts.map(contact => contact.name).filter(other => other.includes(from))
  const names = [from, name, ...longer].sort((a, b) => b.length - a.length).map(escapeRegExp)
  const pattern = new RegExp(`(?<!${LETTER}-?)(?:${names.join('|')})(?!-?${LETTER})`, 'gu')
  return text => text.replace(pattern, found => (found === from ? name : found))
}
