/*
 * Plays whole reviews through a scripted memory: meetings are held with prepared extraction
 * replies, the waiting changes are decided, and the tests look at the rows, cards, pages and
 * timelines that result. Contacts are mostly added before a meeting is held, because names are
 * matched when it is read; where a test adds them later, that order is its point. Time comes from
 * a clock that tests can move, and undo tokens lead back to the earlier state.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY_MS } from '../../../common/clock.ts'
import { cardOf } from '../../../tests/support/memory.ts'
import { fact, promise, scripted } from '../../../tests/support/scripted-extraction.ts'
import { installSyncSchema } from '../../sync/records/schema.ts'
import { ensureEntityByName } from '../contacts/ensure-entity.ts'
import { merge } from '../contacts/merge.ts'
import { onMeetingEvent } from '../context/queue-work.ts'
import { createItem, deleteItem } from '../edits/items.ts'
import { createProject, setMeetingProject } from '../edits/projects.ts'
import { undo } from '../edits/undo.ts'
import { runExtract } from '../extraction/extract-meeting.ts'
import { noteSave } from '../notes/save-note.ts'
import { deleteEntity } from '../removal/contact-deletion.ts'
import { insertProposal } from '../rows/proposals.ts'
import { newChange } from '../rows/waiting-changes.ts'
import { setSettings } from '../service/settings.ts'
import { entityPage } from '../views/entity-page.ts'
import { hubBlocks } from '../views/hub.ts'
import { buildProjectDetail } from '../views/project-page.ts'
import { projectList } from '../views/projects.ts'
import { buildEntityTimeline } from '../views/timeline.ts'
import { followDates } from './follow-dates.ts'
import { ProposalTexts } from './proposal-texts.ts'
import { decideProposal } from './proposals.ts'

// Only the sentence is edited, while the item's other fields still come from the proposal for CEO.
// The role has to end up as CFO all the same, so the value must follow the words that the user
// wrote.
test('an edited proposal is stored with the value that the user wrote, on the card and in the history too', async () => {
  const memory = await scripted()
  const { ctx, hold, pending, decide, items } = memory
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Ben Lee' }])
  // The statement contains the role word for word, so that replacing CEO by CFO in it is a
  // complete edit.
  const role = (object: string) =>
    ['items', { ...fact('Ben Lee', 'role', object)[1], statement: `Ben Lee is now ${object}.` }] as const
  await hold('one', 1, ['Ben Lee', 'I am COO', ...role('COO')])
  await hold('two', 2, ['Ben Lee', 'I am CEO', ...role('CEO')])
  const { item } = pending()[0]!
  await decide('supersede_item', {
    action: 'edit',
    editedItem: { ...item!, statement: 'Ben Lee is now CFO.' },
  })
  expect([items(), cardOf(ctx, 'person:ben-lee')]).toEqual([['person:ben-lee role CFO'], { role: 'CFO' }])
  expect(entityPage(ctx.readCtx(), 'person:ben-lee', [])?.changes).toMatchObject([
    { summary: 'Ben Lee is now CFO.' },
  ])
})

// The first case is a move: the card shows designer at Tessaly, and the old job at Norvale keeps
// its role of engineer. The second tells of a job that ended in May 2025: the role belongs to that
// past job, so the card stays empty although the role was a fact of its own.
test.each([
  ['She now works at Tessaly as a designer', { to: 'Tessaly' }, { role: 'designer', org: 'Tessaly' }],
  ['She was a designer at Norvale until May 2025', { to: 'Norvale', valid_to: '2025-05' }, {}],
])('a role that a note tells goes with its job, though accepted first: %s', async (quote, job, card) => {
  const { ctx, db, clock, hold, replies, pending, runJobs } = await scripted()
  for (const name of ['Norvale', 'Tessaly'])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'org', name }])
  const anna = { from: 'Anna Berg', type: 'works_at', evidence: [{ u: 1, quote }] }
  // In the second case the earlier meeting leaves the role open with null, so that the note has a
  // gap to fill.
  const before = { ...anna, to: 'Norvale', role: job.to === 'Tessaly' ? 'engineer' : null }
  await hold('m', 1, ['Anna Berg', 'I am an engineer at Norvale', 'relations', before])
  const role = { ...fact('Anna Berg', 'role', 'designer')[1], evidence: anna.evidence }
  const reply = { items: [role], relations: [{ ...anna, ...job, role: 'designer' }] }
  replies.set('note_extraction', JSON.stringify(reply))
  noteSave(ctx, { markdown: quote })
  await runJobs(200_000)
  // The list is read anew in each round, because one decision may settle other changes. The clock
  // moves on by a minute so that no two decisions share a time.
  for (let next = pending()[0]; next; next = pending()[0]) {
    clock.ms += 60_000
    const { proposalId, changeId } = next
    await decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
  }
  expect(cardOf(ctx, 'person:anna-berg')).toEqual(card)
  // Norvale's relation has engineer where the meeting gave it, and otherwise designer, which the
  // note told.
  expect(db.column(`SELECT role FROM relations WHERE to_id = 'org:norvale'`)).toEqual([
    before.role ?? 'designer',
  ])
})

test('a date that the user corrects in a proposal is the one that is stored', async () => {
  const { ctx, db, hold, pending, decide } = await scripted()
  // Without this, a promise of low risk could be stored at once and there would be nothing to
  // edit.
  setSettings(ctx, { autoApplyLowRisk: false })
  const statement = 'The launch moves to June 12'
  await hold('one', 1, ['Bo', statement, ...promise('Bo', statement, { due: '2026-06-12' })])
  const { item, action } = pending().find(change => change.item)!
  // The item's own due date is still June 12 when it is sent, and only the sentence says June 14.
  // The stored date shows that the sentence decides.
  await decide(action, { action: 'edit', editedItem: { ...item!, statement: 'The launch moves to June 14' } })
  expect(db.column('SELECT due_date FROM items')).toEqual(['2026-06-14'])
})

test('what was rejected can wait for review again, for as long as the timeline offers it', async () => {
  const { ctx, db, clock, hold, pending, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Ben Lee' }])
  const role = { kind: 'fact', epistemic: 'fact', subjectId: 'person:ben-lee', predicate: 'role' } as const
  await createItem(ctx, { item: { ...role, statement: 'Ben Lee is COO', objectText: 'COO' } })
  await hold('one', 1, ['Ben Lee', 'I am CEO', ...fact('Ben Lee', 'role', 'CEO')])
  // Copies four tables without rid and updated_at, which may differ once undo has written a row
  // again, so that the comparison is about content.
  const everything = () =>
    ['items', 'evidence', 'tombstones', 'proposals'].map(table =>
      db.all(`SELECT * FROM ${table}`).map(({ rid, updated_at, ...row }) => row),
    )
  const before = everything()
  const { undoToken } = await decide('supersede_item', { action: 'reject' })
  expect(pending()).toEqual([])
  // Shows that the rejection did change the tables. Otherwise the equality after the undo would
  // prove nothing.
  expect(everything().map(rows => rows.length)).not.toEqual(before.map(rows => rows.length))
  const offered = () =>
    buildEntityTimeline(ctx.readCtx(), { entityId: 'person:ben-lee' }).events.filter(event => event.undoToken)
  expect(offered()).toMatchObject([{ title: expect.stringContaining('Rejected: '), undoToken }])
  const [latest] = entityPage(ctx.readCtx(), 'person:ben-lee', [])!.changes
  expect(latest).toMatchObject({ op: 'reject_changes', undoToken })
  // After 31 days the timeline no longer offers the undo. The clock then goes back, so that the
  // undo itself happens while it is still on offer.
  clock.ms += 31 * DAY_MS
  expect(offered()).toEqual([])
  clock.ms -= 31 * DAY_MS
  await undo(ctx, { undoToken: undoToken! })
  // An undone rejection also leaves the timeline, so nobody can undo it twice from there.
  expect([everything(), offered()]).toEqual([before, []])
})

test('a project link that was refused is a guess again once that is undone, on other devices too', async () => {
  const { ctx, db, hold, decide, pending } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Borealis' }])
  await hold('m', 1, ['Me', 'This is unlike Borealis'])
  installSyncSchema(db)
  const links = () => db.all('SELECT * FROM meeting_projects')
  const [guess] = links()
  const { undoToken } = await decide('link_meeting_project', { action: 'reject' })
  // The refusal stays as a row of its own origin and status rather than being deleted, which is
  // what keeps a later reading from guessing the link again.
  expect(links()).toEqual([{ ...guess, origin: 'user', status: 'rejected' }])
  // Emptied so that whatever is in the outbox afterwards comes from the undo alone.
  db.exec('DELETE FROM sync_outbox')
  await undo(ctx, { undoToken: undoToken! })
  expect(links()).toEqual([guess])
  // The id joins the meeting and the project, which is how other devices learn that the link is a
  // guess again.
  expect(db.column(`SELECT id FROM sync_outbox WHERE kind = 'meeting_project'`)).toEqual([
    'm|project:borealis',
  ])
  // Linking the two by hand answers the question as well, so the proposal that the undo brought
  // back no longer waits.
  setMeetingProject(ctx, { meetingId: 'm', projectId: 'project:borealis', linked: true })
  expect(links()).toEqual([{ ...guess, origin: 'user', status: 'active' }])
  expect(pending()).toEqual([])
})

test('a project link that another device asked about and this one refused is never asked about again', async () => {
  const { ctx, db, hold, readAgain, decide, pending } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Borealis' }])
  await hold('m', 1, ['Me', 'This is unlike Borealis'])
  // Leaves the question without the link it is about, which is the state of a device that received
  // the question from another one. The refusal has to write the missing row, or reading the
  // meeting again would ask anew.
  db.exec('DELETE FROM meeting_projects')
  await decide('link_meeting_project', { action: 'reject' })
  await readAgain('m', ['Me', 'This is unlike Borealis'])
  expect(pending()).toEqual([])
})

// Three promises name the project and the one about the plants doesn't, so the project must end up
// with exactly three. The user has a promise among them but isn't listed under people.
test('an accepted project has the meeting, the people and the promises that made it known', async () => {
  const { ctx, db, hold, decide, pending } = await scripted()
  const atlas = { project: 'Atlas Rollout' }
  await hold(
    'kick-off',
    1,
    ['Anna Berg', 'Welcome to Atlas Rollout', 'projects', { name: 'Atlas Rollout' }],
    ['Anna Berg', 'I will book the venue', ...promise('Anna Berg', 'Anna Berg books the venue', atlas)],
    ['Me', 'I will write the plan for Atlas Rollout', ...promise('self', 'Ada writes the plan', atlas)],
    ['Anna Berg', 'I will order the badges', ...promise('Anna Berg', 'Anna Berg orders the badges', atlas)],
    ['Me', 'I will water the plants', ...promise('self', 'Ada waters the plants')],
  )
  // The meeting was about another project too, so its items don't follow from the meeting alone.
  await createProject(ctx, { name: 'Garden' })
  // With a second project on the meeting, the promises can reach Atlas Rollout only through the
  // project name that they carry.
  db.run(`INSERT INTO meeting_projects VALUES ('kick-off', 'project:garden', 1, 'user', 'active')`)
  // One question covers the project, although the meeting and three promises mention it.
  expect(pending().map(({ summary }) => summary)).toEqual(['New project: Atlas Rollout'])
  await decide('create_entity')
  expect(buildProjectDetail(ctx.readCtx(), 'project:atlas-rollout')).toMatchObject({
    meetings: [{ meetingId: 'kick-off' }],
    people: [{ name: 'Anna Berg' }],
    commitments: { length: 3 },
  })
})

// The project comes into being in two ways that don't answer a question about the project itself:
// by accepting its budget, or by creating it by hand. Both must still bring along the earlier
// meeting and the one promise made there.
test.each(['accepted with a budget', 'made by hand'])('a project that is %s has its kick-off', async way => {
  const { ctx, hold, decide, summaries } = await scripted()
  const atlas = { project: 'Atlas Rollout' }
  const budget = fact('Atlas Rollout', 'budget', '5,000 euros', { kind: 'price' })
  await hold(
    'kick-off',
    1,
    ['Anna Berg', 'Welcome to Atlas Rollout', 'projects', { name: 'Atlas Rollout' }],
    ['Anna Berg', 'I will book the venue', ...promise('Anna Berg', 'Anna Berg books the venue', atlas)],
  )
  await hold('later', 2, ['Anna Berg', 'The budget is 5,000 euros', ...budget])
  expect(summaries()).toEqual(['Atlas Rollout: 5,000 euros'])
  if (way === 'made by hand') await createProject(ctx, { name: 'Atlas Rollout' })
  else await decide('create_item')
  const { meetings, commitments } = buildProjectDetail(ctx.readCtx(), 'project:atlas-rollout')!
  expect(meetings.map(({ meetingId }) => meetingId)).toContain('kick-off')
  expect(commitments).toHaveLength(1)
})

// The meeting comes before the contact, so the promise is first kept under the bare name. Adding
// the contact has to move it over without any question being answered.
test('a contact that is added by hand has what was learned under the bare name', async () => {
  const { ctx, hold } = await scripted()
  await hold('m', 1, [
    'Me',
    'Priya Nair sends the lease',
    ...promise('Priya Nair', 'Priya Nair sends the lease'),
  ])
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Priya Nair' }])
  expect(entityPage(ctx.readCtx(), 'person:priya-nair', [])?.commitments).toHaveLength(1)
})

test('"which one?" shows who the people are now, and "someone new" is neither of them', async () => {
  const { ctx, hold, pending, decide, items } = await scripted()
  const upsert = { op: 'upsertEntity', kind: 'person' } as const
  // The second Sam Cole gets the name by being renamed, so the id remains person:temp-name. That
  // leaves person:sam-cole-2 free for the newcomer further down.
  await ctx.identity.applyOps([
    { ...upsert, name: 'Sam Cole' },
    { ...upsert, name: 'Temp Name' },
    { op: 'renameEntity', entity: 'person:temp-name', name: 'Sam Cole' },
  ])
  // The role gives this one the word that tells the two apart. The other has no role and so shows
  // null.
  await createItem(ctx, {
    item: {
      kind: 'fact',
      epistemic: 'fact',
      subjectId: 'person:temp-name',
      predicate: 'role',
      statement: 'Sam Cole is a plumber',
      objectText: 'plumber',
    },
  })
  await ctx.identity.applyOps([{ ...upsert, name: 'Anna Berg' }])
  await hold('m', 1, ['Anna Berg', 'Sam Cole likes tea', ...fact('Sam Cole', 'interest', 'tea')])
  const { top } = hubBlocks(ctx.readCtx()).awaitingConfirmation
  expect(top.map(({ entityId }) => entityId)).toEqual(['person:sam-cole'])
  const asked = pending().find(({ action }) => action === 'resolve_identity')
  expect(asked).toMatchObject({ summary: 'Which Sam Cole?' })
  // Sorting compares the pairs as joined text, where null becomes empty, so the pair without a
  // role comes first whatever the order of the candidates.
  expect(asked?.candidates?.map(({ name, disambiguator }) => [name, disambiguator]).sort()).toEqual([
    ['Sam Cole', null],
    ['Sam Cole', 'plumber'],
  ])
  // A null choice means someone new, which must create a third contact and not fall back on either
  // candidate.
  const { createdEntityIds } = await decide('resolve_identity', { action: 'accept', chosenEntityId: null })
  expect(createdEntityIds).toEqual(['person:sam-cole-2'])
  expect(items()).toContain('person:sam-cole-2 interest tea')
  // Reading the meeting a second time must find the answer again: the item stays with the
  // newcomer, and no question returns.
  await runExtract(ctx, 'm')
  expect([items(), pending()]).toEqual([expect.arrayContaining(['person:sam-cole-2 interest tea']), []])
})

/**
 * The second contact of a name gets the suffix -2, so these ids depend on the order in which the
 * names are added.
 */
