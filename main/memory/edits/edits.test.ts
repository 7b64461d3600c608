/*
 * Checks what a user's edits do to items, relations, notes and labels, and that `undo` reverses
 * them. Most tests start from `withAnn`, make a change through the same functions as the app, and
 * then read the result from a page, a contact card or the tables. The token that a change leaves
 * is what connects it to its reversal. Two tables of examples fix how a reworded statement changes
 * the value and the due date stored beside it. Each call of `withAnn` opens a new memory, so tests
 * share no records.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '../../../common/clock.ts'
import type { ItemPatch } from '../../../common/memory/edits.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import { cardOf, learnedItem, learnedRelation, openTestMemory } from '../../../tests/support/memory.ts'
import { merge } from '../contacts/merge.ts'
import type { MemoryContext } from '../context/context.ts'
import { deleteNote, submitNote } from '../notes/notes.ts'
import { deleteEntity } from '../removal/contact-deletion.ts'
import { getItemRow } from '../rows/items.ts'
import { insertNote } from '../rows/notes.ts'
import { hasTombstone } from '../rows/tombstones.ts'
import { objectAfterRewording } from '../rules/object-text.ts'
import { entityPage } from '../views/entity-page.ts'
import { buildEntityTimeline } from '../views/timeline.ts'
import { createItem, deleteItem, retractItem, updateItem } from './items.ts'
import { listLabels, saveLabel } from './labels.ts'
import { deleteRelation, endRelation, setRelation } from './relations.ts'
import { undo } from './undo.ts'

/**
 * Ids are made of the kind and the name in lower case, which is why the tests can write
 * `person:bob` or `org:acme` without looking them up.
 */
const ANN = 'person:ann'
/**
 * Names the subject instead of giving an id, so `createItem` has to find the contact. With "the
 * chair" the statement becomes "Ann is the chair", which the search for "chair" relies on.
 */
const role = (objectText: string): { item: ProposedItem } => ({
  item: {
    kind: 'fact',
    epistemic: 'fact',
    subjectName: 'Ann',
    predicate: 'role',
    statement: `Ann is ${objectText}`,
    objectText,
  },
})

/**
 * The common start: Ann, Bob and Acme, a processed meeting `m1` in which Ann speaks, and under
 * fixed ids an item, a relation and a note about her. The item and the relation are tied to `m1`,
 * as if learned from it. The jobs run before these records are added, so the tests begin with the
 * meeting already indexed.
 */
async function withAnn() {
  const memory = await openTestMemory()
  const { ctx } = memory
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Ann' },
    { op: 'upsertEntity', kind: 'person', name: 'Bob' },
    { op: 'upsertEntity', kind: 'org', name: 'Acme' },
  ])
  memory.saveMeeting({ id: 'm1', lines: [['Ann', 'I am the treasurer at Acme.']] })
  await memory.runJobs()
  learnedItem(ctx, { id: 'item', subjectId: ANN, predicate: 'role', statement: 'Ann is the treasurer' }, 'm1')
  learnedRelation(ctx, { id: 'job', fromId: ANN, toId: 'org:acme', type: 'works_at' }, 'm1')
  insertNote(ctx.db, { id: 'note', entityId: ANN, text: 'Vegan' })
  return memory
}

/**
 * Reads the token from the table, since the changes in the list below are typed as returning
 * `unknown`. Both callers make a single change first, so `MAX` doesn't have to choose by age. With
 * no token it would give null, which the `!` hides from the type checker.
 */
const lastToken = ({ db }: MemoryContext) => ({
  undoToken: db.scalar<string>('SELECT MAX(token) FROM undo')!,
})
/**
 * `items_fts` stores no text or ids, only tokens under the item's `rid`, so a match has to be led
 * back to `items`. It shows whether the index followed a change, which the page can't tell.
 */
const found = ({ db }: MemoryContext, word: string) =>
  db.column('SELECT id FROM items WHERE rid IN (SELECT rowid FROM items_fts WHERE items_fts MATCH ?)', word)

