// What the text rules build their patterns from. `\b` and `\w` know only ASCII, so words are told by these.
import type { AppCategory } from '../types.ts'

export const ALNUM = String.raw`[\p{L}\p{N}]`
export const CLOSING_MARKS = `["'”’)\\]」』]`

export const words = (list: string): string[] => list.trim().split(/\s+/)
export const wordSet = (list: string): ReadonlySet<string> => new Set(words(list))

export const anyOf = (patterns: Iterable<string>): string => `(?:${[...patterns].join('|')})`
export const wholeWord = (patterns: Iterable<string>): string => `(?<!${ALNUM})${anyOf(patterns)}(?!${ALNUM})`

/** A Unicode regular expression written as a template, so that it can be put together from pieces. */
export const pattern =
  (flags = '') =>
  (source: TemplateStringsArray, ...pieces: string[]): RegExp =>
    new RegExp(String.raw(source, ...pieces), `${flags}u`)

/** Lower case, with a straight apostrophe. */
export const wordKey = (word: string): string => word.toLowerCase().replaceAll('’', "'")

const LAST_WORD = /(?<![\p{L}\p{N}'’])[\p{L}\p{N}'’]+$/u
/** No listed word is longer; looking further back would make long dictations slow. */
const WORD_REACH = 40

export const lastWord = (text: string): string => wordKey(LAST_WORD.exec(text.slice(-WORD_REACH))?.[0] ?? '')

export const upperFirst = (text: string): string => text.replace(/^\p{Ll}/u, letter => letter.toUpperCase())

/** The rules for prose leave such text alone. */
export const isTechnical = (category: AppCategory | undefined): boolean =>
  category === 'code' || category === 'terminal'
