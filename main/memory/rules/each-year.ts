import { DAY_MS } from '../../../common/clock.ts'
import { datesIn } from '../../../common/memory/months.ts'
import { isSameValue } from '../../../common/memory/same-value.ts'
import type { ItemRow } from '../db/row-types.ts'

/** What tells apart the budgets and deadlines that come back each year. */

interface Told {
  kind: string
  predicate?: string
  statement: string
}

/** "For 2027", "für das Jahr 2027", "2027年度の". */
const FOR_YEAR =
  /(?<!\p{L})(?:for|für|pour|para) (?:[\p{L}'’ ]{0,20}(?:year|jahr|année|año|ano) (?:de )?)?(20[2-4]\d)(?!\d)|(20\d\d)年度の/iu

/** Two budgets, prices or fees for different years stand beside each other. */
export function areForOtherYears(a: Told, b: Told): boolean {
  const [first, second] = [a, b].map(({ kind, predicate = '', statement }) => {
    const isSum = kind === 'price' || /^(?:budget|price|fee)\b/.test(predicate)
    const [, year, fiscalYear] = (isSum && FOR_YEAR.exec(statement.normalize('NFKC'))) || []
    return year ?? fiscalYear
  })
  return first !== undefined && second !== undefined && first !== second
}

type Known = Pick<ItemRow, 'predicate' | 'object_text' | 'statement' | 'observed_at'>

/** Whether a value that is told at `observedAt` is the known one. */
export function isValueAgain(known: Known, value: string, observedAt: string): boolean {
  const knownValue = known.object_text ?? known.statement
  if (!isSameValue(knownValue, value)) return false
  const [first, second] = [knownValue, value].map(text => datesIn(text)[0])
  if (!known.predicate.startsWith('deadline') || !first || !second || !first.year === !second.year)
    return true
  // without a year, a deadline is at most half a year past when it is told, and a year ahead, unless its year was named before
  const [{ year, month, day }, toldAt, namedAt] = first.year
    ? [first, observedAt, known.observed_at]
    : [second, known.observed_at, observedAt]
  const daysAhead = (Date.UTC(year!, month - 1, day) - Date.parse(toldAt)) / DAY_MS
  return daysAhead > -183 && (daysAhead < 366 || namedAt < toldAt)
}
