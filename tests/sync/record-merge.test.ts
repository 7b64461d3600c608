/*
 * Lets two or three devices change the same records before they have heard of each other, syncs
 * them through one backend and compares what their databases hold afterwards. Tests start from a
 * pair that already agrees, make competing changes a millisecond or more apart, and then sync in
 * an order that is part of the scenario. The rules at stake are merging field by field, user edits
 * against automatic ones, deletions, and keeping a text that lost. A change that a device had
 * already taken in counts differently from one made at the same time, so moving a sync call
 * changes what is tested.
 */
import { expect, test } from 'vitest'
import { automatically } from '../../main/memory/db/automatic.ts'
import { setMeta } from '../../main/memory/db/meta.ts'
import { noteSave } from '../../main/memory/notes/save-note.ts'
import {
  deleteItemRows,
  getItemRow,
  type ItemRowPatch,
  insertItem,
  updateItemRow,
} from '../../main/memory/rows/items.ts'
import { insertRole } from '../../main/memory/rows/jobs.ts'
import { updateNoteRow } from '../../main/memory/rows/notes.ts'
import { changesOf } from '../../main/memory/rows/proposals.ts'
import { insertRow } from '../../main/memory/rows/write-row.ts'
import { loadSettings } from '../../main/memory/service/settings.ts'
import { settleRoles } from '../../main/memory/vault/take-over-jobs.ts'
import { TABLE_ADAPTERS } from '../../main/sync/records/adapters.ts'
import { markOutbox } from '../../main/sync/records/outbox.ts'
import { buildWireRecord, recordCrypto } from '../../main/sync/records/wire.ts'
import { openTestMemory } from '../support/memory.ts'
import { type Device, masterKeyOf } from './device.ts'
import { backendWithDevices, nextMillisecond } from './devices.ts'

const now = () => new Date().toISOString()

/**
 * Awaits each sync before the next starts, so the argument order is the order in which changes
 * reach the backend. Naming a device again at the end lets it take in what the others pushed after
 * its first turn. A sync that fails stops the test here.
 */
async function inTurn(...devices: Device[]): Promise<void> {
  for (const { memory } of devices) expect(await memory.engine.sync()).toMatchObject({ status: 'ok' })
}

/** Both have the promise of a meeting, a note and a conversation. */
async function twoDevices() {
  const backend = await backendWithDevices()
  const [a, b] = [backend.device('a'), backend.device('b')]
  // The contact comes first because the promise below names it as its subject.
  await a.editContacts({ op: 'upsertEntity', kind: 'person', name: 'Nora' })
  const learned = { origin: 'ai_inferred', sticky: false, confidence: 0.7, createdBy: 'extraction:' } as const
  const promise = { id: 'i1', kind: 'commitment', epistemic: 'fact', predicate: 'commitment' } as const
  const said = { subjectId: 'person:nora', statement: 'Send the offer', dueDate: '2026-03-01' }
  insertItem(a.db, { ...learned, ...promise, ...said, status: 'active', observedAt: now() })
  a.writeNote('n1', 'old')
  await a.chats.upsert(chat('1'))
  // One turn each is enough, since only a has written so far: a pushes and b takes it in.
  await inTurn(a, b)
  // Keeps the first change of a test from sharing a timestamp with this common state.
  await nextMillisecond()
  return { ...backend, a, b }
}

/**
 * Every question gets the same answer, so two conversations differ just by their questions. The
 * timestamps are taken at the call, which makes a later call the later version.
 */
const chat = (...questions: string[]) => ({
  ...{ id: 'c1', title: '', createdAt: now(), updatedAt: now() },
  messages: questions.flatMap(content => [
    { role: 'user' as const, content },
    { role: 'assistant' as const, content: 'No meeting tells.' },
  ]),
})

/**
 * A change as the app makes it by itself: it runs inside automatically and leaves sticky as it is.
 */
const reads = ({ db }: Device, patch: ItemRowPatch) => automatically(() => updateItemRow(db, 'i1', patch))
/**
 * A change by the user's hand. The two marks come after the patch in the spread, so a patch can't
 * override them.
 */
