/*
 * Feeds a thoughtsFilter one long thought, then a closing tag split over two pieces.
 */
import { expect, test } from 'vitest'
import { thoughtsFilter } from './chat-completion.ts'

test('thoughts of any length cost no time', () => {
  const filter = thoughtsFilter()
  const start = performance.now()
  filter.push('<think>')
  // While thinking, only the last 12 characters are held between pushes.
  for (let i = 0; i < 60_000; i++) filter.push('perhaps ')
  expect(['</thi', 'nk>\n', '\nYes, ', 'today.'].map(filter.push)).toEqual(['', '', 'Yes, ', 'today.'])
  expect(performance.now() - start).toBeLessThan(1_000)
})
