/*
 * Pins the hidden pixels of the bars, with fixed numbers in place of the random damping to make
 * the results exact.
 */
import { expect, test } from 'vitest'
import { barOffsets, stillOffsets } from './bar-offsets.ts'

test('a stub stays in silence, the middle bar is full at the loudest, and all hold still without motion', () => {
  expect(barOffsets(10, 0)).toEqual([9, 9, 9])
  expect(barOffsets(10, 1, () => 0)).toEqual([1, 0, 1])
  expect(barOffsets(10, 1, () => 0.999)).toEqual([4, 0, 4])
  expect(stillOffsets(7)).toEqual([4, 2, 4])
})
