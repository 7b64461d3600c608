/*
 * Vitest scenarios that let simulated devices edit notes, contacts, chats, meeting links and
 * settings against one shared backend, and then compare what each device ends up with. Each test
 * gets a new backend; most start from twoDevices, where both devices already hold the same
 * contacts and note. One sync both sends and fetches, so the order of the devices passed to inTurn
 * is the scenario itself: a device hears only what was sent before its turn. nextMillisecond keeps
 * edits apart in time where the later one has to be recognisable. Failures come from faults queued
 * on the router, from SQL run directly on the server's or a device's database, or from a fetch
 * wrapper that acts while a push is on its way.
 */
import { cpSync, readdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { MergeSnapshot } from '../../common/identity/merge/snapshot.ts'
import { SELF_ID } from '../../common/identity/vault-store.ts'
import { getMeta, setMeta } from '../../main/memory/db/meta.ts'
import { applyProposalDecisions } from '../../main/memory/review/apply-decisions.ts'
import { nameResolver } from '../../main/memory/rows/names.ts'
import { purgeNotes } from '../../main/memory/rows/notes.ts'
import { insertProposal } from '../../main/memory/rows/proposals.ts'
import { addTombstone } from '../../main/memory/rows/tombstones.ts'
import { newChange } from '../../main/memory/rows/waiting-changes.ts'
import { TABLE_ADAPTERS } from '../../main/sync/records/adapters.ts'
import { withSyncApplying } from '../../main/sync/records/outbox.ts'
import { installSyncSchema } from '../../main/sync/records/schema.ts'
import { learnedItem } from '../support/memory.ts'
import { scripted } from '../support/scripted-extraction.ts'
import type { Device, DeviceOptions } from './device.ts'
import { backendWithDevices, nextMillisecond } from './devices.ts'

const RPC = '/backend/rest/v1/rpc'
/**
 * An upsert, so using the same name again edits the same contact; the tests rely on Maria having
 * the id person:maria. The const assertion keeps op and kind as literal types, which the edit
 * types need.
 */
const person = (name: string, fields = {}) =>
  ({ op: 'upsertEntity', kind: 'person', name, ...fields }) as const
const notes = ({ db }: Device) => db.all('SELECT title, text FROM notes ORDER BY text')

/**
 * Syncs strictly one after another and fails at the first sync that isn't ok. Naming a device
 * twice matters: in inTurn(a, b, a) the first turn sends a's changes, b takes them in and sends
 * its own, and the last turn brings b's result back to a.
 */
async function inTurn(...devices: Device[]): Promise<void> {
  for (const { memory } of devices) expect(await memory.engine.sync()).toMatchObject({ status: 'ok' })
}

/**
 * The common starting point: Maria, Mia and a note n1 about Mia, written on a and already fetched
 * by b. Tests that count contacts or list notes include these, so adding to this set-up changes
 * their expected values.
 */
async function twoDevices() {
  const backend = await backendWithDevices()
  const [a, b] = [backend.device('a'), backend.device('b')]
  await a.editContacts(person('Maria'), person('Mia'))
  a.writeNote('n1', 'first', 'person:mia')
  await inTurn(a, b)
  // Whatever a test edits next is dated later than the starting data, so it can't tie with it.
  await nextMillisecond()
  return { ...backend, a, b }
}

test('the triggers queue what is synchronised, once, and nothing that the sync writes', async () => {
  const { db } = (await backendWithDevices()).device('a')
  // Three identical tombstones must leave one queued row whose rev has gone up twice: 0, 1, 2.
  for (let i = 0; i < 3; i++) addTombstone(db, { kind: 'meeting', ref: 'm' })
  // The user's link is queued on insert and the pending automatic one is not. Changing the project
  // changes the record's key, so m|p1 is queued a second time, now as gone (rev 1), and m|p2 for
  // the first time (rev 0).
  db.exec(`INSERT INTO meeting_projects VALUES ('m', 'p1', 1, 'user', 'ok'), ('m', 'guess', 1, 'auto', 'pending');
           UPDATE OR IGNORE meeting_projects SET project_id = 'p2' WHERE project_id = 'p1'`)
  for (const key of ['settings', 'backfill_ledger:x', 'other']) setMeta(db, key, '{}')
  // Written as the sync itself would write it, so nothing may be queued for m|e. The
  // meeting_entities row doesn't exist yet; the gist has to be kept until the insert below and
  // then show up in it.
  withSyncApplying(db, () => TABLE_ADAPTERS.get('meeting_gist')?.write(db, 'm|e', { gist: 'Spoke' }))
  db.exec(
    `INSERT INTO meeting_entities (meeting_id, entity_id, role, origin) VALUES ('m', 'e', 'speaker', 'ai')`,
  )
  expect(db.scalar('SELECT gist FROM meeting_entities')).toBe('Spoke')
  expect(
    db.column(`SELECT iif(kind = 'tombstone', kind, id) || ' ' || rev FROM sync_outbox ORDER BY 1`),
  ).toEqual(['backfill:x 0', 'memory 0', 'm|p1 1', 'm|p2 0', 'tombstone 2'])
})

test("a meeting's projects are the same everywhere, whichever device read it last", async () => {
  const { a, b } = await twoDevices()
  // Imitates a new reading of the meeting, which drops all automatic links and inserts its own. A
  // link found again is therefore deleted and inserted anew, and has to survive that.
  const read = ({ db }: Device, ...projects: string[]) => {
    db.exec(`DELETE FROM meeting_projects WHERE origin = 'auto'`)
    for (const id of projects)
      db.run(`INSERT INTO meeting_projects VALUES ('m', ?, 0.7, 'auto', 'active')`, id)
  }
  const projects = () =>
    [a, b].map(({ db }) => db.column('SELECT project_id FROM meeting_projects ORDER BY 1'))
  read(a, 'p1', 'p2')
  await inTurn(a, b)
  expect(projects()).toEqual([
    ['p1', 'p2'],
    ['p1', 'p2'],
  ])
  await nextMillisecond()
  // b finds p2 and p3 where a had found p1 and p2, so the removal of p1 has to reach a as well as
  // the new p3.
  read(b, 'p2', 'p3')
  await inTurn(b, a)
  expect(projects()).toEqual([
    ['p2', 'p3'],
    ['p2', 'p3'],
  ])
})

test('the links to projects that an older build kept to itself are sent after an update', async () => {
  const { a, b } = await twoDevices()
  // The replaced trigger does nothing but SELECT 1, so the automatic link below enters the table
  // without being queued, as it would have in the older build.
  a.db.exec(`
    DROP TRIGGER sync_ob_meeting_projects_i;
    CREATE TRIGGER sync_ob_meeting_projects_i AFTER INSERT ON meeting_projects WHEN NEW.origin = 'user' BEGIN SELECT 1; END;
    INSERT INTO meeting_projects VALUES ('m', 'p1', 0.7, 'auto', 'active')`)
  // Has to do two things here: put the current trigger in place and queue the row that is already
  // there. With the trigger alone, p1 would stay on a until somebody changed it.
  installSyncSchema(a.db)
  await inTurn(a, b)
  expect(b.db.column('SELECT project_id FROM meeting_projects')).toEqual(['p1'])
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
  await a.chats.upsert(conversation)
  // A field that this build has no use for must be kept and passed on unchanged. Its name would
  // also break any statement into which it was pasted as a column name.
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
  // The note reached b through the sync and not through an edit there, so this shows that synced
  // rows enter the full-text index too.
  expect(b.db.column(`SELECT rowid FROM notes_fts WHERE notes_fts MATCH 'first'`)).toHaveLength(1)
  expect(b.memory.status()).toMatchObject({ pending: 0, conflicts: 0 })
})

// The result must depend on when the notes were edited, not on who syncs first. In both orders the
// later text keeps the note and the earlier one becomes the titled conflict copy.
test.each([
  ['the later edit is pushed first', 'ba'],
  ['the earlier edit is pushed first', 'ab'],
])('both versions of a note survive when %s', async (_, order) => {
  const { a, b } = await twoDevices()
  a.writeNote('n1', 'earlier')
  await nextMillisecond()
  b.writeNote('n1', 'later')
  // The device that goes first syncs once more at the end, because it can't know of the other's
  // version at its first turn.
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
  // The server stores 'second', but a never learns of it. At its next sync a finds a version on
  // the server that it didn't know it had sent, and has to recognise it as its own; otherwise
  // 'third' would leave a conflict copy.
  router.faults.push({ path: `${RPC}/memory_push`, cutAfter: 1, times: 1 })
  expect(await a.memory.engine.sync()).toMatchObject({ status: 'error', error: 'network' })
  expect(a.memory.engine.isDue()).toBe(false)
  a.writeNote('n1', 'third')
  await inTurn(a, b)
  expect(notes(b)).toEqual([{ title: null, text: 'third' }])
})

test('edits made while offline prolong no pause', async () => {
  const { a, router } = await twoDevices()
  router.faults.push({ path: `${RPC}/memory_sync_status`, cutAfter: 0 })
  // Three failing syncs count as one failure, because the second and third fall into the pause
  // that the first one began. If each counted, somebody who keeps typing offline would push the
  // next attempt further and further away.
  for (const text of ['second', 'third', 'fourth']) {
    a.writeNote('n1', text)
    await a.memory.engine.sync()
  }
  expect(a.memory.engine.status().consecutiveFailures).toBe(1)
  // the next one that is due counts
  vi.spyOn(Date, 'now').mockReturnValue(a.memory.engine.status().nextAttemptAt)
  // The clock now stands exactly at nextAttemptAt, which already counts as due, so this failure
  // raises the count to 2.
  await a.memory.engine.sync()
  expect(a.memory.engine.status().consecutiveFailures).toBe(2)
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
    { op: 'renameEntity', entity: 'person:mia', name: 'Mia Berg' },
  )
  // b sends its edits of Mia while a has already merged her into Maria, so a has to carry the city
  // and the new name over to Maria. The second round brings the united contact back to b.
  await inTurn(b, a, b, a)
  const { entities } = await a.vault.getStore()
  expect((await b.vault.getStore()).entities).toEqual(entities)
  expect(Object.values(entities)).toMatchObject([
    {
      attributes: { role: 'CFO', city: 'Oslo' },
      aliases: expect.arrayContaining(['Mary', 'Mia', 'Mia Berg']),
    },
  ])
  // b never did the merge itself, yet its note about person:mia has to follow her to person:maria.
  expect(b.db.scalar('SELECT entity_id FROM notes')).toBe('person:maria')
  // Nothing is left to send, so the two devices don't keep answering each other's union with a new
  // version.
  for (const { memory } of [a, b]) expect(await memory.engine.sync()).toMatchObject({ pushed: 0 })
})

