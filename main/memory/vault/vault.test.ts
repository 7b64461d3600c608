/*
 * Checks that operations and stores in the vault's older form still work on top of the memory
 * database. olderStore supplies a store to migrate, and routed supplies a memory whose apply
 * splits operations between the identity store and the database. Where a test needs something that
 * was learned rather than entered, it plants the row directly. Results are read back through
 * projectStore, the contact's card or plain SQL. Each test opens a memory of its own, and the
 * steps within a test build on the rows that earlier steps left.
 */
import { expect, test } from 'vitest'
import { applyVaultOps } from '../../../common/identity/apply-vault-op.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { emptyVaultStore } from '../../../common/identity/vault-store.ts'
import {
  cardOf,
  learnedItem,
  learnedRelation,
  openTestMemory,
  TEST_NOW,
} from '../../../tests/support/memory.ts'
import { splitLegacyOps } from '../../identity/model/split-ops.ts'
import { knownContacts } from '../answers/contact-lines.ts'
import { IN_MEMORY, openMemoryDb } from '../db/open.ts'
import { undo } from '../edits/undo.ts'
import { hasTombstone } from '../rows/tombstones.ts'
import { memoryStatus } from '../service/status.ts'
import { applyLegacyMemoryOps } from './apply-ops.ts'
import { migrateVaultToDb } from './migrate-vault.ts'
import { projectStore } from './project-store.ts'
import { settleRoles, takeOverCards } from './take-over-jobs.ts'

/**
 * Two calls are needed because the source is given per call: the first batch is heard in meeting
 * m1, the second is entered by hand. The migration tests depend on that difference in origin.
 */
function olderStore() {
  const heard = applyVaultOps(
    emptyVaultStore(),
    [
      { op: 'setFact', subject: 'Ann', predicate: 'hourly_rate', object: '90' },
      { op: 'addRelationship', from: 'Ann', to: 'Bob', type: 'sails with' },
    ],
    { now: TEST_NOW, source: 'meeting', meetingId: 'm1' },
  )
  // Continues from the returned store, so the card and the note join the Ann who already has a
  // rate and a relationship.
  return applyVaultOps(
    heard,
    [
      { op: 'upsertEntity', kind: 'person', name: 'Ann', attributes: { role: 'CFO', org: 'Acme' } },
      { op: 'setNote', entity: 'Ann', note: 'Vegan' },
    ],
    { now: TEST_NOW, source: 'manual' },
  )
}

async function routed() {
  const memory = await openTestMemory()
  const { ctx } = memory
  // The identity operations go first, because the memory operations are applied with the store
  // that those return. The split itself is made on the store as it was before the call.
  async function apply(source: string, ...ops: VaultOp[]) {
    const { identityOps, memoryOps } = splitLegacyOps(ctx.identity.store, ops)
    const store = await ctx.identity.applyOps(identityOps, source)
    // One line comes back for each change reported, so the tests recognise a repeated or refused
    // operation by its missing line.
    return applyLegacyMemoryOps(ctx, store, memoryOps, source).map(({ line }) => line)
  }
  // A function and not a value, so that each call projects the rows as they are at that moment.
  return { ...memory, apply, shown: () => projectStore(ctx.db, ctx.identity.store) }
}

test('who starts somewhere next year is shown where they work now', async () => {
  const { ctx, db } = await openTestMemory()
  for (const [kind, name] of [
    ['person', 'Ann'],
    ['org', 'Acme'],
    ['org', 'Brix'],
  ] as const)
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind, name }])
  const works = { fromId: 'person:ann', type: 'works_at' } as const
  // The two jobs don't overlap: one ends with the last day of 2026, the other begins with the
  // month after. One bound is a day and the other only a month, so both precisions have to be
  // compared correctly.
  learnedRelation(ctx, { ...works, toId: 'org:acme', validTo: '2026-12-31' })
  learnedRelation(ctx, { ...works, toId: 'org:brix', validFrom: '2027-01' })
  const { relationships } = projectStore(db, ctx.identity.store)
  expect(Object.values(relationships).map(({ toId }) => toId)).toEqual(['org:acme'])
  // The coming job is left out of the projection but not lost: the contact's details tell of it,
  // marked as not yet begun.
  const [ann] = await knownContacts(ctx)
  expect(ann?.details).toContain('works at Brix from 2027-01 (not yet)')
})

