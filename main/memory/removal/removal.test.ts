/*
 * Runs the ways of forgetting against a real test memory: reading a meeting again, purging it, the
 * retention sweep, and each scope of deleting a contact or project. Two fixtures supply the data.
 * `withMemories` has Ann and Anna with items of differing origin and evidence, and `withAnnas` has
 * contacts whose names contain one another. Indexing is done by jobs, so the tests call `runJobs`
 * after an event before they look at links or passages. Most expectations name what must stay as
 * well as what must go.
 */
import { expect, test, vi } from 'vitest'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import { learnedItem, learnedRelation, openTestMemory, TEST_NOW } from '../../../tests/support/memory.ts'
import { merge, unmerge } from '../contacts/merge.ts'
import { BACKFILL_MEETINGS_PER_DAY } from '../context/backfill.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { setMeta } from '../db/meta.ts'
import { addDays } from '../db/times.ts'
import { createProject, setMeetingProject } from '../edits/projects.ts'
import { USER_STATED } from '../edits/stated.ts'
import { undo } from '../edits/undo.ts'
import { listProposals } from '../review/proposals.ts'
import { getItemRow } from '../rows/items.ts'
import { insertNote } from '../rows/notes.ts'
import { insertProposal } from '../rows/proposals.ts'
import { newChange } from '../rows/waiting-changes.ts'
import { insertRow } from '../rows/write-row.ts'
import { buildProjectDetail } from '../views/project-page.ts'
import { projectList } from '../views/projects.ts'
import { deleteEntity, deletionPreview } from './contact-deletion.ts'
import { purgeMeetingMemory, resetMeetingEvidence } from './meeting-memory.ts'
import { retentionSweep } from './retention.ts'

const ANN = 'person:ann'
/**
 * Sorted by id, so the expected lists below have to be in alphabetical order, not in the order of
 * insertion.
 */
const ids = (db: MemoryDb, table: string) => db.column(`SELECT id FROM ${table} ORDER BY id`)

/**
 * Each item differs in one respect that decides whether it may be removed: how many meetings
 * support it, its status, who stated it, and whether Ann is its subject or only its owner. The
 * counts in the tests below depend on this set, so an added item changes several of them.
 */
