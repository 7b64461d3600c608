import lists from 'stopwords-iso/stopwords-iso.json' with { type: 'json' }
import { UNSPACED } from '../../../common/scripts.ts'
import { wordSet } from './phrase-list.ts'

/** The package's list has words that tell, such as "order", "copy" and "test". */
const ENGLISH = wordSet(`
  the a an and or of for to by on in at with from about into out up off over as than then so all again also still now not
  this that these those it its his her their our my your he she they we i you him them us me who which there
  will would shall should can could may must is are was were be been being has have had do does did am let
  going needs need plans wants want promised promises agreed decided prefers finally soon today tomorrow tonight next week
  month team`)

/** What other lists lack, or have only in longer words. */
const USUAL = wordSet(`
  versprochen nächste nächsten vereinbart beschlossen bevorzugt werden müssen möchte gerne statt tiene promis promesso
  する した して って しま ます こと ことに 予定 約束 担当 決定 希望 さん いただく もらう くれる くださる 需要 负责 예정 함`)

const WEEKDAYS = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl', 'ja', 'zh', 'ko'].flatMap(language =>
  Array.from({ length: 7 }, (_, day) =>
    new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' })
      .format(Date.UTC(2026, 1, 1 + day))
      .toLowerCase(),
  ),
)
for (const weekday of WEEKDAYS) (USUAL as Set<string>).add(weekday)

const LANGUAGES = new Map<string, string[]>()
for (const [language, words] of Object.entries({ ...lists, en: [...ENGLISH] }))
  for (const word of words) LANGUAGES.set(word, [...(LANGUAGES.get(word) ?? []), language])

const segmenter = new Intl.Segmenter('ja', { granularity: 'word' })

/** In lower case. Splitting is five times quicker, where there are spaces. */
export function wordsOf(text: string): string[] {
  const lower = text.toLowerCase()
  if (!UNSPACED.test(lower)) return lower.split(/[^\p{L}\p{M}\p{N}]+/u).filter(Boolean)
  return [...segmenter.segment(lower)].flatMap(({ segment, isWordLike }) => (isWordLike ? segment : []))
}

/** Whether a word only ties others together, in the language whose list holds most of these words. */
export function grammarOf(words: readonly string[]): (word: string) => boolean {
  const counts = new Map<string, number>()
  for (const word of words)
    for (const each of LANGUAGES.get(word) ?? []) counts.set(each, (counts.get(each) ?? 0) + 1)
  let language = 'en'
  // "logo" is Portuguese, too
  counts.set(language, Math.max(1, counts.get(language) ?? 0))
  for (const [each, count] of counts) if (count > (counts.get(language) ?? 0)) language = each
  return word =>
    USUAL.has(word) ||
    (language === 'en'
      ? ENGLISH.has(word)
      : word.length <= 4 && LANGUAGES.get(word)?.includes(language) === true)
}
