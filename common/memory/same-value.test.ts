/*
 * Checks isSameValue with pairs of wordings and their expected verdicts, and numbersIn with one
 * text that mixes notations.
 */
import { expect, test } from 'vitest'
import { isSameValue, numbersIn } from './same-value.ts'

test.each([
  ['4,000 euros a month', '€4000 per month', true],
  ['4,000 euros a month', '4.000 € monthly', true],
  ['4,000 euros a month', '4k again', true],
  ['月額40万円', '400,000円/月', true],
  ['1.5 million euros', '15 million euros', false],
  ['0.500 litres', '500 litres', false],
  ['4,000 euros a month', '4,000 euros a year', false],
  ['4,000 euros', '4,000 dollars', false],
  ['4,000 euros', '4,000 euros plus VAT', false],
  ['3,10 Euro', '3,10 Euro pro Gehäuse', true],
  ['3.10 a piece', '3.10 euros', true],
  ['2 chairs and a table', '2 chairs', false],
  ['3,10 Euro pro Gehäuse', '3,10 Euro pro Platte', false],
  ['December 18', '18 December', true],
  ['December 1', '2026-12-01', true],
  ['1. Dezember 2026', 'December 1st, 2026', true],
  ['December 1, 2026', '2027-12-01', false],
  ['December 1', '2026-11-12', false],
  ['January 12', 'December 1', false],
  ['CFO', 'cfo.', true],
  ['CFO', 'CEO', false],
])('"%s" and "%s" are the same value: %s', (a, b, same) => {
  // Each pair is compared in the order given, not the other way round as well.
  expect(isSameValue(a, b)).toBe(same)
})

test('numbers are read in any notation', () => {
  // The "m" of "2 m" scales its number to 2,000,000, but the one of "5 minutes" doesn't, because a
  // letter follows it. The full-width １２万 is folded to 12万 and gives 120,000.
  expect(numbersIn("1,250.50, 1.250,5 or 1'250, 10 000, １２万 and 2 m 5 minutes in 2026")).toEqual([
    1250.5, 1250.5, 1250, 10_000, 120_000, 2_000_000, 5, 2026,
  ])
})