const SAMS = ['person:sam-cole', 'person:sam-cole-2']
const TANAKAS = ['person:田中健一', 'person:田中美咲']

// Each row has the name as spoken, the name in the question, the candidates and the name that a
// newcomer gets. A title may stay in the question but never becomes part of the new contact's
// name: "Dr Cole" asks "Which Dr Cole?" and creates Cole. Lower case is mended, so "kim" becomes
// Kim.
test.each([
  ['田中さん', '田中', TANAKAS, '田中'],
  ['田中部長', '田中部長', TANAKAS, '田中'],
  ['Mr. Cole', 'Mr. Cole', SAMS, 'Cole'],
  ['Dr Cole', 'Dr Cole', SAMS, 'Cole'],
  ['Cole', 'Cole', SAMS, 'Cole'],
  ['Sam', 'Sam', SAMS, 'Sam'],
  ['sam cole', 'Sam Cole', SAMS, 'Sam Cole'],
  ['kim', 'Kim', ['person:kim-berg', 'person:kim-lund'], 'Kim'],
])('a promise by "%s" asks which one, and is then theirs', async (written, asked, ids, newcomer) => {
  const { ctx, hold, pending, decide, items } = await scripted()
  // The list also has people who must not be offered: 森田健一 shares only the given name with 田中健一,
  // and Eve Stone shares nothing with the others.
  const names = [
    'Sam Cole',
    'Sam Cole',
    '田中健一',
    '田中 美咲',
    '森田健一',
    'Kim Berg',
    'Kim Lund',
    'Eve Stone',
  ]
  // The flag lets a second Sam Cole be added, where the same name would otherwise lead to the
  // contact that exists.
  for (const name of names)
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name, another: true }])
  const said = `${written} sends the lease`
  // Two meetings ask the same question, so that one can be answered with a known person and the
  // other with someone new.
  for (const id of ['one', 'two'])
    await hold(id, 1, ['Me', `${said} for ${id}`, ...promise(written, `${said} for ${id}`)])
  expect(pending().map(({ summary, candidateIds }) => [summary, candidateIds?.toSorted()])).toEqual([
    [`Which ${asked}?`, ids],
    [`Which ${asked}?`, ids],
  ])
  await decide('resolve_identity', { action: 'accept', chosenEntityId: ids[1] })
  const { createdEntityIds } = await decide('resolve_identity', { action: 'accept', chosenEntityId: null })
  expect(ctx.identity.store.entities[createdEntityIds[0]!]?.name).toBe(newcomer)
  // Each promise belongs to the person chosen for it, so the first answer didn't settle the second
  // question too.
  expect(items().map(item => item.split(' ')[0])).toEqual([createdEntityIds[0], ids[1]].sort())
})

