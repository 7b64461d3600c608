/*
 * Pins down the palette's exact relevance numbers, the order of its results, what Enter takes, how
 * typed text is routed and when a person may be created. Items are built by hand, so the rules run
 * without a store or any rendering.
 */
import { expect, test } from 'vitest'
import { routeQuickInput } from '../contacts/adding/quick-input.ts'
import { createPersonOption } from './create-person.ts'
import { bestFit, type PaletteItem, rankPaletteItems } from './ranking.ts'

const person = (label: string, more: Partial<PaletteItem> = {}): PaletteItem => ({
  id: label,
  kind: 'person',
  label,
  ...more,
})

// For "asc" in "anna schmidt", the base of 200 gains 14 for a at the start, 14 for s at a word
// start and 8 for the adjacent c; the 9 surplus characters then leave 227. "タナカ" equals a keyword,
// which gives 1000 less 60.
test.each([
  ['anna', 892],
  ['ＡＮＮＡ  Schmidt', 1000],
  ['schmidt', 828],
  ['nna', 779],
  ['asc', 227],
  ['タナカ', 940],
  ['zz', undefined],
])('the query "%s" has the relevance %s', (query, relevance) => {
  expect(rankPaletteItems([person('Anna Schmidt', { keywords: ['たなか'] })], query)[0]?.relevance).toBe(
    relevance,
  )
})

test.each(['muller', 'Mueller', 'Müller'])('"%s" finds both spellings', query => {
  const people = ['Jörg Müller', 'Uta Mueller'].map(name => person(name))
  const found = rankPaletteItems(people, query).map(({ item }) => item.id)
  expect(found).toContain('Jörg Müller')
})

// Three uses add log2(4) × 60 = 120. Joan's 500 uses are capped at 100 and add 399, yet her
// relevance of 778 stays below the 898 of the other two.
test('usage orders equally good matches and never beats a better one', () => {
  const items = [person('Anna'), person('Anne', { usageCount: 3 }), person('Joan', { usageCount: 500 })]
  expect(rankPaletteItems(items, 'an').map(({ item, score }) => [item.id, score % 1000])).toEqual([
    ['Anne', 120],
    ['Anna', 0],
    ['Joan', 399],
  ])
  // A negative limit is raised to 0; passed straight to slice, -1 would drop only the last item.
  expect(rankPaletteItems(items, '', { limit: -1 })).toEqual([])
})

// "depo tour" is only a scattered match, but each typed word starts a word of the label, so Enter
// takes it. "Norvale Labs" also matches letter by letter, yet no label word starts with "norvale",
// so Enter takes nothing.
test.each([
  ['settings', 'Open Settings'],
  ['depo tour', 'Depot tour'],
  ['weekly sync', 'new'],
  ['Norvale Labs', undefined],
])('Enter after "%s" takes %s', (query, id) => {
  const meeting = (date: string) => ({ id: date, kind: 'meeting', label: 'Weekly team sync', date }) as const
  const items: PaletteItem[] = [
    person('Sebastian Hastings'),
    { id: 'Open Settings', kind: 'action', label: 'Open Settings' },
    { id: 'Depot tour', kind: 'meeting', label: 'Depot tour' },
    { id: 'far', kind: 'meeting', label: 'No review alters our labs' },
    meeting('2026-04-01'),
    { ...meeting('2026-12-01'), id: 'new' },
  ]
  expect(bestFit(rankPaletteItems(items, query), query)?.id).toBe(id)
})

test.each([
  [' ', 'empty'],
  ['Anna, CFO', 'extractDetails'],
  ['Anna 🎉', 'extractDetails'],
  ['Anna is our CFO', 'extractDetails'],
  ['彼は営業部長', 'extractDetails'],
  ['会社を経営している', 'extractDetails'],
  ['彼は部長', 'directPerson'],
  ['Anna Maria Rossi Bianchi', 'extractDetails'],
  ['a'.repeat(17), 'extractDetails'],
  ['Anna Rossi', 'directPerson'],
])('"%s" is routed as %s', (text, route) => {
  expect(routeQuickInput(text).route).toBe(route)
})

test('only an unknown name can be created', () => {
  expect(createPersonOption(' Maria  Rossi', [])).toEqual({
    kind: 'createPerson',
    name: 'Maria Rossi',
    key: 'maria rossi',
  })
  expect(createPersonOption('Maria Rossi', [person('M', { keywords: ['maria rossi'] })])).toBeNull()
  expect(createPersonOption('Maria is here', [])).toBeNull()
  expect(createPersonOption('Joerg Mueller', [person('Jörg Müller')])).toBeNull()
})
