/*
 * Runs the memory host together with a real meeting library and identity store, and checks what
 * holds while accounts switch, files are damaged, the disk fills up and people are erased. `start`
 * opens everything on a fresh temporary folder and registers the teardown, so no test shares state
 * with another. A test signs an account in and then reaches the memory either through
 * `guardedMemoryCall`, which passes a context to a callback and rejects with a code when that
 * account can't be answered, or through the context that `whenOpen` resolves to. Much of the work
 * goes on in the background, so several tests poll for its result.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { merge } from '../../main/memory/contacts/merge.ts'
import { setMeta } from '../../main/memory/db/meta.ts'
import { createItem, deleteItem, updateItem } from '../../main/memory/edits/items.ts'
import type { MemoryDeps } from '../../main/memory/memory-subsystem.ts'
import { deleteEntity } from '../../main/memory/removal/contact-deletion.ts'
import { exportTo } from '../../main/memory/service/export.ts'
import { type CreateRecordSync, NO_LEASES } from '../../main/memory/service/record-sync.ts'
import { memoryStatus } from '../../main/memory/service/status.ts'
import { openHost } from './open-host.ts'

const FIRST = '11111111-1111-4111-8111-111111111111'
const lines = [['Me', 'The harbour opens in June.']] as const
const fact = (subjectName: string, statement: string) =>
  ({ item: { kind: 'fact', epistemic: 'fact', subjectName, statement } }) as const

beforeEach(() => {
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {})
})

/**
 * The teardown has a fixed order: the host is closed and the vault has to be idle before the
 * folder goes, since a late write would otherwise meet a folder that is being deleted.
 */
function start(overrides?: Partial<MemoryDeps>) {
  const profile = mkdtempSync(join(tmpdir(), 'tavrine-memory-'))
  const app = openHost(profile, overrides)
  // One test puts a file in here before anyone has signed in, so the folder has to exist from the
  // start.
  mkdirSync(app.userData, { recursive: true })
  onTestFinished(async () => {
    app.host.close()
    await app.vault.idle()
    rmSync(profile, { recursive: true, force: true })
  })
  return { ...app, profile }
}

test('whenever the account changes, an answer is the asking account’s or none', {
  timeout: 30_000,
}, async () => {
  const { host, signIn } = start()
  await expect(host.guardedMemoryCall(memoryStatus)).rejects.toThrow('signed-out')
  const outcomes = new Set<string>()
  // Each round gives ann's call more turns of the event loop before bob signs in: 0, 1, 3, 6, 10,
  // 16 and so on. The switch thus falls at ever later points of opening and writing. The loop ends
  // when a call has finished before the switch, and only the test's timeout bounds it.
  for (let turns = 0; !outcomes.has('person:only-ann'); turns = Math.ceil(turns * 1.5) + 1) {
    signIn('ann')
    // Success and failure both become a string, and the handlers are attached at once, so a
    // rejection that comes during the turns below isn't an unhandled one.
    const call = host
      .guardedMemoryCall(ctx => createItem(ctx, fact('Only Ann', 'Secret')))
      .then(
        item => item.subjectId,
        error => error.code,
      )
    for (let turn = 0; turn < turns; turn++) await setImmediate()
    signIn('bob')
    outcomes.add(await call)
    // However ann's call ended, bob's memory must have neither an item nor an entity of hers.
    const bob = await host.whenOpen()
    expect([bob?.userId, bob?.db.column('SELECT id FROM items UNION SELECT id FROM entity_index')]).toEqual([
      'bob',
      [],
    ])
  }
  // The sides are swapped on purpose: the allowed outcomes must contain all that occurred. Which
  // of the first two turn up depends on timing, but any fourth outcome fails.
  expect(['not-ready', 'account-changed', 'person:only-ann']).toEqual(expect.arrayContaining([...outcomes]))
  // The callback itself succeeds, but it signs out on the way, so its result has no account to go
  // to and the call must reject.
  await expect(host.guardedMemoryCall(() => signIn(null))).rejects.toThrow('account-changed')
  expect(host.get()).toBeNull()
})