async function withMemories() {
  const memory = await openTestMemory()
  const { ctx, db } = memory
  await ctx.identity.applyOps(['Ann', 'Anna'].map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  // With a retention of 365 days "old" is one day past the limit and "edge" lies exactly on it, so
  // the sweep must take the first and leave the second.
  for (const [id, days] of [
    ['old', -366],
    ['edge', -365],
  ] as const)
    memory.saveMeeting({ id, date: addDays(TEST_NOW, days), lines: [['Ann', 'Good morning.']] })
  await memory.runJobs()
  // The meetings listed last are the item's evidence. `more` is spread last, so it can replace the
  // subject, as "owed" does.
  const item = (id: string, more: object, ...meetings: string[]) =>
    learnedItem(ctx, { id, subjectId: ANN, statement: id, ...more }, ...meetings)
  item('once', {}, 'old')
  item('twice', {}, 'old', 'edge')
  item('retracted', { status: 'retracted' }, 'old')
  item('stated', USER_STATED, 'old')
  item('owed', { subjectId: 'person:self', ownerId: ANN }, 'edge')
  // It has no meeting as evidence at all, so it shows that lacking evidence doesn't remove what
  // the user stated.
  item('owed and stated', { ...USER_STATED, subjectId: 'person:self', ownerId: ANN })
  learnedRelation(ctx, { id: 'knows', fromId: ANN, toId: 'person:anna', type: 'knows' }, 'old')
  insertNote(db, { id: 'note', entityId: ANN, text: 'Note' })
  return memory
}

// "once" loses its only evidence and goes, while "twice" is still supported by "edge". "stated"
// loses its evidence too, but its origin protects it. "retracted" stays only before a new reading,
// because the same meeting would otherwise teach it again as current. `alsoKept` is placed where
// "retracted" belongs in the alphabet.
test.each<[string, (db: MemoryDb) => unknown, string[]]>([
  ['before a meeting is read again', db => resetMeetingEvidence(db, 'old'), ['retracted']],
  ['when a meeting is deleted', db => purgeMeetingMemory(db, 'old'), []],
  ['after the retention period', db => retentionSweep(db, 365), []],
])('%s, what only it taught goes', async (_name, remove, alsoKept) => {
  const { db } = await withMemories()
  remove(db)
  expect(ids(db, 'items')).toEqual(['owed', 'owed and stated', ...alsoKept, 'stated', 'twice'])
  expect(ids(db, 'relations')).toEqual([])
  // The full-text index has to shrink with the table, or a search would still find removed items.
  expect(db.scalar('SELECT COUNT(*) FROM items_fts')).toBe(ids(db, 'items').length)
})

test('a purge leaves nothing of the meeting but its tombstone', async () => {
  const { ctx, db } = await withMemories()
  // Comes before the purge so that a job waiting for this meeting is among what has to be cleared.
  // Left in place, it would run for a meeting that is gone.
  ctx.onMeetingEvent('saved', 'old')
  purgeMeetingMemory(db, 'old')
  // The tombstone's time is compared to the millisecond, so this counts on a clock that stands
  // still during the test.
  const now = new Date().toISOString()
  for (const table of ['evidence', 'segments', 'meeting_entities', 'meeting_speakers'])
    expect(db.column(`SELECT DISTINCT meeting_id FROM ${table}`), table).toEqual(['edge'])
  // The one passage left is that of "edge".
  expect(db.scalar('SELECT COUNT(*) FROM segments_fts')).toBe(1)
  expect([ctx.jobs.payloadOf('index:old'), ctx.meetingTombstonedAt('old')]).toEqual([undefined, now])
})

// The purge spares links of origin "user", but they don't count while the meeting is gone: both
// the project page and the project list must show 0. Once the meeting is back, the surviving link
// alone puts it in the project again.
test('a meeting restored from the trash is in the project that the user had put it in', async () => {
  const { ctx, db, runJobs } = await withMemories()
  await createProject(ctx, { name: 'Atlas' })
  setMeetingProject(ctx, { meetingId: 'old', projectId: 'project:atlas', linked: true })
  const meetings = () => buildProjectDetail(ctx.readCtx(), 'project:atlas')?.meetings.length
  ctx.onMeetingEvent('deleted', 'old')
  await runJobs()
  expect([meetings(), projectList(ctx.readCtx())[0]?.meetingCount]).toEqual([0, 0])
  ctx.onMeetingEvent('restored', 'old')
  await runJobs()
  expect([meetings(), db.column('SELECT origin FROM meeting_projects')]).toEqual([1, ['user']])
})

// The four AI items are "once", "twice", "retracted" and "owed", the last because Ann owns it.
// "stated" is the one user item; "owed and stated" has the user as subject and isn't counted. The
// preview must announce the same numbers that the deletion then reports. This scope gives no undo
// token.
test('forgetting what the AI learned keeps what the user said', async () => {
  const { ctx, db } = await withMemories()
  expect(deletionPreview(ctx, ANN)).toMatchObject({
    meetings: 2,
    aiItems: 4,
    userItems: 1,
    relations: 1,
    notes: 1,
  })
  expect(await deleteEntity(ctx, { entityId: ANN, scope: 'delete_ai_memories' })).toMatchObject({
    removedItems: 4,
    removedRelations: 1,
    undoToken: null,
  })
  expect([ids(db, 'items'), ids(db, 'notes')]).toEqual([['owed and stated', 'stated'], ['note']])
})

// "other" was never saved here, yet it counts towards the 2, as the number follows the chosen ids.
// The event then has "old" indexed again, with Ann still among its speakers. The link must not
// return, so the unlinking has to be remembered outside the rows that indexing rewrites.
test('unlinking concerns the chosen meetings only, and outlasts their indexing', async () => {
  const { ctx, db, runJobs } = await withMemories()
  expect(
    (await deleteEntity(ctx, { entityId: ANN, scope: 'unlink_meetings', meetingIds: ['old', 'other'] }))
      .unlinkedMeetings,
  ).toBe(2)
  ctx.onMeetingEvent('speakersChanged', 'old')
  await runJobs()
  expect(
    db.column(`SELECT meeting_id FROM meeting_entities WHERE entity_id = ? AND role = 'attendee'`, ANN),
  ).toEqual(['edge'])
})

test.each(['org:acme', 'person:anna'])(
  '%s, who was only mentioned, stays unlinked until the undo, and has attended nothing then',
  async entityId => {
    const { ctx, db, saveMeeting, runJobs } = await withMemories()
    // Acme must be a contact before the meeting is indexed, or its name in the text would link to
    // nothing.
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'org', name: 'Acme' }])
    saveMeeting({ id: 'talk', lines: [['Ann', 'Anna has left Acme.']] })
    await runJobs()
    const links = () =>
      db.column('SELECT role FROM meeting_entities WHERE entity_id = ? AND meeting_id = ?', entityId, 'talk')
    expect(links()).toEqual(['mentioned'])
    const { undoToken } = await deleteEntity(ctx, { entityId, scope: 'unlink_meetings' })
    // Indexing the talk again finds the same names in the same text, so deleting the link rows
    // alone wouldn't be enough.
    ctx.onMeetingEvent('speakersChanged', 'talk')
    await runJobs()
    expect(links()).toEqual([])
    await undo(ctx, { undoToken: undoToken! })
    await runJobs()
    expect(links()).toEqual(['mentioned'])
    // A mention isn't attendance. If the undo put the meeting in either list, the contact would
    // count as having been there, or as expressly absent.
    expect(ctx.identity.store.entities[entityId]).toMatchObject({
      attendedMeetingIds: [],
      notAttendedMeetingIds: [],
    })
  },
)