test('a speaker who has the name of two contacts is asked about, and stays who the user said', async () => {
  const { ctx, db, hold, pending, decide, items, runJobs } = await scripted()
  const sam = { op: 'upsertEntity', kind: 'person', name: 'Sam Cole', another: true } as const
  await ctx.identity.applyOps([sam, sam])
  const said = 'I will send the lease'
  await hold('m', 1, ['Sam Cole', said, ...promise('Sam Cole', 'Sam Cole sends the lease')])
  expect(pending().map(({ summary }) => summary)).toEqual(['Which Sam Cole?'])
  // The answer is about the speaker and not just the promise: it is also stored for the speaker in
  // the meeting and as attendance on the contact.
  await decide('resolve_identity', { action: 'accept', chosenEntityId: SAMS[1] })
  const speakers = () => db.column('SELECT entity_id FROM meeting_speakers WHERE speaker_id = 1')
  expect([items()[0]?.split(' ')[0], speakers()]).toEqual([SAMS[1], [SAMS[1]]])
  expect(ctx.identity.store.entities[SAMS[1]!]?.attendedMeetingIds).toEqual(['m'])
  // Makes the meeting be worked on again after a change of speakers. The promise must not be
  // doubled, and the question must not come back.
  onMeetingEvent(ctx, 'speakersChanged', 'm')
  await runJobs()
  expect([items().length, speakers(), pending()]).toEqual([1, [SAMS[1]], []])
})

