/*
 * Plays scripted meetings in which a promise is handed to somebody else, called off or made again,
 * and compares the stored commitments with the supersede_item questions that wait. Meetings carry
 * their extraction entries beside the spoken line, so the outcome depends on the order and the
 * days in which they are held. A promise stays open until its question is answered, and reading
 * the meetings again afterwards must neither ask anew nor change the answer.
 */
import { expect, test } from 'vitest'
import { promise, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import type { ItemRow } from '../db/row-types.ts'
import { commitmentStateOf } from '../rows/record-views.ts'

async function follow() {
  const memory = await scripted()
  const { ctx, db } = memory
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Nora Quist' }])
  // Sorted by the time of observation, so with two promises index 1 is the one from the later
  // meeting.
  const promises = () =>
    db
      .all<ItemRow>(`SELECT * FROM items WHERE kind = 'commitment' ORDER BY observed_at`)
      .map(row => `${row.owner_id} ${commitmentStateOf(row)} ${row.due_date}`)
  return { ...memory, promises }
}

const owes = (owner: string, due: string) =>
  promise(owner, `${owner} will send Ada the floor plan`, { object: 'floor plan', counterparty: 'self', due })
const PROMISED: Said = [
  'Nora Quist',
  'You get the floor plan on March 20',
  ...owes('Nora Quist', '2026-03-20'),
]
/**
 * The entry is spread last, so a test chooses how the former promise is found: by a key such as
 * C1, or by its owner with no key at all.
 */
const over = (entry: object): Said => [
  'Nora Quist',
  "I hand over to Priya Nair. She'll send the plan",
  'earlier',
  { now: 'taken over', by: 'Priya Nair', statement: 'Nora Quist sends the floor plan', ...entry },
]
const LETS_GO = over({ promise: 'C1' })
const TAKES: Said = ['Me', 'So Priya has it by March 27', ...owes('Priya Nair', '2026-03-27')]
/**
 * An owner without a contact is stored under name:, one with a contact under person:.
 */
const BOTH_OWE = ['person:nora-quist open 2026-03-20', 'name:Priya Nair open 2026-03-27']
const HANDED_OVER = ['person:nora-quist cancelled 2026-03-20', 'name:Priya Nair open 2026-03-27']

test('a promise that somebody takes over, who is no contact yet, is owed by them once the user agrees', async () => {
  for (const [action, after] of [
    ['accept', HANDED_OVER],
    ['reject', BOTH_OWE],
  ] as const) {
    const { ctx, hold, readAgain, promises, pending, decide } = await follow()
    await hold('one', 1, PROMISED)
    await hold('two', 2, LETS_GO, TAKES)
    expect(promises()).toEqual(BOTH_OWE)
    // toMatchObject also compares the length of the array, so a second question would fail here.
    expect(pending().filter(({ action }) => action === 'supersede_item')).toMatchObject([
      {
        summary: 'Called off: Nora Quist will send Ada the floor plan',
        reason: 'Priya Nair may have taken it over in the meeting on 2026-03-02',
      },
    ])
    await decide('supersede_item', { action })
    // The later meeting is read again first, so the answer has to hold whichever of the two comes
    // last.
    await readAgain('two', LETS_GO, TAKES)
    await readAgain('one', PROMISED)
    expect([promises(), pending().filter(({ action }) => action === 'supersede_item')]).toEqual([after, []])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Priya Nair' }])
    expect(promises()[1]).toBe('person:priya-nair open 2026-03-27')
  }
})

// Neither entry has a key, since no promise is known yet when its meeting is read; the owner and
// the statement have to do.
test.each([
  ['taken over', over({ promise: null, owner: 'Nora Quist' })],
  [
    'called off',
    [
      'Me',
      'We need no floor plan any more',
      'earlier',
      { now: 'withdrawn', statement: 'The floor plan', owner: 'Nora Quist' },
    ] as const,
  ],
])('a promise that was %s is asked about, too, when the newest meeting is read first', async (_, off) => {
  const { hold, readAgain, promises, summaries, decide } = await follow()
  await hold('two', 2, off)
  await hold('one', 1, PROMISED)
  const open = ['person:nora-quist open 2026-03-20']
  expect([promises(), summaries()]).toEqual([open, ['Called off: Nora Quist will send Ada the floor plan']])
  await decide('supersede_item')
  await readAgain('two', off)
  await readAgain('one', PROMISED)
  expect([promises(), summaries()]).toEqual([['person:nora-quist cancelled 2026-03-20'], []])
})

test('nobody is asked to end a promise that is made again', async () => {
  const { hold, readAgain, promises, pending } = await follow()
  const questions = () => pending().filter(({ action }) => action === 'supersede_item')
  await hold('one', 1, PROMISED)
  await hold('two', 2, LETS_GO, TAKES)
  expect(questions()).toHaveLength(1)
  // The renewed promise withdraws the waiting question without an answer from the user, and
  // rereading the hand-over below must not bring it back.
  await hold('three', 3, ['Nora Quist', 'I do send it', ...owes('Nora Quist', '2026-03-20')])
  expect(questions()).toEqual([])
  await readAgain('two', LETS_GO, TAKES)
  expect([promises(), questions()]).toEqual([BOTH_OWE, []])
})