// "Ann" is the beginning of "Anna", so names have to be compared as whole words: "Ann agreed."
// goes and "Anna is planning." stays.
test('deleting Ann for good leaves Anna alone', async () => {
  const { ctx, db } = await withMemories()
  for (const subjectId of [ANN, 'person:anna']) {
    const changes = [{ action: 'create_item', item: { subjectId } }] as ProposalChange[]
    insertProposal(db, { source: 'meeting', sourceRef: 'old', title: subjectId, changes })
  }
  for (const answer of ['Ann agreed.', 'Anna is planning.'])
    insertRow(db, 'research_tasks', {
      id: answer,
      answer,
      question: '',
      title: '',
      origin: 'home',
      status: 'done',
      progress_json: '{}',
      scope_json: '{}',
      cost_json: '{}',
      created_at: TEST_NOW,
    })
  // These three calls must fail before anything is removed. The counts further down would be too
  // low if one of them had already deleted something.
  await expect(deleteEntity(ctx, { entityId: ANN, scope: 'permanent', confirmName: 'Anna' })).rejects.toThrow(
    'confirm-name-mismatch',
  )
  await expect(deleteEntity(ctx, { entityId: ANN, scope: 'all' as never })).rejects.toThrow('scope-unknown')
  await expect(deleteEntity(ctx, { entityId: 'person:self', scope: 'remove_from_vault' })).rejects.toThrow(
    'self-cannot-delete',
  )

  // Case and outer spaces don't matter in the confirmation. The five items are the four learned
  // ones and "stated", which this scope takes too.
  expect(await deleteEntity(ctx, { entityId: ANN, scope: 'permanent', confirmName: ' ANN ' })).toMatchObject({
    removedItems: 5,
    removedNotes: 1,
  })
  expect([ids(db, 'entity_index'), ids(db, 'items')]).toEqual([
    ['person:anna', 'person:self'],
    ['owed and stated'],
  ])
  // The item is about the user and was stated by the user, so it outlives Ann. Only its reference
  // to her is cleared, as her id no longer leads to anybody.
  expect(getItemRow(db, 'owed and stated')?.owner_id).toBeNull()
  expect(db.column('SELECT title FROM proposals')).toEqual(['person:anna'])
  // The task itself stays in the list; only the answer that names Ann is emptied.
  expect(db.column('SELECT answer FROM research_tasks')).toEqual([null, 'Anna is planning.'])
})