test('a damaged database or a strange account id opens nothing, and contacts go on working', async () => {
  const { host, signIn, userData, vault } = start()
  // 16,000 bytes of text, which SQLite can't read as a database.
  writeFileSync(join(userData, 'memory-ann.sqlite'), 'damaged '.repeat(2_000))
  signIn('../../elsewhere')
  await expect(host.guardedMemoryCall(memoryStatus)).rejects.toThrow('not-ready')
  signIn('ann')
  await expect(host.guardedMemoryCall(memoryStatus)).rejects.toThrow(join(userData, 'memory-ann.sqlite'))
  // The damaged file is still the only one: no replacement was started beside it, and the strange
  // id created nothing here.
  expect(readdirSync(userData)).toEqual(['memory-ann.sqlite'])
  const store = await vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name: 'Bob' }])
  expect(Object.keys(store.entities)).toEqual(['person:bob'])
  // the file would keep it, but no page would show it once the memory is open again
  const fact = { op: 'setFact', subject: 'Bob', predicate: 'likes', object: 'tea' } as const
  const job = { op: 'upsertEntity', kind: 'person', name: 'Cy', attributes: { role: 'CFO' } } as const
  // Unlike the plain contact above, these two are refused, and the error names the file that is in
  // the way.
  for (const op of [fact, job]) await expect(vault.applyEdit([op])).rejects.toThrow('memory-ann.sqlite')
})

test('a meeting that is deleted while the memory is not open yet is purged', async () => {
  const { host, signIn, saveMeeting, recordings } = start()
  signIn('ann')
  await saveMeeting({ id: FIRST, lines })
  // Waits until the meeting is in the memory, as a count of 0 at the end would otherwise prove
  // nothing.
  await expect
    .poll(async () => (await host.guardedMemoryCall(memoryStatus)).indexedMeetings, { timeout: 10_000 })
    .toBe(1)
  signIn(null)
  signIn('ann')
  // Nobody waits for `whenOpen` after the second sign-in, so the deletion comes while the memory
  // is still opening.
  await recordings.deleteMeeting(FIRST)
  await expect
    .poll(async () => (await host.guardedMemoryCall(memoryStatus)).totalMeetings, { timeout: 10_000 })
    .toBe(0)
})

test('a fact that is stated before the memory has opened still reaches it', async () => {
  const { host, signIn, vault } = start()
  signIn('ann')
  await host.whenOpen()
  signIn(null)
  signIn('ann')
  await vault.applyEdit([{ op: 'setFact', subject: 'Bob', predicate: 'likes', object: 'tea' }])
  // `get()` doesn't wait. The memory must be open and hold the fact as soon as the edit has
  // resolved, or this compares with undefined and fails.
  expect(host.get()?.db.column('SELECT statement FROM items')).toEqual(['likes: tea'])
})

test('on a full disk an edit fails as such, leaves nothing behind, and works once there is room', async () => {
  const { host, signIn } = start()
  signIn('ann')
  const { db } = (await host.whenOpen())!
  const create = () => host.guardedMemoryCall(ctx => createItem(ctx, fact('Bob', 'long '.repeat(20_000))))
  // Caps the database at its present size. The statement has 100,000 characters and needs new
  // pages, so SQLite reports a full disk without the real one being touched.
  db.exec(`PRAGMA max_page_count = ${db.scalar('PRAGMA page_count')}`)
  await expect(create()).rejects.toMatchObject({ code: 'disk_full' })
  // The item and its undo entry must both be gone, not just one of them.
  expect(db.column('SELECT id FROM items UNION SELECT token FROM undo')).toEqual([])
  db.exec('PRAGMA max_page_count = 1000000')
  await create()
  expect(db.scalar('PRAGMA integrity_check')).toBe('ok')
})

