/*
 * Checks when an entity's summary goes at once, when it stays, and when a new one is written,
 * after edits, deletions, renames and failed calls of the model. All tests but one start from
 * `withSummaries`, where Ann and Bob have summaries already. They then change something, look at
 * the stored text before any job has run, let the jobs run and look again. Rows that `learnedItem`
 * and `insertNote` put in are followed by a `queueEntitySummary` by hand where a summary is to
 * take them up.
 */
import { expect, test, vi } from 'vitest'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { hash64 } from '../../../common/memory/hash64.ts'
import { learnedItem, learnedRelation, openTestMemory } from '../../../tests/support/memory.ts'
import { fact, scripted } from '../../../tests/support/scripted-extraction.ts'
import type { MemoryContext } from '../context/context.ts'
import { createItem, deleteItem, retractItem, updateItem } from '../edits/items.ts'
import { deleteRelation, endRelation } from '../edits/relations.ts'
import { undo } from '../edits/undo.ts'
import { deleteNote, submitNote } from '../notes/notes.ts'
import { noteSave, noteSuggestionDecide } from '../notes/save-note.ts'
import { replaceSuggestions } from '../notes/suggestions/stored-chips.ts'
import { entitySummaryPromptVersion } from '../prompts/entity-summary-prompt.ts'
import { nameAliasKey } from '../prompts/self-references.ts'
import { deleteEntity } from '../removal/contact-deletion.ts'
import { getNoteRow, insertNote } from '../rows/notes.ts'
import { vaultBridge } from '../service/vault-bridge.ts'
import { entityPage } from '../views/entity-page.ts'
import { ownerIdentity, queueEntitySummary } from './entity-summary.ts'
import { entitySummaryFacts } from './summary-facts.ts'

const ANN = 'person:ann'
const BOB = 'person:bob'

/**
 * The mocked model answers with the prompt that it got, so a summary's text shows which facts went
 * into it.
 */
async function withSummaries() {
  const complete = vi.fn(async ({ user }: { user: string }) => ({ text: `About ${user}` }))
  const memory = await openTestMemory({ llm: { complete: complete as never } })
  const { ctx, runJobs } = memory
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Ann' },
    { op: 'upsertEntity', kind: 'person', name: 'Bob' },
    { op: 'upsertEntity', kind: 'org', name: 'Acme' },
  ])
  learnedItem(ctx, { id: 'fact', subjectId: ANN, statement: 'Ann moves to Bergen' })
  // One item that both summaries tell: Bob is its subject and owner, Ann its counterparty, and
  // `entitySummaryFacts` looks for an entity in all three columns.
  const promise = { kind: 'commitment', subjectId: BOB, ownerId: BOB, counterpartyId: ANN } as const
  learnedItem(ctx, { id: 'promise', ...promise, statement: 'Bob sends the offer' })
  learnedRelation(ctx, { id: 'job', fromId: ANN, toId: 'org:acme', type: 'works_at' })
  insertNote(ctx.db, { id: 'note', entityId: ANN, text: 'Vegan' })
  const summary = (id = ANN) =>
    ctx.db.scalar<string>('SELECT text FROM entity_summaries WHERE entity_id = ?', id)
  for (const id of [ANN, BOB]) queueEntitySummary(ctx, id, 70)
  await runJobs()
  // Forgets the calls made for the first summaries but keeps the answer, so the tests count from
  // 0.
  complete.mockClear()
  return { ...memory, complete, summary }
}

/**
 * Takes the way of the older edit operations through the bridge, not that of the edit functions.
 */
const applyEdit = (ctx: MemoryContext, op: Parameters<MemoryContext['identity']['applyOps']>[0][number]) =>
  vaultBridge(ctx as never).applyLegacyMemoryOps(ctx.identity.store, [op], 'manual')