// Each row is one change that must show on Ann's page and leave one token that takes all of it
// back. A new kind of edit can be covered by adding a row, as long as it starts from the records
// of `withAnn`.
test.each<[string, (ctx: MemoryContext) => unknown]>([
  ['a new role', ctx => createItem(ctx, role('the chair'))],
  ['a rewording', ctx => updateItem(ctx, { id: 'item', patch: { statement: 'Ann is the chair' } })],
  ['another subject', ctx => updateItem(ctx, { id: 'item', patch: { subjectId: 'person:bob' } })],
  ['"wrong"', ctx => retractItem(ctx, { id: 'item', reason: 'wrong' })],
  ['"outdated"', ctx => retractItem(ctx, { id: 'item', reason: 'outdated' })],
  ['a deleted item', ctx => deleteItem(ctx, 'item')],
  [
    'a new relation',
    ctx => setRelation(ctx, { relation: { fromId: ANN, toId: 'person:bob', type: 'knows' } }),
  ],
  [
    'a changed relation',
    ctx => setRelation(ctx, { id: 'job', relation: { fromId: ANN, toId: 'org:acme', type: 'owner_of' } }),
  ],
  ['an ended relation', ctx => endRelation(ctx, { id: 'job' })],
  ['a deleted relation', ctx => deleteRelation(ctx, 'job')],
  ['a new note', ctx => submitNote(ctx, { entityId: ANN, text: 'Sails' })],
  ['a deleted note', ctx => deleteNote(ctx, 'note')],
  ['a hidden contact', ctx => deleteEntity(ctx, { entityId: ANN, scope: 'remove_from_vault' })],
  ['unlinked meetings', ctx => deleteEntity(ctx, { entityId: ANN, scope: 'unlink_meetings' })],
])('undo takes back %s, once', async (_name, change) => {
  const { ctx, runJobs } = await withAnn()
  // The whole page as text, so that any difference counts, even the order of a list. The two
  // blanked fields may differ after an undo although the content is the same.
  const page = () =>
    JSON.stringify(entityPage(ctx.readCtx(), ANN, []), (key, value) =>
      ['updatedAt', 'isSummaryQueued'].includes(key) ? null : value,
    )
  const before = page()
  await change(ctx)
  expect(page()).not.toBe(before)
  const token = lastToken(ctx)
  // Both pages are searched because a change can concern Bob too: one row moves the item to him,
  // another relates Ann to him.
  const listed = [ANN, 'person:bob'].flatMap(id => entityPage(ctx.readCtx(), id, [])!.changes)
  expect(listed).toContainEqual(expect.objectContaining(token))
  expect(await undo(ctx, token)).toBe(true)
  expect(page()).toBe(before)
  // A change that was taken back must not remain in the history as something the user did.
  const { events } = buildEntityTimeline(ctx.readCtx(), { entityId: ANN })
  expect(events.filter(({ kind }) => kind === 'user_edit')).toEqual([])
  // The old words must be searchable again and the new ones gone. An undo that restored only the
  // row of `items` would pass the page comparison and fail here.
  expect(found(ctx, 'treasurer')).toEqual(['item'])
  expect(found(ctx, 'chair')).toEqual([])
  // A tombstone keeps something from being learned again, so one left behind would still block
  // what the undo has just restored. The pattern finds relations by their `from|type|to`
  // reference, such as `person:ann|works_at|org:acme`.
  expect(
    ctx.db.column(
      `SELECT kind FROM tombstones WHERE kind IN ('item', 'archived') OR ref LIKE '%|works_at|%'`,
    ),
  ).toEqual([])
  // The token is used up, so a second call changes nothing and says so with false.
  expect(await undo(ctx, token)).toBe(false)
  // Runs the background work that the change and its undo may have queued: Ann must still count as
  // having attended `m1` afterwards.
  await runJobs()
  expect(entityPage(ctx.readCtx(), ANN, [])?.meetings).toMatchObject([{ attended: true }])
})

