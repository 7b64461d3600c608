/*
 * Pins exact results of the hash, key, token and predicate helpers, so that a changed key or rule
 * fails here. Each case passes literals and shares no state with the others.
 */
import { expect, test } from 'vitest'
import { hash64 } from './hash64.ts'
import { itemDedupeKey, normalizeStatement } from './keys.ts'
import { combineConfidence, isSingleValuedPredicate, validityDate } from './predicates.ts'
import { cjkRatio, estimateTokens, trimToTokens } from './token-budget.ts'

test('the keys that travel between devices never change', () => {
  expect(hash64('')).toBe('811c9dc55ad1e806')
  expect(hash64('abc')).toBe('1a47e90b71729539')
  // NFKC and lower-casing turn the full-width letters into "abc", and blank and stop are dropped,
  // so the hash equals the one above.
  expect(itemDedupeKey('person:ann', 'Role', ' ＡＢＣ。')).toBe('person:ann|role|1a47e90b71729539')
  expect(normalizeStatement('Yes ,  "No"')).toBe('yes  no')
})

test('tokens are estimated by script, and a cut prefers a late line end', () => {
  expect(['abcd', '会議', '🙂', ''].map(estimateTokens)).toEqual([1, 3, 1, 0])
  expect(cjkRatio('a 会\n')).toBe(0.5)
  // Three tokens leave room for 12 characters here: a line end at 9 is late enough to cut at, one
  // at 2 isn't.
  expect(trimToTokens('aaaaaaaaa\nbbbbbbbb', 3)).toBe('aaaaaaaaa')
  expect(trimToTokens('aa\nbbbbbbbbbbbbbbb', 3)).toBe('aa\nbbbbbbbbb')
})

test('the rules for reconciling facts', () => {
  expect(['Role', 'price:seat', 'price', 'former_role', 'roles'].filter(isSingleValuedPredicate)).toEqual([
    'Role',
    'price:seat',
  ])
  // -1 and 2 are clamped to 0 and 1, which would give 1 but for the cap.
  expect([combineConfidence(0.5, 0.5), combineConfidence(-1, 2)]).toEqual([0.75, 0.99])
  expect(validityDate('unknown', '2026-03-10T12:00:00Z')).toBe('2026-03-10')
})