test('a prompt is told nothing that only an excluded meeting taught', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  await ctx.identity.applyOps(['Ann', 'Bob'].map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  for (const id of ['m1', 'm2']) saveMeeting({ id, lines: [['Ann', 'Hello']] })
  await runJobs()
  // Each statement is the id of its meeting, so the lists compared below name the meeting that a
  // fact came from.
  for (const id of ['m1', 'm2']) learnedItem(ctx, { subjectId: 'person:ann', statement: id }, id)
  learnedRelation(ctx, { fromId: 'person:ann', toId: 'person:bob', type: 'knows' }, 'm1')
  await ctx.identity.applyOps([{ op: 'setMeetingExcludedFromVault', meetingId: 'm1', excluded: true }])
  // The facts are sorted so that the comparison doesn't depend on the order in which they are
  // projected.
  const told = (skipExcluded: boolean) => {
    const { facts, relationships } = projectStore(db, ctx.identity.store, { skipExcluded })
    return [
      Object.values(facts)
        .map(({ object }) => object)
        .sort(),
      Object.keys(relationships).length,
    ]
  }
  // Excluding a meeting deletes nothing: without skipExcluded both facts and the relation are
  // still there. With it, the fact and the relation from m1 go and the fact from m2 stays.
  expect([told(false), told(true)]).toEqual([
    [['m1', 'm2'], 1],
    [['m2'], 0],
  ])
})

test('an older store’s facts are copied once, and its screens still see them under their ids', async () => {
  const store = olderStore()
  const { ctx, db } = await openTestMemory({ store })
  // Opening the memory with this store has already copied it, so this second call must add
  // nothing. A copy made twice would double the rows counted below.
  migrateVaultToDb(db, store, null)
  // The card's org isn't among the items, since an employer is kept as a relation; it turns up
  // below as the relationship to Acme.
  expect(db.all('SELECT kind, statement, origin, created_by FROM items')).toEqual([
    { kind: 'price', statement: 'hourly rate: 90', origin: 'ai_inferred', created_by: 'migration' },
    { kind: 'fact', statement: 'role: CFO', origin: 'user_stated', created_by: 'user' },
  ])
  // Only the rate was heard in a meeting. The role was typed in, so it has no meeting to point to.
  expect(db.all('SELECT meeting_id, legacy FROM evidence')).toEqual([{ meeting_id: 'm1', legacy: 1 }])
  expect([db.column('SELECT text FROM notes'), db.scalar('SELECT COUNT(*) FROM audit')]).toEqual([
    ['Vegan'],
    store.audit.length,
  ])
  const shown = projectStore(db, ctx.identity.store)
  // Facts are keyed by their id, so this fails if the copy gave them new ones. The projection may
  // still add properties of its own.
  expect(shown.facts).toMatchObject(store.facts)
  expect(Object.values(shown.relationships).map(({ toId }) => shown.entities[toId]?.name)).toEqual([
    'Bob',
    'Acme',
  ])
})

test('a copy that fails leaves no rows, and the memory opens without it', async () => {
  // The database is opened beforehand so that the trigger is in place when opening the memory
  // starts the migration.
  const db = openMemoryDb(IN_MEMORY)
  db.exec(`CREATE TRIGGER refuse BEFORE INSERT ON audit BEGIN SELECT RAISE(ABORT, 'no room'); END`)
  const { ctx } = await openTestMemory({ store: olderStore(), db })
  expect(memoryStatus(ctx)).toMatchObject({ migrated: false, lastError: 'migration failed: no room' })
  // The audit rows are what fails, so any items written before them must have been rolled back in
  // the same transaction.
  expect(db.scalar('SELECT COUNT(*) FROM items')).toBe(0)
})

test('a fact from the chat creates its subject, counts once, and is not overridden by a meeting', async () => {
  const { apply, shown } = await routed()
  const fact = (object: string) => ({ op: 'setFact', subject: 'Ann', predicate: 'role', object }) as const
  // The second fact differs only in its capitals. It counts as a repeat, gives no line, and the
  // first spelling stays.
  expect(await apply('chat', fact('CFO'), fact('cfo'))).toEqual(['Ann role: CFO'])
  expect(await apply('meeting', fact('Intern'))).toEqual([])
  await apply('manual', { op: 'setAttribute', entity: 'Ann', key: 'role', value: 'CEO' })
  // Taking the rest into others shows that CEO replaced CFO and doesn't stand beside it.
  const [current, ...others] = Object.values(shown().facts)
  expect([current?.object, current?.source, others]).toEqual(['CEO', 'manual', []])
  // The id comes from the projection, so this also checks that an id shown to the user is one that
  // deleteFact can find.
  expect(await apply('manual', { op: 'deleteFact', factId: current!.id })).toEqual(['Deleted role: CEO'])
})