// The chain is treasurer, chair, retired, and the middle one is undone. Simply restoring what the
// chair had replaced would make the treasurer current beside "retired". Instead the treasurer
// stays replaced, and its `superseded_by` now points past the chair to the newest item.
test('undoing a role that was replaced in turn leaves only the newest one current', async () => {
  const { ctx } = await withAnn()
  await createItem(ctx, role('the chair'))
  const token = lastToken(ctx)
  const newest = await createItem(ctx, role('retired'))
  await undo(ctx, token)
  expect(ctx.db.column(`SELECT id FROM items WHERE status = 'active'`)).toEqual([newest.id])
  expect(getItemRow(ctx.db, 'item')?.superseded_by).toBe(newest.id)
})

// The item is absent while the merge runs, so the merge can't move it; the restore has to find out
// who Ann is by then. `original_subject_id` still names her, and so undoing the merge gives the
// item back to her although it wasn't there to be moved.
test('an item restored after a merge belongs to the contact that survived', async () => {
  const { ctx } = await withAnn()
  const token = deleteItem(ctx, 'item')
  const merged = await merge(ctx, { intoId: 'person:bob', fromId: ANN })
  await undo(ctx, token)
  expect(getItemRow(ctx.db, 'item')).toMatchObject({ subject_id: 'person:bob', original_subject_id: ANN })
  expect(await undo(ctx, merged)).toBe(true)
  expect(getItemRow(ctx.db, 'item')).toMatchObject({ subject_id: ANN })
})

test('a token is good for thirty days, and survives a reversal that failed', async () => {
  const { ctx, clock, db } = await withAnn()
  const token = deleteItem(ctx, 'item')
  // Makes the undo fail halfway, when it puts the item's evidence back.
  db.exec(`CREATE TRIGGER refuse BEFORE INSERT ON evidence BEGIN SELECT RAISE(ABORT, 'no room'); END`)
  await expect(undo(ctx, token)).rejects.toThrow('no room')
  // The item is missing again, so the failed undo was rolled back as a whole. The last call below
  // shows that the token wasn't used up either.
  expect(getItemRow(db, 'item')).toBeUndefined()
  db.exec('DROP TRIGGER refuse')
  // One millisecond past thirty days is too late, and exactly thirty days, after the next step
  // back, is still in time. The refused call must leave the token in place, or the last one would
  // fail.
  clock.ms += 30 * DAY_MS + 1
  expect(await undo(ctx, token)).toBe(false)
  clock.ms -= 1
  expect(await undo(ctx, token)).toBe(true)
})

test('an edit makes an item the user’s own, and a page can set no other column', async () => {
  const { ctx } = await withAnn()
  // The last key is no field of an item but a piece of SQL. Joined into an UPDATE as a column
  // name, it would set `created_by` and cut off the rest of the statement. `sticky: false` is sent
  // to show that the edit itself decides: the result is sticky all the same.
  const patch = { statement: 'Ann keeps the books', sticky: false, 'created_by = 1 --': 1 }
  expect(updateItem(ctx, { id: 'item', patch })).toMatchObject({ origin: 'user_stated', sticky: true })
  // "books" is found by "book", because the index holds reduced forms of the words.
  expect(found(ctx, 'book')).toEqual(['item'])
})

test('an item is embedded anew when its words or its value change, and only then', async () => {
  const { ctx, db } = await withAnn()
  // Puts a vector in place, edits the item and reports whether the vector is still there. `OR
  // REPLACE` lets every round start with exactly one, whether or not the last edit removed it. The
  // values go by position and fill the nine columns of `vectors`, so a new column there breaks
  // this insert.
  const isKept = (patch: ItemPatch) => {
    db.run(`INSERT OR REPLACE INTO vectors VALUES ('item', 'item', NULL, 'm', 1, 1, x'00', '', '')`)
    updateItem(ctx, { id: 'item', patch })
    return db.scalar(`SELECT COUNT(*) FROM vectors WHERE owner_type = 'item'`) === 1
  }
  // The three patches hit the same item one after another. A due date isn't part of what is
  // embedded, so only the first leaves the vector alone.
  expect(
    [{ dueDate: '2026-04-01' }, { statement: 'Ann reads' }, { objectText: 'books' }].map(isKept),
  ).toEqual([true, false, false])
})