test('a title or a first name is enough where only one person fits, a family name alone is not', async () => {
  const { ctx, hold, items, pending } = await scripted()
  for (const name of ['Eve Stone', '森田健一', '林 太郎'])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  // Each line is said by the user about somebody else, so the name has to be matched from the text
  // and not from the speaker.
  const likes = (name: string) => ['Me', `${name} likes tea`, ...fact(name, 'interest', 'tea')] as const
  const worksAt = { from: 'Eve Stone', to: 'Stone', type: 'works_at' }
  await hold('m', 1, ...['Ms Stone', 'Stone', '森さん', '森田さん', '林課長'].map(likes), [
    'Me',
    'Eve Stone works at Stone',
    'relations',
    worksAt,
  ])
  // The company Stone waits as a name of its own and isn't taken for Eve Stone, who shares the
  // word.
  expect(pending().map(({ relation }) => relation?.toName)).toContain('Stone')
  // "Ms Stone", 森田さん and 林課長 each fit one person and go to that contact. Stone without a title
  // stays under its bare name, and so does 森さん, because 森 is only the beginning of the family name
  // 森田.
  expect(items()).toEqual([
    'name:Stone interest tea',
    'name:森さん interest tea',
    'person:eve-stone interest tea',
    'person:林太郎 interest tea',
    'person:森田健一 interest tea',
  ])
})

