// Pieces that no rule may change are swapped for numbers between private-use characters, and back at the end.
import { ALNUM, pattern } from './word-lists.ts'

/** From here on a number stands for a dictionary word, which ends a sentence like any other word. */
const DICTIONARY_BASE = 1_000_000

const PLACEHOLDER = /[\uE000\uE002](\d+)[\uE001\uE003]/g

export class PlaceholderHolder {
  readonly saved: string[] = []
  readonly #open: string
  readonly #close: string

  /** A holder that works inside another one's text takes the second pair of brackets. */
  constructor(inner = false) {
    this.#open = inner ? '\uE002' : '\uE000'
    this.#close = inner ? '\uE003' : '\uE001'
  }

  hold(text: string, dictionary = false): string {
    const index = this.saved.push(text) - 1
    return `${this.#open}${index + (dictionary ? DICTIONARY_BASE : 0)}${this.#close}`
  }

  restore(text: string): string {
    return text.replace(pattern('g')`${this.#open}(\d+)${this.#close}`, (_, number) => {
      const index = Number(number) % DICTIONARY_BASE
      const held = this.saved[index] ?? ''
      // a web address may have swallowed an e-mail address that was held before it
      return held.replace(PLACEHOLDER, (inner, earlier) =>
        Number(earlier) < index ? this.restore(inner) : inner,
      )
    })
  }
}

export const placeholdersAsLetters = (text: string): string => text.replace(PLACEHOLDER, 'x')
export const hasPlaceholder = (text: string): boolean => /[\uE000\uE002]/.test(text)

export function endsWithProtected(text: string): boolean {
  const number = /[\uE000\uE002](\d+)[\uE001\uE003]$/.exec(text)?.[1]
  return number !== undefined && Number(number) < DICTIONARY_BASE
}

/** Replaces matches, but never the number inside a placeholder. */
export function replaceOutside(text: string, search: RegExp, replace: (match: string) => string): string {
  return text
    .split(/([\uE000\uE002]\d+[\uE001\uE003])/)
    .map((piece, index) => (index % 2 ? piece : piece.replace(search, replace)))
    .join('')
}

export const EMAIL = String.raw`(?<![A-Za-z\d._%+-])[A-Za-z\d._%+-]+@(?:[A-Za-z\d-]+\.)+[A-Za-z]{2,}`
const URL_CHARACTER = String.raw`(?:[\w\-.~%!$&'()*+,;=:@/?#[\]\p{sc=Han}\p{sc=Katakana}ー]|–(?=${ALNUM}))`
const WEB_ADDRESS = `https?://${URL_CHARACTER}+`
const DOMAIN = String.raw`(?<![\p{L}\p{N}@.]|--)(?:[A-Za-z\d-]+\.)+[A-Za-z]{2,}(?:/${URL_CHARACTER}*)?`
const IDENTIFIER = String.raw`(?<!${ALNUM})(?:[A-Za-z][A-Za-z\d]*(?:_[A-Za-z\d]+)+|_\w+|[a-z]+[A-Z][A-Za-z\d]*)(?!${ALNUM})`

const PROTECTED = [EMAIL, WEB_ADDRESS, DOMAIN, IDENTIFIER].map(source => new RegExp(source, 'gu'))
const ADDRESSES = pattern('g')`${WEB_ADDRESS}|${EMAIL}|${DOMAIN}`

function holdMatches(text: string, search: RegExp, holder: PlaceholderHolder): string {
  return text.replace(search, match => {
    const bare = match.replace(/(?<![.,!?;:)\]])[.,!?;:)\]]+$/, '')
    return holder.hold(bare) + match.slice(bare.length)
  })
}

/** Holds e-mail and web addresses, domains and code identifiers. */
export function protectTerms(text: string, holder: PlaceholderHolder): string {
  return PROTECTED.reduce((result, search) => holdMatches(result, search, holder), text)
}

export function protectAddresses(text: string, holder: PlaceholderHolder): string {
  return holdMatches(text, ADDRESSES, holder)
}
