/*
 * Runs merges of contacts and projects, and their reversal, against a test memory, and compares
 * database rows before and after. Most tests start from the same two contacts, change the identity
 * store through operations or by putting an earlier store back, and then check that items,
 * relations, attendance and project links followed. The later ones cover likely duplicates, the
 * guessed name of the user and contacts that were hidden and restored.
 */
import { expect, test } from 'vitest'
import { applyVaultOps } from '../../../common/identity/apply-vault-op.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { emptyVaultStore } from '../../../common/identity/vault-store.ts'
import type { ProposalChange, ProposedItem } from '../../../common/memory/proposals.ts'
import {
  cardOf,
  learnedItem,
  learnedRelation,
  openTestMemory,
  TEST_NOW,
} from '../../../tests/support/memory.ts'
import { getMeta } from '../db/meta.ts'
import { setMeetingProject } from '../edits/projects.ts'
import { deleteEntity, restoreEntity } from '../removal/contact-deletion.ts'
import { decideProposal } from '../review/proposals.ts'
import { syncEntityIndex } from '../rows/entities.ts'
import { getItemRow } from '../rows/items.ts'
import { EXTRACT_AGAIN } from '../rows/meetings.ts'
import { insertNote } from '../rows/notes.ts'
import { insertProposal } from '../rows/proposals.ts'
import { newChange } from '../rows/waiting-changes.ts'
import { buildProjectDetail } from '../views/project-page.ts'
import { duplicates } from './duplicates.ts'
import { followIdentity } from './follow-identity.ts'
import { merge, unmerge } from './merge.ts'
import { nameFromEmail } from './self-entity.ts'

/**
 * For the tests that apply operations to a bare store, without a memory around it.
 */
const MANUAL = { now: TEST_NOW, source: 'manual' }
/**
 * The tests count on the ids that follow from kind and name, such as person:kate for the person
 * Kate.
 */
const named = (kind: 'person' | 'org' | 'project', ...names: string[]): VaultOp[] =>
  names.map(name => ({ op: 'upsertEntity', kind, name }))

/**
 * Two contacts who both speak in m1, while the item and the job at Acme belong to Kate alone. The
 * returned subject and attendees query the database at each call, so a test can call them before
 * and after a step.
 */
async function withKates() {
  const memory = await openTestMemory()
  const { ctx, db } = memory
  await ctx.identity.applyOps([...named('person', 'Kate', 'Katherine'), ...named('org', 'Acme')])
  memory.saveMeeting({
    id: 'm1',
    lines: [
      ['Kate', 'Hello.'],
      ['Katherine', 'Hello too.'],
    ],
  })
  await memory.runJobs()
  learnedItem(ctx, { id: 'hers', subjectId: 'person:kate', statement: 'Sails' }, 'm1')
  learnedRelation(ctx, { fromId: 'person:kate', toId: 'org:acme', type: 'works_at' }, 'm1')
  const subject = () => getItemRow(db, 'hers')?.subject_id
  const attendees = () =>
    db.column(`SELECT entity_id FROM meeting_entities WHERE role = 'attendee' AND entity_id != 'person:self'`)
  return { ...memory, subject, attendees }
}

test('a merge moves everything, and an unmerge moves back what was the other’s', async () => {
  const { ctx, db, subject, attendees } = await withKates()
  // A relation between the two would link Katherine to herself after the merge. It counts among
  // the two moved relations, yet only works_at is left in the table until the unmerge.
  learnedRelation(ctx, { fromId: 'person:kate', toId: 'person:katherine', type: 'knows' })
  const result = await merge(ctx, { intoId: 'person:katherine', fromId: 'person:kate' })
  expect(result).toMatchObject({ movedItems: 1, movedRelations: 2 })
  expect([subject(), attendees(), db.column('SELECT from_id FROM relations')]).toEqual([
    'person:katherine',
    ['person:katherine'],
    ['person:katherine'],
  ])
  // Learned after the merge, so it must stay with Katherine when Kate's own item goes back.
  learnedItem(ctx, { id: 'later', subjectId: 'person:katherine', statement: 'Rows' })
  // The second call finds nothing left to undo and says so with false.
  expect([await unmerge(ctx, result), await unmerge(ctx, result)]).toEqual([true, false])
  expect([
    subject(),
    getItemRow(db, 'later')?.subject_id,
    db.column('SELECT from_id FROM relations'),
  ]).toEqual(['person:kate', 'person:katherine', ['person:kate', 'person:kate']])
})