const edits = ({ db }: Device, patch: ItemRowPatch) =>
  updateItemRow(db, 'i1', { ...patch, origin: 'user_stated', sticky: true })

/**
 * The promise as twoDevices leaves it, in column names. Each case below lays just its expected
 * differences over it.
 */
const OFFER = { status: 'active', statement: 'Send the offer', due_date: '2026-03-01', sticky: 0 }
const CORRECTED = { statement: 'Send the contract', sticky: 1 }

// Each case gives its name, what the user changes on b, who acts later on a, what changes there,
// and the expected columns. Different fields both survive. For the same field, the user's
// 2026-03-05 holds against a date heard later, whereas between two dates by hand the later one,
// 2026-04-01, holds.
test.each<[string, ItemRowPatch, (device: Device, patch: ItemRowPatch) => unknown, ItemRowPatch, object]>([
  [
    'a tick and a date that was heard',
    { status: 'completed' },
    reads,
    { dueDate: '2026-04-01' },
    { status: 'completed', due_date: '2026-04-01' },
  ],
  [
    'a tick and a date that was moved by hand',
    { status: 'completed' },
    edits,
    { dueDate: '2026-04-01' },
    { status: 'completed', due_date: '2026-04-01' },
  ],
  [
    'a correction and a repetition',
    { statement: 'Send the contract' },
    reads,
    { confidence: 0.9 },
    { ...CORRECTED, confidence: 0.9 },
  ],
  [
    'two dates, of which the user wrote one',
    { dueDate: '2026-03-05' },
    reads,
    { dueDate: '2026-04-01' },
    { due_date: '2026-03-05' },
  ],
  [
    'two dates by hand',
    { dueDate: '2026-03-05' },
    edits,
    { dueDate: '2026-04-01' },
    { due_date: '2026-04-01' },
  ],
])('of a promise, both devices keep %s', async (_, byHand, later, change, expected) => {
  // The result has to follow from when and by whom a change was made, not from which device
  // happens to sync first.
  for (const order of ['ab', 'ba']) {
    const { a, b } = await twoDevices()
    edits(b, byHand)
    await nextMillisecond()
    later(a, change)
    await (order === 'ab' ? inTurn(a, b, a) : inTurn(b, a, b))
    for (const { db } of [a, b])
      expect(getItemRow(db, 'i1')).toMatchObject({ ...OFFER, sticky: 1, ...expected })
    // A merge that left a new change behind would have something to push here, and the devices
    // could go on answering each other.
    expect(await a.memory.engine.sync()).toMatchObject({ pushed: 0 })
  }
})

test('what the user saw and changed afterwards stays changed, by whomever', async () => {
  const { a, b } = await twoDevices()
  edits(a, { dueDate: '2026-03-05' })
  await inTurn(a, b)
  // The same two dates as in the table above, with the opposite result: b had already taken in the
  // user's date when it read the new one, so this is a successor and not a rival.
  reads(b, { dueDate: '2026-04-01' })
  // Made without knowing b's date. Since it touches the statement alone, it must not bring
  // 2026-03-05 back.
  edits(a, { statement: 'Send the contract' })
  await inTurn(b, a, b)
  for (const { db } of [a, b])
    expect(getItemRow(db, 'i1')).toMatchObject({ due_date: '2026-04-01', statement: 'Send the contract' })
})

test('a date that lost against another one waits for the user, and nothing else does', async () => {
  const { a, b } = await twoDevices()
  edits(b, { dueDate: '2026-03-05' })
  await nextMillisecond()
  edits(a, { dueDate: '2026-04-01', statement: 'Send the contract' })
  await inTurn(b, a, b)
  // The losing date is paired with the winning statement: b never touched the statement, so
  // accepting the proposal would not undo the correction. One proposal is expected on each device,
  // not one per merge.
  const item = { dueDate: '2026-03-05', statement: 'Send the contract' }
  for (const { db } of [a, b])
    expect(
      db.all<{ changes_json: string }>('SELECT changes_json FROM proposals').map(changesOf),
    ).toMatchObject([[{ action: 'supersede_item', targetItemId: 'i1', item }]])
})