test('an employer becomes a relation, which a meeting does not bring back once it is deleted', async () => {
  const { apply, shown } = await routed()
  expect(await apply('manual', { op: 'setAttribute', entity: 'Ann', key: 'org', value: 'Acme' })).toEqual([
    'Ann works at Acme',
  ])
  // The employment is the only relationship so far, so the first key is its id.
  await apply('manual', { op: 'deleteRelationship', relationshipId: Object.keys(shown().relationships)[0]! })
  // The type is written with a space here, yet it has to be recognised as the employment that the
  // user deleted.
  expect(
    await apply('meeting', { op: 'addRelationship', from: 'Ann', to: 'Acme', type: 'works at' }),
  ).toEqual([])
  // Types outside the known ones are kept apart by their wording: two of them can link the same
  // pair, while the second "audits" is a repeat and gives no line.
  const custom = (type: string) => ({ op: 'addRelationship', from: 'Ann', to: 'Acme', type }) as const
  expect(await apply('manual', custom('audits'), custom('sponsors'), custom('audits'))).toEqual([
    'Ann audits Acme',
    'Ann sponsors Acme',
  ])
})

test('notes are mirrored in one note, and deleting a contact only hides it', async () => {
  const { apply, db, shown } = await routed()
  // Creates Ann along with a fact, so that the end of the test can show the fact disappearing with
  // its contact.
  await apply('manual', { op: 'setFact', subject: 'Ann', predicate: 'likes', object: 'tea' })
  await apply(
    'manual',
    { op: 'addNote', entity: 'Ann', note: 'one' },
    { op: 'addNote', entity: 'Ann', note: 'two' },
  )
  expect(db.column('SELECT text FROM notes WHERE deleted_at IS NULL')).toEqual(['one\ntwo'])
  // A blank note removes the mirrored one, which is why no undeleted row is left.
  await apply('manual', { op: 'setNote', entity: 'Ann', note: ' ' }, { op: 'deleteEntity', entity: 'Ann' })
  expect(db.column('SELECT text FROM notes WHERE deleted_at IS NULL')).toEqual([])
  // The tombstone is of the kind "archived", and the projection leaves out both the contact and
  // her facts. The user's own entry remains.
  expect([Object.keys(shown().entities), shown().facts, hasTombstone(db, 'archived', 'person:ann')]).toEqual([
    ['person:self'],
    {},
    true,
  ])
})

test('the store shows who spoke in a meeting as attending it, unless the user says otherwise', async () => {
  const { apply, shown, saveMeeting, runJobs } = await routed()
  const attended = () => shown().entities['person:ann']?.attendedMeetingIds
  await apply('manual', { op: 'upsertEntity', kind: 'person', name: 'Ann' })
  saveMeeting({ id: 'm1', lines: [['Ann', 'Good morning.']] })
  // Ann is only mentioned here and doesn't speak, so m2 must not count as attended.
  saveMeeting({ id: 'm2', lines: [['Me', 'Ann is away today.']] })
  await runJobs()
  expect(attended()).toEqual(['m1'])
  // The transcript still has Ann speaking in m1; the user's word outweighs it.
  await apply('manual', {
    op: 'setPersonMeetingAttendance',
    person: 'Ann',
    meetingId: 'm1',
    attending: false,
  })
  expect(attended()).toEqual([])
})

