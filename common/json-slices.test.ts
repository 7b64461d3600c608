/*
 * Compares the joined slices with JSON.stringify for null, a text, odd fields and a long list.
 */
import { expect, test } from 'vitest'
import { jsonSlices } from './json-slices.ts'

test.each<unknown>([
  null,
  '二\n行',
  { empty: [], none: undefined, holes: [undefined, 1], 'a "b"': { at: new Date(0), run: () => {}, no: {} } },
  { data: { lines: Array.from({ length: 9000 }, (_, at) => ({ at, text: '😀' })) } },
])('the slices are short, and together what JSON.stringify writes: %#', value => {
  const slices = [...jsonSlices(value)]
  expect(slices.join('')).toBe(JSON.stringify(value))
  // A slice exceeds 2 ** 15 by less than its last part, here a short row.
  expect(slices.every(slice => slice.length < 40_000 && slice.isWellFormed())).toBe(true)
})