test('what is accepted about a contact who was merged elsewhere meanwhile is stored for the one who has them', async () => {
  const { a, b } = await twoDevices()
  const item = { kind: 'fact', epistemic: 'fact', subjectId: 'person:mia', statement: 'Mia sings' } as const
  // The proposed item names person:mia as its subject from the start. The merge reaches b only
  // after the proposal was stored, so accepting it must not create an item for a contact that is
  // gone.
  const change = newChange({ action: 'create_item', summary: item.statement, reason: '', item })
  const about = { source: 'note', sourceRef: 'n1', title: '', entityId: 'person:mia' } as const
  const { id } = insertProposal(b.db, { ...about, changes: [change] })
  await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
  await inTurn(a, b)
  expect(b.db.column('SELECT entity_id FROM proposals')).toEqual(['person:maria'])
  const decisions = [{ changeId: change.changeId, action: 'accept' } as const]
  applyProposalDecisions(b.db, { proposalId: id, decisions }, nameResolver(b.db, null))
  expect(b.db.column('SELECT subject_id FROM items')).toEqual(['person:maria'])
})

test('a merge stays undone on both devices, whatever either edited before and meanwhile', async () => {
  const { a, b } = await twoDevices()
  const edit = (attribute: string) => person('Maria', { attributes: { [attribute]: 'yes' } })
  await a.editContacts(person('Maria', { aliases: ['Mia'] }))
  await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
  // Read right after the merge, while its audit entry is still the last one; the edits below would
  // add entries of their own.
  const { audit } = await a.vault.getStore()
  await inTurn(a, b)
  await nextMillisecond()
  await a.editContacts(edit('cooks'))
  await b.editContacts(edit('sings'))
  await inTurn(a, b, a)
  await nextMillisecond()
  await b.editContacts(edit('runs'))
  // The snapshot dates from before cooks, sings and runs were added, so putting it back as it
  // stands would lose all three. a doesn't even know of runs at this moment; it arrives only with
  // b's turn.
  await a.editContacts({ op: 'unmergeEntities', snapshot: audit.at(-1)!.prev as MergeSnapshot })
  await inTurn(a, b, a)
  // Maria keeps the alias Mia, since she had it before the merge. Only what the merge added to her
  // goes back to Mia.
  for (const { vault } of [a, b])
    expect((await vault.getStore()).entities).toMatchObject({
      'person:maria': { aliases: ['Mia'], attributes: { cooks: 'yes', sings: 'yes', runs: 'yes' } },
      'person:mia': { name: 'Mia' },
    })
})