test('after a permanent deletion no file holds what was known of the person', async () => {
  const { host, signIn, vault, userData } = start()
  signIn('ann')
  await vault.applyIdentityOps(
    [
      { op: 'setFact', subject: 'Vera Stone', predicate: 'allergy', object: 'xqzold' },
      { op: 'setNote', entity: 'Vera Stone', note: 'xqznote' },
      { op: 'setFact', subject: 'Bob', predicate: 'likes', object: 'keptword' },
    ],
    'manual',
  )
  const ctx = (await host.whenOpen())!
  await vault.applyEdit([
    { op: 'addNote', entity: 'Vera Stone', note: 'xqzmore' },
    { op: 'setAttribute', entity: 'Vera Stone', key: 'role', value: 'xqzrole' },
  ])
  // Replaced and deleted wording could live on in the undo and audit records, so some of it is
  // planted there too, also under a second name that is merged into the first.
  updateItem(ctx, {
    id: (await createItem(ctx, fact('Vera Stone', 'xqzfirst'))).id,
    patch: { statement: 'xqzsecond' },
  })
  deleteItem(ctx, (await createItem(ctx, fact('Vera Stone', 'xqzdeleted'))).id)
  deleteItem(ctx, (await createItem(ctx, fact('Vee', 'xqzbeforemerge'))).id)
  await createItem(ctx, fact('Vee', 'xqzmerged'))
  await merge(ctx, { intoId: 'person:vera-stone', fromId: 'person:vee' })
  const { undoToken } = deleteItem(ctx, (await createItem(ctx, fact('Bob', 'Has a boat'))).id)
  // Searches the raw bytes of each file, so it also finds text that no query would return any
  // more, such as that in freed database pages.
  const filesWith = (word: string) =>
    readdirSync(userData).filter(name => readFileSync(join(userData, name)).includes(word))
  // Shows that the search finds the marker while it is there; without this the empty list below
  // could pass for the wrong reason.
  expect(filesWith('xqz').length).toBeGreaterThan(3)

  await deleteEntity(ctx, { entityId: 'person:vera-stone', scope: 'permanent', confirmName: 'vera stone' })
  expect(filesWith('xqz')).toEqual([])
  // The name itself may stay in one place, the audit line that records the deletion.
  expect(filesWith('Vera Stone')).toEqual(['memory-ann.sqlite'])
  expect(ctx.db.column(`SELECT summary FROM audit WHERE summary LIKE '%vera%'`)).toEqual([
    'Permanently deleted Vera Stone',
  ])
  // Bob loses nothing: his fact is still there, and so is the token that can bring back his
  // deleted boat.
  expect([
    ctx.db.column('SELECT object_text FROM items'),
    ctx.db.column('SELECT token FROM undo').at(-1),
  ]).toEqual([['keptword'], undoToken])
})

test('what arrives from another device takes effect', async () => {
  // Set by `createSync` when the memory opens. Through it the test plays the part of the sync and
  // delivers changes itself.
  let remote!: Parameters<CreateRecordSync>[0]
  const sync = {
    start: vi.fn(),
    stop: vi.fn(),
    noteLocalChange() {},
    noteIdentity() {},
    eraseTraces: async () => {},
    leasePort: () => NO_LEASES,
    status: vi.fn(),
    isBehind: () => false,
    syncNow: vi.fn(),
  }
  const { host, signIn, recordings } = start({
    createSync(memory) {
      remote = memory
      return sync
    },
  })
  const heard = vi.fn()
  host.onRemoteApplied(heard)
  signIn('ann')
  const ctx = (await host.whenOpen())!
  // the contact who spoke is still on the way
  const said = { speaker_id: 1, text: 'The harbour opens in June.', start: 0, end: 2 }
  const bob = { id: 1, label: 'Bob', entityId: 'person:bob' }
  // The speaker refers to a contact that isn't here yet, so the link stays null at first instead
  // of pointing to nobody.
  await recordings.cloud.materializeCloudMeeting({ id: FIRST, speakers: [bob], utterances: [said] })
  const speakers = () => ctx.db.column('SELECT entity_id FROM meeting_speakers')
  await expect.poll(speakers).toEqual([null])
  // Writes the changes where a sync would put them; only `onApplied` then tells the memory which
  // kinds to take up.
  setMeta(remote.db, 'settings', '{"paused":true}')
  await remote.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Bob' }], 'sync')
  remote.onApplied(['settings', 'entity'])
  await expect.poll(() => ctx.db.column('SELECT name FROM entity_index')).toEqual(['Bob'])
  expect([ctx.settings.paused, heard.mock.calls]).toEqual([true, [[['settings', 'entity']]]])
  // The link is filled in once the contact is there, without the meeting being sent again.
  await expect.poll(speakers).toEqual(['person:bob'])
  signIn(null)
  expect([sync.start.mock.calls.length, sync.stop.mock.calls.length]).toEqual([1, 1])
})

test('the export holds the whole memory', async () => {
  const { host, signIn, profile } = start()
  signIn('ann')
  const ctx = (await host.whenOpen())!
  const item = await createItem(ctx, fact('Bob', 'Has a boat'))
  const path = join(profile, 'memory.json')
  // The one entity is Bob, who came into being only because the item names him as its subject.
  expect((await exportTo(ctx, path)).counts).toEqual({
    entities: 1,
    items: 1,
    relations: 0,
    notes: 0,
    proposals: 0,
  })
  expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({
    schema: 'tavrine-memory-export',
    identity: { profile: null, entities: [{ id: 'person:bob', archived: false }] },
    items: [item],
    audit: [{ summary: 'Has a boat' }],
    settings: ctx.settings,
  })
})
