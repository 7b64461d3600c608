/*
 * Pins down the order, places, sizes and limit of egoLayout, and how labels are shortened to
 * initials and captions.
 */
import { expect, test } from 'vitest'
import { initialsOf } from '../../../common/initials.ts'
import { egoLayout, egoShortLabel } from './ego-layout.ts'

const neighbor = (label: string, strength = 1, kind = 'person') => ({
  id: label,
  label,
  kind,
  strength,
  reasons: [],
})
const kindOrder = ['person', 'org']

test('neighbours go clockwise from the top, by kind and then by strength', () => {
  const { nodes } = egoLayout(
    [neighbor('x', 9, 'other'), neighbor('o', 9, 'org'), neighbor('b', 0), neighbor('a', 4.5)],
    { kindOrder },
  )
  // The largest strength is 9, so 4.5 has a share of 0.5: radius 18 + 3 = 21, and width 32.5
  // rounded to 33, over 10, is 3.3.
  expect(nodes.map(({ id, x, y, r, width }) => [id, x, y, r, width])).toEqual([
    ['a', 360, 62, 21, 3.3],
    ['b', 650, 260, 18, 1.5],
    ['o', 360, 458, 24, 5],
    ['x', 70, 260, 24, 5],
  ])
})

test('the weakest beyond twelve are counted, not drawn', () => {
  // All are equally strong, so the label decides, and 'm' is the one left out.
  const { nodes, hidden } = egoLayout(
    [...'mlkjihgfedcba'].map(label => neighbor(label)),
    { kindOrder },
  )
  expect([nodes.map(({ id }) => id).join(''), hidden]).toEqual(['abcdefghijkl', 1])
})

test.each([
  ['anna maria schmidt', 'AM', 'anna maria sc…'],
  ['ken 山田', 'k', 'ken 山田'],
  ['株式会社やまだ商事', '株', '株式会社やまだ…'],
  [' ', '?', ' '],
])('"%s" is drawn as %s over "%s"', (label, initials, caption) => {
  expect([initialsOf(label), egoShortLabel(label)]).toEqual([initials, caption])
})