// Both values of came are run, so a rule that simply prefers one kind of mark would fail one of
// them. The meeting must also leave the opposite list and not stand in both.
test.each([true, false])('of two opposite marks that somebody came, the later one holds: %s', async came => {
  const { a, b } = await twoDevices()
  const mark = { op: 'setPersonMeetingAttendance', person: 'person:maria', meetingId: 'm' } as const
  await a.editContacts({ ...mark, attending: !came })
  await nextMillisecond()
  await b.editContacts({ ...mark, attending: came })
  await inTurn(a, b, a)
  for (const { vault } of [a, b])
    expect((await vault.getStore()).entities['person:maria']).toMatchObject({
      attendedMeetingIds: came ? ['m'] : [],
      notAttendedMeetingIds: came ? [] : ['m'],
    })
})

test('what was corrected about a contact stays corrected when another device has edited it', async () => {
  const { a, b } = await twoDevices()
  const attending = (isThere: boolean) =>
    ({
      op: 'setPersonMeetingAttendance',
      person: 'person:maria',
      meetingId: 'm',
      attending: isThere,
    }) as const
  const archived = (isGone: boolean) =>
    ({ op: 'setEntityArchived', entity: 'person:maria', archived: isGone }) as const
  await a.editContacts(attending(false), archived(true))
  await inTurn(a, b)
  await nextMillisecond()
  await a.editContacts(attending(true), archived(false))
  await nextMillisecond()
  // b's edit is the latest of all, but it is made on a copy in which Maria is still archived and
  // absent from the meeting. Taking the later version whole would bring both back.
  await b.editContacts(person('Maria', { attributes: { role: 'CFO' } }))
  await inTurn(a, b, a)
  for (const { vault } of [a, b]) {
    const maria = (await vault.getStore()).entities['person:maria']
    expect(maria).toMatchObject({
      attributes: { role: 'CFO' },
      attendedMeetingIds: ['m'],
      notAttendedMeetingIds: [],
    })
    // toMatchObject ignores additional properties, so the absence of archived needs a check of its
    // own.
    expect(maria).not.toHaveProperty('archived')
  }
})

// A step reads 'device act contact target': 'c merge s r' folds s into r on device c, and 'c edit
// q' gives q a new attribute there. A device's changes stay unsent until its next sync, so a list
// without sync steps means that the devices acted without knowing of each other.
test.each([
  ['what was merged twice', ['c merge s r', 'c edit q', 'c merge p r', 'a merge q s', 'c sync']],
  ['an edit of what was merged on', ['c edit p', 'a merge p q', 'c sync', 'c merge q r', 'c edit p']],
  ['an edit that comes with a merge', ['a merge q r', 'a edit p', 'b merge p q']],
  ['merges in opposite directions', ['b merge r p', 'c edit r', 'c sync', 'c merge p q', 'c merge q r']],
  ['merges in a circle', ['b merge q r', 'a merge p q', 'a sync', 'c merge r p', 'b merge s p']],
])('merges on three devices lose nothing: %s', async (_, steps) => {
  const { device } = await backendWithDevices()
  const devices = { a: device('a'), b: device('b'), c: device('c') }
  const all = Object.values(devices)
  // Holds every attribute value that must still exist at the end. The four contacts start with one
  // each, and every edit step adds another.
  const values = ['p', 'q', 'r', 's']
  await devices.a.editContacts(...values.map(name => person(name, { attributes: { [name]: name } })))
  // Two rounds, so that all three devices hold the same four contacts before the steps begin.
  await inTurn(...all, ...all)
  for (const step of steps) {
    await nextMillisecond()
    const [name, act, id, into] = step.split(' ')
    const on = devices[name as 'a' | 'b' | 'c']
    const entity = `person:${id}`
    if (act === 'sync') await inTurn(on)
    else if (act === 'merge')
      await on.editContacts({ op: 'mergeEntities', from: entity, into: `person:${into}` })
    else {
      // The number comes from the list's length, so the first edit is 'edit 4' and the next 'edit
      // 5'. As the value is also the key, no edit can overwrite another, and a missing value can
      // only mean a loss.
      const value = `edit ${values.length}`
      values.push(value)
      await on.editContacts({ op: 'setAttribute', entity, key: value, value })
    }
  }
  // Merges that cross each other take several exchanges to settle; the comparison below makes
  // sense only after that.
  await inTurn(...all, ...all, ...all, ...all)
  const [first, ...others] = await Promise.all(
    all.map(async ({ vault }) => (await vault.getStore()).entities),
  )
  for (const entities of others) expect(entities).toEqual(first)
  // Says nothing about how many contacts remain, only that their attributes together hold exactly
  // the expected values. The sets allow a value to stand with more than one contact.
  const attributes = Object.values(first!).flatMap(entity => Object.values(entity.attributes))
  expect(new Set(attributes)).toEqual(new Set(values))
})