test('undoing a merge gives back everything, also what the two shared or was settled late', async () => {
  const { ctx, db, saveMeeting, runJobs } = await withKates()
  // Here only Kate speaks and Katherine is merely mentioned, unlike m1, where both are speakers.
  saveMeeting({ id: 'm2', lines: [['Kate', 'I will ask Katherine.']] })
  await runJobs()
  learnedRelation(ctx, { fromId: 'person:kate', toId: 'person:katherine', type: 'knows' }, 'm1')
  learnedItem(ctx, { subjectId: 'name:Kate', statement: 'Skis' }, 'm2')
  // Kate is the owner here and not the subject, so a merge has to move that column too.
  learnedItem(ctx, { subjectId: 'person:self', ownerId: 'person:kate', statement: 'Asks' }, 'm2')
  // Stands in for a name that was settled on a contact after the item was learned.
  db.run(`UPDATE items SET subject_id = 'person:kate' WHERE subject_id = 'name:Kate'`)
  insertNote(db, { id: 'note', entityId: 'person:kate', text: 'Vegan' })
  const item: ProposedItem = {
    kind: 'fact',
    epistemic: 'fact',
    predicate: 'role',
    subjectId: 'person:kate',
    statement: 'Kate is an art director',
    objectText: 'art director',
  }
  const change = newChange({ action: 'create_item', summary: 'Kate role: art director', reason: '', item })
  const candidateIds = ['person:katherine', 'person:kate']
  // A question that lists both contacts as candidates, so the merge touches ids inside a stored
  // change and not just in columns.
  const asked = newChange({ action: 'resolve_identity', summary: 'Kat?', reason: '', candidateIds })
  const rejected: ProposalChange = {
    ...newChange({ action: 'create_item', summary: 'Kate role: pilot', reason: '', item }),
    decision: 'rejected',
  }
  const changes = [change, asked, rejected]
  const proposal = insertProposal(db, {
    source: 'meeting',
    sourceRef: 'm1',
    title: '',
    changes,
  })
  const tables = `items relations evidence notes proposals meeting_entities meeting_speakers segment_entities`
  // Takes every row as text and sorts it, so row order doesn't matter; updated_at is blanked
  // because a merge and its undoing may touch it.
  const everything = () =>
    Object.fromEntries(
      tables.split(' ').map(table => [
        table,
        db
          .all(`SELECT * FROM ${table}`)
          .map(row => JSON.stringify({ ...row, updated_at: null }))
          .sort(),
      ]),
    )
  const before = everything()
  const result = await merge(ctx, { intoId: 'person:katherine', fromId: 'person:kate' })
  // Makes sure that the merge did change these tables, or the equality after the unmerge would
  // prove nothing.
  expect(everything()).not.toEqual(before)
  await unmerge(ctx, result)
  expect(everything()).toEqual(before)

  // The waiting change must point to Kate again: once accepted, the role lands on her card and
  // Katherine's stays empty.
  await decideProposal(ctx, {
    proposalId: proposal.id,
    decisions: [{ changeId: change.changeId, action: 'accept' }],
  })
  expect(cardOf(ctx, 'person:kate')).toEqual({ org: 'Acme', role: 'art director' })
  expect(cardOf(ctx, 'person:katherine')).toEqual({})
})

test('without a record of the merge, speakers return by their names', async () => {
  const { ctx, db, attendees } = await withKates()
  const before = attendees()
  const result = await merge(ctx, { intoId: 'person:katherine', fromId: 'person:kate' })
  // Without these rows the unmerge can't replay what was moved and has to work out the speakers by
  // name.
  db.run(`DELETE FROM undo WHERE kind = 'moved_rows'`)
  expect(attendees()).toEqual(['person:katherine'])
  await unmerge(ctx, result)
  expect(attendees().sort()).toEqual(before.sort())
})

