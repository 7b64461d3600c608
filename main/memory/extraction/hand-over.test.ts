import { expect, test } from 'vitest'
import { promise, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import type { ItemRow } from '../db/row-types.ts'
import { commitmentStateOf } from '../rows/record-views.ts'

async function follow() {
  const memory = await scripted()
  const { ctx, db } = memory
  for (const name of ['Nora Quist', 'Priya Nair'])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  const promises = () =>
    db
      .all<ItemRow>(`SELECT * FROM items WHERE kind = 'commitment' ORDER BY observed_at`)
      .map(row => `${row.subject_id} ${commitmentStateOf(row, ctx.nowIso())} ${row.due_date}`)
  return { ...memory, promises }
}

const owes = (owner: string, due: string, more = {}) =>
  promise(owner, `${owner} will send Ada the floor plan`, {
    object: 'floor plan',
    counterparty: 'self',
    due,
    ...more,
  })
const PROMISED: Said = [
  'Nora Quist',
  'You get the floor plan on March 20',
  ...owes('Nora Quist', '2026-03-20'),
]
const LETS_GO: Said = ['Nora Quist', "I won't get to it, Priya takes that over"]
const TAKES: Said = ['Priya Nair', 'You have it by March 27', ...owes('Priya Nair', '2026-03-27')]
const BOTH_OWE = ['person:nora-quist open 2026-03-20', 'person:priya-nair open 2026-03-27']
const HANDED_OVER = ['person:nora-quist cancelled 2026-03-20', 'person:priya-nair open 2026-03-27']

test.each<[string, Said[]]>([
  ['the one who lets go of it', [LETS_GO, TAKES]],
  [
    'a reminder of the old promise',
    [
      LETS_GO,
      [
        'Priya Nair',
        'You have it by March 27',
        'reminders',
        { commitment: 'C1', statement: 'The floor plan', owner: 'Priya Nair', due: '2026-03-27' },
      ],
    ],
  ],
  [
    'its own words, in Japanese',
    [
      [
        'Priya Nair',
        '平面図はNora Quistさんから引き継いで3月27日に送ります',
        ...owes('Priya Nair', '2026-03-27', { object: 'floor plan 平面図' }),
      ],
    ],
  ],
  ['a word that begins with an umlaut', [['Nora Quist', 'Den Plan übernimmt Priya für mich'], TAKES]],
])('a promise that is taken over is owed by one person, as told by %s', async (_, said) => {
  for (const [action, after] of [
    ['accept', HANDED_OVER],
    ['reject', BOTH_OWE],
  ] as const) {
    const { hold, readAgain, promises, summaries, decide } = await follow()
    await hold('one', 1, PROMISED)
    await hold('two', 2, ...said)
    expect([promises(), summaries()]).toEqual([
      BOTH_OWE,
      ['Called off: Nora Quist will send Ada the floor plan'],
    ])
    await decide('supersede_item', { action })
    await readAgain('two', ...said)
    await readAgain('one', PROMISED)
    expect([promises(), summaries()]).toEqual([after, []])
  }
})

test('a promise that was taken over is asked about whichever meeting is read first', async () => {
  const { hold, promises, decide } = await follow()
  await hold('two', 2, LETS_GO, TAKES)
  await hold('one', 1, PROMISED)
  expect(promises()).toEqual(BOTH_OWE)
  await decide('supersede_item')
  expect(promises()).toEqual(HANDED_OVER)
})

test('nobody is asked to end a promise that is made again', async () => {
  const { hold, readAgain, promises, summaries } = await follow()
  await hold('one', 1, PROMISED)
  await hold('two', 2, LETS_GO, TAKES)
  expect(summaries()).toHaveLength(1)
  await hold('three', 3, ['Nora Quist', 'I do send it', ...owes('Nora Quist', '2026-03-20')])
  expect(summaries()).toEqual([])
  await readAgain('two', LETS_GO, TAKES)
  expect([promises(), summaries()]).toEqual([BOTH_OWE, []])
})

test.each([
  'Anna takes over the meeting notes on Fridays too',
  'Let me hand over to Priya for her update',
  'Instead of Tuesday we meet on Wednesday',
  'Je reprends un café',
  '次は司会を交代します',
])('nobody is freed from a promise by "%s"', async line => {
  const { hold, promises } = await follow()
  await hold('one', 1, PROMISED)
  await hold('two', 2, ['Nora Quist', line], TAKES)
  expect(promises()).toEqual(BOTH_OWE)
})

test('two people may promise the same thing', async () => {
  const { hold, promises, summaries } = await follow()
  await hold('one', 1, PROMISED)
  await hold('two', 2, ['Nora Quist', 'We take the stairs over there'], ['Me', 'Yes'], ['Me', 'Fine'], TAKES)
  expect([promises(), summaries()]).toEqual([BOTH_OWE, []])
})

test('what the user promised somebody is owed by the one who does it instead', async () => {
  const { hold, promises, decide } = await follow()
  const more = { object: 'tenant list', due: '2026-03-20' }
  await hold('one', 1, [
    'Me',
    'You get it',
    ...promise('self', 'Ada sends the tenant list', { ...more, counterparty: 'Nora Quist' }),
  ])
  await hold(
    'two',
    2,
    ['Me', 'Priya sends the list instead of me'],
    [
      'Priya Nair',
      'Yes',
      ...promise('Priya Nair', 'Priya sends the tenant list', { ...more, counterparty: 'self' }),
    ],
  )
  await decide('supersede_item')
  expect(promises()).toEqual(['person:self cancelled 2026-03-20', 'person:priya-nair open 2026-03-20'])
})