// A value still found in the new sentence stays, as "CEO" does in the second row. If only the
// value's place in the sentence changed, the new words there replace it: "The fee is … a month"
// turns 4,000 into 3,500. Where the sentence is a different one, or never contained the value, the
// result is null rather than a guess.
test.each([
  ['Ben is now CEO.', 'CEO', 'Ben is now CFO', 'CFO'],
  ['Ben is now CEO.', 'CEO', 'Ben is the deputy CEO since May.', 'CEO'],
  ['Ben is now CEO.', 'CEO', 'He leads the finance team.', null],
  ['The fee is 4,000 a month', '4,000', 'The fee is 3,500 a month', '3,500'],
  ['Fee agreed', '4,000', 'Fee refused', null],
  ['鈴木さんは部長です。', '部長', '鈴木さんは課長です。', '課長'],
])('"%s" (%s) reworded to "%s" says %s', (statement, objectText, reworded, value) => {
  expect(objectAfterRewording({ statement, objectText }, reworded)).toBe(value)
})

// The due date follows the date that it was read from, in several languages, and other dates are
// ignored: the June 9 of the slides never becomes the deadline. A date without a year gets the one
// that fits the old due date, so December 30, 2026 reworded to January 5 gives 2027. Rewording
// that names no new date keeps the old one, and an item that had none gets none.
test.each([
  ['The launch moves to June 12', '2026-06-12', 'The launch moves to June 14.', '2026-06-14'],
  ['Launch on 12 June', '2026-06-12', 'Launch in summer', '2026-06-12'],
  ['Launch on June 12', '2026-06-12', 'The big launch is on June 12th', '2026-06-12'],
  ['Pay by December 30', '2026-12-30', 'Pay by January 5', '2027-01-05'],
  ['Zahlung bis 12. Juni', '2026-06-12', 'Zahlung bis 3. Juli 2027', '2027-07-03'],
  ['6月12日までに送る', '2026-06-12', '6月14日までに送る', '2026-06-14'],
  ['Send it by Friday', '2026-03-13', 'Send it by Monday', '2026-03-16'],
  ['Send it by Friday', '2026-03-13', 'Send it by Wednesday', '2026-03-11'],
  ['金曜日までに送る', '2026-03-13', '木曜日までに送る', '2026-03-12'],
  ['来週の金曜日までに送る', '2026-03-20', '来週の木曜日までに送る', '2026-03-19'],
  ['Send it by Friday', '2026-03-13', 'Send it to Bo by Friday', '2026-03-13'],
  ['Send it by Friday', '2026-03-13', 'Send it by March 20', '2026-03-20'],
  ['Send it by March 13', '2026-03-13', 'Send it by Monday', '2026-03-16'],
  ['Send it by Friday, March 13', '2026-03-13', 'Send it by Friday', '2026-03-13'],
  ['Moved from June 12 to June 14', '2026-06-14', 'Moved from June 12 to June 16', '2026-06-16'],
  ['Call on May 5, mail on May 7', '2026-05-07', 'Call on May 6, mail on May 8', '2026-05-08'],
  ['Pay by June 12, 2026', '2026-06-12', 'Pay by June 12, 2027', '2027-06-12'],
  ['Send it by Friday', '2026-03-13', 'Send it by Friday, March 20', '2026-03-20'],
  ['Send it by Friday', '2026-03-13', 'Send the June 9 slides by Friday', '2026-03-13'],
  ['Send the June 9 slides by March 13', '2026-03-13', 'Send the June 9 slides by Monday', '2026-03-16'],
  ['Send the Monday report by Friday', '2026-03-13', 'Send the Monday report by Thursday', '2026-03-12'],
  ['Send it tomorrow', '2026-03-11', 'Send it on Monday', '2026-03-16'],
  ['Ich schicke es morgen', '2026-03-11', 'Ich schicke es übermorgen', '2026-03-12'],
  ['明日送る', '2026-03-11', '金曜日に送る', '2026-03-13'],
  ['Send it tomorrow', '2026-03-11', 'Send it to Bo tomorrow', '2026-03-11'],
  ['Send the offer', '2026-03-13', 'Send the offer to Bo', '2026-03-13'],
  ['Send the offer', null, 'Send the offer by June 14', null],
])('"%s" (due %s) reworded to "%s" is due %s', async (statement, dueDate, reworded, due) => {
  const { ctx } = await withAnn()
  // Relative days count from when the item was observed, not from the old due date. "Tomorrow" is
  // March 11 here, so that day is Tuesday, March 10, 2026; Friday is then the 13th, and changing
  // it to Wednesday gives the 11th, before the old date.
  const { id } = learnedItem(ctx, { kind: 'commitment', subjectId: ANN, statement, dueDate })
  // The token is split off so that `item` holds only the item's fields.
  const { undoToken, ...item } = updateItem(ctx, { id, patch: { statement: reworded } })
  expect(item.dueDate).toBe(due)
  // The reworded statement and the due date derived from it are one change, so a single undo has
  // to bring back the old date, or null in the last row.
  await undo(ctx, { undoToken })
  expect(getItemRow(ctx.db, id)?.due_date).toBe(dueDate)
})

