import {
  endOfName,
  HONORIFICS,
  nameWords,
  normalizeNameKey,
  withoutHonorific,
} from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { UNSPACED } from '../../../../common/scripts.ts'
import { escapeRegExp } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { EntityRow } from '../../db/row-types.ts'
import { rowAliases } from '../../rows/entities.ts'
import { currentJob } from '../../rows/jobs.ts'
import { STOP_WORDS } from '../../rules/word-lists.ts'
import { ROMANISED_HONORIFICS, withoutRomanisedHonorific } from './name-variants.ts'

/** Of Vietnam, Korea and China, where they come first; the surest ones first. */
const FAMILIES =
  'nguyen tran pham le kim lee park choi wang zhang chen li liu wong chan huynh phan vu vo bui dang ngo hoang duong ly dinh do ho jeong jung kang cho yoon jang lim han shin seo kwon hwang yang huang zhao wu zhou xu cheung lam lin tan ng song sun'.split(
    ' ',
  )
/** As of Nguyen Van An, Kim Min-jun and Wong Ka Wai, but not of Kim Marie Jensen: each further part is one syllable. */
const SYLLABLES =
  /^(?!(?:kim|lee|lin|han) van )[a-z]+(?= )(?:[ -][^aeiouy -]*[aeiouy]+(?:ng|nh|ch|[bcghklmnprtw])?){2,4}$/
/** Hungarians write it first, too, and these are nobody's first names. */
const HUNGARIAN =
  /^(?:nagy|kovacs|toth|szabo|horvath|varga|kiss|molnar|nemeth|farkas|balogh|papp|takacs|juhasz|lakatos|meszaros) /
const TITLES =
  'mr|mister|mrs|ms|miss|mx|dr|doctor|prof|professor|herr|frau|monsieur|madame|mme|se[nñ]ora?|signora?'
const TITLE_BEFORE = new RegExp(String.raw`^(?:(?:${TITLES})\b\.?\s*)+(?=\S)`, 'i')
const BEFORE_FAMILY_NAME = /^(?:herr|frau|monsieur|madame|mme)\b/i
const TITLES_AFTER =
  '[様君]|先輩|主任|専務|常務|取締役|監督|マネー?ジャー|リーダー|ディレクター|C[A-Z]O|教授|博士|弁護士|(?:代表|取締役|執行役員|[副本支])*(?:工場|[部課係社会室店所局次班院校署])長'
const TITLE_AFTER = new RegExp(String.raw`(?<=\S)\s*(?:${TITLES_AFTER})$`)
/** 中村さん and 中村課長; Ms Quist; Quist-san */
const ADDRESSED = [
  new RegExp(
    String.raw`([\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]{1,12}?)\s*(?:${HONORIFICS}|${TITLES_AFTER})`,
    'gu',
  ),
  new RegExp(String.raw`(?<!\p{L})(?:${TITLES})\b\.?\s+(\p{L}(?:[\p{L}\p{M}-]|['’](?!s\b))+)`, 'giu'),
  new RegExp(String.raw`(?<!\p{L})(\p{L}[\p{L}\p{M}'’]+)[ -](?:${ROMANISED_HONORIFICS})(?!\p{L})`, 'giu'),
]

/** "Cole" for "Mr. Cole", "田中" for "田中部長". */
export function withoutTitle(name: string): string {
  return withoutRomanisedHonorific(withoutHonorific(name))
    .replace(TITLE_AFTER, '')
    .replace(TITLE_BEFORE, '')
    .trim()
}

/** For a `textKey`: finds "Ms Quist", "N. Quist" and "Quist-san", but neither the noun Quist nor Ms Quist-Meyer. */
export function addressPattern(name: string, initial: string): RegExp {
  const key = escapeRegExp(name)
  return new RegExp(
    String.raw`(?<!\p{L})(?:${TITLES}|${escapeRegExp(initial)})\.? ${key}(?!-?\p{L})|(?<!\p{Script=Latin})${key}(?:${HONORIFICS}|[ -](?:${ROMANISED_HONORIFICS})(?!\p{L}))`,
    'u',
  )
}

type NamePart = 'whole' | 'first' | 'family' | 'inside'

const joined = (words: string) => words.replace(/[ -]/g, '')
const isJapaneseOrder = (name: string) => UNSPACED.test(name) && !name.includes('・')

function isFamilyFirst(known: string): boolean {
  const words = nameWords(known)
  const name = words.join(' ')
  const [first, last] = [words[0]!, words.at(-1)!].map(word => FAMILIES.indexOf(word)) as [number, number]
  // Kim de Boer has a syllable in lower case
  const isAsian = first >= 0 && (last < 0 || first < last) && SYLLABLES.test(name) && !/ \p{Ll}/u.test(known)
  // directories write MÜLLER Anna
  return isAsian || HUNGARIAN.test(name) || /^\p{Lu}{3,} \p{Lu}\p{Ll}/u.test(known)
}

