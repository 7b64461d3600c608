import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { SELF_ID } from '../../common/identity/vault-store.ts'
import { getMeta, setMeta } from '../../main/memory/db/meta.ts'
import { purgeNotes } from '../../main/memory/rows/notes.ts'
import { addTombstone } from '../../main/memory/rows/tombstones.ts'
import { TABLE_ADAPTERS } from '../../main/sync/records/adapters.ts'
import { markOutbox, withSyncApplying } from '../../main/sync/records/outbox.ts'
import type { Device } from './device.ts'
import { backendWithDevices, nextMillisecond } from './devices.ts'

const RPC = '/backend/rest/v1/rpc'
const person = (name: string, fields = {}) =>
  ({ op: 'upsertEntity', kind: 'person', name, ...fields }) as const
const notes = ({ db }: Device) => db.all('SELECT title, text FROM notes ORDER BY text')

async function inTurn(...devices: Device[]): Promise<void> {
  for (const { memory } of devices) expect(await memory.engine.sync()).toMatchObject({ status: 'ok' })
}

async function twoDevices() {
  const backend = await backendWithDevices()
  const [a, b] = [backend.device('a'), backend.device('b')]
  await a.editContacts(person('Maria'), person('Mia'))
  a.writeNote('n1', 'first', 'person:mia')
  await inTurn(a, b)
  await nextMillisecond()
  return { ...backend, a, b }
}

test('the triggers queue what is synchronised, once, and nothing that the sync writes', async () => {
  const { db } = (await backendWithDevices()).device('a')
  for (let i = 0; i < 3; i++) addTombstone(db, { kind: 'meeting', ref: 'm', now: String(i) })
  db.exec(`INSERT INTO meeting_projects VALUES ('m', 'p1', 1, 'user', 'ok'), ('m', 'guess', 1, 'ai', 'ok');
           UPDATE OR IGNORE meeting_projects SET project_id = 'p2' WHERE project_id = 'p1'`)
  for (const key of ['settings', 'backfill_ledger:x', 'other']) setMeta(db, key, '{}')
  withSyncApplying(db, () => TABLE_ADAPTERS.get('meeting_gist')?.write(db, 'm|e', { gist: 'Spoke' }))
  db.exec(
    `INSERT INTO meeting_entities (meeting_id, entity_id, role, origin) VALUES ('m', 'e', 'speaker', 'ai')`,
  )
  expect(db.scalar('SELECT gist FROM meeting_entities')).toBe('Spoke')
  expect(
    db.column(`SELECT iif(kind = 'tombstone', kind, id) || ' ' || rev FROM sync_outbox ORDER BY 1`),
  ).toEqual(['backfill:x 0', 'memory 0', 'm|p1 1', 'm|p2 0', 'tombstone 2'])
})

test('every kind of store arrives, searchable and with the fields of a newer build', async () => {
  const { a, b } = await twoDevices()
  const conversation = {
    id: 'c1',
    title: 'Hi',
    createdAt: '2026-01-01',
    updatedAt: '2026-01-01',
    messages: [],
  }
  await a.chats.syncedConversations(a.account.current()).write(conversation)
  a.memory.noteConversation('c1')
  TABLE_ADAPTERS.get('label')?.write(a.db, 'l1', {
    type: 't',
    label: 'L',
    created_at: 'x',
    'colour; --': { red: true },
  })
  setMeta(a.db, 'settings', '{"paused":true}')
  await inTurn(a, b)
  expect(await b.chats.list()).toMatchObject([{ id: 'c1' }])
  expect(TABLE_ADAPTERS.get('label')?.read(b.db, 'l1')).toMatchObject({
    label: 'L',
    'colour; --': { red: true },
  })
  expect(getMeta(b.db, 'settings')).toBe('{"paused":true}')
  expect(b.db.column(`SELECT rowid FROM notes_fts WHERE notes_fts MATCH 'first'`)).toHaveLength(1)
  expect(b.memory.status()).toMatchObject({ pending: 0, conflicts: 0 })
})