test("a new device's guess at the user's name doesn't replace the real one", async () => {
  const { a, device } = await twoDevices()
  await a.editContacts({ op: 'setProfile', profile: { name: 'Ann Berg' } })
  const c = device('c')
  await nextMillisecond()
  await c.editContacts({ op: 'setProfile', profile: { name: 'Aberg' } })
  // Marks Aberg as a guess. It is the later of the two names, so by time alone it would replace
  // Ann Berg.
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
  // Only the first write fails. The contacts were already fetched by then, so c must not count
  // them as received, or the next sync would skip them and c would stay without Maria and Mia.
  vi.spyOn(c.vault, 'update').mockRejectedValueOnce(new Error('disk full'))
  expect(await c.memory.engine.sync()).toMatchObject({ status: 'error' })
  await inTurn(c)
  expect(Object.keys((await c.vault.getStore()).entities)).toHaveLength(2)
})

test('a record that is too large, swapped or unknown holds up no other', async () => {
  const { a, b, database } = await twoDevices()
  // Over the size limit, so it stays behind with an error, while n2 and n3, written after it,
  // still go out in the same sync.
  a.writeNote('huge', 'x'.repeat(1_100_000))
  for (const id of ['n2', 'n3']) a.writeNote(id, id)
  expect(await a.memory.engine.sync()).toMatchObject({ pushed: 2, error: 'e2ee: memory record too large' })
  // Copies the newest record's content over the one before it, so n2's row now carries n3's. The
  // content belongs to its own record, so b can't decrypt it under n2, while n3 itself stays
  // readable. The second statement adds a record of a kind that this build doesn't know.
  database.exec(`
    UPDATE memory_records SET enc_blob = (SELECT enc_blob FROM memory_records ORDER BY server_seq DESC LIMIT 1)
      WHERE server_seq = (SELECT max(server_seq) - 1 FROM memory_records);
    INSERT INTO memory_records VALUES ('user-ann', 'future', 'x', 99, '2026', NULL, 'd', 1, 'x')`)
  await inTurn(b)
  expect(b.db.column('SELECT id FROM notes ORDER BY id')).toEqual(['n1', 'n3'])
  // Records that can't be applied are kept with their reason, not dropped, and n3 arrives although
  // both problems lie around it.
  expect(b.db.column('SELECT reason FROM sync_pending ORDER BY 1')).toEqual(['decrypt', 'unknown_kind'])
})

test('an edit that the server refuses as too old is sent again', async () => {
  const { a, b } = await twoDevices()
  a.writeNote('n1', 'behind')
  a.db.run(`UPDATE sync_outbox SET changed_at = '2001-01-01T00:00:00.000Z'`)
  // Refused once and accepted within the same sync. No other device has changed the note, so the
  // refusal must not be treated as a conflict.
  expect(await a.memory.engine.sync()).toMatchObject({ rejected: 1, conflicts: 0, pushed: 1 })
  await inTurn(b)
  for (const each of [a, b]) expect(notes(each)).toEqual([{ title: null, text: 'behind' }])
})

test('what is deleted for good leaves the conflict rows and the backups', async () => {
  const { a, b } = await twoDevices()
  a.writeNote('n1', 'mine')
  await a.editContacts(person('Maria', { aliases: ['M'] }))
  await nextMillisecond()
  b.writeNote('n1', 'theirs')
  await b.editContacts(person('Maria', { aliases: ['Mary'] }))
  await inTurn(b, a)
  // One for the note and one for Maria, as both were edited on both devices.
  expect(a.memory.status().conflicts).toBe(2)
  expect(readdirSync(join(a.userData, 'memory-backups'))).toEqual([expect.stringMatching(/Z-before-sync$/)])
  purgeNotes(a.db, ['n1'])
  await a.memory.eraseTraces('person:maria')
  // Both places hold old content: the conflict rows keep the version that lost, and the backup
  // keeps the state from before the sync. Erasing the live records alone would leave copies
  // behind.
  expect([a.memory.status().conflicts, readdirSync(join(a.userData, 'memory-backups'))]).toEqual([0, []])
})

test('one device extracts a meeting, and tells so even after being offline', async () => {
  const { a, b, router } = await twoDevices()
  const [first, second] = [a.memory.leasePort(), b.memory.leasePort()]
  expect(await first.acquire('m', 'h')).toMatchObject({ granted: true })
  expect(await second.acquire('m', 'h')).toMatchObject({ granted: false, reason: 'held' })
  // Two failures, one for a's report that it is done and one for b's next question. a must
  // remember the unsent report, so that its next sync can deliver it and b hears 'done' instead of
  // 'held'.
  router.faults.push({ path: '*', status: 503, times: 2 })
  await first.done('m', 'h')
  expect(await second.acquire('m', 'h')).toMatchObject({ reason: 'offline' })
  await inTurn(a)
  expect(await second.acquire('m', 'h')).toMatchObject({ granted: false, reason: 'done' })

  // A server that has the sync switched off is no refusal: acquire answers null, unlike the
  // objects with a reason above. The fault has no times, so it also holds for the syncNow that
  // follows.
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
  // What b held before the loss is read first, since it is the measure for both devices
  // afterwards.
  const [path, { entities, profile }] = [b.vault.vaultPath(), await b.vault.getStore()]
  await b.close()
  for (const suffix of suffixes) rmSync(path + suffix)
  // The same name opens the same folder again, so the sync's own records are still there while the
  // contacts file is older or gone. Contacts missing from that file must not go out as deletions,
  // which is why a is checked too.
  const restarted = device('b')
  await restarted.memory.engine.restoreIdentity()
  await inTurn(restarted, a)
  for (const { vault } of [a, restarted]) expect(await vault.getStore()).toMatchObject({ entities, profile })
})

