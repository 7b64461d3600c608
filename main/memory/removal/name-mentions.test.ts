/*
 * Pins down which texts count as being about one person when that person is deleted for good. The
 * first three tables go through `inLearned`, the strict reading in which a first name alone isn't
 * enough, and the last through `asSubject`. Since the answer depends on who else is a contact,
 * every row starts with a fresh memory, and its contacts are stored before `mentionsOf` reads
 * them.
 */
import { expect, test } from 'vitest'
import { openTestMemory } from '../../../tests/support/memory.ts'
import { getEntityRow, listEntityRows } from '../rows/entities.ts'
import { mentionsOf } from './name-mentions.ts'

const EMAIL = 'nq@brightwater.example'

/** Whether a text goes with Nora Quist when she is deleted for good, beside contacts of these names. */
async function tellsOfNora(text: string, ...others: string[]) {
  const { ctx, db } = await openTestMemory()
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Nora Quist', aliases: ['Nora Qvist', 'ノラ・クイスト'] },
    ...others.map(name => ({ op: 'upsertEntity', kind: 'person', name }) as const),
  ])
  const nora = getEntityRow(db, 'person:nora-quist')!
  // The names are passed in by hand, so the e-mail address counts without any item or attribute
  // that holds it.
  return mentionsOf(db, nora, ['Nora Quist', 'Nora Qvist', 'ノラ・クイスト', EMAIL]).inLearned(text)
}

// In "Nora_Quist_offer.pdf" the underscores between letters become spaces before the full name is
// looked for. "Nora Q." matches as first name plus the family name's initial.
test.each([
  'Ms Quist approved the budget',
  'Ask Mrs. Quist about it',
  'Dr. Quist is on leave',
  'Herr Quist ruft zurück',
  'Das Angebot geht an Frau Quist.',
  'Mme Quist est absente',
  'La señora Quist viene el lunes',
  'Quist-san agreed',
  'クイストさんが承認した',
  'Quistさんに見積もりを送る',
  'N. Quist signs',
  'Nora Q. signs',
  'Ms Qvist signs',
  'nora qvist signs',
  'Send it to nq@brightwater.example today',
  'Send it to nora.quist@example.com',
  'The offer is in Nora_Quist_offer.pdf',
  "Ms Quist's draft is late",
  'N Quist signs',
])('"%s" tells of Nora Quist', async text => {
  expect(await tellsOfNora(text)).toBe(true)
})

// A part of a name counts only where somebody is addressed by it. The contact "Sydney" has a
// single word as its full name, and `inLearned` passes over such names as well.
test.each([
  ['Anna Green', 'We need a green light'],
  ['Anna Green', 'A green roof costs 900'],
  ['Ana Price', 'Ben asked for a price'],
  ['Ana Price', "we don't want to miss price changes on Monday"],
  ['Ida Park', 'Ben said: "Where I park is my business"'],
  ['May Irving', 'May I send it on Friday?'],
  ['Mark Adams', 'Ben will mark a date'],
  ['Sydney Clarke', 'Ben moves to Sydney'],
  ['Sydney', 'Ben moves to Sydney'],
  ['Arti Rao', 'An artisan makes the chairs'],
  ['Ana Price', 'Price per panel is 18.40'],
  ['Anna Sommer', 'Der Start ist im Sommer'],
  ['石川 健', '石川県の工場は来年開く'],
])('%s is not named by "%s"', async (name, text) => {
  const { ctx, db } = await openTestMemory()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  const [person] = listEntityRows(db, { kind: 'person' }).filter(row => row.name === name)
  expect(mentionsOf(db, person!, [name]).inLearned(text)).toBe(false)
})

// The second value is another contact, or empty for none. "Tom Quist" contains "quist", so that
// part is shared and "Ms Quist" no longer points to Nora.
test.each([
  ['Ms Quist approved the budget', 'Tom Quist'],
  ['Tom Quist signs', 'Tom Quist'],
  ['N. Quist signs', 'Nils Quist'],
  ['Send it to tom.quist@example.com', 'Tom Quist'],
  ['Nora Q. signs', 'Nora Quade'],
  ['クイストさんが承認した', 'トム・クイスト'],
  ['Mr Quistberg signs', ''],
  ['Ms Quist-Meyer signs', ''],
  ['Ask Bergquistさん', ''],
  ['Dr Quist Jensen signs', 'Dr Quist Jensen'],
  ['It takes a quist and 5 p.m. is fine', ''],
])('"%s" may tell of somebody else (%s)', async (text, other) => {
  expect(await tellsOfNora(text, ...(other ? [other] : []))).toBe(false)
})

// "Nora" equals the telling first name and "Nora Q." fits the shortened form, while "Nora Berg"
// has a family name that contradicts.
test.each([
  ['Nora', true],
  ['Nora Q.', true],
  ['Nora Berg', false],
  ['Norah', false],
])('somebody unknown who is called %s may be Nora Quist: %s', async (name, expected) => {
  const { ctx, db } = await openTestMemory()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Nora Quist' }])
  expect(mentionsOf(db, getEntityRow(db, 'person:nora-quist')!, ['Nora Quist']).asSubject(name)).toBe(
    expected,
  )
})