test('a contact comes back whole when the one that absorbed it was merged in turn', async () => {
  const { ctx, subject } = await withKates()
  await ctx.identity.applyOps(named('person', 'Ruth'))
  const result = await merge(ctx, { intoId: 'person:katherine', fromId: 'person:kate' })
  await merge(ctx, { intoId: 'person:ruth', fromId: 'person:katherine' })
  expect(subject()).toBe('person:ruth')
  // The first result still names Katherine as the target, though Ruth has absorbed her since.
  // Kate's item comes back from Ruth, who keeps only Katherine as an alias.
  expect(await unmerge(ctx, result)).toBe(true)
  expect([subject(), ctx.identity.store.entities['person:ruth']?.aliases]).toEqual([
    'person:kate',
    ['Katherine'],
  ])
})

// In order: an organisation and a person, a contact and itself, a target that doesn't exist, and
// the user, who can't be merged into somebody else.
test.each([
  ['org:acme', 'person:kate', 'merge-refused'],
  ['person:kate', 'person:kate', 'merge-refused'],
  ['person:nobody', 'person:kate', 'merge-refused'],
  ['person:kate', 'person:self', 'self-cannot-merge'],
])('merging into %s from %s changes nothing', async (intoId, fromId, error) => {
  const { ctx, db, subject, attendees } = await withKates()
  await expect(merge(ctx, { intoId, fromId })).rejects.toThrow(error)
  // A refused merge leaves no undo record either, besides leaving subject and attendees alone.
  expect([subject(), attendees().length, db.scalar('SELECT COUNT(*) FROM undo')]).toEqual([
    'person:kate',
    2,
    0,
  ])
})

test('a merged project brings its decisions along, and takes them back', async () => {
  const { ctx } = await openTestMemory()
  await ctx.identity.applyOps(named('project', 'Harbour', 'Port'))
  // The decision is about the user and belongs to Port only through its context project, which the
  // merge must rewrite as well.
  learnedItem(ctx, {
    kind: 'decision',
    subjectId: 'person:self',
    statement: 'Go',
    contextProjectId: 'project:port',
  })
  const decisions = () =>
    ['project:harbour', 'project:port'].map(id => buildProjectDetail(ctx.readCtx(), id)?.decisions.length)
  const result = await merge(ctx, { intoId: 'project:harbour', fromId: 'project:port' })
  // Port has no page once it is merged away, hence undefined and not 0.
  expect(decisions()).toEqual([1, undefined])
  await unmerge(ctx, result)
  expect(decisions()).toEqual([0, 1])
})

test('a meeting of either project is one of both once they are merged', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  const [intoId, fromId] = ['project:harbour', 'project:port']
  await ctx.identity.applyOps(named('project', 'Harbour', 'Port'))
  for (const id of ['both', 'moved', 'neither']) saveMeeting({ id, lines: [['Kate', 'Hello.']] })
  await runJobs()
  const link = (meetingId: string, projectId: string, linked: boolean) =>
    setMeetingProject(ctx, { meetingId, projectId, linked })
  link('both', intoId, true)
  link('both', fromId, true)
  // A link that the user refused is kept as a row with status rejected. Port's active link must
  // win over Harbour's refusal here, while a refusal alone, as for the third meeting, moves over
  // as it is.
  link('moved', intoId, false)
  link('moved', fromId, true)
  link('neither', fromId, false)
  const links = () => db.all('SELECT * FROM meeting_projects ORDER BY meeting_id, project_id')
  const before = links()
  const result = await merge(ctx, { intoId, fromId })
  expect(links()).toMatchObject([
    { meeting_id: 'both', project_id: intoId, status: 'active' },
    { meeting_id: 'moved', project_id: intoId, status: 'active' },
    { meeting_id: 'neither', project_id: intoId, status: 'rejected' },
  ])
  await unmerge(ctx, result)
  // Compares whole rows, so Harbour's refusal of the second meeting must return along with Port's
  // links.
  expect(links()).toEqual(before)
})

test('who takes a contact’s name as their own gets its memories; putting the store back returns them', async () => {
  const { ctx, subject } = await withKates()
  const before = ctx.identity.store
  // No merge is asked for; taking the name of a contact is enough to absorb it into the user.
  await ctx.identity.applyOps([{ op: 'setProfile', profile: { name: 'Kate' } }])
  expect(subject()).toBe('person:self')
  ctx.identity.follow(before)
  expect(subject()).toBe('person:kate')
})