// Each row has words that the summary holds before the change and must lose by it. For the ended
// job only the "Now" line has to go, since a relation that is over may still be listed among the
// facts; a deleted one takes every "Acme" with it.
test.each<[string, RegExp, (ctx: MemoryContext) => unknown]>([
  ['a wrong fact', /Bergen/, ctx => retractItem(ctx, { id: 'fact', reason: 'wrong' })],
  ['a fact that is over', /Bergen/, ctx => retractItem(ctx, { id: 'fact', reason: 'outdated' })],
  ['a reworded fact', /Bergen/, ctx => updateItem(ctx, { id: 'fact', patch: { statement: 'Ann stays' } })],
  ['a fact deleted on the card', /Bergen/, ctx => applyEdit(ctx, { op: 'deleteFact', factId: 'fact' })],
  ['what somebody else promised', /offer/, ctx => deleteItem(ctx, 'promise')],
  ['a kept promise', /offer/, ctx => updateItem(ctx, { id: 'promise', patch: { status: 'completed' } })],
  ['a job that ended', /Now .*Acme/, ctx => endRelation(ctx, { id: 'job' })],
  ['a deleted job', /Acme/, ctx => deleteRelation(ctx, 'job')],
  ['a deleted note', /Vegan/, ctx => deleteNote(ctx, 'note')],
])('%s leaves the summary at once', async (_, told, change) => {
  const { ctx, summary, runJobs } = await withSummaries()
  expect(summary()).toMatch(told)
  await change(ctx)
  // No job has run yet, so the edit itself must have removed the text and queued the new one.
  expect(entityPage(ctx.readCtx(), ANN, [])).toMatchObject({ summary: null, isSummaryQueued: true })
  await runJobs()
  expect(summary()).toContain('About Ann')
  expect(summary()).not.toMatch(told)
})

test.each(['delete_ai_memories', 'permanent'] as const)(
  'what goes with a contact (%s) leaves the summaries of others, which are written anew',
  async scope => {
    const { ctx, summary, runJobs } = await withSummaries()
    // Gives Bob a fact that has nothing to do with Ann. Without it no fact would remain once the
    // promise is gone, and no new summary would be written.
    learnedItem(ctx, { subjectId: BOB, statement: 'Bob dives' })
    queueEntitySummary(ctx, BOB, 70)
    await runJobs()
    expect(summary(BOB)).toContain('offer')
    await deleteEntity(ctx, { entityId: ANN, scope, confirmName: 'Ann' })
    expect(summary(BOB)).toBeUndefined()
    await runJobs()
    // The `s` flag lets the dot cross line ends, so "offer" may stand nowhere in the text, while
    // "dives" has to.
    expect(summary(BOB)).toMatch(/^(?!.*offer).*dives/s)
  },
)

test('a project whose summary told of a deleted contact gets a new one', async () => {
  const { ctx, summary, runJobs } = await withSummaries()
  const name = 'Hanne Weisz'
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name },
    { op: 'upsertEntity', kind: 'project', name: 'Roof' },
  ])
  // Only the first statement names the contact. The second gives the new summary something to tell
  // after the deletion.
  for (const statement of [`${name} leads it`, 'It is red'])
    learnedItem(ctx, { subjectId: 'project:roof', statement })
  queueEntitySummary(ctx, 'project:roof', 70)
  await runJobs()
  expect(summary('project:roof')).toContain(name)
  await deleteEntity(ctx, { entityId: 'person:hanne-weisz', scope: 'permanent', confirmName: name })
  // `renewSummaries` queues a project only when it has a summary already, which is why one was
  // written first.
  await runJobs()
  expect(summary('project:roof')).toMatch(/^(?!.*Hanne).*red/s)
})

test('a burst of edits gives one new summary, and the old one stays while it only lacks something', async () => {
  const { ctx, summary, complete, runJobs } = await withSummaries()
  const item = { kind: 'fact', epistemic: 'fact', subjectId: ANN } as const
  // The edits come 4 s apart and each starts the wait of 10 s anew. Counted from the first edit,
  // the job would be due at 10 s, within the 12 s that the loop runs; counted from the last one,
  // at 8 s, it is due at 18 s.
  for (const statement of ['Ann sails', 'Ann reads', 'Ann cooks']) {
    await createItem(ctx, { item: { ...item, statement } })
    await runJobs(4_000)
  }
  // Nothing that the old summary was written from is gone, so it stays, although it lacks three
  // facts.
  expect([complete.mock.calls.length, summary()?.includes('Bergen')]).toEqual([0, true])
  await runJobs()
  expect([complete.mock.calls.length, summary()?.includes('Ann cooks')]).toEqual([1, true])
})