test('only what was wrong or deleted is kept from being learned again', async () => {
  const { ctx, db } = await withAnn()
  // Read before any change. The key belongs to the evidence and not to the statement, so it has to
  // hold after the item is reworded below.
  const key = db.scalar<string>(`SELECT evidence_key FROM evidence WHERE target_id = 'item'`)!
  // Outdated means that it was once true, and the changed job keeps its ends and type. Neither may
  // block later learning, so both checks that follow expect no tombstone.
  retractItem(ctx, { id: 'item', reason: 'outdated' })
  await setRelation(ctx, {
    id: 'job',
    relation: { fromId: ANN, toId: 'org:acme', type: 'works_at', role: 'CFO' },
  })
  expect(hasTombstone(db, 'evidence', key)).toBe(false)
  expect(hasTombstone(db, 'relation', 'person:ann|works_at|org:acme')).toBe(false)
  // Rewording first shows that the tombstone is made from the evidence: were it made from the
  // current words, the same passage could bring the old statement back.
  updateItem(ctx, { id: 'item', patch: { statement: 'Reworded' } })
  retractItem(ctx, { id: 'item', reason: 'wrong' })
  deleteRelation(ctx, 'job')
  expect(hasTombstone(db, 'evidence', key)).toBe(true)
  expect(hasTombstone(db, 'relation', 'person:ann|works_at|org:acme')).toBe(true)
})

test('names that are new become contacts, of the kind that the relation implies', async () => {
  const { ctx } = await withAnn()
  const toward = async (type: 'knows' | 'client_of', toName: string) =>
    (await setRelation(ctx, { relation: { fromId: ANN, type, toName } })).toId
  // `constructor` is also a property that every plain object inherits, so a lookup by name in such
  // an object would find a function instead of nothing.
  expect(await toward('knows', 'constructor')).toBe('person:constructor')
  expect(await toward('client_of', 'Initech')).toBe('org:initech')
  // A custom relation needs a label to be readable, and one of blanks counts as none.
  await expect(
    setRelation(ctx, { relation: { fromId: ANN, toName: 'X', type: 'custom', label: ' ' } }),
  ).rejects.toThrow('label-required')
  // Neither a name nor an id says whom the item is about, so it is refused instead of being stored
  // without a subject.
  await expect(
    createItem(ctx, { item: { kind: 'fact', epistemic: 'fact', statement: 'x' } }),
  ).rejects.toThrow('subject-required')
})

