/*
 * Tests that what the user removed or rejected is not learned again from the same words. The usual
 * course is to hold a meeting with a scripted reply, remove what came of it, read the line again
 * with a reply that words it differently, and compare known() with what should be left. known()
 * joins items, active relations and the summaries of proposals, so an empty list means that
 * nothing came back, neither stored nor as a question. The rewording matters because an equal
 * statement could be caught by its text alone, while here often only the quoted line is the same.
 */
import { expect, test } from 'vitest'
import { fact, promise, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import { merge, unmerge } from '../contacts/merge.ts'
import type { MemoryContext } from '../context/context.ts'
import { deleteItem, retractItem } from '../edits/items.ts'
import { deleteRelation } from '../edits/relations.ts'
import { undo } from '../edits/undo.ts'
import { submitNote } from '../notes/notes.ts'
import { deleteEntity } from '../removal/contact-deletion.ts'
import { insertRow } from '../rows/write-row.ts'
import { runExtract } from './extract-meeting.ts'

const ANNA = 'person:anna-berg'

async function remember() {
  const memory = await scripted()
  const { ctx, db, items, summaries } = memory
  // The contacts have to exist before the first reading, so that the names in the scripted replies
  // lead to ids such as person:anna-berg.
  await ctx.identity.applyOps([
    { op: 'upsertEntity', kind: 'person', name: 'Anna Berg' },
    { op: 'upsertEntity', kind: 'person', name: 'Ben Lee' },
    { op: 'upsertEntity', kind: 'org', name: 'Brightwater Foods' },
  ])
  const relations = () =>
    db.column(
      `SELECT from_id || ' ' || type || ' ' || to_id FROM relations WHERE status = 'active' ORDER BY 1`,
    )
  return { ...memory, relations, known: () => [...items(), ...relations(), ...summaries()] }
}

/**
 * The pair holds the list of the reply that the entry goes into, such as relations or people, and
 * the entry itself.
 */
const says = (line: string, entry: readonly [string, object]): Said =>
  ['Anna Berg', line, ...entry] as unknown as Said
const worksAt = (more = {}) =>
  ['relations', { from: 'Anna Berg', to: 'Brightwater Foods', type: 'works_at', ...more }] as const

/** A meeting of one line by Anna Berg, and the readings of it. */
async function readingOneLine(line: string) {
  // The meeting is first held without entries, so that the line exists before read() scripts a
  // reply for it. read() then runs the extraction directly and not through the job queue. Its
  // entries all quote the whole line, which lets a test remove one of several things that rest on
  // the same words.
  const memory = await remember()
  const { ctx, db, replies, hold } = memory
  await hold('m', 1, ['Anna Berg', line])
  const evidence = [{ u: 1, quote: line }]
  return {
    ...memory,
    // Finds a row whatever its status, so undefined means that no item with exactly this text is
    // left.
    idOfItem: (object: string) => db.scalar<string>('SELECT id FROM items WHERE object_text = ?', object),
    read(...entries: Array<readonly [string, object]>) {
      const items = entries.map(([, entry]) => ({ ...entry, evidence }))
      replies.set('m', JSON.stringify({ items }))
      return runExtract(ctx, 'm')
    },
  }
}

const MOVED = 'I live in Oslo now'
const OWED = 'I will send you the signed contract'
const HIRED = 'I work at Brightwater Foods now'

/**
 * Both ways of taking an item away have to close its line alike.
 */
const removals = {
  deleted: (ctx: MemoryContext, id: string) => void deleteItem(ctx, id),
  'called wrong': (ctx: MemoryContext, id: string) => void retractItem(ctx, { id, reason: 'wrong' }),
}

// The second entry of each case tells the same thing under another predicate, in other words or as
// another type. A role, for example, comes back as a relation that carries a role.
test.each([
  ['a fact', MOVED, fact('Anna Berg', 'location', 'Oslo'), fact('Anna Berg', 'residence', 'Norway')],
  [
    'a promise',
    OWED,
    promise('Anna Berg', 'Anna Berg will send the contract', { object: 'the contract' }),
    fact('Anna Berg', 'next_step', 'mails the paper with both names under it'),
  ],
  ['an employer', HIRED, fact('Anna Berg', 'employer', 'Brightwater Foods'), worksAt()],
  ['a role', HIRED, fact('Anna Berg', 'role', 'buyer'), worksAt({ role: 'purchasing' })],
])('%s that is removed stays away, whatever the model makes of its line', async (_, line, first, second) => {
  for (const remove of Object.values(removals)) {
    // Each way of removal gets a memory of its own, or the line closed by the first would hide a
    // failure of the second.
    const { ctx, db, hold, readAgain, known } = await remember()
    await hold('m', 1, says(line, first))
    remove(ctx, db.scalar<string>(`SELECT id FROM items`)!)
    await readAgain('m', says(line, second))
    expect(known()).toEqual([])
  }
})

test('a relation that is deleted comes back neither as another one nor as a fact', async () => {
  const { ctx, db, hold, readAgain, known } = await remember()
  await hold('m', 1, says(HIRED, worksAt()))
  await deleteRelation(ctx, db.scalar<string>('SELECT id FROM relations')!)
  // The employment comes back as a fact with a shortened name, as a relation with its ends
  // swapped, and as one of another type. All three run on the same memory, so a refused reading
  // must not open the line for the next one.
  for (const entry of [
    fact('Anna Berg', 'employer', 'Brightwater'),
    ['relations', { from: 'Brightwater Foods', to: 'Anna Berg', type: 'member_of' }] as const,
    ['relations', { from: 'Anna Berg', to: 'Brightwater Foods', type: 'partner_of' }] as const,
  ]) {
    await readAgain('m', says(HIRED, entry))
    expect(known()).toEqual([])
  }
})

// Four things rest on one line here: a place, a role, a price and an employer. Only the place is
// deleted, and the second reading words it anew while it repeats the others.
test('what else the line says stays, whether it is stored or waits', async () => {
  const { ctx, db, replies, hold, known } = await remember()
  const line = 'I live in Oslo, buy for Brightwater Foods and now charge 900 a day'
  const evidence = [{ u: 1, quote: line }]
  const read = (location: string, role: string) => {
    // "location: Oslo" is split into the predicate and the value, so one argument can change both.
    const items = [
      fact('Anna Berg', ...(location.split(': ') as [string, string])),
      fact('Anna Berg', 'role', role),
      fact('Anna Berg', 'price:day', '900', { kind: 'price' }),
    ].map(([, entry]) => ({ ...entry, evidence }))
    replies.set('m', JSON.stringify({ items, relations: [{ ...worksAt()[1], evidence }] }))
    return runExtract(ctx, 'm')
  }
  // This role is known first, so the "buyer" of the later meeting meets a value that is already
  // there.
  await hold('before', 1, says('My role is analyst, at 800', fact('Anna Berg', 'role', 'analyst')))
  await hold('m', 2, ['Anna Berg', line])
  await read('location: Oslo', 'buyer')
  const all = known()
  deleteItem(ctx, db.scalar<string>(`SELECT id FROM items WHERE object_text = 'Oslo'`)!)
  await read('residence: the capital of Norway', 'buyer')
  // The list from before the deletion, less what mentions Oslo, has to match in full, so nothing
  // may be lost, added or reordered.
  expect(known()).toEqual(all.filter(text => !text.includes('Oslo')))
})

test('what else the line says also stays when the model words all of it anew', async () => {
  const { ctx, idOfItem, read, known } = await readingOneLine('I live in Oslo and play chess')
  await read(fact('Anna Berg', 'location', 'Oslo'), fact('Anna Berg', 'interest', 'chess'))
  deleteItem(ctx, idOfItem('Oslo')!)
  // Now the chess entry is reworded too, so the reply no longer shows by equal text which of its
  // entries was kept. The old "interest chess" has to remain as it was, without a second item
  // beside it, and a repeated reading must not change that.
  for (const again of ['a board game', 'games of strategy']) {
    await read(fact('Anna Berg', 'residence', 'Norway'), fact('Anna Berg', 'hobby', again))
    expect(known()).toEqual([`${ANNA} interest chess`])
  }
})

test('a price stays when what is known of who told it is deleted', async () => {
  const { ctx, hold, readAgain, items } = await remember()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  const price = (predicate: string): Said => [
    'Anna Berg',
    'Pier Nine costs 900',
    ...fact('Pier Nine', predicate, '900', { kind: 'price' }),
  ]
  await hold('m', 1, says(MOVED, fact('Anna Berg', 'location', 'Oslo')), price('price:pier'))
  // This removes what is known of Anna. The price is about Pier Nine and Anna only said it, so it
  // has to survive.
  await deleteEntity(ctx, { entityId: ANNA, scope: 'delete_ai_memories' })
  // The first round repeats the predicate of the price and the second renames it. Either way one
  // item with 900 is left, neither lost nor doubled, and "Norway" does not bring back where Anna
  // lives.
  for (const predicate of ['price:pier', 'fee:total']) {
    await readAgain('m', says(MOVED, fact('Anna Berg', 'residence', 'Norway')), price(predicate))
    expect(items()).toEqual([expect.stringContaining('900')])
  }
})

test('what is kept from a line gets no new words about whose memories were deleted', async () => {
  const { ctx, hold, readAgain, items } = await remember()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  const said = (what: string): Said => [
    'Ben Lee',
    'I help her with the harbour',
    ...fact('Ben Lee', 'interest', what),
  ]
  await hold('m', 1, said('the harbour'))
  await deleteEntity(ctx, { entityId: ANNA, scope: 'delete_ai_memories' })
  // The item about Ben may stay, but its new wording would bring Anna's name back into memory
  // after her memories were deleted. So the old wording is kept.
  await readAgain('m', said('the harbour of Anna Berg'))
  expect(items()).toEqual(['person:ben-lee interest the harbour'])
})

test('of two promises in one line the deleted one doesn’t take the place of the other', async () => {
  const { ctx, idOfItem, read } = await readingOneLine('You get the deck and the budget from me')
  // Both promises have the same owner and the same quote, so only the statement and the object
  // tell them apart.
  const sends = (object: string) => promise('Anna Berg', `Anna Berg sends the ${object}`, { object })
  await read(sends('deck'), sends('budget'))
  deleteItem(ctx, idOfItem('deck')!)
  // In the first round both are reworded, in the second only the deleted one. Each time the new
  // name for the deck must not be stored, and the budget must still be there under its first name,
  // even when the reply calls it "figures".
  for (const [deck, budget] of [
    ['presentation', 'figures'],
    ['slides', 'budget'],
  ]) {
    await read(sends(deck!), sends(budget!))
    expect([idOfItem(deck!), idOfItem('budget')]).toEqual([undefined, expect.any(String)])
  }
})

test('what was deleted from a line closes no other line that later stands in its place', async () => {
  const { ctx, db, clock, replies, hold, saveMeeting, runJobs, known } = await remember()
  const [chess, oslo] = ['I play chess', 'I live in Oslo']
  await hold(
    'm',
    1,
    says(chess, fact('Anna Berg', 'interest', 'chess')),
    says(oslo, fact('Anna Berg', 'location', 'Oslo')),
  )
  deleteItem(ctx, db.scalar<string>(`SELECT id FROM items WHERE object_text = 'Oslo'`)!)
  clock.ms += 60_000
  const read = (u: number, quote: string, predicate: string, value: string) => ({
    ...fact('Anna Berg', predicate, value)[1],
    evidence: [{ u, quote }],
  })
  const items = [read(2, chess, 'hobby', 'a board game'), read(3, oslo, 'home', 'Oslo')]
  replies.set('m', JSON.stringify({ items }))
  const lines = ['Hello', chess, oslo].map(text => ['Anna Berg', text] as const)
  saveMeeting({ id: 'm', date: '2026-03-01T10:00:00.000Z', lines })
  await runJobs()
  expect(known()).toEqual([`${ANNA} hobby a board game`])
})

test('only a later meeting asks for a contact who was deleted for good', async () => {
  const { ctx, clock, hold, readAgain, summaries } = await remember()
  const named = says('I am Anna Berg', ['people', { name: 'Anna Berg', speaker: 2 }])
  await hold('m', 1, named)
  await deleteEntity(ctx, { entityId: ANNA, scope: 'permanent', confirmName: 'Anna Berg' })
  // The old meeting is read once more after the deletion and must not ask for her again.
  await readAgain('m', named)
  expect(summaries()).toEqual([])
  // One day in milliseconds. The next meeting takes its date from the moved clock, so it is later
  // than the deletion and may ask for the contact.
  clock.ms += 86_400_000
  await hold('later', new Date(clock.ms).toISOString().slice(0, 10), named)
  expect(summaries()).toEqual(['New person: Anna Berg'])
})

test('an employer stays when something else that the line said is deleted', async () => {
  const { ctx, db, replies, hold, known } = await remember()
  const line = 'I live in Oslo and work at Brightwater Foods'
  const evidence = [{ u: 1, quote: line }]
  const items = [fact('Anna Berg', 'location', 'Oslo'), fact('Anna Berg', 'employer', 'Brightwater Foods')]
  await hold('m', 1, ['Anna Berg', line])
  replies.set('m', JSON.stringify({ items: items.map(([, entry]) => ({ ...entry, evidence })) }))
  await runExtract(ctx, 'm')
  deleteItem(ctx, db.scalar<string>(`SELECT id FROM items WHERE object_text = 'Oslo'`)!)
  const residence = { ...fact('Anna Berg', 'residence', 'Norway')[1], evidence }
  // The employer was a fact in the first reading and is a relation in this one. It has to be known
  // once, as the relation, while "Norway" is Oslo in other words and stays out.
  replies.set('m', JSON.stringify({ items: [residence], relations: [{ ...worksAt()[1], evidence }] }))
  await runExtract(ctx, 'm')
  expect(known()).toEqual([`${ANNA} works_at org:brightwater-foods`])
})

test('a rejected change is neither asked again nor written in another form', async () => {
  const { ctx, hold, readAgain, decide, known } = await remember()
  const line = 'I was at Brightwater Foods, I look after buying'
  await hold('m', 1, says(line, worksAt()))
  // The change was not stored but waits as a proposal, so the user can reject it below.
  expect(known()).toEqual(['Anna Berg works at Brightwater Foods'])
  await decide('create_relation', { action: 'reject' })
  // The first entry asks for the same relation with a start date added, the second tells it as a
  // fact.
  for (const entry of [worksAt({ valid_from: '2025-01' }), fact('Anna Berg', 'employer', 'Brightwater')]) {
    await readAgain('m', says(line, entry))
    expect(known()).toEqual([])
  }
  // Counts rows of every status, so the refused fact must not have been written at all.
  expect(ctx.db.scalar('SELECT COUNT(*) FROM items')).toBe(0)
})

test('what was deleted from a meeting stays away when the meeting returns from the trash', async () => {
  const { ctx, db, library, hold, known } = await remember()
  const lines = [says('I live in Oslo', fact('Anna Berg', 'location', 'Oslo')), ['Me', 'So, Oslo'] as const]
  await hold('m', 1, ...lines)
  deleteItem(ctx, db.scalar<string>('SELECT id FROM items')!)
  const meeting = library.get('m')!
  library.delete('m')
  ctx.onMeetingEvent('deleted', 'm')
  await ctx.jobs.drain()
  // The row of the meeting is really gone, so what was deleted from it has to be remembered
  // elsewhere.
  expect(db.scalar('SELECT COUNT(*) FROM meetings')).toBe(0)
  library.set('m', meeting)
  ctx.onMeetingEvent('restored', 'm')
  // The meeting returns with the same first line, but now the reply takes Oslo from the second
  // one, which has other words and another speaker than before.
  await hold(
    'm',
    1,
    ['Anna Berg', 'I live in Oslo'],
    says('Oslo, yes', fact('Anna Berg', 'residence', 'Oslo')),
  )
  // Shows that the meeting was read after its return. Without this, the empty list below would
  // also pass if no reading had taken place.
  expect(db.scalar('SELECT extracted_hash IS NOT NULL FROM meetings')).toBe(1)
  expect(known()).toEqual([])
})

test('what was deleted on one device is not learned again by another', async () => {
  // Two separate memories stand for the two devices.
  const [first, second] = [await remember(), await remember()]
  const line = 'I live in Oslo and play chess'
  const read = ({ replies }: typeof first, ...entries: Array<readonly [string, object]>) => {
    const items = entries.map(([, entry]) => ({ ...entry, evidence: [{ u: 1, quote: line }] }))
    replies.set('m', JSON.stringify({ items }))
  }
  for (const { hold } of [first, second]) await hold('before', 1, ['Me', 'Hello'])
  await first.hold('m', 2, ['Anna Berg', line])
  read(first, fact('Anna Berg', 'location', 'Oslo'), fact('Anna Berg', 'interest', 'chess'))
  await runExtract(first.ctx, 'm')
  deleteItem(first.ctx, first.db.scalar<string>(`SELECT id FROM items WHERE object_text = 'Oslo'`)!)
  // Only these rows reach the second memory. deleteItem never runs there, so the copied rows alone
  // have to tell it that Oslo was deleted from this line.
  for (const table of ['items', 'evidence', 'tombstones'])
    for (const row of first.db.all<Record<string, string>>(`SELECT * FROM ${table}`))
      insertRow(second.db, table, row)
  // Both entries are worded differently from the first device's. The home has to be refused, while
  // chess may be known as a hobby.
  read(second, fact('Anna Berg', 'home', 'the capital of Norway'), fact('Anna Berg', 'hobby', 'chess'))
  second.saveMeeting({ id: 'm', date: '2026-03-02T10:00:00.000Z', lines: [['Anna Berg', line]] })
  await second.runJobs()
  expect(second.known()).toEqual([`${ANNA} hobby chess`])
})

test('an undo gives a line back, but not what else was deleted from it', async () => {
  const { ctx, db, hold, readAgain, known, replies } = await remember()
  const line = 'I live in Oslo and play chess'
  const evidence = [{ u: 1, quote: line }]
  const items = [fact('Anna Berg', 'location', 'Oslo'), fact('Anna Berg', 'interest', 'chess')]
  await hold('m', 1, ['Anna Berg', line])
  replies.set('m', JSON.stringify({ items: items.map(([, entry]) => ({ ...entry, evidence })) }))
  await runExtract(ctx, 'm')
  const idOf = (object: string) => db.scalar<string>('SELECT id FROM items WHERE object_text = ?', object)!
  // Both items are deleted, one after the other, but only the token of the first deletion is kept
  // for the undo.
  const [oslo] = [idOf('Oslo'), idOf('chess')].map(id => deleteItem(ctx, id))
  await undo(ctx, oslo!)
  // After the undo the place may be learned again, even in new words. The second reading then
  // offers only the hobby, which is refused, and the place stays although that reply leaves it
  // out.
  await readAgain('m', says(line, fact('Anna Berg', 'location', 'the city of Oslo')))
  await readAgain('m', says(line, fact('Anna Berg', 'hobby', 'a board game')))
  expect(known()).toEqual([`${ANNA} location the city of Oslo`])
})

test('a decision that was deleted from a project comes back under no other subject', async () => {
  const { ctx, db, hold, readAgain, known } = await remember()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Atlas Rollout' }])
  const line = 'Then Atlas Rollout starts in Bergen'
  const decided = (subject: string, object: string, more = {}) =>
    says(line, fact(subject, 'decision', object, { kind: 'decision', ...more }))
  await hold('m', 1, decided('Atlas Rollout', 'start in Bergen', { project: 'Atlas Rollout' }))
  deleteItem(ctx, db.scalar<string>('SELECT id FROM items')!)
  // The decision is now told of a person and then of an organisation, in words that no longer name
  // the project. Only the quoted line still ties it to what was deleted.
  await readAgain('m', decided('Anna Berg', 'Bergen goes first', { predicate: 'plan' }))
  await readAgain('m', decided('Brightwater Foods', 'Bergen goes first'))
  // The offer to link the meeting to the project is not part of the deleted decision, so it goes
  // on waiting.
  expect(known()).toEqual(['Link "Meeting m" to Atlas Rollout'])
})

test('what was answered for a note is not asked again when the note grows', async () => {
  const { ctx, replies, summaries, decide } = await remember()
  const answer = (predicate: string, value: string, quote: string) =>
    replies.set(
      'note_extraction',
      JSON.stringify({
        items: [{ ...fact('Anna Berg', predicate, value)[1], evidence: [{ u: 1, quote }] }],
      }),
    )
  answer('location', 'Oslo', 'lives in Oslo')
  const { note } = await submitNote(ctx, { entityId: ANNA, text: 'Anna lives in Oslo.' })
  await decide('create_item', { action: 'reject' })
  // The longer note still holds the sentence whose proposal was rejected. Neither the new
  // predicate and value nor the slightly longer quote may raise the question again.
  answer('residence', 'Norway', 'Anna lives in Oslo')
  await submitNote(ctx, { noteId: note.id, entityId: ANNA, text: 'Anna lives in Oslo. She plays chess.' })
  expect(summaries()).toEqual([])
  // The counter-check: a sentence that was never answered does lead to a proposal, so the
  // rejection closed its own sentence and not the whole note.
  answer('interest', 'chess', 'She plays chess')
  await submitNote(ctx, { noteId: note.id, entityId: ANNA, text: 'Anna lives in Oslo. She plays chess!' })
  expect(summaries()).toHaveLength(1)
})

test('what was deleted while two contacts were one stays away when they are two again', async () => {
  const { ctx, db, hold, readAgain, known } = await remember()
  await hold('before', 1, ['Ben Lee', 'Hello'])
  // While the two are merged, what Ben says of himself is learned for the joined contact, and the
  // deletion below happens in that state.
  const { undoToken } = await merge(ctx, { fromId: 'person:ben-lee', intoId: ANNA })
  const said = (predicate: string, value: string): Said => [
    'Ben Lee',
    MOVED,
    ...fact('Ben Lee', predicate, value),
  ]
  await hold('m', 2, said('location', 'Oslo'))
  deleteItem(ctx, db.scalar<string>(`SELECT id FROM items`)!)
  await unmerge(ctx, { undoToken })
  // Ben is a contact of his own again, so the deletion has to hold although the subject is no
  // longer the joined contact. It is tried with the same words and then with new ones.
  await readAgain('m', said('location', 'Oslo'))
  await readAgain('m', said('residence', 'Norway'))
  expect(known()).toEqual([])
})

test.each([
  [
    'a fact',
    'I live in Oslo',
    fact('Anna Berg', 'location', 'Oslo'),
    fact('Anna Berg', 'location', 'Bergen'),
  ],
  [
    'a promise',
    'I owe you the deck',
    promise('Anna Berg', 'Anna sends the deck', { object: 'deck' }),
    promise('Anna Berg', 'Anna sends the desk', { object: 'desk' }),
  ],
])('%s that was misheard may be deleted before its line is corrected', async (_, line, misheard, entry) => {
  const { ctx, db, clock, library, replies, hold, readAgain, runJobs, items } = await remember()
  await hold('m', 1, says(line, misheard))
  deleteItem(ctx, db.scalar<string>('SELECT id FROM items')!)
  clock.ms += 60_000
  // Each case is changed by one of the two replacements and left alone by the other.
  const text = line.replace('Oslo', 'Bergen').replace('deck', 'desk')
  const meeting = library.get('m')!
  // The correction replaces the text of the line and marks it as edited, as if the user had typed
  // it. The meeting is then read through the saved event and the job queue.
  library.set('m', { ...meeting, utterances: [{ ...meeting.utterances[0]!, text, textEdited: true }] })
  replies.set('m', JSON.stringify({ items: [{ ...entry[1], evidence: [{ u: 1, quote: text }] }] }))
  ctx.onMeetingEvent('saved', 'm')
  await runJobs()
  // The deletion belonged to the misheard words, so the corrected line may be learned from.
  expect(items()).toHaveLength(1)
  clock.ms += 60_000
  // Deleting the corrected item has to close the corrected line in turn, even for a fact under
  // quite another predicate.
  deleteItem(ctx, db.scalar<string>('SELECT id FROM items')!)
  await readAgain('m', says(text, fact('Anna Berg', 'plan', 'something else')))
  expect(items()).toEqual([])
})