/** Which of somebody's names a shorter one is: García is inside Gabriel García Márquez. */
function partOfName(known: string, short: string): NamePart | null {
  const letters = joined(normalizeNameKey(short))
  if (joined(normalizeNameKey(known)) === letters) return 'whole'
  if (isJapaneseOrder(known)) {
    const end = endOfName(known, short)
    return end && (end === 'start' ? 'family' : 'first')
  }
  const words = nameWords(known).join(' ')
  // "Min Jun" is Min-jun, but Jean isn't Jean-Luc
  const pattern = [...letters].map(escapeRegExp).join('[ -]?')
  const found = new RegExp(String.raw`(?<!\S)${pattern}(?!\S)`).exec(words)
  if (!found) return null
  const isEnd = found.index + found[0].length === words.length
  // nor is Minh Le Minh Anh
  if (isFamilyFirst(known)) return found.index === 0 ? 'family' : isEnd ? 'first' : null
  return found.index === 0 ? 'first' : isEnd ? 'family' : 'inside'
}

/**
 * The people whom a first or family name may mean, or a full one with a title. A family name alone tells nothing of the
 * only person who has it: it may be somebody new's first name.
 */
export function peopleCalled(
  db: MemoryDb,
  written: string,
  {
    attendees,
    mayBeOrg = false,
    isSpeaker = false,
  }: {
    attendees?: ReadonlySet<string>
    /** Many companies are called by a family name. */
    mayBeOrg?: boolean
    /** Nobody knows how a label was meant. */
    isSpeaker?: boolean
  } = {},
): EntityRow[] {
  const name = withoutTitle(written)
  const hasTitle = name !== written.trim()
  const key = normalizeNameKey(name)
  const isWord = key.length < 2 || (STOP_WORDS.has(key) && !/^\p{Lu}/u.test(name))
  if (!key || (key.length < 3 && !UNSPACED.test(key) && isWord)) return []
  const isFamilyName = BEFORE_FAMILY_NAME.test(written.trim()) && !key.includes(' ')
  const found = new Map<string, { person: EntityRow; parts: NamePart[]; isClear: boolean }>()
  for (const person of db.all<EntityRow>(
    `SELECT * FROM entity_index WHERE kind = 'person' AND NOT archived AND id <> ? AND id IN
     (SELECT entity_id FROM entity_keys WHERE instr(replace(replace(key, '-', ''), ' ', ''), ?)) ORDER BY id`,
    SELF_ID,
    joined(key),
  )) {
    for (const known of [person.name, ...rowAliases(person)]) {
      const part = partOfName(known, name)
      const isUsual = part === 'whole' || part === (isJapaneseOrder(known) ? 'family' : 'first')
      if (!part || (part === 'first' && isFamilyName) || (!isUsual && mayBeOrg && !hasTitle)) continue
      const { parts = [], isClear = false } = found.get(person.id) ?? {}
      found.set(person.id, {
        person,
        parts: [...parts, part],
        isClear: isClear || isUsual || hasTitle || Boolean(attendees?.has(person.id)),
      })
    }
  }
  const called = [...found.values()]
  const byFirstName = called.filter(({ parts }) => parts.includes('first') || parts.includes('whole'))
  const isBare = !isSpeaker && !hasTitle && !/\p{Script=Han}/u.test(name)
  const meant = isBare && byFirstName.length > 0 ? byFirstName : called
  // Ann may be somebody new, though Mary Ann Parker and Jo Ann Lee are known
  const isKnown = meant.length > 1 && meant.some(({ parts }) => parts.some(part => part !== 'inside'))
  return isKnown || meant.some(({ isClear }) => isClear) ? meant.map(({ person }) => person) : []
}

/** The people whom a text addresses by a part of their name. */
export function addressedPeople(db: MemoryDb, text: string): Array<{ name: string; people: EntityRow[] }> {
  const addressed = ADDRESSED.flatMap(pattern => [...text.normalize('NFKC').matchAll(pattern)])
  return [...new Map(addressed.map(([address, name]) => [address, name!]))].flatMap(([address, written]) => {
    for (const start of nameStarts(written)) {
      const name = written.slice(start)
      // of an unknown 鈴木一郎, the end is no 田中一郎
      const isEnd = /[\p{Script=Han}\p{Script=Katakana}ー]$/u.test(written.slice(0, start))
      const people = peopleCalled(db, address.replace(written, name)).filter(
        person => !isEnd || [person.name, ...rowAliases(person)].some(known => beginsWith(known, name)),
      )
      // of two 鈴木, 鈴木部長 is the one whose role is 営業部長 or 部長兼工場長, and not 副部長 or 部長代理
      const called = escapeRegExp(address.replace(written, '').trim())
      const title = new RegExp(String.raw`(?<!副)${called}(?![^\P{L}兼])`, 'u')
      const holders = people.filter(({ id }) =>
        title.test(currentJob(db, id, { skipExcluded: true }).role ?? ''),
      )
      if (people.length > 0) return [{ name, people: holders.length > 0 ? holders : people }]
    }
    return []
  })
}

const beginsWith = (known: string, name: string) =>
  normalizeNameKey(known) === normalizeNameKey(name) || endOfName(known, name) === 'start'

const MOST_WORDS_OF_A_NAME = 3
let japaneseWords: Intl.Segmenter | undefined

/** Japanese has no space before a name: 昨日中村さんと. In 北中村さん it begins at 北. */
function nameStarts(text: string): number[] {
  if (!UNSPACED.test(text)) return [0]
  japaneseWords ??= new Intl.Segmenter('ja', { granularity: 'word' })
  const words = [...japaneseWords.segment(text)]
  return words
    .filter((_, i) => !/^\p{Script=Han}$/u.test(words[i - 1]?.segment ?? ''))
    .map(({ index }) => index)
    .slice(-MOST_WORDS_OF_A_NAME)
}