test('an undo takes back its own step, not what other devices did since', async () => {
  const { a, b } = await twoDevices()
  // The snapshot knows neither Mistake nor Noor. By the time of the undo a has received Noor, so
  // putting the snapshot back whole would delete her, on b as well.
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

/** Acts on a device whose clock is so many minutes ahead. */
async function ahead(minutes: number, { db }: Device, act: () => unknown): Promise<void> {
  // Only Date is faked, so real timeouts and network calls go on working inside act. Ten minutes
  // means 600,000 ms on top of the real time.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 60_000 })
  // Faking Date in JavaScript doesn't reach SQLite's own clock, so the database is given the same
  // time in a row of its own.
  db.run('INSERT OR REPLACE INTO sync_clock VALUES (1, ?)', new Date().toISOString())
  try {
    await act()
  } finally {
    // Both clocks go back even when act fails, so what the test does next is dated with the real
    // time.
    vi.useRealTimers()
    db.run('DELETE FROM sync_clock')
  }
}

/**
 * Every title comes with the same updatedAt, so the dates passed in can't tell which version of
 * the conversation is newer.
 */
const conversation = (title: string) => ({
  ...{ id: 'c1', title, createdAt: '2026-01-01', updatedAt: '2026-01-01', messages: [] },
})

test('what is done on top of a version from a clock that is ahead is not taken back', async () => {
  const { a, b } = await twoDevices()
  await ahead(10, a, async () => {
    a.writeNote('n1', 'ahead')
    a.writeNote('n2', 'to be deleted')
    await a.editContacts(person('Maria', { attributes: { role: 'CFO' } }))
    await a.chats.upsert(conversation('Old'))
    await inTurn(a)
  })
  await inTurn(b)
  // By the clock, b's changes from here on are about ten minutes older than what they replace.
  // They have to win because b had already received those versions when it made them; comparing
  // times alone would undo the correction and bring n2 back.
  b.writeNote('n1', 'corrected')
  purgeNotes(b.db, ['n2'])
  await b.editContacts(person('Maria', { attributes: { role: 'CEO' } }))
  await b.chats.upsert(conversation('New'))
  await inTurn(b, a, b)
  for (const each of [a, b]) {
    expect(notes(each)).toEqual([{ title: null, text: 'corrected' }])
    expect((await each.vault.getStore()).entities['person:maria']?.attributes.role).toBe('CEO')
    expect(await each.chats.list()).toMatchObject([{ title: 'New' }])
  }
})

test('a server that was put back to an older copy gets everything again, deletions too', async () => {
  const { a, b, device, database } = await twoDevices()
  a.writeNote('n2', 'deleted later')
  await inTurn(a, b)
  // The state to which the server is put back below. It still has n2 and knows neither n3 nor
  // Noor.
  database.exec('CREATE TABLE older AS SELECT * FROM memory_records')
  purgeNotes(b.db, ['n2'])
  a.writeNote('n3', 'since')
  await a.editContacts(person('Noor'))
  await inTurn(b, a, b)
  // To the devices everything was sent long ago, so they have to notice that the server has gone
  // back and queue it again, including the deletion of n2.
  database.exec('DELETE FROM memory_records; INSERT INTO memory_records SELECT * FROM older')
  a.writeNote('n4', 'from a')
  b.writeNote('n5', 'from b')
  await b.editContacts(person('Maria', { attributes: { city: 'Oslo' } }))
  await inTurn(a, b, a, b)
  // A new device knows only what the server holds, so it proves that the server is complete again
  // and not just that a and b remember.
  const c = device('c')
  await inTurn(c)
  for (const each of [a, b, c]) {
    expect(notes(each).map(({ text }) => text)).toEqual(['first', 'from a', 'from b', 'since'])
    expect((await each.vault.getStore()).entities).toMatchObject({
      'person:noor': {},
      'person:maria': { attributes: { city: 'Oslo' } },
    })
  }
  for (const { memory } of [a, b]) expect(await memory.engine.sync()).toMatchObject({ pushed: 0, pulled: 0 })
})

test('a server that was put back may give a later version the number of an earlier one', async () => {
  const { a, b, database } = await twoDevices()
  database.exec('CREATE TABLE older AS SELECT * FROM memory_records')
  await a.editContacts(person('Maria', { attributes: { city: 'Oslo' } }))
  await inTurn(a)
  await b.editContacts(person('Maria', { attributes: { role: 'CFO' } }))
  await inTurn(b)
  database.exec('DELETE FROM memory_records; INSERT INTO memory_records SELECT * FROM older')
  // The server goes on counting from the older copy, so b's push can get a number that a has
  // already seen on its own edit. If a went by the number alone, it would skip the record and
  // never get the role.
  await inTurn(b, a)
  for (const { vault } of [a, b])
    expect((await vault.getStore()).entities['person:maria']?.attributes).toEqual({
      city: 'Oslo',
      role: 'CFO',
    })
})

/** Starts the device anew; `meanwhile` runs while its first push is on the way, or its first few. */
async function restartedWithPush(
  { userData, close }: Device,
  device: (name: string, options: DeviceOptions) => Device,
  meanwhile: (device: Device, when: 'before' | 'after') => unknown,
  count = 1,
): Promise<Device> {
  // The old instance has to let go of the folder before a new one opens it. The folder's name is
  // also the device's name, so the data stays the same.
  await close()
  const restarted: Device = device(basename(userData), {
    fetch: async (url, init) => {
      // count goes down only for pushes, because && stops before it for other addresses. With
      // count 1 the first push is watched and later ones, including the repeat after a refusal,
      // pass unobserved.
      const isWatched = String(url).endsWith('memory_push') && count-- > 0
      // By now the push is already put together, so whatever another device sends here reaches the
      // server first and this push is out of date on arrival.
      if (isWatched) await meanwhile(restarted, 'before')
      const response = await fetch(url, init)
      // The server has decided, but the device hasn't seen the answer yet.
      if (isWatched) await meanwhile(restarted, 'after')
      return response
    },
  })
  return restarted
}

test('a push that just missed another one is united with it', async () => {
  const { a, b, device } = await twoDevices()
  a.writeNote('n1', 'from a')
  await a.editContacts(person('Maria', { attributes: { role: 'CFO' } }))
  await nextMillisecond()
  // a's changes wait unsent until b's push is on its way, so b can't have fetched them before it.
  const late = await restartedWithPush(b, device, (_, when) => when === 'before' && inTurn(a))
  late.writeNote('n1', 'from b')
  await late.editContacts(person('Maria', { attributes: { city: 'Oslo' } }))
  await inTurn(late, a, late)
  for (const each of [a, late]) {
    expect(notes(each).map(({ text }) => text)).toEqual(['from a', 'from b'])
    expect((await each.vault.getStore()).entities['person:maria']?.attributes).toEqual({
      role: 'CFO',
      city: 'Oslo',
    })
  }
})

test('of two contacts that were merged into each other one stays, also when a clock was ahead', async () => {
  const { a, b } = await twoDevices()
  // The times are ISO strings of one format, so comparing them as text compares them in time. A
  // contact that isn't queued gives '', which is never greater, so a missing kept contact fails
  // the checks below.
  const changedAt = ({ db }: Device, name: string) =>
    db.scalar<string>(`SELECT changed_at FROM sync_outbox WHERE id = 'person:' || ?`, name) ?? ''
  const setTime = ({ db }: Device, name: string, seconds: number) =>
    db.run(
      `UPDATE sync_outbox SET changed_at = ? WHERE id = 'person:' || ?`,
      new Date(start + seconds * 1000).toISOString(),
      name,
    )
  // Ten minutes ahead of the real clock. setTime reads this value only when it is called, which is
  // after this line.
  const start = Date.now() + 600_000
  await a.editContacts(
    person('Maria', { attributes: { role: 'CFO' } }),
    person('Mia', { attributes: { city: 'Oslo' } }),
  )
  for (const name of ['maria', 'mia']) setTime(a, name, 0)
  await inTurn(a, b)
  await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
  await b.editContacts({ op: 'mergeEntities', from: 'person:maria', into: 'person:mia' })
  // neither deletion may reach a device of an older build later than what stayed here
  expect(changedAt(a, 'maria') > changedAt(b, 'maria')).toBe(true)
  expect(changedAt(b, 'mia') > changedAt(a, 'mia')).toBe(true)

  // as an older build may have queued them
  for (const [device, kept, deleted] of [
    [a, 'maria', 'mia'],
    [b, 'mia', 'maria'],
  ] as const) {
    // On both devices the deletion is now one second later than the contact that was kept. By time
    // alone each deletion would win on the other side, and neither Maria nor Mia would be left.
    setTime(device, kept, 1)
    setTime(device, deleted, 2)
  }
  await inTurn(a, b, a, b)
  for (const { vault } of [a, b])
    expect(Object.values((await vault.getStore()).entities)).toMatchObject([
      { attributes: { role: 'CFO', city: 'Oslo' } },
    ])
})

test.each(['deletes', 'merges'])(
  'who was merged into a deleted contact stays when the one who %s is first',
  async first => {
    const { a, b } = await twoDevices()
    await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
    await nextMillisecond()
    // b deletes Maria without knowing that she now also stands for Mia, whom b never meant to
    // delete. Although the deletion is later, the merged contact has to stay, whoever syncs first.
    await b.editContacts({ op: 'deleteEntity', entity: 'person:maria' })
    await (first === 'merges' ? inTurn(a, b, a, b) : inTurn(b, a, b, a))
    for (const { vault } of [a, b])
      expect(Object.values((await vault.getStore()).entities)).toMatchObject([
        { mergedFrom: [{ id: 'person:mia' }] },
      ])
  },
)

test('who was merged into a contact stays when its deletion just missed the merge', async () => {
  const { a, b, device } = await twoDevices()
  // The same clash, but the merge reaches the server only when b's deletion is already on its way,
  // so b can't see it while it prepares the push.
  const late = await restartedWithPush(b, device, (_, when) => when === 'before' && inTurn(a))
  await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
  await nextMillisecond()
  await late.editContacts({ op: 'deleteEntity', entity: 'person:maria' })
  await inTurn(late, a, late, a)
  for (const { vault } of [a, late])
    expect(Object.values((await vault.getStore()).entities)).toMatchObject([
      { mergedFrom: [{ id: 'person:mia' }] },
    ])
})

test.each(['deletes', 'merges'])(
  'two deleted contacts that were merged elsewhere stay away when the one who %s is first',
  async first => {
    const { a, b } = await twoDevices()
    await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
    await nextMillisecond()
    // Here b has deleted Mia too, so nobody is left for whose sake the merged contact should stay,
    // unlike in the two tests above.
    for (const entity of ['person:mia', 'person:maria']) await b.editContacts({ op: 'deleteEntity', entity })
    await (first === 'merges' ? inTurn(a, b, a, b) : inTurn(b, a, b, a))
    for (const { vault } of [a, b]) expect((await vault.getStore()).entities).toEqual({})
  },
)

test('a contact edited during its merge does not come back when the merged one is deleted', async () => {
  const { a, b } = await twoDevices()
  await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
  await nextMillisecond()
  await b.editContacts(person('Mia', { attributes: { city: 'Oslo' } }))
  // b's edit reaches the server after the merge was made on a, and a takes it into Maria. Mia's
  // own record must not stay behind as something that could return once Maria is deleted.
  await inTurn(b, a)
  await a.editContacts({ op: 'deleteEntity', entity: 'person:maria' })
  await inTurn(a, b, a)
  for (const { vault } of [a, b]) expect((await vault.getStore()).entities).toEqual({})
})

test('an edit that just missed the merge of its contact goes along with it', async () => {
  const { a, b, device } = await twoDevices()
  const late = await restartedWithPush(b, device, async (_, when) => {
    if (when === 'after') return
    // The merge gets a later time than b's edit of Mia and still must not swallow it.
    await nextMillisecond()
    await a.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
    await inTurn(a)
  })
  await late.editContacts(person('Mia', { attributes: { city: 'Oslo' } }))
  await inTurn(late, late, a)
  for (const { vault, memory } of [a, late]) {
    const entities = Object.values((await vault.getStore()).entities)
    expect(entities).toMatchObject([{ name: 'Maria', attributes: { city: 'Oslo' } }])
    expect(await memory.engine.sync()).toMatchObject({ pushed: 0 })
  }
})

test('an edit survives a deletion that comes before the contact it was merged into', async () => {
  const { a, b, device } = await twoDevices()
  const c = device('c')
  // c needs Maria before it can edit her in the middle of a's push.
  await inTurn(c)
  await b.editContacts(person('Mia', { attributes: { city: 'Oslo' } }))
  const late = await restartedWithPush(a, device, async (_, when) => {
    // the merged contact is refused, and its former one's deletion is not
    if (when === 'before') await c.editContacts(person('Maria', { attributes: { role: 'CFO' } }))
    // Before the push, c's edit makes the server refuse the merged Maria. After it, b fetches
    // Mia's deletion while the Maria who took her in isn't on the server yet. b still holds an
    // unsent city for Mia and has to keep it until the merge arrives.
    await inTurn(when === 'before' ? c : b)
  })
  await nextMillisecond()
  await late.editContacts({ op: 'mergeEntities', from: 'person:mia', into: 'person:maria' })
  await inTurn(late, b, late, c)
  for (const { vault } of [late, b, c]) {
    const entities = Object.values((await vault.getStore()).entities)
    expect(entities).toMatchObject([{ name: 'Maria', attributes: { city: 'Oslo', role: 'CFO' } }])
  }
})

test('what is written while a record is refused twice is sent later', async () => {
  const { a, b, device } = await twoDevices()
  let n = 0
  const meanwhile = async (late: Device, when: 'before' | 'after') => {
    if (when === 'after') return
    await nextMillisecond()
    // n goes up only before a push, so the two refused pushes meet 'from a 1' and 'from a 2'.
    a.writeNote('n1', `from a ${++n}`)
    await inTurn(a)
    await nextMillisecond()
    late.writeNote('n1', `from b ${n}`)
  }
  // Two watched pushes, so the repeat after the first refusal is refused as well. The sync then
  // ends with the record still queued.
  const late = await restartedWithPush(b, device, meanwhile, 2)
  late.writeNote('n1', 'from b')
  expect(await late.memory.engine.sync()).toMatchObject({ rejected: 2 })
  await inTurn(late, a, late)
  // 'from b' and 'from b 1' are missing because b itself replaced them, which is no conflict. Both
  // texts from a were each overtaken by b's and stay as copies.
  for (const each of [a, late])
    expect(notes(each).map(({ text }) => text)).toEqual(['from a 1', 'from a 2', 'from b 2'])
})

test('a push that just missed another one is found out also when its answer was lost', async () => {
  const { a, b, device, router } = await twoDevices()
  a.writeNote('n1', 'from a')
  await nextMillisecond()
  const late = await restartedWithPush(b, device, async (_, when) => {
    if (when === 'after') return
    await inTurn(a)
    // Queued only after a has synced, or it would hit a's push instead of b's. b then knows
    // neither that its push was refused nor that a's text is there, and must not take the lost
    // answer for a success.
    router.faults.push({ path: `${RPC}/memory_push`, cutAfter: 1, times: 1 })
  })
  late.writeNote('n1', 'from b')
  expect(await late.memory.engine.sync()).toMatchObject({ status: 'error' })
  late.writeNote('n1', 'from b again')
  await inTurn(late, a, late)
  for (const each of [a, late])
    expect(notes(each).map(({ text }) => text)).toEqual(['from a', 'from b again'])
})

test('a contact change that was undone before it could be sent stays undone after a restart', async () => {
  const { a, b, device, router } = await twoDevices()
  // Keeps b from sending anything until it is closed; what is left of the hundred faults is
  // cleared before the restart.
  router.faults.push({ path: '*', status: 503, times: 100 })
  await b.memory.engine.sync()
  b.vault.keepUndoSnapshot(await b.vault.getStore(), b.account.current())
  await b.editContacts(person('Maria', { notes: 'Mistake' }), person('Wrong'))
  const undone = await b.vault.undoLast()
  // The undo is called directly on the vault here, so its result is passed on to the memory by
  // hand. After the restart neither the mistaken note nor the contact Wrong may come back from
  // what was queued before.
  b.memory.noteIdentity(undone!)
  await b.close()
  router.faults.length = 0
  const restarted = device('b')
  await restarted.memory.engine.restoreIdentity()
  await inTurn(restarted, a)
  for (const { vault } of [restarted, a]) {
    const { entities } = await vault.getStore()
    expect(Object.keys(entities)).toEqual(['person:maria', 'person:mia'])
    expect(entities['person:maria']?.notes).toBe('')
  }
})

test.each([
  ['has heard of it', 'ab'],
  ['has sent a later edit', 'ba'],
])('a contact that was deleted for good stays deleted when the other device %s', async (_, order) => {
  const { a, b } = await twoDevices()
  // Deleting for good takes both the tombstone and the removal from the contacts. Unlike an
  // ordinary deletion, it also holds against b's later edit, in either order.
  addTombstone(a.db, { kind: 'entity', ref: 'person:maria' })
  await a.editContacts({ op: 'syncRemoveEntity', entity: 'person:maria' })
  await nextMillisecond()
  await b.editContacts(person('Maria', { attributes: { email: 'maria@example.com' } }))
  await (order === 'ab' ? inTurn(a, b, a, b) : inTurn(b, a, b, a))
  for (const { vault } of [a, b])
    expect(Object.keys((await vault.getStore()).entities)).toEqual(['person:mia'])

  // the same name may come back by the user's own hand
  await a.editContacts(person('Maria'))
  await inTurn(a, b, a)
  for (const { vault } of [a, b]) expect(Object.keys((await vault.getStore()).entities)).toHaveLength(2)
})

test('two computers with a copied profile keep both versions of a note', async () => {
  const { a, device } = await twoDevices()
  // Closed before the copy, so that the folder is complete and not in use.
  await a.close()
  // The copy also brings along the sync's own records of device a. The two computers still have to
  // be told apart, or the second push of n1 would pass for a repeat of the first and overwrite
  // 'here'.
  cpSync(a.userData, `${a.userData}-copy`, { recursive: true })
  const [original, copy] = [device('a'), device('a-copy')]
  original.writeNote('n1', 'here')
  await nextMillisecond()
  copy.writeNote('n1', 'there')
  await inTurn(original, copy, original)
  for (const each of [original, copy]) expect(notes(each).map(({ text }) => text)).toEqual(['here', 'there'])
})

test('an edit made while its note is being sent is sent too', async () => {
  const { a, b, device } = await twoDevices()
  const busy = await restartedWithPush(
    a,
    device,
    (self, when) => when === 'after' && self.writeNote('n1', 'while sending'),
  )
  busy.writeNote('n1', 'sent')
  // busy syncs only once, so the newer text has to go out within that same sync. If the answer to
  // the first push simply cleared the queued note, b would stay at 'sent'.
  await inTurn(busy, b)
  expect(notes(b)).toEqual([{ title: null, text: 'while sending' }])
})

/** The device's memory, with meetings that wait to be read. */
async function withUnread({ db, vault, account, memory }: Device, ...meetings: string[]) {
  const identity = vault.identityStoreFor(account.current())
  // The reader works on the device's own database, contacts and sync, so what arrives by sync is
  // what it reads with.
  const reader = await scripted({ db, identity, createSync: () => memory, ownClock: false })
  // The model finds nothing new in any meeting, so the known items change only through the sync.
  reader.replies.set('extraction', '{"items":[]}')
  for (const id of meetings) reader.saveMeeting({ id, lines: [['Maria', 'The quote, and the launch']] })
  return reader
}

test('a computer that was away hears what the others did before it reads a meeting', async () => {
  const { a, b } = await twoDevices()
  const { ctx, prompts } = await withUnread(a, 'm1', 'm2')
  const known = { subjectId: 'person:maria', ownerId: 'person:maria', observedAt: '2026-01-01T10:00:00.000Z' }
  learnedItem(ctx, { ...known, kind: 'commitment', statement: 'Maria sends the quote' })
  learnedItem(ctx, { ...known, kind: 'decision', statement: 'The launch is in May' })
  await inTurn(a, b)
  await nextMillisecond()
  b.db.exec(`UPDATE items SET status = 'completed' WHERE kind = 'commitment';
             UPDATE items SET statement = 'The launch is in June' WHERE kind = 'decision'`)
  await b.editContacts({ op: 'setMeetingExcludedFromVault', meetingId: 'm2', excluded: true })
  await inTurn(b)
  // right after a start, the keys come a little later
  a.state.isLocked = true
  // A real timeout also while ahead is running, since that fakes only Date. The reading starts
  // while the keys are locked and has to wait for them, not go on without the sync.
  setTimeout(() => {
    a.state.isLocked = false
  }, 200)
  await ahead(3, a, () => ctx.jobs.drain())
  // One prompt only, since b has excluded m2. It lists a single known item, the decision with b's
  // new month; the quote is absent because b has completed it.
  expect(prompts.map(prompt => prompt.match(/^[CK]\d.*/gm))).toEqual([
    [expect.stringContaining('The launch is in June')],
  ])
})

test.each([
  ['fails', { status: 503 }],
  ['is off', { status: 200, body: '{"sync_enabled":false}' }],
])('where the sync %s, it is tried once and every meeting is read', async (_, answer) => {
  const { a, router } = await twoDevices()
  const { ctx, model } = await withUnread(a, 'm1', 'm2', 'm3')
  const path = `${RPC}/memory_sync_status`
  router.faults.push({ path, ...answer })
  // Forgets the requests of the set-up, so that only those made while the meetings are read are
  // counted.
  router.requests.length = 0
  await ahead(3, a, () => ctx.jobs.drain())
  // Three meetings are read but the status is asked for once: a sync that fails or is off must
  // neither hold up the reading nor be tried again for each meeting.
  expect([model.calls, router.requests.filter(request => request.path === path).length]).toEqual([3, 1])
})
