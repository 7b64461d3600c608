import lists from 'stopwords-iso/stopwords-iso.json' with { type: 'json' }
import { UNSPACED } from '../../../common/scripts.ts'
import { wordSet } from './phrase-list.ts'

/** The package's list has words that tell, such as "order", "copy" and "test". */
const ENGLISH = wordSet(`
  the a an and or of for to by on in at with from about into out up off over as than then so all again also still now
  not this that these those it its his her their our my your he she they we i you him them us me who which there will
  would shall should can could may must is are was were be been being has have had do does did am let going needs need
  plans wants want promised promises agreed decided prefers finally soon today tomorrow tonight next week month team
  end days later possible`)

/** What other lists lack, or have only in longer words: above all, that somebody must do or has promised it. */
const USUAL = wordSet(`
  versprochen vereinbart beschlossen bevorzugt werden müssen möchte gerne statt nächste nächsten übermorgen monatsende
  promis tiene prometido promesso precisa prometeu beloofd moeten måste behöver lovat lovet obiecała obiecał должен
  должна обещал обещала trebuie lupasi する した して って しま ます こと ことに 予定 約束 担当 決定 希望 さん いただく もらう くれる くださる 需要 负责 今 中 末 月末 週
  明け 예정 함`)

/** By word, the languages in which it is grammar. */
const LANGUAGES = new Map<string, string[]>()
for (const [language, words] of Object.entries({ ...lists, en: ENGLISH }))
  for (const word of words) {
    const languages = LANGUAGES.get(word)
    if (languages) languages.push(language)
    else LANGUAGES.set(word, [language])
  }

const segmenter = new Intl.Segmenter('ja', { granularity: 'word' })
/** The same promises are compared with each new one. */
const segmented = new Map<string, string[]>()

/** In lower case. Splitting is five times quicker, where there are spaces. */
export function wordsOf(text: string): string[] {
  const lower = text.toLowerCase()
  if (!UNSPACED.test(lower)) return lower.split(/[^\p{L}\p{M}\p{N}]+/u).filter(Boolean)
  const known = segmented.get(text)
  if (known) return known
  if (segmented.size >= 5_000) segmented.clear()
  const words = [...segmenter.segment(lower)].flatMap(({ segment, isWordLike }) =>
    isWordLike ? segment : [],
  )
  segmented.set(text, words)
  return words
}

const times = new Map<string, ReadonlySet<string>>()

/** Weekdays, "tomorrow" and "next week". */
function timesIn(language: string): ReadonlySet<string> {
  const format = new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' })
  const names = Array.from({ length: 7 }, (_, day) => format.format(Date.UTC(2026, 1, 1 + day)))
  const relative = new Intl.RelativeTimeFormat(language, { numeric: 'auto' })
  const near = (['day', 'week', 'month'] as const).flatMap(unit => [0, 1].map(n => relative.format(n, unit)))
  return new Set([...names, ...near].flatMap(wordsOf))
}

/** Whether a word only ties others together, in the language whose list holds most of these words. */
export function grammarOf(words: readonly string[]): (word: string) => boolean {
  // one word isn't enough: "logo" is Portuguese, too
  const counts = new Map([['en', 1]])
  for (const word of words)
    for (const each of LANGUAGES.get(word) ?? []) counts.set(each, (counts.get(each) ?? 0) + 1)
  const [language] = [...counts].reduce((most, each) => (each[1] > most[1] ? each : most))
  const days = times.get(language) ?? timesIn(language)
  times.set(language, days)
  return word =>
    USUAL.has(word) ||
    days.has(word) ||
    (language === 'en'
      ? ENGLISH.has(word)
      : word.length <= 4 && LANGUAGES.get(word)?.includes(language) === true)
}