test.each([
  ['the later edit is pushed first', 'ba'],
  ['the earlier edit is pushed first', 'ab'],
])('both versions of a note survive when %s', async (_, order) => {
  const { a, b } = await twoDevices()
  a.writeNote('n1', 'earlier')
  await nextMillisecond()
  b.writeNote('n1', 'later')
  await (order === 'ab' ? inTurn(a, b, a) : inTurn(b, a, b))
  for (const each of [a, b]) {
    expect(notes(each)).toEqual([
      { title: 'earlier (conflict copy)', text: 'earlier' },
      { title: null, text: 'later' },
    ])
  }
})

test('a push whose answer was lost makes no conflict with the next edit', async () => {
  const { a, b, router } = await twoDevices()
  a.writeNote('n1', 'second')
  router.faults.push({ path: `${RPC}/memory_push`, cutAfter: 1, times: 1 })
  expect(await a.memory.engine.sync()).toMatchObject({ status: 'error', error: 'network' })
  expect(a.memory.engine.isDue()).toBe(false)
  a.writeNote('n1', 'third')
  await inTurn(a, b)
  expect(notes(b)).toEqual([{ title: null, text: 'third' }])
})

test('two edits of a contact are united, and a merge takes an edit of the merged one along', async () => {
  const { a, b } = await twoDevices()
  await a.editContacts(person('Maria', { attributes: { role: 'CFO' } }), {
    op: 'mergeEntities',
    from: 'person:mia',
    into: 'person:maria',
  })
  await nextMillisecond()
  await b.editContacts(
    person('Maria', { aliases: ['Mary'] }),
    person('Mia', { attributes: { city: 'Oslo' } }),
  )
  await inTurn(b, a, b, a)
  const { entities } = await a.vault.getStore()
  expect((await b.vault.getStore()).entities).toEqual(entities)
  expect(Object.values(entities)).toMatchObject([
    { attributes: { role: 'CFO', city: 'Oslo' }, aliases: expect.arrayContaining(['Mary', 'Mia']) },
  ])
  expect(b.db.scalar('SELECT entity_id FROM notes')).toBe('person:maria')
  for (const { memory } of [a, b]) expect(await memory.engine.sync()).toMatchObject({ pushed: 0 })
})

test("a new device's guess at the user's name doesn't replace the real one", async () => {
  const { a, device } = await twoDevices()
  await a.editContacts({ op: 'setProfile', profile: { name: 'Ann Berg' } })
  const c = device('c')
  await nextMillisecond()
  await c.editContacts({ op: 'setProfile', profile: { name: 'Aberg' } })
  setMeta(c.db, 'self_name_guessed', '1')
  await inTurn(a, c, a)
  for (const each of [a, c]) {
    expect(await each.vault.getStore()).toMatchObject({
      profile: { name: 'Ann Berg' },
      entities: { [SELF_ID]: { name: 'Ann Berg' } },
    })
  }
})

test('contacts that the store could not take come again', async () => {
  const { device } = await twoDevices()
  const c = device('c')
  vi.spyOn(c.vault, 'update').mockRejectedValueOnce(new Error('disk full'))
  expect(await c.memory.engine.sync()).toMatchObject({ status: 'error' })
  await inTurn(c)
  expect(Object.keys((await c.vault.getStore()).entities)).toHaveLength(2)
})

test('a record that is too large, swapped or unknown holds up no other', async () => {
  const { a, b, database } = await twoDevices()
  a.writeNote('huge', 'x'.repeat(1_100_000))
  for (const id of ['n2', 'n3']) a.writeNote(id, id)
  expect(await a.memory.engine.sync()).toMatchObject({ pushed: 2, error: 'e2ee: memory record too large' })
  database.exec(`
    UPDATE memory_records SET enc_blob = (SELECT enc_blob FROM memory_records ORDER BY server_seq DESC LIMIT 1)
      WHERE server_seq = (SELECT max(server_seq) - 1 FROM memory_records);
    INSERT INTO memory_records VALUES ('user-ann', 'future', 'x', 99, '2026', NULL, 'd', 1, 'x')`)
  await inTurn(b)
  expect(b.db.column('SELECT id FROM notes ORDER BY id')).toEqual(['n1', 'n3'])
  expect(b.db.column('SELECT reason FROM sync_pending ORDER BY 1')).toEqual(['decrypt', 'unknown_kind'])
})