test('"which one?" follows who was created, merged or deleted since it was asked', async () => {
  const { ctx, hold, pending, decide, items } = await scripted()
  const upsert = { op: 'upsertEntity', kind: 'person', name: 'Sam Cole', another: true } as const
  await ctx.identity.applyOps([upsert, upsert])
  await hold('m', 1, ['Me', 'Sam Cole likes tea', ...fact('Sam Cole', 'interest', 'tea')])
  // A third Sam Cole comes after the question was asked, and the second is merged into the first.
  // The candidates must then be the first and the third, though the question was stored with the
  // first and the second.
  await ctx.identity.applyOps([upsert])
  await merge(ctx, { intoId: 'person:sam-cole', fromId: 'person:sam-cole-2' })
  expect(pending()[0]?.candidateIds).toEqual(['person:sam-cole', 'person:sam-cole-3'])
  await deleteEntity(ctx, { entityId: 'person:sam-cole-3', scope: 'permanent', confirmName: 'Sam Cole' })
  const choose = (chosenEntityId: string) => decide('resolve_identity', { action: 'accept', chosenEntityId })
  // The deleted contact is refused, and the question stays open, since the next choice still
  // answers it.
  await expect(choose('person:sam-cole-3')).rejects.toThrow('entity-not-found')
  // The merged contact is no longer offered, but a screen opened earlier could still send its id.
  // The choice then counts for the contact it was merged into.
  await choose('person:sam-cole-2')
  expect(items()).toEqual(['person:sam-cole interest tea'])
})

