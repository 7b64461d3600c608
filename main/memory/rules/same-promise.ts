import { monthOf } from '../../../common/memory/months.ts'
import { numbersIn } from '../../../common/memory/same-value.ts'

/** What tells apart two promises in like words: the report for May isn't the one for June. */

export interface Promised {
  text: string
  dueDate?: string | null
}

const NUMBER_WORDS = new Map(
  ['first second third fourth fifth', 'one two three four five six seven eight nine ten'].flatMap(words =>
    words.split(' ').map((word, i) => [word, i + 1] as const),
  ),
)
const KANJI_DIGITS = '一二三四五六七八九十'
/** "Plan B", "Monday's minutes", "B案", "英語版". */
const NAMED_PART =
  /(?<=\p{L}{3} )[A-HJ-Z](?![\p{L}\p{N}'’.&-])|\b(?:Mon|Tues|Wednes|Thurs|Fri|Satur|Sun)day(?=['’]s)|(?<![A-Za-z])[A-Z](?=\p{Script=Han})|\p{Script=Han}{1,3}語/gu

export const wordingOf = (statement: string, object: string | null | undefined) =>
  `${statement} ${object ?? ''}`

/** A date as a reply gives it, when it says at least the month. */
export const partialDay = (date: string | null) => (date && /^\d{4}-\d\d/.test(date) ? date : null)

/** Two dates, two months or two numbers mean two promises. One that names none may still be the other. */
export function mayBeSamePromise(a: Promised, b: Promised): boolean {
  return mayBeSameDay(a.dueDate, b.dueDate) && haveSameMarks(a, b)
}

/** A month may be any of its days. */
export function mayBeSameDay(a: string | null | undefined, b: string | null | undefined): boolean {
  return !a || !b || a.startsWith(b) || b.startsWith(a)
}

/** Months, numbers and the like, but for those of the due date. */
export function haveSameMarks(a: Promised, b: Promised): boolean {
  const [first, second] = [marksOf(a), marksOf(b)]
  return (
    !differ(first.months, second.months) &&
    !differ(first.numbers, second.numbers) &&
    !differ(first.parts, second.parts)
  )
}

const differ = <Mark>(a: readonly Mark[], b: readonly Mark[]) =>
  a.some(mark => !b.includes(mark)) && b.some(mark => !a.includes(mark))

function marksOf({ text, dueDate }: Promised): { months: number[]; numbers: number[]; parts: string[] } {
  const plain = text.normalize('NFKC')
  const words = plain.match(/\p{L}+/gu) ?? []
  const months = [
    ...words.flatMap(word => monthOf(word) ?? []),
    ...[...plain.matchAll(/(\d{1,2})月/g)].map(([, month]) => Number(month)),
  ]
  const numbers = [
    ...numbersIn(plain.replace(/\d{1,2}月/g, ' ').replace(/(?<=\d)(?:st|nd|rd|th)\b/gi, ' ')),
    ...words.flatMap(word => NUMBER_WORDS.get(word.toLowerCase()) ?? []),
    ...[...plain.matchAll(/第([一二三四五六七八九十])/g)].map(
      ([, digit]) => KANJI_DIGITS.indexOf(digit!) + 1,
    ),
  ]
  // "by December 30" says when, not what
  const [year = 0, month = 0, day = 0] = (dueDate ?? '').split('-').map(Number)
  if (takeOut(numbers, day)) {
    takeOut(months, month)
    takeOut(numbers, year)
  }
  return { months, numbers, parts: plain.match(NAMED_PART) ?? [] }
}

function takeOut(marks: number[], mark: number): boolean {
  const at = marks.indexOf(mark)
  if (at >= 0) marks.splice(at, 1)
  return at >= 0
}