test('a merge that another device took back is undone here, and that one has the meetings read again', async () => {
  const { ctx, db, attendees } = await withKates()
  const [before, present] = [ctx.identity.store, attendees()]
  await merge(ctx, { intoId: 'person:katherine', fromId: 'person:kate' })
  db.run(`DELETE FROM undo WHERE kind = 'moved_rows'`)
  // Learned from m1 while the two were one, so nothing records whether it belongs to Kate or
  // Katherine.
  learnedItem(ctx, { subjectId: 'person:katherine', statement: 'Kate rows' }, 'm1')
  // Indexing Kate before the store is followed makes the split look like one that came from
  // another device, because followIdentity takes an id that is already indexed as undone
  // elsewhere.
  syncEntityIndex(db, before)
  ctx.identity.follow(before)
  expect(attendees()).toEqual(present)
  // The device that undid the merge has the meeting read again; marking it here too would do that
  // work twice.
  expect(db.scalar('SELECT extracted_hash FROM meetings')).not.toBe(EXTRACT_AGAIN)
})

test('a merge that reached only the store before a crash is finished at the next open', async () => {
  const { ctx, db, subject } = await withKates()
  // Changes a copy of the store alone, which leaves the database as a crash between the two steps
  // would.
  const store = applyVaultOps(
    ctx.identity.store,
    [{ op: 'mergeEntities', into: 'person:katherine', from: 'person:kate' }],
    MANUAL,
  )
  // The empty earlier store shows that the merge is found from the database's own index and not by
  // comparing stores.
  followIdentity(db, emptyVaultStore(), store)
  expect(subject()).toBe('person:katherine')
})

test('a likely duplicate is offered once, until the user says that they differ', async () => {
  const { ctx } = await withKates()
  // Each of the two resembles the other, but the pair is listed once, from Kate's side.
  expect(duplicates(ctx)).toEqual([
    {
      entityId: 'person:kate',
      otherId: 'person:katherine',
      otherName: 'Katherine',
      otherRole: null,
      confidence: 0.72,
      reasons: ['Nickname match'],
    },
  ])
  // An alias counts as a name whatever its case, which lifts the confidence from 0.72 to 0.9.
  await ctx.identity.applyOps([{ op: 'setAliases', entity: 'person:katherine', aliases: ['KATE'] }])
  expect(duplicates(ctx, 'person:kate')).toMatchObject([{ confidence: 0.9, reasons: ['Same name'] }])
  await ctx.identity.applyOps([{ op: 'markNotSameAs', entity: 'person:katherine', other: 'person:kate' }])
  expect(duplicates(ctx)).toEqual([])
})

test('the user is named after their address, unless a contact has that name', async () => {
  // The first address loses the digits of b2b, the lone x, the fourth longer word and what follows
  // the plus sign; the second has no letters to make a name from.
  expect(['jo_ANN.x-b2b.fourth+news@a.b', '42@a.b'].map(nameFromEmail)).toEqual(['Jo Ann Bb', ''])
  const guessed = await openTestMemory()
  expect([guessed.ctx.ownerDisplayName(), getMeta(guessed.db, 'self_name_guessed')]).toEqual([
    'Ada Lovelace',
    '1',
  ])
  // A name that the user chose clears the mark of a guess.
  await guessed.ctx.identity.applyOps([{ op: 'setProfile', profile: { name: 'Ada King' } }])
  expect(getMeta(guessed.db, 'self_name_guessed')).toBeNull()
  const taken = await openTestMemory({
    store: applyVaultOps(emptyVaultStore(), named('person', 'Ada Lovelace'), MANUAL),
  })
  expect([taken.ctx.ownerDisplayName(), getMeta(taken.db, 'self_name_guessed')]).toEqual([null, null])
})

test('what was heard of a hidden contact is theirs once they are back', async () => {
  const { ctx, db } = await openTestMemory()
  await ctx.identity.applyOps(named('person', 'Kate'))
  await deleteEntity(ctx, { entityId: 'person:kate', scope: 'remove_from_vault' })
  // While Kate is hidden the item hangs on her bare name, and the restoration ties it to her id.
  learnedItem(ctx, { id: 'hers', subjectId: 'name:Kate', statement: 'Sails' })
  await restoreEntity(ctx, 'person:kate')
  expect(getItemRow(db, 'hers')?.subject_id).toBe('person:kate')
})