test.each([
  ['a meeting that repeats it', reads, { confidence: 0.9 }, undefined],
  ['a later edit', edits, { dueDate: '2026-04-01' }, '2026-04-01'],
] as const)('a deleted promise and %s', async (_, act, patch, dueDate) => {
  const { a, b } = await twoDevices()
  deleteItemRows(b.db, ['i1'])
  await nextMillisecond()
  act(a, patch)
  await inTurn(b, a, b)
  // An absent row gives undefined here, which is what the first case expects. After a later edit
  // by hand the promise exists on both devices despite the deletion.
  for (const { db } of [a, b]) expect(getItemRow(db, 'i1')?.due_date).toBe(dueDate)
})

test.each([
  ['finds it again', true],
  ['no longer finds it', false],
])('a correction outlasts a new reading of the meeting that %s, without a question', async (_, isFound) => {
  const { a, b } = await twoDevices()
  // The copy goes without rid, so the insert below isn't handed the one of the deleted row.
  const { rid: _rid, ...row } = getItemRow(a.db, 'i1')!
  edits(b, { statement: 'Send the contract' })
  await nextMillisecond()
  // A new reading replaces the row instead of updating it: it deletes the promise and, if found,
  // inserts it under the same id with the old statement and a new date. The correction from b
  // therefore meets a deletion, or a row that seems new.
  automatically(() => {
    deleteItemRows(a.db, ['i1'])
    if (isFound) insertRow(a.db, 'items', { ...row, due_date: '2026-04-01' })
  })
  await inTurn(b, a, b)
  // If the promise isn't found again, the correction keeps it alive with the date it had before.
  const due_date = isFound ? '2026-04-01' : '2026-03-01'
  for (const { db } of [a, b]) {
    expect(getItemRow(db, 'i1')).toMatchObject({ statement: 'Send the contract', due_date })
    expect(db.column('SELECT id FROM proposals')).toEqual([])
  }
})

test('a note that was pinned on one device keeps the text from the other', async () => {
  const { a, b } = await twoDevices()
  // as it was written on a contact's card
  a.db.run('UPDATE notes SET markdown = NULL')
  await inTurn(a, b)
  b.writeNote('n1', 'new')
  await nextMillisecond()
  const { ctx } = await openTestMemory({ db: a.db, ownClock: false })
  // The save carries the whole note, but its text equals the stored one, so just the pin counts as
  // a change. Otherwise this later save would beat b's text with 'old'.
  const { updatedAt } = noteSave(ctx, { id: 'n1', markdown: 'old', pinned: true })
  await inTurn(b, a, b)
  for (const { db } of [a, b])
    expect(db.all('SELECT title, text, pinned FROM notes')).toEqual([{ title: null, text: 'new', pinned: 1 }])

  // an editor that still shows the old text
  noteSave(ctx, { id: 'n1', markdown: 'old, too', baseUpdatedAt: updatedAt })
  // The base time is older than the arrival of b's text, so the save becomes a second note instead
  // of overwriting 'new'.
  expect(a.db.column('SELECT text FROM notes ORDER BY text')).toEqual(['new', 'old, too'])
})

test('whoever types on after their text has won gets no copy of it', async () => {
  const { a, b } = await twoDevices()
  const { ctx } = await openTestMemory({ db: a.db, ownClock: false })
  b.writeNote('n1', 'from b')
  await nextMillisecond()
  const { updatedAt } = noteSave(ctx, { id: 'n1', markdown: 'from a' })
  await inTurn(b, a)
  // The base is again from before the sync, but the text it belongs to won the merge. The save has
  // to continue that note; a third entry, 'from a', would be the unwanted copy.
  noteSave(ctx, { id: 'n1', markdown: 'from a, longer', baseUpdatedAt: updatedAt })
  expect(a.db.column('SELECT text FROM notes ORDER BY text')).toEqual(['from a, longer', 'from b'])
})