// The answer's text names nobody. Its source S1 points to "person:anna", which is part of Ann
// since the merge, so a search for Ann's own id or for her name would miss it.
test('an answer that cites somebody by the id of a merged contact goes with them', async () => {
  const { ctx, db } = await withMemories()
  await merge(ctx, { intoId: ANN, fromId: 'person:anna' })
  insertRow(db, 'research_tasks', {
    ...{ id: 'task', question: '', title: '', answer: 'The crane costs 900 euros [S1].', origin: 'home' },
    ...{ status: 'done', progress_json: '{}', scope_json: '{}', cost_json: '{}', created_at: TEST_NOW },
    evidence_json: '[{"key":"S1","speakerEntityIds":["person:anna"]}]',
  })
  expect(deletionPreview(ctx, ANN).researchTasksMentioning).toBe(1)
  await deleteEntity(ctx, { entityId: ANN, scope: 'permanent', confirmName: 'Ann' })
  expect(db.column('SELECT answer FROM research_tasks')).toEqual([null])
})

/**
 * "Anna" is contained in "Anna Berg" and "Anna B.", so a text with only "Anna" in it can't be
 * assigned to one of them. The merge adds a contact that lives on under another id, and its undo
 * token is handed out so that a test can check that the merge can still be taken back.
 */