test('a note is saved at each pause in writing, and gives one new summary at its end', async () => {
  const { ctx, summary, complete, runJobs } = await withSummaries()
  // Counts only prompts with Ann's facts in them, as the model may be asked about the note for
  // other reasons too.
  const summarised = () => complete.mock.calls.filter(([{ user }]) => user.includes('Bergen')).length
  for (const markdown of ['Ann', 'Ann was', 'Ann was here']) {
    noteSave(ctx, { id: 'note', markdown })
    await runJobs(60_000)
    // The note no longer says "Vegan", yet the summary keeps it while the writing goes on: here a
    // save waits longer than the 60 s between two of them.
    expect([summarised(), summary()]).toEqual([0, expect.stringContaining('Vegan')])
  }
  await runJobs(120_000)
  expect([summarised(), summary()]).toEqual([1, expect.stringContaining('Ann was here')])

  noteSave(ctx, { id: 'note', markdown: 'Ann left' })
  const chip = { id: 'chip', kind: 'title', label: 'Ann', status: 'pending' } as never
  replaceSuggestions(ctx.db, getNoteRow(ctx.db, 'note')!, [chip])
  // Declining a suggestion must not drop the summary, even though the note's text has just changed
  // and the summary still tells the former one.
  noteSuggestionDecide(ctx, { noteId: 'note', chipId: 'chip', accept: false })
  expect(summary()).toContain('Ann was here')
})

test('what is added leaves the summary in place, also when it displaces something older', async () => {
  const { ctx, summary, runJobs } = await withSummaries()
  const item = { kind: 'fact', epistemic: 'fact', subjectId: ANN } as const
  // With the fact and the promise these make 30 items, as many as a summary takes. "Ann sails"
  // pushes one of them out, but `renewSummaries` asks again with room for 60, finds it there and
  // knows that it was displaced, not deleted.
  for (let i = 0; i < 28; i++) learnedItem(ctx, { subjectId: ANN, statement: `Ann knows trick ${i}` })
  // Four notes for three places, so the next one displaces another. Twice the room reaches all
  // five.
  for (let i = 0; i < 3; i++) insertNote(ctx.db, { entityId: ANN, text: `Note ${i}` })
  queueEntitySummary(ctx, ANN, 70)
  await runJobs()
  await createItem(ctx, { item: { ...item, statement: 'Ann sails' } })
  await submitNote(ctx, { entityId: ANN, text: 'Allergic to nuts' })
  expect(summary()).toContain('trick')
  await runJobs()
  // Items come before notes in the facts, hence this order.
  expect(summary()).toMatch(/sails.*nuts/s)
})

// The third and fourth promise have no owner, so the subject counts as the one who promised.
// Speakers are numbered from 0 in ids and from 1 in names, which makes `speaker:m:1` "Speaker 2".
// Without a counterparty the "to" part is left out.
test.each([
  ['the user to them', { subjectId: SELF_ID, ownerId: SELF_ID, counterpartyId: ANN }, 'by you to Ann'],
  ['them to the user', { subjectId: ANN, ownerId: ANN, counterpartyId: SELF_ID }, 'by Ann to you'],
  ['a speaker without a name', { subjectId: 'speaker:m:1', counterpartyId: ANN }, 'by Speaker 2 to Ann'],
  ['them to nobody', { subjectId: ANN }, 'by Ann'],
])('the model is told who promised it to whom: %s', async (_, promise, told) => {
  const { ctx } = await withSummaries()
  // The statement names neither side, so only the added details can tell the model.
  learnedItem(ctx, { kind: 'commitment', statement: '請求書を送る', ...promise })
  const facts = entitySummaryFacts(ctx.db, ANN, ctx.names(), ownerIdentity(ctx))
  expect(facts).toContain(`請求書を送る (2026-03-10, promised ${told}, commitment active)`)
})