test('an edit of the version before, which marks no fields, meets what was changed here', async () => {
  const { a, b, database } = await twoDevices()
  // Writes an encrypted record straight into the backend's table, with the next server_seq so that
  // it counts as the newest. The default row is read from b at each call, and its updated_at tells
  // which version the edit was based on.
  const sendFromOldBuild = async (text: string, row = TABLE_ADAPTERS.get('note')?.read(b.db, 'n1')) => {
    const changed = { text, markdown: text, updated_at: now(), base_updated_at: row?.updated_at }
    const [payload, updated_at] = [{ ...row, ...changed }, now()]
    const crypto = recordCrypto(masterKeyOf('user-ann'))
    const { id, enc_blob } = await buildWireRecord(crypto, { kind: 'note', id: 'n1', updated_at, payload })
    database
      .prepare(
        `UPDATE memory_records SET updated_at = ?, enc_blob = ?,
           server_seq = (SELECT max(server_seq) + 1 FROM memory_records) WHERE id = ?`,
      )
      .run(updated_at, enc_blob, id)
  }
  updateNoteRow(a.db, 'n1', { pinned: true })
  await nextMillisecond()
  await sendFromOldBuild('from before')
  await inTurn(a, b)
  for (const { db } of [a, b])
    expect(db.all('SELECT text, pinned FROM notes')).toEqual([{ text: 'from before', pinned: 1 }])

  // Now both sides change the text itself, so one note can't hold both and the other text lives on
  // as a second note.
  a.writeNote('n1', 'here')
  await nextMillisecond()
  await sendFromOldBuild('there')
  await inTurn(a, b)
  for (const { db } of [a, b])
    expect(db.column('SELECT text FROM notes ORDER BY text')).toEqual(['here', 'there'])

  // sent already, and then overwritten by an edit that had never seen it
  const before = TABLE_ADAPTERS.get('note')?.read(b.db, 'n1')
  await nextMillisecond()
  a.writeNote('n1', 'sent')
  // Only a syncs, which puts 'sent' on the backend, where the next record replaces it before b has
  // seen it.
  await inTurn(a)
  await nextMillisecond()
  await sendFromOldBuild('unaware', before)
  await inTurn(a, b)
  for (const { db } of [a, b]) expect(db.column('SELECT text FROM notes ORDER BY text')).toContain('sent')
})

test('a text that waits while its note is changed from a clock that is ahead is still kept', async () => {
  const { a, b, device, router } = await twoDevices()
  const c = device('c')
  a.writeNote('n1', 'waiting')
  // Sets b's sync clock ten minutes ahead, so the pin is stamped later than texts that are in fact
  // written after it.
  b.db.exec(`INSERT INTO sync_clock VALUES (1, '${new Date(Date.now() + 600_000).toISOString()}')`)
  updateNoteRow(b.db, 'n1', { pinned: true })
  await inTurn(b, c)
  // takes the pin in, and can't send the text yet
  router.faults.push({ path: '/backend/rest/v1/rpc/memory_push', status: 503, times: 1 })
  expect(await a.memory.engine.sync()).toMatchObject({ status: 'error' })
  // c knows the pin but not the waiting text. Both texts must survive, although a has already
  // merged the pin into its own unsent note.
  c.writeNote('n1', 'from c')
  await inTurn(c, a, c)
  for (const { db } of [a, c])
    expect(db.column('SELECT text FROM notes ORDER BY text')).toEqual(['from c', 'waiting'])
})