// Names are matched within a kind, so the project gets an id of its own. Its alias must not land
// on the organization, and a fact about the bare name still goes to the organization.
test('a project may be named like its client, and a hidden one is shown again', async () => {
  const { ctx, hold, items } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'org', name: 'Norvale' }])
  const request = { name: 'Norvale', aliases: ['Norvale relaunch'] }
  expect(await createProject(ctx, request)).toMatchObject({ id: 'project:norvale' })
  expect(ctx.identity.store.entities['org:norvale']?.aliases).toEqual([])
  await hold('m', 1, ['Me', 'Norvale sits in Oslo', ...fact('Norvale', 'location', 'Oslo')])
  expect(items()).toEqual(['org:norvale location Oslo'])

  // This scope hides the project and keeps its id. Creating it again has to bring back that one,
  // so the list shows a single project and no project:norvale-2.
  await deleteEntity(ctx, { entityId: 'project:norvale', scope: 'remove_from_vault' })
  await createProject(ctx, { name: 'Norvale' })
  expect(projectList(ctx.readCtx()).map(({ id }) => id)).toEqual(['project:norvale'])
})

test('a promise that the user deletes takes along what waits for it, until that is undone', async () => {
  const { ctx, db, hold, pending } = await scripted()
  await hold('one', 1, ['Bo', 'I will send the signed lease', ...promise('Bo', 'Bo sends the signed lease')])
  const id = db.scalar<string>('SELECT id FROM items')!
  // The waiting change is put together by hand and points at the promise by its id, as if a second
  // meeting had reported it done.
  const change = newChange({ action: 'complete_item', summary: 'Mark done', reason: '', targetItemId: id })
  insertProposal(db, { source: 'meeting', sourceRef: 'two', title: '', changes: [change] })
  // The deletion must take the waiting change off the list, since its target is gone, and the same
  // token must bring back both.
  const token = deleteItem(ctx, id)
  expect(pending()).toEqual([])
  await undo(ctx, token)
  expect(pending()).toMatchObject([{ summary: 'Mark done', targetItemId: id }])
})