test('a label is saved once, after the built-in ones', async () => {
  const { ctx } = await openTestMemory({ uiLanguage: () => 'ja' })
  // The label is trimmed and cut to 60 characters: a blank and 70 letters become 60 letters. The
  // next call saves exactly those and must get the same label back, not a second one.
  const saved = saveLabel(ctx, { type: 'custom', label: ` ${'x'.repeat(70)}` })
  expect(saveLabel(ctx, { type: 'custom', label: 'x'.repeat(60) })).toEqual(saved)
  // Built-in labels come in the language of the window. There are twelve of them, so the saved one
  // is expected alone from index 12 on.
  expect(listLabels(ctx)[0]?.label).toBe('勤務先')
  expect(listLabels(ctx).slice(12)).toEqual([saved])
})

test('a role that is wrong or was deleted leaves the contact’s card, and returns with the undo', async () => {
  const { ctx } = await withAnn()
  const shown = () => cardOf(ctx, ANN)?.role
  const relation = { fromId: ANN, toId: 'org:acme', type: 'works_at', role: 'Pilot' } as const
  // The job carries the same role as the item created next. Removing the item must still clear the
  // role from the card, though the relation goes on saying "Pilot".
  await setRelation(ctx, { id: 'job', relation })
  const { id } = await createItem(ctx, role('Pilot'))
  expect(shown()).toBe('Pilot')
  // Each round ends with an undo, so the second removal starts from the restored item and tests
  // the undo of the first one too.
  for (const remove of [() => retractItem(ctx, { id, reason: 'wrong' }), () => deleteItem(ctx, id)]) {
    const undoable = remove()
    expect(shown()).toBeUndefined()
    await undo(ctx, undoable)
    expect(shown()).toBe('Pilot')
  }
})

test('an employment that was ended or deleted leaves the contact’s card, and returns with the undo', async () => {
  const { ctx } = await withAnn()
  const card = () => cardOf(ctx, ANN)
  const shown = { org: 'Acme', role: 'Pilot' }
  const relation = { fromId: ANN, toId: 'org:acme', type: 'works_at', role: 'Pilot' } as const
  await setRelation(ctx, { id: 'job', relation })
  for (const change of [() => endRelation(ctx, { id: 'job' }), () => deleteRelation(ctx, 'job')]) {
    const { undoToken } = await change()
    // Both the organization and the role go, as both came from the job. The treasurer item still
    // stands but doesn't put another role on the card.
    expect(card()).toEqual({})
    await undo(ctx, { undoToken })
    expect(card()).toEqual(shown)
  }
})

// Stored statements can hold English parts that a Japanese window shows translated. An edit
// therefore has to be compared with the shown text, since the user never saw the stored one.
test('in a Japanese window, an edit is of the words that the page shows', async () => {
  const { ctx } = await openTestMemory({ uiLanguage: () => 'ja' })
  const more = { subjectId: ANN, predicate: 'role', objectText: '部長' }
  learnedItem(ctx, { id: 'role', statement: 'role: 部長', ...more })
  learnedItem(ctx, { id: 'told', statement: 'Speaker 2の部長', ...more })
  const edited = (id: string, statement: string) => updateItem(ctx, { id, patch: { statement } })
  // The page shows "役職: 部長" for the stored "role: 部長". Compared with that, only the value differs,
  // and it becomes "本部長".
  expect(edited('role', '役職: 本部長')).toMatchObject({ objectText: '本部長' })
  // This sends back just what the page shows, so nothing was edited: the answer has the shown
  // words, while the row keeps "Speaker 2". Storing the translation would fix the statement to one
  // language.
  expect(edited('told', '話者2の部長')).toMatchObject({ statement: '話者2の部長', objectText: '部長' })
  expect(getItemRow(ctx.db, 'told')).toMatchObject({ statement: 'Speaker 2の部長' })
})
