import { toHiragana } from '../scripts.ts'

const HONORIFIC = /(?<!\s)\s*(?:さん|さま|ちゃん|くん|氏|先生)$/

/** The one form in which names are compared and ids are made: "JOSÉ さん" and "jose" are the same person.
 * Stored and synchronised, so it must not depend on the computer's locale. */
export function normalizeNameKey(name: string): string {
  const letters = name
    .normalize('NFKC')
    .toLowerCase()
    .normalize('NFKD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
  return toHiragana(letters).normalize('NFC').replace(/\s+/g, ' ').trim().replace(HONORIFIC, '').trim()
}

/** As a contact is called: without the honorific of its mention. */
export function withoutHonorific(name: string): string {
  return name.trim().replace(HONORIFIC, '')
}
