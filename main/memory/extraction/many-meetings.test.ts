import { expect, test } from 'vitest'
import type { ItemRow } from '../db/row-types.ts'
import { retractItem, updateItem } from '../edits/items.ts'
import { commitmentStateOf } from '../rows/record-views.ts'
import { fact, promise, scripted } from './test-readings.ts'

const ANNA = 'person:anna-berg'

async function follow() {
  const memory = await scripted()
  const { db, ctx } = memory
  return {
    ...memory,
    promises: () =>
      db
        .all<ItemRow>(`SELECT * FROM items WHERE kind = 'commitment' ORDER BY observed_at, rid`)
        .map(row =>
          `${row.object_text} ${commitmentStateOf(row, ctx.nowIso())} ${row.due_date ?? ''}`.trim(),
        ),
    itemId: (object: string) => db.scalar<string>('SELECT id FROM items WHERE object_text = ?', object)!,
  }
}

const sends = (object: string, due?: string, owner = 'Anna Berg') =>
  promise(owner, `${owner} will send ${object}`, { object, due })

test.each([
  ['kept in between', '2026-10-30', 'the revised proposal', '2026-12-18', true],
  ['for another day', '2026-10-30', 'the status report', '2026-12-18', false],
  ['for another month', null, 'the sales report for November', null, false],
])('a promise in like words, but %s, is a new one', async (_, due, object, newDue, kept) => {
  const { ctx, clock, hold, promises, itemId } = await follow()
  clock.ms = Date.parse('2026-10-25T10:00:00.000Z')
  const first = object.replace('November', 'October')
  await hold('one', '2026-10-20', ['Anna Berg', `I will send ${first}`, ...sends(first, due ?? undefined)])
  if (kept) updateItem(ctx, { id: itemId(first), patch: { status: 'completed' } })
  await hold('two', '2026-12-08', [
    'Anna Berg',
    `I will send ${object}`,
    ...sends(object, newDue ?? undefined),
  ])
  expect(promises()).toHaveLength(2)
  expect(promises()[1]).toMatch(/ open( 2026-12-18)?$/)
})

test('a price that returns is proposed like any other change', async () => {
  const { hold, items, summaries, decide } = await follow()
  const retainer = (value: string) => fact('self', 'price:retainer', value)
  await hold('one', 1, ['Me', 'The retainer is 4,000 euros', ...retainer('4,000 euros')])
  await hold('two', 2, ['Me', 'Make it 3,500 euros', ...retainer('3,500 euros')])
  await decide('supersede_item')
  await hold('three', 3, ['Me', '4,000 euros a month again', ...retainer('4,000 euros a month again')])
  expect(items()).toEqual(['person:self price:retainer 3,500 euros'])
  expect(summaries()).toEqual([expect.stringContaining('4,000 euros a month again (was 3,500 euros)')])
  await decide('supersede_item')
  expect(items()).toEqual(['person:self price:retainer 4,000 euros a month again'])
})

test('a decimal point is no thousands separator', async () => {
  const { hold, summaries } = await follow()
  const budget = (value: string) => fact('self', 'budget:launch', value)
  await hold('one', 1, ['Me', 'We have 1.5 million euros', ...budget('1.5 million euros')])
  await hold('two', 2, ['Me', 'We have 15 million euros', ...budget('15 million euros')])
  expect(summaries()).toEqual([expect.stringContaining('15 million euros (was 1.5 million euros)')])
})

test("the user's word holds when the model finds other words", async () => {
  const { ctx, hold, readAgain, promises, items, itemId } = await follow()
  await hold(
    'm',
    1,
    ['Anna Berg', 'You get the signed contract', ...sends('signed contract')],
    ['Anna Berg', 'I moved to Oslo', ...fact('Anna Berg', 'location', 'Oslo')],
    ['Anna Berg', 'I like green tea', ...fact('Anna Berg', 'interest', 'green tea')],
  )
  updateItem(ctx, { id: itemId('signed contract'), patch: { status: 'completed' } })
  retractItem(ctx, { id: itemId('Oslo'), reason: 'wrong' })
  await readAgain(
    'm',
    ['Anna Berg', 'You get the signed contract', ...sends('a countersigned copy of the agreement')],
    ['Anna Berg', 'I moved to Oslo', ...fact('Anna Berg', 'location', 'the city of Oslo')],
    ['Anna Berg', 'I like green tea', ...fact('Anna Berg', 'interest', 'tea, the green kind')],
  )
  expect(promises()).toEqual(['signed contract done'])
  expect(items()).toEqual([`${ANNA} interest tea, the green kind`])
})