// Clearing the aliases frees the name Anna, but the id person:anna still belongs to the merged
// contact. The new contact therefore gets person:anna-2, so that old references keep leading to
// Anna Berg.
test('a name that was taken from a merged contact can be given to a new one', async () => {
  const { ctx } = await scripted()
  await ctx.identity.applyOps(
    ['Anna', 'Anna Berg'].map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  await merge(ctx, { fromId: 'person:anna', intoId: 'person:anna-berg' })
  await ctx.identity.applyOps([{ op: 'setAliases', entity: 'person:anna-berg', aliases: [] }])
  expect(await ensureEntityByName(ctx, 'Anna', 'person')).toBe('person:anna-2')
})

// The meeting names someone whom the user had hidden, and the question reads like one about a new
// person. Accepting it must show the old contact again under the same id, with a page that opens.
test('accepting a hidden contact as a new person shows them again', async () => {
  const { ctx, hold, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Bo Chen' }])
  await deleteEntity(ctx, { entityId: 'person:bo-chen', scope: 'remove_from_vault' })
  await hold('m', 1, ['Bo Chen', 'I like tea', ...fact('Bo Chen', 'interest', 'tea')])
  await decide('create_entity')
  expect(ctx.identity.store.entities['person:bo-chen']?.archived).toBeUndefined()
  expect(entityPage(ctx.readCtx(), 'person:bo-chen', [])).toBeTruthy()
})

test('a change that waits under a bare name follows the organisation that another one creates', async () => {
  const { ctx, db, hold, pending } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  // One sentence gives two relations, and Kestrel is still unknown in both of them.
  const line = 'I work at Kestrel, your client'
  await hold(
    'm',
    1,
    ['Anna Berg', line, 'relations', { from: 'Anna Berg', to: 'Kestrel', type: 'works_at' }],
    ['Anna Berg', line, 'relations', { from: 'Kestrel', to: 'self', type: 'client_of' }],
  )
  // The order matters: accepting the job creates the organization, and only then is the client
  // relation accepted, which was stored with the bare name Kestrel.
  for (const type of ['works_at', 'client_of']) {
    const { proposalId, changeId } = pending().find(({ relation }) => relation?.type === type)!
    await decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
  }
  // Sorted by type, client_of comes before works_at, so the organization is first. An unresolved
  // relation would show a bare name there.
  expect(db.column('SELECT from_id FROM relations ORDER BY type')).toEqual([
    'org:kestrel',
    'person:anna-berg',
  ])
})

// Neither the person nor the company exists beforehand, and one accepted relation has to create
// the person as a contact too. The edited case sends the relation back with a label, which must
// not lose that step.
test.each(['accept', 'edit'] as const)(
  'who works at a new company is a new contact, too: %s',
  async action => {
    const { db, hold, pending, decide } = await scripted()
    const job = { from: 'Tomas Weiss', to: 'Copper Ferry', type: 'works_at' }
    await hold('m', 1, ['Me', 'I met Tomas Weiss, he buys for Copper Ferry', 'relations', job])
    const editedRelation = { ...pending()[0]!.relation!, label: 'buys for' }
    // Spreading false adds nothing, so a plain accept goes without the edited relation.
    await decide('create_relation', { action, ...(action === 'edit' && { editedRelation }) })
    expect(db.column('SELECT from_id FROM relations')).toEqual(['person:tomas-weiss'])
    expect(db.column('SELECT id FROM entity_index')).toContain('person:tomas-weiss')
  },
)

test('a proposal names the day that a meeting had for the user', () => {
  vi.stubEnv('TZ', 'America/New_York')
  // Registered before the check, so the time zone is restored for later tests even when the check
  // fails.
  onTestFinished(() => void vi.unstubAllEnvs())
  // At 01:00 UTC on March 3 it is 20:00 on March 2 in New York, and the proposal has to give that
  // earlier day.
  expect(ProposalTexts.fromMeeting('2026-03-03T01:00:00Z', 'en')).toBe('From the meeting on 2026-03-02')
})

test('what is announced for a day holds from that day on', async () => {
  const memory = await scripted()
  const { ctx, db, clock, hold, items, pending, decide, runJobs } = memory
  await ctx.identity.applyOps(['Acme', 'Vogt'].map(name => ({ op: 'upsertEntity', kind: 'org', name })))
  // Counts days from the present moment and gives the UTC date, so the dates stay in the past or
  // future whenever the test runs.
  const day = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10)
  const works = (to: string, more = {}) =>
    ['relations', { from: 'Anna Berg', to, type: 'works_at', ...more }] as const
  const price = (value: string, more = {}) => fact('self', 'price:case', value, { kind: 'price', ...more })
  await hold(
    'one',
    day(-20),
    ['Anna Berg', 'I work at Acme', ...works('Acme')],
    ['Me', 'It costs 3.10', ...price('3.10')],
  )
  // Both changes are announced ten days ago for a day ten days ahead, so accepting them must not
  // yet end what holds today.
  const news = [
    ['Anna Berg', 'I start at Vogt next month', ...works('Vogt', { valid_from: day(10) })],
    ['Me', 'It costs 3.40 from next month', ...price('3.40', { valid_from: day(10) })],
  ] as const
  await hold('two', day(-10), ...news)
  // Accepting one change may remove or add others, so the loop takes the first one that waits
  // until none is left.
  while (pending().length > 0) await decide(pending()[0]!.action)
  const employers = () =>
    entityPage(ctx.readCtx(), 'person:anna-berg', [])?.employment.map(job => [job.orgName, job.current])
  const prices = ['person:self price:case 3.10', 'person:self price:case 3.40']
  // Until the day comes, both prices are kept side by side, Vogt is listed but not current, and
  // the card still says Acme.
  expect([items(), employers(), cardOf(ctx, 'person:anna-berg')]).toEqual([
    prices,
    [
      ['Acme', true],
      ['Vogt', false],
    ],
    { org: 'Acme' },
  ])
  // Reading the older meeting again tells the old job and price once more. That must neither
  // double them nor raise a conflict with the announced ones.
  await memory.readAgain(
    'one',
    ['Anna Berg', 'I work at Acme', ...works('Acme')],
    ['Me', 'It costs 3.10', ...price('3.10')],
  )
  expect([items(), pending()]).toEqual([prices, []])

  // Eleven days go past the start on day ten, and followDates then makes the switch: the old price
  // goes, and Vogt becomes the current job.
  clock.ms += 11 * 86_400_000
  followDates(ctx)
  expect([items(), employers()]).toEqual([
    prices.slice(1),
    [
      ['Vogt', true],
      ['Acme', false],
    ],
  ])
  // Sorted by organization, Acme comes first, so its relation has ended while the one with Vogt is
  // active.
  expect(db.column('SELECT status FROM relations ORDER BY to_id')).toEqual(['ended', 'active'])
  await runJobs()
})
