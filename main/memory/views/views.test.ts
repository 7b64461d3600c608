/*
 * Checks what the contact list, entity pages, timeline, project views and hub return for known
 * records. Every test but one builds its own copy of the small world made by world(), adds items,
 * relations, proposals or audit rows to it, and then reads the views through a newly taken read
 * context. Dates are counted from TEST_NOW, so the results don't depend on the day the tests run.
 * Most comparisons name only the fields that matter and ignore the others.
 */
import { expect, test } from 'vitest'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import type { ItemKind } from '../../../common/memory/records.ts'
import type { EntityFilter } from '../../../common/memory/views.ts'
import { learnedItem, learnedRelation, openTestMemory, TEST_NOW } from '../../../tests/support/memory.ts'
import { fact, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import { addDays, dayOf } from '../db/times.ts'
import { createItem, deleteItem, retractItem, updateItem } from '../edits/items.ts'
import { createProject, setMeetingProject } from '../edits/projects.ts'
import { undo } from '../edits/undo.ts'
import { decideProposal } from '../review/proposals.ts'
import { insertAudit } from '../rows/audit.ts'
import { insertProposal } from '../rows/proposals.ts'
import { entityList } from './contact-list.ts'
import { entityPage } from './entity-page.ts'
import { hubBlocks } from './hub.ts'
import { buildProjectDetail } from './project-page.ts'
import { meetingProjects, projectItems, projectList } from './projects.ts'
import { buildEntityTimeline } from './timeline.ts'
import { pendingProposalsOf } from './waiting-proposals.ts'

/**
 * The tests rely on ids made of the kind and the lower-case name: Ann is person:ann, and the
 * project entered as ' Harbour ' is project:harbour.
 */
const [ANN, BOB, SELF, HARBOUR] = ['person:ann', 'person:bob', 'person:self', 'project:harbour']
const daysAgo = (days: number) => addDays(TEST_NOW, -days)

/** Ann and Bob met about Harbour long ago; Ann came again last week. */
async function world() {
  const memory = await openTestMemory()
  const { ctx } = memory
  // The names go in out of alphabetical order, so the sorted lists expected below can't come from
  // the order of insertion. Zoe's alias and the archived Cy are there for the filters of the
  // contact list.
  await ctx.identity.applyOps([
    ...['Zoe', 'Bob', 'Ann', 'Cy'].map(name => ({ op: 'upsertEntity', kind: 'person', name }) as const),
    { op: 'setAliases', entity: 'Zoe', aliases: ['Captain'] },
    { op: 'setEntityArchived', entity: 'Cy', archived: true },
    { op: 'upsertEntity', kind: 'org', name: 'Acme' },
    { op: 'upsertEntity', kind: 'tool', name: 'Drill' },
  ])
  // The speakers of the lines count as attending: Ann and Bob are at the first meeting, only Ann
  // at the second. Bob was therefore last met 200 days ago and Ann 7 days ago, which several tests
  // use to tell recent people from past ones.
  memory.saveMeeting({
    id: 'first',
    date: daysAgo(200),
    lines: [
      ['Ann', 'Hello.'],
      ['Bob', 'Hello.'],
    ],
  })
  memory.saveMeeting({ id: 'second', date: daysAgo(7), lines: [['Ann', 'Hello again.']] })
  await memory.runJobs()
  await createProject(ctx, { name: ' Harbour ', objective: 'Open by June' })
  for (const meetingId of ['first', 'second'])
    setMeetingProject(ctx, { meetingId, projectId: HARBOUR, linked: true })
  // The shared employer gives Ann and Zoe a connection although they never met, and the start date
  // puts a relation_start event at the far end of Ann's timeline.
  for (const fromId of [ANN, 'person:zoe'])
    learnedRelation(ctx, { fromId, toId: 'org:acme', type: 'works_at', role: 'CFO', validFrom: '2020-01' })
  return memory
}

test('the contact list shows who was met last first, and finds by alias and by memory', async () => {
  const { ctx } = await world()
  learnedItem(ctx, { subjectId: BOB, statement: 'Owns 50% of a boat' })
  const names = async (filter: EntityFilter) =>
    (await entityList(ctx.readCtx(), filter)).map(({ name }) => name)
  // Ann was met 7 days ago and Bob 200 days ago; the others were never met and follow by name. Cy
  // is left out as archived, and the user's own entry is left out unless asked for.
  expect(await names({})).toEqual(['Ann', 'Bob', 'Acme', 'Drill', 'Harbour', 'Zoe'])
  expect(await names({ kind: 'person', includeArchived: true })).toEqual(['Ann', 'Bob', 'Cy', 'Zoe'])
  // The query is trimmed and ignores case, and it matches the start of the alias Captain.
  expect(await names({ query: ' CAPT' })).toEqual(['Zoe'])
  // The percent sign has to be taken literally. As an SQL wildcard it would match everyone, not
  // just Bob with his 50% of a boat.
  expect(await names({ query: '%' })).toEqual(['Bob'])
  // A limit of 0 is raised to 1 and doesn't return an empty list.
  expect(await names({ limit: 0 })).toEqual(['Ann'])
})

test('a contact’s row and page', async () => {
  const { ctx, db } = await world()
  // friend_of is learned twice, yet the summary below names Friend only once.
  for (const type of ['client_of', 'friend_of', 'friend_of'] as const)
    learnedRelation(ctx, { fromId: ANN, toId: SELF, type, sticky: type === 'client_of' })
  learnedItem(ctx, { id: 'open', kind: 'commitment', subjectId: ANN, ownerId: ANN, statement: 'a' })
  // Ann is only the counterparty here, but the promise still counts among her open commitments,
  // which makes two. Its due date has passed, so it comes before the undated one on her page.
  learnedItem(ctx, {
    id: 'late',
    kind: 'commitment',
    subjectId: SELF,
    counterpartyId: ANN,
    statement: 'b',
    dueDate: '2026-01',
    observedAt: daysAgo(90),
  })
  // The id person:anna begins with Ann's own id. Matching without the closing quote would count
  // two proposals for Ann, not one.
  for (const subjectId of [ANN, 'person:anna'])
    insertProposal(db, {
      source: 'meeting',
      sourceRef: '',
      title: subjectId,
      changes: [{ item: { subjectId } }] as ProposalChange[],
    })
  expect((await entityList(ctx.readCtx(), {}))[0]).toMatchObject({
    relationSummary: 'Client · Friend',
    meetingCount: 2,
    lastMeetingAt: daysAgo(7),
    openCommitments: 2,
    pendingProposals: 1,
  })
  expect(entityPage(ctx.readCtx(), ANN, [])).toMatchObject({
    employment: [{ orgName: 'Acme', role: 'CFO', current: true }],
    commitments: [{ id: 'late', commitmentState: 'overdue' }, { id: 'open' }],
    projects: [{ id: HARBOUR, lastActivityAt: daysAgo(7) }],
    meetings: [{ meetingId: 'second', attended: true, projectIds: [HARBOUR] }, { meetingId: 'first' }],
    related: [
      { id: BOB, reason: 'Worked together on Harbour' },
      { name: 'Zoe', reason: 'Both at Acme' },
    ],
    pendingProposals: [{ title: ANN }],
  })
  // An id that nobody has gives null, not an empty page.
  expect(entityPage(ctx.readCtx(), 'person:nobody', [])).toBeNull()
})

test('the timeline leaves out what was wrong, and keeps what is over', async () => {
  const { ctx } = await world()
  // Both items are retracted, but only the wrong one may vanish. The timeline query drops the
  // status 'retracted', so an outdated item has to end up with a different status.
  for (const reason of ['wrong', 'outdated'] as const) {
    const { id } = learnedItem(ctx, { subjectId: BOB, statement: reason }, 'first')
    retractItem(ctx, { id, reason })
  }
  const { events } = buildEntityTimeline(ctx.readCtx(), { entityId: BOB })
  expect(events.flatMap(({ kind, title }) => (kind === 'item' ? title : []))).toEqual(['outdated'])
})

test('the timeline places an item where it was first said, and comes in pages', async () => {
  const { ctx } = await world()
  // The later meeting is named first, so the item's place must come from the earliest meeting date
  // and not from the order in which evidence was added.
  learnedItem(
    ctx,
    { kind: 'commitment', subjectId: ANN, statement: 'Send it', dueDate: '2026-04-01' },
    'second',
    'first',
  )
  const page = (cursor: string) => buildEntityTimeline(ctx.readCtx(), { entityId: ANN, cursor, limit: 3 })
  // A cursor that isn't a number starts at the first event. Ann has five events here, so a page of
  // three leaves two and a next cursor of '3'.
  expect(page('nonsense')).toMatchObject({
    events: [{ kind: 'commitment_due', detail: 'open' }, { meetingId: 'second' }, { meetingId: 'first' }],
    nextCursor: '3',
  })
  // The first meeting and the item share a date, and the meeting stands before the item because
  // meetings are gathered first and the sort is stable. The page would end at 6, past the five
  // events, so there is no next cursor.
  expect(page('3')).toMatchObject({
    events: [
      { kind: 'item', at: daysAgo(200), evidence: { meetingId: 'first' } },
      { kind: 'relation_start', detail: 'CFO' },
    ],
    nextCursor: null,
  })
})

test('a project has the items of its own meetings, and the people who still come', async () => {
  const { ctx, db } = await world()
  const other = await createProject(ctx, { name: 'Other', orgIds: ['org:acme'] })
  expect(other.orgNames).toEqual(['Acme'])
  // The first meeting now belongs to two projects. What was decided there can't be assigned to one
  // of them, so Harbour is expected to list only the decision of the second meeting.
  setMeetingProject(ctx, { meetingId: 'first', projectId: other.id, linked: true })
  // Turning down a link must not leave an entry: the second meeting is expected to name Harbour
  // alone.
  setMeetingProject(ctx, { meetingId: 'second', projectId: other.id, linked: false })
  for (const meetingId of ['first', 'second'])
    learnedItem(ctx, { kind: 'decision', subjectId: SELF, statement: meetingId }, meetingId)
  // The learned status shows in the project list as 'on hold', while the meeting's link to the
  // project still says 'active'.
  learnedItem(ctx, { kind: 'status', subjectId: HARBOUR, statement: 'It is on hold', objectText: 'on hold' })
  expect(meetingProjects(db, 'second')).toEqual([
    { projectId: HARBOUR, name: 'Harbour', status: 'active', score: 1, origin: 'user' },
  ])
  expect(projectList(ctx.readCtx())).toMatchObject([
    { id: HARBOUR, status: 'on hold', peopleCount: 2, meetingCount: 2 },
    { id: other.id },
  ])
  // Both people count as part of the project, but Bob's only meeting was 200 days ago, so he is no
  // longer active.
  expect(buildProjectDetail(ctx.readCtx(), HARBOUR)).toMatchObject({
    objectives: [{ statement: 'Open by June' }],
    decisions: [{ statement: 'second' }],
    people: [
      { name: 'Ann', orgName: 'Acme', active: true },
      { name: 'Bob', active: false },
    ],
    orgs: [{ name: 'Acme' }],
  })
  // Ann exists but isn't a project, so there is no project page for her.
  expect(buildProjectDetail(ctx.readCtx(), ANN)).toBeNull()
})

test('a meeting that only spoke of a project keeps everything else that was said there', async () => {
  const { ctx, hold, pending, decide } = await scripted()
  const told = fact('Petter', 'plan', 'stops because of his back')
  // The price names its project explicitly, whereas the remark about Petter names none. That
  // difference decides what the project gets below.
  const price = (project: string): Said => [
    'Me',
    `${project} costs 900`,
    ...fact(project, 'price:case', '900', { kind: 'price', project }),
  ]
  await hold('before', 1, ['Me', 'Petter stops because of his back', ...told], price('Pilot 27'))
  // The pending list is read again after each decision, and the loop ends only when it is empty. A
  // decision that settled nothing would keep it running for good.
  while (pending().length) await decide(pending()[0]!.action)
  await hold('after', 2, ['Me', 'Petter stops because of his back', ...told], price('Pilot 27'))
  while (pending().length) await decide(pending()[0]!.action)
  const [project] = projectList(ctx.readCtx())
  const statements = () => projectItems(ctx.db, project!.id).map(item => item.object_text)
  // Both meetings count for the project, but only the price belongs to it; Petter's back was
  // merely mentioned in the same meeting.
  expect([project?.meetingCount, statements()]).toEqual([2, ['900']])
  // Once the user links the meeting, it becomes the project's own, and the other things said there
  // belong to the project too.
  setMeetingProject(ctx, { meetingId: 'before', projectId: project!.id, linked: true })
  expect(statements()).toContain('stops because of his back')
})

test('the hub leads with what was brought up again after it was due', async () => {
  const { ctx, db } = await world()
  // Each meeting id passed at the end becomes a source of the promise, so the last one tells when
  // it was most recently brought up.
  const promise = (id: string, dueDate: string, ...meetings: string[]) =>
    learnedItem(ctx, { id, kind: 'commitment', subjectId: SELF, statement: id, dueDate }, ...meetings)
  promise('open', '2027-01')
  promise('overdue', dayOf(daysAgo(100)), 'first')
  // This was due 10 days ago and came up again 7 days ago, after its due date. The promise that is
  // 100 days late was last mentioned 200 days ago, so it comes second despite being later.
  promise('chased', dayOf(daysAgo(10)), 'first', 'second')
  promise('delivered', '2020-01')
  // A proposal to complete the promise is still waiting. That is enough to take it off the hub's
  // commitments, which count three of the four.
  const changes = [{ action: 'complete_item', targetItemId: 'delivered' }] as ProposalChange[]
  insertProposal(db, { source: 'meeting', sourceRef: '', title: '', changes })
  await createItem(ctx, {
    item: { kind: 'decision', epistemic: 'fact', subjectId: HARBOUR, statement: 'Go ahead' },
  })
  const hub = hubBlocks(ctx.readCtx())
  expect(hub).toMatchObject({
    awaitingConfirmation: { total: 1 },
    commitments: { total: 3, top: [{ id: 'chased' }, { id: 'overdue' }, { id: 'open' }] },
    recentPeople: [{ id: ANN }],
    activeProjects: [{ id: HARBOUR }],
  })
  expect(hub.recentProjectChanges[0]).toMatchObject({ summary: 'Go ahead', undoToken: expect.any(String) })
})

test('what is due today is shown among hundreds that were due in summer, are due next year or have no date', async () => {
  const { ctx } = await world()
  const dates = [daysAgo(250), addDays(TEST_NOW, 300), null]
  // The loop makes 300 promises due 250 days ago, 300 due in 300 days and 300 without a date.
  // Those due next year were observed yesterday and the others 260 days ago.
  for (let i = 0; i < 900; i++) {
    const dueDate = dates[i % 3] && dayOf(dates[i % 3]!)
    const observedAt = daysAgo(i % 3 === 1 ? 1 : 260)
    learnedItem(ctx, { kind: 'commitment', subjectId: SELF, statement: `Other ${i}`, dueDate, observedAt })
  }
  // These two were observed before all the others, 270 days ago, and are neither the longest
  // overdue nor the furthest ahead. Picking by newest observation or by oldest due date alone
  // would lose them among the 900.
  for (const [statement, due] of [['Yesterday', daysAgo(1)] as const, ['Today', TEST_NOW] as const])
    learnedItem(ctx, {
      kind: 'commitment',
      subjectId: SELF,
      statement,
      dueDate: dayOf(due),
      observedAt: daysAgo(270),
    })
  const shown = (items: Array<{ statement: string }>) =>
    items.map(({ statement }) => statement).filter(statement => !statement.startsWith('Other'))
  expect(shown(hubBlocks(ctx.readCtx()).commitments.top)).toEqual(['Yesterday', 'Today'])
  expect(shown(entityPage(ctx.readCtx(), SELF, [])!.commitments)).toEqual(['Yesterday', 'Today'])
})

// Numbers are days since the due date, so 0 is today and -1 tomorrow, and both of those still
// count as open. In the first row four promises are a day late, yet today's keeps one of the three
// places. In the second, the two late ones get only one place between them.
test.each([
  [
    [1, 1, 1, 1, 0],
    ['overdue', 'overdue', 'open'],
  ],
  [
    [40, 30, 0, 0, -1],
    ['overdue', 'open', 'open'],
  ],
])('of promises due %j days ago the hub, which has room for three, shows %j', async (days, states) => {
  const { ctx } = await world()
  const promised = { kind: 'commitment', subjectId: SELF, statement: 'Call', observedAt: daysAgo(9) } as const
  for (const ago of days) learnedItem(ctx, { ...promised, dueDate: dayOf(daysAgo(ago)) })
  const shown = hubBlocks(ctx.readCtx()).commitments.top.slice(0, 3)
  expect(shown.map(({ commitmentState }) => commitmentState)).toEqual(states)
})

test('a project with hundreds of dated promises keeps its decisions, questions and prices', async () => {
  const { ctx } = await world()
  // The subject is the user, so these items reach Harbour only through contextProjectId.
  const learn = (kind: ItemKind, statement: string, dueDate?: string) =>
    learnedItem(ctx, { kind, subjectId: SELF, contextProjectId: HARBOUR, statement, dueDate })
  for (const kind of ['decision', 'open_question', 'price'] as const) learn(kind, kind)
  // The 300 promises are learned last and all have dates. If all kinds shared one limit, they
  // could push out the single decision, question and price.
  for (let i = 0; i < 300; i++) learn('commitment', `Report ${i}`, '2026-04-01')
  const project = buildProjectDetail(ctx.readCtx(), HARBOUR)!
  expect([project.decisions, project.openQuestions, project.prices].map(({ length }) => length)).toEqual([
    1, 1, 1,
  ])
  // The list counts all 300 open commitments, however many the project page shows.
  expect(projectList(ctx.readCtx())).toMatchObject([{ openQuestions: 1, openCommitments: 300 }])
})

test('a promise stands on the page that the hub opens, however old and whoever made it', async () => {
  const { ctx } = await world()
  const promise = (id: string, subjectId: string, more: object) =>
    learnedItem(ctx, { id, kind: 'commitment', subjectId, counterpartyId: SELF, statement: id, ...more })
  promise('old', ANN, { ownerId: ANN, dueDate: '2024-01-05', observedAt: daysAgo(900) })
  // This subject has no page of its own, so the hub has to send the reader to the user's page.
  promise('stranger', 'ambiguous:kim', { dueDate: '2024-01-06' })
  // Seventy completed promises compete for room on Ann's page. They don't belong in the hub, and
  // they must not push the old open one off the page it links to.
  for (let i = 0; i < 70; i++) promise(`kept ${i}`, ANN, { status: 'completed' })
  const { top } = hubBlocks(ctx.readCtx()).commitments
  expect(top.map(({ id, pageId }) => [id, pageId])).toEqual([
    ['old', ANN],
    ['stranger', SELF],
  ])
  // Whatever page the hub names for a promise must really list that promise.
  for (const { id, pageId } of top)
    expect(entityPage(ctx.readCtx(), pageId, [])?.commitments.map(each => each.id)).toContain(id)
})

test('what waits and what was read name the meeting by its present title', async () => {
  const { ctx, db } = await world()
  const link = {
    action: 'link_meeting_project',
    meetingId: 'second',
    projectId: HARBOUR,
    decision: 'pending',
  }
  // The stored texts name the meeting by earlier titles, once in English and once in Japanese
  // quotation marks. Each must keep its own wording and marks when the title is replaced.
  for (const [title, summary] of [
    ['Updates from Hello Jonas', 'Link "Hello Jonas" to Harbour'],
    ['「こんにちは」からの更新', '「こんにちは」をHarbourに紐付け'],
  ] as const)
    insertProposal(db, {
      source: 'meeting',
      sourceRef: 'second',
      title,
      changes: [{ ...link, changeId: title, summary } as ProposalChange],
    })
  const read = { actor: 'extraction', op: 'extract_meeting', targetType: 'meeting_link' }
  // The old title contains a colon itself. Cutting at the first colon would leave 'Jonas' behind
  // in the summary.
  insertAudit(db, { ...read, targetId: 'second', summary: 'Read Hello: Jonas: 2 memories, 0 for review' })
  // Plain SQL changes only the meeting row. The proposals and the audit entry keep their old text,
  // so the new title can only come from the views as they read.
  db.run(`UPDATE meetings SET title = 'The pier' WHERE id = 'second'`)
  const { awaitingConfirmation, recentProjectChanges } = hubBlocks(ctx.readCtx())
  const titles = ['Updates from The pier', '「The pier」からの更新']
  expect(awaitingConfirmation.top.map(({ title }) => title).sort()).toEqual(titles)
  const shown = pendingProposalsOf(ctx.readCtx(), HARBOUR)
  expect(shown.map(({ title, changes }) => [title, changes[0]?.summary]).sort()).toEqual([
    [titles[0], 'Link "The pier" to Harbour'],
    [titles[1], '「The pier」をHarbourに紐付け'],
  ])
  expect(recentProjectChanges.map(({ summary }) => summary)).toContain(
    'Read The pier: 2 memories, 0 for review',
  )
})

test('recent changes say what was done, and offer to take back a deletion too', async () => {
  const { ctx, db } = await world()
  const item = { kind: 'commitment', epistemic: 'fact', subjectId: HARBOUR, statement: 'Send it' } as const
  const { id } = await createItem(ctx, { item })
  // Compares the hub with the project page on each call, so the two must agree at every stage. The
  // operations are sorted by name, so their order says nothing about time.
  const changes = () => {
    const hub = hubBlocks(ctx.readCtx()).recentProjectChanges.filter(({ targetId }) => targetId === id)
    const page = buildProjectDetail(ctx.readCtx(), HARBOUR)!.recentChanges
    expect(page.filter(({ targetId }) => targetId === id)).toEqual(hub)
    return hub.map(({ op }) => op).sort()
  }
  updateItem(ctx, { id, patch: { status: 'completed' } })
  expect(changes()).toEqual(['complete_item', 'create_item'])
  // While the item is deleted, its creation and completion disappear from the list and only the
  // deletion remains. Undoing it brings both back and removes the deletion itself.
  const deletion = deleteItem(ctx, id)
  expect(changes()).toEqual(['delete_item'])
  await undo(ctx, deletion)
  expect(changes()).toEqual(['complete_item', 'create_item'])

  const read = { actor: 'extraction', op: 'extract_meeting', targetType: 'meeting_link', now: TEST_NOW }
  // Only the second meeting is linked to a project, so the other reading must not appear among the
  // project changes.
  for (const targetId of ['second', 'of no project'])
    insertAudit(db, { ...read, targetId, summary: 'Read it: 2 memories, 0 for review' })
  const hub = hubBlocks(ctx.readCtx()).recentProjectChanges.filter(({ op }) => op === read.op)
  expect(hub.map(({ targetId }) => targetId)).toEqual(['second'])
})

test('a proposal waits on the page that the hub leads to until its last change is decided', async () => {
  const { ctx, db } = await world()
  // Both changes create people who have no id yet. No existing entity is mentioned, so the
  // proposal falls back to the user's own page.
  const changes = ['Dana', 'Eli'].map(
    (name): ProposalChange => ({
      changeId: name,
      action: 'create_entity',
      entity: { kind: 'person', name },
      summary: name,
      reason: '',
      consequential: false,
      ambiguous: false,
      evidence: [],
      decision: 'pending',
    }),
  )
  insertProposal(db, { source: 'meeting', sourceRef: 'first', title: 'New people', changes })
  const waiting = () => hubBlocks(ctx.readCtx()).awaitingConfirmation
  const proposalId = waiting().top[0]!.id
  // Accepting Dana leaves Eli undecided, so the whole proposal goes on waiting in the hub, on the
  // page and in the contact list's count.
  await decideProposal(ctx, { proposalId, decisions: [{ changeId: 'Dana', action: 'accept' }] })
  expect(waiting()).toMatchObject({ total: 1, top: [{ entityId: SELF }] })
  expect(entityPage(ctx.readCtx(), SELF, [])?.pendingProposals).toMatchObject([{ id: proposalId }])
  const people = await entityList(ctx.readCtx(), { includeSelf: true })
  expect(people.find(({ id }) => id === SELF)).toMatchObject({ pendingProposals: 1 })
  // A rejection counts as a decision too, and as this was the last open change, nothing waits any
  // more.
  await decideProposal(ctx, { proposalId, decisions: [{ changeId: 'Eli', action: 'reject' }] })
  expect(waiting()).toEqual({ total: 0, top: [] })
})