test('a summary from before promises named anybody stays until the new one is written', async () => {
  const { ctx, summary, runJobs } = await withSummaries()
  learnedItem(ctx, { kind: 'commitment', subjectId: ANN, statement: 'Send the plan' })
  queueEntitySummary(ctx, ANN, 70)
  await runJobs()
  // Has to equal the line from `entitySummaryFacts` letter for letter. Otherwise `replace` finds
  // nothing and the stored hashes stay those of the present wording.
  const told = ['Send the plan (2026-03-10, promised by Ann, commitment active)'].map(hash64)
  const former = hash64('Send the plan (2026-03-10, commitment active)')
  ctx.db.run('UPDATE entity_summaries SET inputs_hash = replace(inputs_hash, ?, ?)', ...told, former)
  await createItem(ctx, { item: { kind: 'fact', epistemic: 'fact', subjectId: ANN, statement: 'Ann sails' } })
  // The hash of the former wording is among the known ones, because `withFormerWords` adds it for
  // each fact. So the promise doesn't count as gone.
  expect(summary()).toContain('Send the plan')
  await runJobs()
  expect(summary()).toContain('Ann sails')
})

/** As an earlier version stored it. */
function writtenEarlier(ctx: MemoryContext): void {
  const owner = ownerIdentity(ctx)
  const facts = entitySummaryFacts(ctx.db, ANN, ctx.names(), owner)
  // "Bob sends the offer (2026-03-10, promised by Bob to Ann, commitment active)" becomes "Bob
  // sends the offer (2026-03-10, commitment active)".
  const former = facts.map(fact => fact.replace(/, promised by [^,]+/, ''))
  // Must give the same text as `formerInputs`: version, names of the user and facts, joined by
  // line ends under a single hash, without the entity's own name.
  const inputs = [`esum-v${entitySummaryPromptVersion}`, nameAliasKey(owner), ...former].join('\n')
  ctx.db.run('UPDATE entity_summaries SET inputs_hash = ? WHERE entity_id = ?', hash64(inputs), ANN)
}

test('a summary of an earlier version is kept while the facts behind it are the same', async () => {
  const { ctx, summary, complete, runJobs } = await withSummaries()
  writtenEarlier(ctx)
  ctx.emitChanged([ANN])
  expect(summary()).toBeTruthy()
  queueEntitySummary(ctx, ANN, 70)
  await runJobs()
  // The job ran but returned before the call, since the former hash still matches the facts.
  expect(complete).not.toHaveBeenCalled()
  learnedItem(ctx, { subjectId: ANN, statement: 'Ann sails' })
  queueEntitySummary(ctx, ANN, 70)
  await runJobs()
  // One more fact changes the former hash as well, so now the model is asked.
  expect(complete).toHaveBeenCalledOnce()
})

test('a summary that could not be written for hours is written later', async () => {
  const { ctx, summary, complete, runJobs } = await withSummaries()
  complete.mockRejectedValue(new Error('offline'))
  deleteItem(ctx, 'fact')
  // Long enough for the job to give up. A failed job no longer counts as queued, and
  // `queueFailedSummaries` exists to queue such entities again.
  for (let hour = 0; hour < 8; hour++) await runJobs(3_600_000)
  complete.mockResolvedValue({ text: 'Ann works at Acme.' })
  for (let hour = 0; hour < 2; hour++) await runJobs(3_600_000)
  expect(summary()).toBe('Ann works at Acme.')
})

