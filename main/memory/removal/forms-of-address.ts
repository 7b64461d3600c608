import { distinctValues, escapeRegExp } from '../../../common/values.ts'

/** "Ms Quist", "N. Quist", "クイストさん" or "nora.quist@…" for Nora Quist. */
interface FormOfAddress {
  /** The same for everybody who may be called so. */
  form: string
  /** Matches it in a `plainText` in any case; see `isName`. */
  pattern: string
}

const TITLES =
  `ms mrs mr miss mx dr doctor prof professor sir madam herr frau hr mme madame mlle monsieur senor senora
  senorita sr sra srta signor signora sig dhr meneer mevrouw mevr`
    .split(/\s+/)
    .join('|')
const NO_NAME = new RegExp(`^(?:${TITLES}|san|sama|sensei|kun|chan)$`, 'i')
/** Initials that are more often something else. */
const ABBREVIATIONS = new Set(
  'am pm eg ie us uk eu un ai ps cf ca vs nb no nr bv nv sa ag pc tv it hr pr dc la ny zb dh ua va so su id io uu'.split(
    ' ',
  ),
)
const HONORIFICS = '(?:[- ](?:san|sama|sensei|kun|chan)(?![a-z])| ?(?:さん|さま|様|氏|先生|くん|君|ちゃん))'
const START = '(?<![\\p{Script=Latin}\\p{N}])'
/** Ms Quist-Meyer is somebody else. */
const END = '(?!-?[\\p{Script=Latin}\\p{N}])'

/** Without accents, so that "José" is found as "Jose". */
export function plainText(text: string): string {
  return text
    .normalize('NFKC')
    .normalize('NFKD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .normalize('NFC')
}

export function emailsIn(text: string): string[] {
  return text.match(/[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)+/g) ?? []
}

export function formsOfAddress(name: string): FormOfAddress[] {
  const plain = plainText(name).toLowerCase().trim()
  if (plain.includes('@')) return [{ form: plain, pattern: START + escapeRegExp(plain) + END }]
  const isLatin = /^\p{Script=Latin}/u.test(plain)
  const words = plain.split(isLatin ? /\s+/ : /[\s・＝=]+/).filter(Boolean)
  return isLatin ? latinForms(words) : words.map(honoured)
}

/** Either name: foreigners are called by the first one, too. */
function honoured(name: string): FormOfAddress {
  // リンドクイストさん is somebody else, and so is 小林さん beside 林さん
  const before = /^\p{Script=Katakana}/u.test(name)
    ? '(?<![\\p{Script=Katakana}ー])'
    : name.length === 1
      ? '(?<!\\p{Script=Han})'
      : START
  return { form: `${name} san`, pattern: before + escapeRegExp(name) + HONORIFICS }
}

/** "a" and "I" are words, and so are other vowels in other languages. */
const initial = (letter: string) => (/[aeiouy]/.test(letter) ? `${letter}\\.` : `${letter}\\.?`)

/** What matched in a text is a name when written like one: "a green light" isn't A. Green, nor "miss green" Miss Green. */
export function isName(match: string, text: string): boolean {
  if (match.includes('@') || !/\p{Lu}/u.test(text)) return true
  const words = match.match(/\p{Script=Latin}{2,}/gu)?.filter(word => !NO_NAME.test(word)) ?? []
  return words.length === 0 || words.some(word => /^\p{Lu}/u.test(word))
}

function latinForms(words: readonly string[]): FormOfAddress[] {
  const [first = '', ...rest] = words
  // "van der Berg"
  const particle = rest.findIndex(word =>
    /^(?:van|von|de|del|della|di|da|dos|du|la|le|el|al|bin|ibn|ter|ten|zu)$/.test(word),
  )
  const family = (particle >= 0 ? rest.slice(particle) : rest.slice(-1)).join(' ') || first
  const titled = {
    form: `title ${family}`,
    pattern: `${START}(?:${TITLES})\\.? (?:${first[0]}\\.? ?)?${escapeRegExp(family)}${END}`,
  }
  const honours = distinctValues([first, family]).map(honoured)
  if (family === first) return [titled, ...honours]
  const way = (form: string, ...patterns: string[]) => ({
    form,
    pattern: patterns.map(pattern => START + pattern).join('|'),
  })
  const [f, q] = [escapeRegExp(first[0]!), escapeRegExp(family[0]!)]
  const [given, last] = [escapeRegExp(first), escapeRegExp(family)]
  const joined = escapeRegExp(family.replace(/[^\p{L}]/gu, ''))
  return [
    titled,
    ...honours,
    way(
      `${first} ${family}`,
      `${given} ${last}${END}`,
      `${given}[._-]?${joined}@`,
      `${joined}[._-]?${given}@`,
    ),
    way(`${f} ${family}`, `${initial(f)} ${last}${END}`, `${f}[._-]?${joined}@`, `${joined}[._-]?${f}@`),
    way(`${first} ${q}`, `${given} ${initial(q)}${END}`),
    way(`${family}@`, `${joined}@`),
    ...(ABBREVIATIONS.has(f + q) ? [] : [way(`${f} ${q}`, `${f}\\. ?${q}\\.`)]),
  ]
}
