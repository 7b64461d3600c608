import { toHiragana, UNSPACED } from '../scripts.ts'

export const HONORIFICS = 'さん|さま|様|ちゃん|くん|氏|先生'
/** Only as they are written: Christian's クリスチャン ends like ちゃん once its katakana is folded. */
const HONORIFIC = new RegExp(String.raw`(?<!\s)\s*(?:${HONORIFICS})$`)
const APOSTROPHES = /[‘’ʼ`´′]/g
/** Letters that Unicode doesn't take apart into a plain one and its mark. */
const LATIN_LETTERS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ı: 'i' }
/** How people write these without their key. */
const TWO_LETTERS: Record<string, string> = { ä: 'ae', ö: 'oe', ü: 'ue', ø: 'oe', å: 'aa' }
const JAPANESE_LETTER = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]`
const HAN_END = /\p{Script=Han}$/u
const LEGAL_FORM = String.raw`(?:(?:株式|有限|合同|合資|合名)会社|\((?:株|有|同|資|名)\))`
const LEGAL_FORMS = new RegExp(String.raw`^${LEGAL_FORM}\s*(?=\S)|(?<=\S)\s*${LEGAL_FORM}$`, 'g')
const FOREIGN_FORMS = /(?<=\S)(?:[\s,]+(?:ltd|limited|inc|llc|corp|co|plc|gmbh|ag|k\.?k)\b\.?)+$/i
const SPACE_IN_JAPANESE = new RegExp(`(${JAPANESE_LETTER})[\\s・]+(?=${JAPANESE_LETTER})`, 'gu')

/** Made when it is needed: that takes longer than all else here. */
let segmenter: Intl.Segmenter | undefined

const MOST_CACHED = 20_000
const LONGEST_CACHED = 100

/** The one form in which names are compared and ids are made: "JOSÉ さん" and "jose" are the same person, and so are
 * "田中 太郎" and "田中太郎". Stored and synchronised, so it must not depend on the computer's locale. */
export const normalizeNameKey = cached(name => joinJapanese(foldLetters(withoutHonorific(name))))

/** A text in the letters of a name's key. */
export const textKey = cached(text => joinJapanese(foldLetters(text)))

/** A text as a search looks through it for a `searchKey`: with a second line if it can be spelled in two ways. */
export const searchText = cached(text => {
  const spelledOut = text.normalize('NFC').replace(/[äöüøå]/gi, letter => TWO_LETTERS[letter.toLowerCase()]!)
  return [...new Set([text, spelledOut].map(textKey))].join('\n')
})

/** What was typed into a search field: "muller" and "mueller" find Müller, and "マリナさん" マリナ. */
export function searchKey(typed: string): string {
  return normalizeNameKey(typed) || textKey(typed)
}

/** The keys of a name's words, for a first or a family name alone. */
export function nameWords(name: string): string[] {
  return spacedKey(name).split(' ')
}

const spacedKey = cached(name => foldLetters(withoutHonorific(name)).replace(SPACE_IN_JAPANESE, '$1 '))

/** As a contact is called: without the honorific of its mention. */
export function withoutHonorific(name: string): string {
  return name.trim().replace(HONORIFIC, '')
}

/** Which end of a known name a shorter one is. Japanese names are often written without a space. */
export function endOfName(knownName: string, shortName: string): 'start' | 'end' | null {
  const [known, part] = [nameWords(knownName).join(' '), nameWords(shortName).join(' ')]
  if (known.includes(' ')) {
    if (known.startsWith(`${part} `)) return 'start'
    return known.endsWith(` ${part}`) ? 'end' : null
  }
  const restLength = known.length - part.length
  if (!UNSPACED.test(part) || restLength < 1 || restLength > 3) return null
  if (known.startsWith(part) && HAN_END.test(part)) {
    const [words, own] = [japaneseWords(known), japaneseWords(part)]
    // 森 is short for 森健一, but for neither 森田 nor 森田健一; 中山 is for 中山陽菜, though that is cut into 中 山陽 菜
    if (words.startsWith(`${own} `) || (own === part && !words.startsWith(part))) return 'start'
  }
  return part.length > 1 && known.endsWith(part) && HAN_END.test(known.slice(0, restLength)) ? 'end' : null
}

/** With a space between them: 森 健一, but 森田 健一. */
const japaneseWords = cached(name => {
  segmenter ??= new Intl.Segmenter('ja', { granularity: 'word' })
  return Array.from(segmenter.segment(name), ({ segment }) => segment).join(' ')
})

/** あおぞら for 株式会社あおぞら, あおぞら株式会社 and あおぞら㈱: people leave it out, or don't know at which end it is. */
export const withoutLegalForm = cached(company => company.normalize('NFKC').trim().replace(LEGAL_FORMS, ''))

/** How people speak of a company: Norvale for Norvale Ltd. Others may have the same name with another form. */
export const spokenCompany = cached(company => withoutLegalForm(company).replace(FOREIGN_FORMS, ''))

function joinJapanese(folded: string): string {
  return folded.replace(SPACE_IN_JAPANESE, '$1')
}

function foldLetters(text: string): string {
  const letters = text
    .replace(APOSTROPHES, "'")
    .replace(/\p{Dash_Punctuation}/gu, '-')
    .normalize('NFKC')
    .toLowerCase()
    .normalize('NFKD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .replace(/[ßæœøłđı]/g, letter => LATIN_LETTERS[letter]!)
  return toHiragana(letters).normalize('NFC').replace(/\s+/g, ' ').trim()
}

/** A look-up or a search goes through all names, and making a key costs far more than comparing one. */
function cached(keyOf: (text: string) => string): (text: string) => string {
  const keys = new Map<string, string>()
  return text => {
    let key = keys.get(text)
    if (key === undefined) {
      key = keyOf(text)
      if (keys.size >= MOST_CACHED) keys.clear()
      if (text.length <= LONGEST_CACHED) keys.set(text, key)
    }
    return key
  }
}