async function withAnnas() {
  const memory = await openTestMemory()
  const { ctx, db } = memory
  const people = ['Anna', 'Anna Berg', 'Anna B.', 'Ben']
  await ctx.identity.applyOps(people.map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  memory.saveMeeting({ id: 'm', lines: [['Anna Berg', 'Hello.']] })
  await memory.runJobs()
  const { undoToken } = await merge(ctx, { intoId: 'person:anna-berg', fromId: 'person:anna-b' })
  // Every change cites Anna Berg as the speaker, even the one about Ben. That change is expected
  // to survive her deletion, so having said something isn't reason enough to remove it.
  const propose = (subjectId: string, statement: string, decision: ProposalChange['decision'] = 'pending') =>
    ({
      ...newChange({ action: 'create_item', summary: statement, reason: '' }),
      ...{ item: { kind: 'fact', epistemic: 'fact', subjectId, statement }, decision },
      evidence: [{ meetingId: 'm', utteranceId: 'u1', quote: '', speakerEntityId: 'person:anna-berg' }],
    }) as unknown as ProposalChange
  // The rejected change tells the two scopes apart: forgetting what the AI learned leaves it,
  // deleting for good takes it. The change about Ben has to survive both.
  const changes = [
    propose('person:anna-berg', 'Anna is a diver', 'rejected'),
    propose('person:anna-berg', 'Anna Berg may leave'),
    propose('person:ben', 'Ben has a boat'),
  ]
  insertProposal(db, { source: 'meeting', sourceRef: 'm', title: '', changes })
  db.run(`INSERT INTO entity_summaries VALUES ('person:anna-berg', 'Anna dives.', '', '')`)
  db.run(`UPDATE meeting_entities SET gist = 'Wants to quit' WHERE entity_id = 'person:anna-berg'`)
  // Neither item is filed under Anna Berg. "budget" has her full name and goes with her, whereas
  // "plans" says only "Anna", which may be the other contact, and stays.
  for (const [id, subjectId, statement] of [
    ['budget', 'person:self', 'Anna Berg approved the budget'],
    ['plans', 'person:ben', 'Ben and Anna plan a trip'],
  ] as const)
    learnedItem(ctx, { id, subjectId, statement }, 'm')
  // Taken together these are the places where a deletion could take too much or too little, so one
  // comparison covers them all.
  const told = () => ({
    items: ids(db, 'items'),
    proposed: listProposals(ctx).flatMap(({ changes }) => changes.map(({ summary }) => summary)),
    summaries: db.column('SELECT text FROM entity_summaries'),
    gists: db.column('SELECT gist FROM meeting_entities WHERE gist IS NOT NULL'),
  })
  return { ...memory, told, undoToken }
}

// "Anna" occurs in the name of Anna Berg, so it is a shared name and by itself proves nothing
// about the stray contact. Even the summary "Anna dives." must stay. The merge of Anna B. must
// still be reversible afterwards.
test('deleting a stray Anna for good leaves everything of Anna Berg', async () => {
  const { ctx, told, undoToken } = await withAnnas()
  const before = told()
  await deleteEntity(ctx, { entityId: 'person:anna', scope: 'permanent', confirmName: 'Anna' })
  expect(told()).toEqual(before)
  expect(await unmerge(ctx, { undoToken })).toBe(true)
})

test.each([
  ['delete_ai_memories', ['Anna is a diver', 'Ben has a boat']],
  ['permanent', ['Ben has a boat']],
] as const)('%s takes what names the contact, whatever it is filed under', async (scope, proposed) => {
  const { ctx, told } = await withAnnas()
  await deleteEntity(ctx, { entityId: 'person:anna-berg', scope, confirmName: 'Anna Berg' })
  expect(told()).toEqual({ items: ['plans'], proposed, summaries: [], gists: [] })
})

// Beside 佐藤 花子 the name 高橋 belongs to one contact, so 高橋さん means the deleted person and the item
// goes. Beside 高橋 花子 it could be either of them, and the item is kept.
test.each([
  ['佐藤 花子', []],
  ['高橋 花子', ['budget']],
])('a family name with a title means the only contact of that name (beside %s)', async (other, kept) => {
  const { ctx, db } = await openTestMemory()
  for (const name of ['高橋 直人', other])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  learnedItem(ctx, { id: 'budget', subjectId: 'person:self', statement: '高橋さんが予算を承認した' })
  // The id is found by the given name, so the test doesn't depend on how an id is formed from a
  // name with a space in it.
  const [entityId = ''] = ids(db, 'entity_index').filter(id => id.includes('直人'))
  await deleteEntity(ctx, { entityId, scope: 'permanent', confirmName: '高橋 直人' })
  expect(ids(db, 'items')).toEqual(kept)
})

test('the passages of a person who is deleted for good no longer name their speaker', async () => {
  const { ctx, db, runJobs, saveMeeting } = await withAnnas()
  saveMeeting({
    id: 'two',
    lines: [
      ['Anna Berg', 'The crane is late.'],
      ['Ben', 'I know.'],
    ],
  })
  await runJobs()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Nora Quist' }])
  // Descending order puts "two" before "m", which the expected list and the `[0]` at the end rely
  // on.
  const passages = () => db.column('SELECT text FROM segments ORDER BY meeting_id DESC')
  const before = passages()
  // Nora speaks in neither meeting, so deleting her must not change a single passage. This rules
  // out that any deletion at all makes the speakers nameless.
  await deleteEntity(ctx, { entityId: 'person:nora-quist', scope: 'permanent', confirmName: 'Nora Quist' })
  await runJobs()
  expect(passages()).toEqual(before)
  await deleteEntity(ctx, { entityId: 'person:anna-berg', scope: 'permanent', confirmName: 'Anna Berg' })
  await runJobs()
  await runJobs()
  // Checked after a second run of the jobs, so a later run must not bring the name back. Ben keeps
  // his name in the same passage, and the spoken words are unchanged.
  expect(passages()).toEqual([
    '[00:00] Speaker 2: The crane is late.\n[00:10] Ben: I know.',
    '[00:00] Speaker 2: Hello.',
  ])
  expect(db.column('SELECT label FROM meeting_speakers')).not.toContain('Anna Berg')
  expect(db.scalar(`SELECT COUNT(*) FROM segments_fts WHERE segments_fts MATCH 'berg'`)).toBe(0)
  // Nothing saves the lines again here, so the name can return only because the deletion left the
  // meeting's own record as it was. A new contact of that name is recognised in it once the
  // meeting is indexed.
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  ctx.onMeetingEvent('speakersChanged', 'two')
  await runJobs()
  expect(passages()[0]).toContain('Anna Berg')
})

// For a project `inLearned` is false whatever the text says. The item names Atlas but is about
// Ben, so it stays.
test('deleting a project for good leaves what others promised for it', async () => {
  const { ctx, db } = await withAnnas()
  await createProject(ctx, { name: 'Atlas' })
  learnedItem(ctx, { id: 'atlas', subjectId: 'person:ben', statement: 'Ben sends the Atlas budget' }, 'm')
  await deleteEntity(ctx, { entityId: 'project:atlas', scope: 'permanent', confirmName: 'Atlas' })
  expect(ids(db, 'items')).toContain('atlas')
})

// Ann is hidden while two more meetings are read, so what they teach is filed under a numbered
// speaker instead of her. After the undo "talk" is hers, with its item moved to her id. "left" is
// not, because she was marked as absent from it in the meantime.
test('who is shown again is in the meetings read meanwhile, and the model reads none of them sooner', async () => {
  const { ctx, db, saveMeeting, runJobs } = await withMemories()
  const { undoToken } = await deleteEntity(ctx, { entityId: ANN, scope: 'remove_from_vault' })
  for (const id of ['left', 'talk']) saveMeeting({ id, lines: [['Ann', 'Back again.']] })
  await runJobs()
  for (const id of ['left', 'talk'])
    learnedItem(ctx, { id: `from ${id}`, subjectId: `speaker:${id}:1`, statement: 'Is back' }, id)
  await ctx.identity.applyOps([
    { op: 'setPersonMeetingAttendance', person: ANN, meetingId: 'left', attending: false },
  ])
  // Marks the day's allowance for reading older meetings as used up. The key ends in the date,
  // which is the first ten characters of the timestamp.
  setMeta(db, `backfill:${TEST_NOW.slice(0, 10)}`, String(BACKFILL_MEETINGS_PER_DAY))
  // Makes every meeting look unread by the model, so that a hash found at the end could come only
  // from the jobs after the undo.
  db.run(`UPDATE meetings SET extracted_hash = NULL`)
  await undo(ctx, { undoToken: undoToken! })
  await runJobs()
  const attended = `SELECT meeting_id FROM meeting_entities WHERE entity_id = ? AND role = 'attendee' ORDER BY 1`
  expect(db.column(attended, ANN)).toEqual(['edge', 'old', 'talk'])
  expect(db.column(`SELECT subject_id FROM items WHERE id LIKE 'from %' ORDER BY id`)).toEqual([
    'speaker:left:1',
    ANN,
  ])
  expect(db.column('SELECT extracted_hash FROM meetings WHERE extracted_hash IS NOT NULL')).toEqual([])
})

test('when the identity store fails, meetings can be unlinked again', async () => {
  const { ctx, runJobs } = await withMemories()
  // Only the next call fails. The spy must come after the fixture, which itself stores its
  // contacts through `applyOps`.
  vi.spyOn(ctx.identity, 'applyOps').mockRejectedValueOnce(new Error('disk full'))
  const request = { entityId: ANN, scope: 'unlink_meetings' } as const
  await expect(deleteEntity(ctx, request)).rejects.toThrow('disk full')
  await runJobs()
  // Still 2, so the failed attempt must not have left the meetings unlinked or marked as done, not
  // even after the jobs ran in between.
  expect(await deleteEntity(ctx, request)).toMatchObject({ unlinkedMeetings: 2 })
})

// The first attempt may stop halfway, but it must leave the contact findable and its name
// confirmable, or the second call would be refused and the rest could no longer be deleted.
test('when the identity store fails, the deletion can be tried again', async () => {
  const { ctx, db } = await withMemories()
  vi.spyOn(ctx.identity, 'applyOps').mockRejectedValueOnce(new Error('disk full'))
  const request = { entityId: ANN, scope: 'permanent', confirmName: 'Ann' } as const
  await expect(deleteEntity(ctx, request)).rejects.toThrow('disk full')
  await deleteEntity(ctx, request)
  expect(ids(db, 'entity_index')).not.toContain(ANN)
})