test('an edit from a clock that is behind is refused by the server, and kept as a copy', async () => {
  const { a } = await twoDevices()
  a.writeNote('n1', 'behind')
  markOutbox(a.db, 'note', 'n1', '2001-01-01T00:00:00.000Z')
  expect(await a.memory.engine.sync()).toMatchObject({ rejected: 1, conflicts: 1 })
  expect(notes(a).map(({ text }) => text)).toEqual(['behind', 'first'])
})

test('what is deleted for good leaves the conflict rows and the backups', async () => {
  const { a, b } = await twoDevices()
  a.writeNote('n1', 'mine')
  await a.editContacts(person('Maria', { aliases: ['M'] }))
  await nextMillisecond()
  b.writeNote('n1', 'theirs')
  await b.editContacts(person('Maria', { aliases: ['Mary'] }))
  await inTurn(b, a)
  expect(a.memory.status().conflicts).toBe(2)
  expect(readdirSync(join(a.userData, 'memory-backups'))).toEqual([expect.stringMatching(/Z-before-sync$/)])
  purgeNotes(a.db, ['n1'])
  await a.memory.eraseTraces('person:maria')
  expect([a.memory.status().conflicts, readdirSync(join(a.userData, 'memory-backups'))]).toEqual([0, []])
})

test('one device extracts a meeting, and tells so even after being offline', async () => {
  const { a, b, router } = await twoDevices()
  const [first, second] = [a.memory.leasePort(), b.memory.leasePort()]
  expect(await first.acquire('m', 'h')).toMatchObject({ granted: true })
  expect(await second.acquire('m', 'h')).toMatchObject({ granted: false, reason: 'held' })
  router.faults.push({ path: '*', status: 503, times: 2 })
  await first.done('m', 'h')
  expect(await second.acquire('m', 'h')).toMatchObject({ reason: 'offline' })
  await inTurn(a)
  expect(await second.acquire('m', 'h')).toMatchObject({ granted: false, reason: 'done' })

  router.faults.push({ path: '*', status: 403, body: '{"message":"memory_sync_disabled"}' })
  expect([await second.acquire('m', 'h'), (await b.memory.syncNow()).state]).toEqual([null, 'off'])
})

test.each([
  ['an older copy takes its place', ['']],
  ['no copy is left', ['', '.bak']],
])('a lost contacts file deletes nothing on the other devices when %s', async (_, suffixes) => {
  const { a, b, device } = await twoDevices()
  await a.editContacts(person('Noor'), person('Maria', { aliases: ['Mary'] }), {
    op: 'setProfile',
    profile: { name: 'Ann' },
  })
  await inTurn(a, b)
  const [path, { entities, profile }] = [b.vault.vaultPath(), await b.vault.getStore()]
  await b.close()
  for (const suffix of suffixes) rmSync(path + suffix)
  const restarted = device('b')
  await restarted.memory.engine.restoreIdentity()
  await inTurn(restarted, a)
  for (const { vault } of [a, restarted]) expect(await vault.getStore()).toMatchObject({ entities, profile })
})

test('an undo takes back its own step, not what other devices did since', async () => {
  const { a, b } = await twoDevices()
  a.vault.keepUndoSnapshot(await a.vault.getStore(), a.account.current())
  await a.editContacts(person('Mistake'))
  await b.editContacts(person('Noor'))
  await inTurn(b, a)
  await a.vault.undoLast()
  await inTurn(a, b)
  expect(Object.keys((await b.vault.getStore()).entities).sort()).toEqual([
    'person:maria',
    'person:mia',
    'person:noor',
  ])
})