test('a promise that the user deleted as they saw it stays deleted when its last edit is sent again', async () => {
  const { a, b, device } = await twoDevices()
  let meanwhile: (() => Promise<void>) | undefined
  // Runs the prepared step once, just before c's push goes out. It is cleared before it runs, so
  // further pushes of c pass straight through.
  const c = device('c', {
    async fetch(url, init) {
      const act = String(url).endsWith('memory_push') ? meanwhile : undefined
      if (act) meanwhile = undefined
      await act?.()
      return fetch(url, init)
    },
  })
  await inTurn(c)
  edits(b, { status: 'completed' })
  await nextMillisecond()
  reads(c, { confidence: 0.9 })
  // the push of c just misses the tick, which is on its way to a already
  meanwhile = async () => {
    await inTurn(b, a)
    // a has taken in the tick by now, so the deletion covers it. When c later sends the promise
    // again with that tick merged in, it must not come back.
    deleteItemRows(a.db, ['i1'])
    await nextMillisecond()
  }
  await inTurn(c, b, a, b, c)
  for (const { db } of [a, b, c]) expect(getItemRow(db, 'i1')).toBeUndefined()
})

test('what waited to be sent before an update of the application is not lost', async () => {
  const { a, b, device } = await twoDevices()
  // the triggers of an older build stamp no parts
  for (const name of a.db.column(`SELECT name FROM sqlite_master WHERE type = 'trigger'`))
    a.db.exec(`DROP TRIGGER ${name}`)
  edits(a, { status: 'completed' })
  // With the triggers gone, the edit has to be put in the outbox by hand.
  markOutbox(a.db, 'item', 'i1', now())
  await a.close()
  await nextMillisecond()
  reads(b, { dueDate: '2026-04-01' })
  // b's later change is on the backend before a gets to send its older one, so the tick arrives
  // without stamps and has to hold against a newer record.
  await inTurn(b)
  const updated = device('a')
  await inTurn(updated, b)
  for (const { db } of [updated, b]) expect(getItemRow(db, 'i1')?.status).toBe('completed')
})

test('a conversation that went on on both devices has every question and answer', async () => {
  const { a, b } = await twoDevices()
  await b.chats.upsert(chat('1', '2', '3'))
  await nextMillisecond()
  await a.chats.upsert(chat('1', '4'))
  // Taking the later version whole would lose questions 2 and 3. The merged order puts b's earlier
  // continuation before a's.
  await inTurn(b, a, b)
  for (const { chats } of [a, b])
    expect((await chats.get('c1'))?.messages).toEqual(chat('1', '2', '3', '4').messages)
  expect(await a.memory.engine.sync()).toMatchObject({ pushed: 0 })
})

test('two settings that were changed on two devices both hold', async () => {
  const { a, b } = await twoDevices()
  const settings = loadSettings(a.db)
  // The settings are one JSON value under one key. Both devices first agree on the full value, so
  // that afterwards each differs from it in a single setting.
  for (const { db } of [a, b]) setMeta(db, 'settings', JSON.stringify(settings))
  await inTurn(a, b, a)
  setMeta(a.db, 'settings', JSON.stringify({ ...settings, paused: true }))
  setMeta(b.db, 'settings', JSON.stringify({ ...settings, retentionDays: 30 }))
  await inTurn(a, b, a)
  for (const { db } of [a, b]) expect(loadSettings(db)).toMatchObject({ paused: true, retentionDays: 30 })
})

test('of two roles that two devices were told of somebody the later one holds on both', async () => {
  const { a, b } = await twoDevices()
  const typed = {
    origin: 'user_stated',
    sticky: true,
    confidence: 0.95,
    createdBy: 'user',
    status: 'active',
  } as const
  for (const [{ db }, objectText] of [
    [a, 'CFO'],
    [b, 'CEO'],
  ] as const) {
    insertRole(db, { ...typed, subjectId: 'person:nora', objectText, observedAt: now() })
    await nextMillisecond()
  }
  await inTurn(a, b, a)
  // Each device settles the two roles by itself, after both have arrived. They must reach the same
  // choice, CEO, or the next round of syncs would carry a disagreement.
  for (const { db } of [a, b]) automatically(() => settleRoles(db))
  await inTurn(a, b, a)
  for (const { db } of [a, b])
    expect(
      db.column(`SELECT object_text || ' ' || status FROM items WHERE predicate = 'role' ORDER BY 1`),
    ).toEqual(['CEO active', 'CFO superseded'])
})