test('what was deleted from a note leaves the summary while the model is away, too', async () => {
  const { ctx, summary, complete, runJobs } = await withSummaries()
  complete.mockRejectedValue(new Error('offline'))
  learnedItem(ctx, { subjectId: ANN, statement: 'Ann sails' })
  queueEntitySummary(ctx, ANN, 70)
  await runJobs()
  // This run failed as well, but the new fact only adds to what the summary tells, so the old text
  // stays.
  expect(summary()).toContain('Vegan')
  noteSave(ctx, { id: 'note', markdown: 'Tall' })
  await runJobs(180_000)
  // `runEntitySummary` drops a summary that has lost one of its inputs before it calls the model,
  // so the failing call can't keep the old words alive.
  expect(summary()).toBeUndefined()
})

test('the model is told by which names the facts call somebody', async () => {
  const { ctx, summary, runJobs } = await withSummaries()
  await ctx.identity.applyOps([{ op: 'renameEntity', entity: ANN, name: 'Hanna Lund' }])
  queueEntitySummary(ctx, ANN, 70)
  await runJobs()
  // The id and the statement "Ann moves to Bergen" keep the old name. Without the alias the model
  // couldn't tell that they mean Hanna Lund.
  expect(summary()).toMatch(/Hanna Lund \(also called Ann\).*Ann moves/s)
})

test('without any fact there is no summary, and an undo brings it back', async () => {
  const { ctx, summary, runJobs } = await withSummaries()
  // The promise is all that is known of Bob, so his summary goes and no new one is written.
  const { undoToken } = deleteItem(ctx, 'promise')
  await runJobs()
  expect(summary(BOB)).toBeUndefined()
  await undo(ctx, { undoToken })
  await runJobs()
  expect(summary(BOB)).toContain('offer')
  // Goes past the edit functions, so nothing has dropped the summary when the job starts. The job
  // itself has to do it when it finds no facts.
  ctx.db.run('DELETE FROM items')
  queueEntitySummary(ctx, BOB, 70)
  await runJobs()
  expect(summary(BOB)).toBeUndefined()
})

test('what a corrected line no longer tells leaves the summary, whoever else it is about now', async () => {
  const { db, hold, readAgain, replies, runJobs } = await scripted()
  const summaries = () => db.column('SELECT text FROM entity_summaries')
  // Summaries are asked for under this task name, so this fixed text becomes the summary, whatever
  // the facts are.
  replies.set('consolidation', 'Bo dives.')
  await hold('m', 1, ['Bo Chen', 'I dive', ...fact('Bo Chen', 'interest', 'diving')])
  await runJobs(601_000)
  expect(summaries()).toEqual(['Bo dives.'])
  // The same line now reads differently and yields no fact, so the summary has nothing left to
  // rest on.
  await readAgain('m', ['Bo Chen', 'I arrive'])
  expect(summaries()).toEqual([])
})

function rename(ctx: MemoryContext, entity: string, name: string): void {
  const { store } = ctx.identity
  // Copies the entities instead of changing them, because `identityChanged` compares the names in
  // the old store with those in the new one. The entity has to exist.
  const entities = { ...store.entities, [entity]: { ...store.entities[entity]!, name } }
  const op = { op: 'renameEntity', entity, name } as const
  vaultBridge(ctx as never).identityChanged({ ...store, entities }, [op])
}

test('a summary of an earlier version goes when its contact gets another name', async () => {
  const { ctx, summary } = await withSummaries()
  // The line about the job names Ann, so a rename would change the facts by itself. Without it the
  // former hash would still match under the new name, and only `outdateSummary` makes the summary
  // go. It has to be deleted before `writtenEarlier` takes the hash.
  ctx.db.run('DELETE FROM relations')
  writtenEarlier(ctx)
  rename(ctx, ANN, 'Hanna')
  expect(summary()).toBeUndefined()
})

test('a new name of a contact reaches every summary that speaks of them', async () => {
  const { ctx, summary, runJobs } = await withSummaries()
  // Acme has no summary of its own here. Ann's is found because its text contains the old name.
  rename(ctx, 'org:acme', 'Brix')
  expect(summary()).toBeUndefined()
  await runJobs()
  expect(summary()).toMatch(/Brix/)
  expect(summary()).not.toMatch(/Acme/)
})