test('a corrected fact or relationship keeps what the store’s editors don’t show', async () => {
  const { ctx, db, apply } = await routed()
  const [ann, bob] = ['person:ann', 'person:bob']
  await apply(
    'manual',
    ...['Ann', 'Bob'].map((name): VaultOp => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  // The due date is what the store's editors don't show, so it would be lost if a correction
  // simply made a new fact.
  const promise = { kind: 'commitment', predicate: 'deliverable', dueDate: '2026-04-01' } as const
  const item = learnedItem(ctx, { ...promise, subjectId: ann, statement: 'Send the contact' }, 'm1')
  const relation = learnedRelation(ctx, { fromId: ann, toId: bob, type: 'knows', role: 'Pilot' })
  // A correction arrives as a deletion and a new fact in one call. They share subject and
  // predicate, so the new wording takes over the due date, the kind and the evidence of the old
  // fact.
  await apply(
    'manual',
    { op: 'deleteFact', factId: item.id },
    { op: 'setFact', subject: ann, predicate: 'deliverable', object: 'Send the contract' },
  )
  // The same holds for a relationship between the same two people: the type changes, and the role
  // Pilot, which the operation doesn't mention, stays.
  await apply(
    'manual',
    { op: 'deleteRelationship', relationshipId: relation.id },
    { op: 'addRelationship', from: ann, to: bob, type: 'friend' },
  )
  // The query has no filter on status or deletion, so a leftover row of the old wording would show
  // up.
  expect(db.all('SELECT kind, statement, due_date, origin FROM items')).toEqual([
    { kind: 'commitment', statement: 'Send the contract', due_date: '2026-04-01', origin: 'user_stated' },
  ])
  expect(db.column('SELECT meeting_id FROM evidence')).toEqual(['m1'])
  expect(db.all('SELECT type, role FROM relations')).toEqual([{ type: 'friend_of', role: 'Pilot' }])
})

test('the card’s employer and role replace the learned ones, and clearing them ends the employment', async () => {
  const { ctx, db, apply } = await routed()
  await apply('manual', { op: 'upsertEntity', kind: 'person', name: 'Ann' })
  await apply('manual', { op: 'upsertEntity', kind: 'org', name: 'Acme' })
  learnedRelation(ctx, { fromId: 'person:ann', toId: 'org:acme', type: 'works_at', role: 'Pilot' })
  // Ordered by employer id, so the indexes used below are fixed: Acme 0, Fjord Bank 1, Hansen 2. A
  // dash stands for a job without a role.
  const jobs = () =>
    db.column(`SELECT to_id || ' ' || COALESCE(role, '-') || ' ' || status FROM relations ORDER BY to_id`)
  const set = (key: string, value: string) => ({ op: 'setAttribute', entity: 'Ann', key, value }) as const
  const clear = (key: string) => ({ op: 'deleteAttribute', entity: 'Ann', key }) as const
  const card = () => cardOf(ctx, 'person:ann')
  // The new role belongs to the new employer. The job at Acme ends with its own role, Pilot, and
  // must not pick up CFO.
  await apply('manual', set('role', 'CFO'), set('org', 'Fjord Bank'))
  expect([jobs()[0], card()]).toEqual(['org:acme Pilot ended', { role: 'CFO', org: 'Fjord Bank' }])
  // A person now answers to the name Hansen. An employer of that name must still become an
  // organisation and not resolve to him.
  await apply('manual', { op: 'upsertEntity', kind: 'person', name: 'Otto Hansen', aliases: ['Hansen'] })
  // The role is cleared in the same call, yet the ended job at Fjord Bank still records that it
  // was held as CFO.
  await apply('manual', clear('role'), set('org', 'Hansen'))
  expect([jobs()[1], card()]).toEqual(['org:fjord-bank CFO ended', { org: 'Hansen' }])
  await apply('manual', set('role', 'Pilot'))
  expect(card()).toEqual({ role: 'Pilot', org: 'Hansen' })
  // Clearing the role alone leaves the employment running; only clearing the employer ends it.
  await apply('manual', clear('role'))
  expect(card()).toEqual({ org: 'Hansen' })
  await apply('manual', clear('org'))
  expect([jobs()[2], card()]).toEqual(['org:hansen - ended', {}])
  expect(db.scalar(`SELECT COUNT(*) FROM items WHERE status = 'active'`)).toBe(0)
  // The job lives in the database alone. A copy left in the identity store's attributes could
  // contradict it.
  expect(ctx.identity.store.entities['person:ann']?.attributes).toEqual({})
})

test('the user’s job in their profile follows their card, once they have told it', async () => {
  const { ctx, apply } = await routed()
  const set = (key: string, value: string) => ({ op: 'setAttribute', entity: 'self', key, value }) as const
  // The profile holds only a name at this point, so the role goes to the card and the profile
  // doesn't gain one.
  await apply('manual', { op: 'setProfile', profile: { name: 'Ada' } }, set('role', 'Pilot'))
  expect(ctx.identity.store.profile).toEqual({ name: 'Ada' })
  await apply('chat', { op: 'setProfile', profile: { role: 'Pilot', org: 'Acme' } })
  // The entity after the spread replaces "self", so the user is found by the name in the profile
  // as well.
  await apply('manual', { ...set('role', 'CFO'), entity: 'Ada' }, set('org', 'Lumo'))
  expect(ctx.identity.store.profile).toEqual({ name: 'Ada', role: 'CFO', org: 'Lumo' })
  // Clearing the employer doesn't stop the profile from following the card: Brix, entered next,
  // reaches it again.
  await apply('manual', { op: 'deleteAttribute', entity: 'person:self', key: 'org' })
  expect(ctx.identity.store.profile).toMatchObject({ org: '' })
  await apply('manual', set('org', 'Brix'))
  expect(ctx.identity.store.profile).toMatchObject({ org: 'Brix' })
})

test('a job that was to begin later begins today when the user enters it, and not when a note tells of it again', async () => {
  const { ctx, db, apply } = await routed()
  const org = (name: string) => ({ op: 'setAttribute', entity: 'Ann', key: 'org', value: name }) as const
  await apply('manual', { op: 'upsertEntity', kind: 'person', name: 'Ann' }, org('Acme'))
  await apply('manual', { op: 'setAttribute', entity: 'Ann', key: 'role', value: 'Pilot' })
  await apply('manual', { op: 'upsertEntity', kind: 'org', name: 'Lumo' })
  // Has to run while Acme is the only relation, as it has no condition and would end the job at
  // Lumo too.
  db.run(`UPDATE relations SET valid_to = '2026-04'`)
  const april = { validFrom: '2026-04', sticky: true }
  learnedRelation(ctx, { fromId: 'person:ann', toId: 'org:lumo', type: 'works_at', ...april })
  const role = { subjectId: 'person:ann', predicate: 'role', objectText: 'CFO', statement: 'Ann is CFO' }
  learnedItem(ctx, { ...role, ...april }, 'm1')
  const shown = () => [
    cardOf(ctx, 'person:ann'),
    ...db.column(`SELECT to_id || ' ' || COALESCE(role, '-') || ' ' || status FROM relations`),
  ]
  // Both jobs are active rows, but only Acme is current. Its role is shown as a dash because the
  // role of a running job is kept as an item.
  const before = [{ role: 'Pilot', org: 'Acme' }, 'org:acme - active', 'org:lumo - active']
  // Neither adding the relationship by hand nor hearing the employer in a meeting moves the start
  // of the job; only the employer entered on the card does.
  await apply('manual', { op: 'addRelationship', from: 'Ann', to: 'Lumo', type: 'works_at' })
  await apply('meeting', org('Lumo'))
  expect(shown()).toEqual(before)
  expect(await apply('manual', org('Lumo'))).toEqual(['Ann works at Lumo'])
  // The role planned for the same month begins together with the job, and Pilot is written to the
  // job that ended.
  expect(shown()).toEqual([{ role: 'CFO', org: 'Lumo' }, 'org:acme Pilot ended', 'org:lumo - active'])
  // Undone from the newest to the oldest, so that each step finds the state it had left. The
  // tokens are all read before the first undo.
  for (const undoToken of db.column<string>(
    `SELECT undo_token FROM audit WHERE op IN ('end_relation', 'update_relation') ORDER BY rowid DESC`,
  ))
    await undo(ctx, { undoToken })
  expect(shown()).toEqual(before)
})

test('a job that an older version kept on the card or in the employment is moved once', async () => {
  const { ctx, db } = await openTestMemory({ store: olderStore() })
  const ann = 'person:ann'
  expect(cardOf(ctx, ann)).toEqual({ role: 'CFO', org: 'Acme' })
  db.run(`DELETE FROM items WHERE predicate = 'role'`)
  // A second run must find nothing to take over, or a role removed in the meantime would return.
  expect(takeOverCards(db, ctx.identity.store)).toEqual([])
  expect(cardOf(ctx, ann)).toEqual({ org: 'Acme' })

  const heard = { subjectId: ann, predicate: 'role', objectText: 'CFO', statement: 'Ann is CFO' }
  learnedItem(ctx, { ...heard, observedAt: TEST_NOW })
  // Puts a role on the employment itself, where an older version kept it, in conflict with the
  // learned CFO.
  db.run(`UPDATE relations SET role = 'CEO', sticky = 1 WHERE type = 'works_at'`)
  // The second round must change nothing. After both, the role is an active item, the learned CFO
  // no longer is, and the employment's own role is empty.
  for (let i = 0; i < 2; i++) settleRoles(db)
  const roles = db.column(`SELECT object_text FROM items WHERE predicate = 'role' AND status = 'active'`)
  expect([roles, db.column(`SELECT role FROM relations WHERE type = 'works_at'`)]).toEqual([['CEO'], [null]])
})

test('a role that was heard after the user told another one is not taken for a former one', async () => {
  const { ctx, db } = await openTestMemory({ store: olderStore() })
  const told = { subjectId: 'person:ann', predicate: 'role', objectText: 'CEO', statement: 'Ann is CEO' }
  // The date lies far after the role the user told, so a rule that looked at time alone would
  // prefer CEO.
  learnedItem(ctx, { ...told, observedAt: '2999-01-01T00:00:00.000Z' })
  settleRoles(db)
  expect(cardOf(ctx, 'person:ann')).toEqual({ role: 'CFO', org: 'Acme' })
  // Both roles stay active: the card prefers the user's, but the later one isn't ended.
  expect(
    db.column(`SELECT object_text FROM items WHERE predicate = 'role' AND status = 'active'`),
  ).toHaveLength(2)
})
