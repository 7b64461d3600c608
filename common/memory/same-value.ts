/** Whether two wordings give the same value: a model rarely writes "4,000 euros a month" the same way twice. */
import { normalizeStatement } from './keys.ts'
import { withPlainDates } from './months.ts'

const SCALES: Record<string, number> = {
  k: 1e3,
  thousand: 1e3,
  m: 1e6,
  mn: 1e6,
  million: 1e6,
  bn: 1e9,
  billion: 1e9,
  千: 1e3,
  万: 1e4,
  億: 1e8,
}
/**
 * A separator counts as one of thousands only after a first group that doesn't start with 0 and
 * before exactly three digits: "4.000" is 4000, but "0.500" is 0.5.
 */
const NUMBER =
  /(?<!\d)([1-9]\d{0,2}(?:[,.'’\s]\d{3})+(?!\d)|\d+)([.,]\d+)?(?:\s?(k|thousand|mn|m|million|bn|billion)(?![\p{L}\d])|([千万億]))?/giu

/**
 * The part before the colon is the kind. Two different units clash only within one kind, as eur
 * and usd do.
 */
const UNITS: Array<[unit: string, words: string]> = [
  ['currency:eur', '€ eur euro euros ユーロ'],
  ['currency:usd', '$ usd dollar dollars ドル'],
  ['currency:gbp', '£ gbp pound pounds ポンド'],
  ['currency:jpy', '¥ jpy yen 円'],
  ['period:hour', 'hour hourly hours 時間 時給'],
  ['period:day', 'day daily days 日 日額'],
  ['period:week', 'week weekly weeks 週'],
  ['period:month', 'month monthly months 月 月額 毎月'],
  ['period:year', 'year yearly years annual annually 年 年額 年間'],
]
const UNIT_OF = new Map(UNITS.flatMap(([unit, words]) => words.split(' ').map(word => [word, unit] as const)))
const PER = new Set('per pro je each'.split(' '))
const FILLERS = new Set('a an the per pro je each every of for at is now again still about'.split(' '))

/** The numbers of a text, whatever separates their thousands and decimals. */
export function numbersIn(text: string): number[] {
  return [...text.normalize('NFKC').matchAll(NUMBER)].map(
    ([, whole = '', decimals = '', scale, scaleJa = '']) => {
      const digits = `${whole.replace(/\D/g, '')}${decimals.replace(',', '.')}`
      // Without a scale the factor is 1. Twelve significant digits cut off the rounding error that
      // multiplying a decimal can leave.
      return Number((Number(digits) * (SCALES[scale?.toLowerCase() ?? scaleJa] ?? 1)).toPrecision(12))
    },
  )
}

export function isSameValue(first: string, second: string): boolean {
  const [{ text: a, years }, { text: b, years: otherYears }] = [withPlainDates(first), withPlainDates(second)]
  // Years clash only if both texts have some, so "December 1" can equal "2026-12-01".
  if (years.length > 0 && otherYears.length > 0 && years.join() !== otherYears.join()) return false
  const numbers = numbersIn(a)
  // Order counts: the same numbers in another sequence are another value.
  if (numbers.join() !== numbersIn(b).join()) return false
  if (normalizeStatement(a) === normalizeStatement(b)) return true
  // Without a number, only equal normalised statements match, so loose word comparison can't
  // equate two plain phrases.
  return numbers.length > 0 && haveEqualWords(a, b)
}

/** A unit may be left out, but not differ. */
function haveEqualWords(a: string, b: string): boolean {
  const [first, second] = [wordsBesideNumbers(a), wordsBesideNumbers(b)]
  // Kinds that only one side has are dropped: "3.10 a piece" has per:piece, "3.10 euros" has
  // currency:eur, and nothing is left to differ.
  const kinds = new Set([...first.units.keys()].filter(kind => second.units.has(kind)))
  return (
    [...kinds].every(kind => first.units.get(kind) === second.units.get(kind)) &&
    [...first.others].sort().join() === [...second.others].sort().join()
  )
}

function wordsBesideNumbers(text: string): { units: Map<string, string>; others: Set<string> } {
  // An "a" after a digit or currency becomes "per" while the numbers are still there. Then the
  // numbers go, together with their scales, so the "k" of "4k" isn't taken for a word.
  const words =
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/(?<=\d|€|euros?|dollars?|pounds?) an? /g, ' per ')
      .replace(NUMBER, ' ')
      .match(/[€$£¥%]|\p{L}+/gu) ?? []
  const units = new Map<string, string>()
  const others = new Set<string>()
  for (const [i, word] of words.entries()) {
    // An unknown word after "per" becomes a unit of its own, so "pro Gehäuse" and "pro Platte"
    // clash under the kind "per".
    const unit = UNIT_OF.get(word) ?? (PER.has(words[i - 1] ?? '') ? `per:${word}` : undefined)
    // One unit is kept for each kind; a later one replaces an earlier one.
    if (unit) units.set(unit.split(':')[0]!, unit)
    else if (!FILLERS.has(word)) others.add(word)
  }
  return { units, others }
}
