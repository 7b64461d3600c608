/*
 * Runs the note code against a test memory, from saving, listing and searching to the promises and
 * suggestions that a model reads out of a note. The extraction tests share one cycle: put the
 * model's JSON reply into `replies`, save the note, let `runJobs` deliver the reply, then look at
 * the waiting questions and answer them with `decide`. The reply has to be in place before the
 * jobs run, and the note id is threaded from one save to the next, since a save without an id
 * makes another note. Outcomes are read from the views, from `pending()` or `summaries()`, or
 * straight from the tables.
 */
import { expect, test, vi } from 'vitest'
import type { MeetingIndexEntry, MeetingNotes } from '../../../common/meeting.ts'
import {
  applyNoteListUpdate,
  noteListUpdate,
  noteRowVersion,
} from '../../../common/notes/note-list-update.ts'
import { learnedItem, openTestMemory } from '../../../tests/support/memory.ts'
import { fact, promise, scripted } from '../../../tests/support/scripted-extraction.ts'
import { citeNotes, retrieveNotesForAnswer } from '../answers/answer-notes.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { decideProposal } from '../review/proposals.ts'
import { updateNoteRow } from '../rows/notes.ts'
import { addTombstone } from '../rows/tombstones.ts'
import { collectMeetingActions } from './meeting-actions.ts'
import { notesSearch } from './note-search.ts'
import { noteGet, notesBacklinks, notesList, notesTasks } from './note-views.ts'
import { deleteNote, saveDictationNote } from './notes.ts'
import { noteSave, noteSetTask, noteSuggestionDecide } from './save-note.ts'

test('an edit of an outdated version keeps the other text as a copy', async () => {
  const { ctx, db, clock } = await openTestMemory()
  const { id, updatedAt: baseUpdatedAt } = noteSave(ctx, { title: ' Plan  B ', markdown: 'one' })
  // Moves the clock so that the next save gets a time other than `baseUpdatedAt`. With equal times
  // the later saves would not count as edits of an outdated version.
  clock.ms += 1_000
  noteSave(ctx, { id, markdown: 'theirs' })
  // The base is outdated here, but the text is the one already stored, so nothing conflicts. The
  // audit count of 2 covers the first save and the one that wrote 'theirs'; this third save adds
  // no row.
  noteSave(ctx, { id, markdown: 'theirs', baseUpdatedAt })
  expect(db.scalar('SELECT COUNT(*) FROM audit WHERE target_id = ?', id)).toBe(2)
  // A change of the pin alone on an outdated base makes no copy either. Only the next save, whose
  // text differs, does: 'mine' takes the note and keeps its pin, while 'theirs' moves to an
  // unpinned copy.
  noteSave(ctx, { id, markdown: 'theirs', pinned: true, baseUpdatedAt })
  noteSave(ctx, { id, markdown: 'mine', baseUpdatedAt })
  expect(await notesList(ctx)).toMatchObject([
    { title: 'Plan B', preview: 'mine', pinned: true },
    { title: 'Plan B (conflict copy)', preview: 'theirs', pinned: false },
  ])
})

test('a draft that outlasted a power cut replaces nothing that was saved after it, and revives no note', async () => {
  const { ctx, db } = await openTestMemory()
  // An edit is known by its session and a number that grows with each save. The number is what
  // lets a restored draft be compared with what was stored since.
  const edit = { session: 'a', number: 1 }
  const { id } = noteSave(ctx, { markdown: 'one', edit })
  for (const number of [2, 3, 4]) noteSave(ctx, { id, markdown: `text ${number}`, edit: { ...edit, number } })
  // Four saves have happened by now, numbers 1 to 4 of one session, yet there are two audit rows:
  // saves of the same session don't each get their own.
  expect(db.scalar('SELECT COUNT(*) FROM audit WHERE target_id = ?', id)).toBe(2)
  // Without `ofNote` the id stays undefined, as for a draft that was written down before it
  // learned the id of its note.
  const restore = (number: number, ofNote?: string) =>
    noteSave(ctx, { id: ofNote, markdown: 'older', edit: { ...edit, number, restored: true } })
  // Number 4 is stored, so 3 is older and must not replace it. The next call has no id at all, but
  // number 1 of this session was saved already, so it is refused as well and makes no second note.
  // Number 5 is newer than 4 and goes through.
  expect(() => restore(3, id)).toThrow('note-outdated')
  expect(() => restore(1)).toThrow('note-outdated')
  expect(restore(5, id).markdown).toBe('older')
  deleteNote(ctx, id)
  // The order of the two checks shows after the deletion: 5 was already saved, so it is outdated
  // even though the note is gone, while 6 would be new and fails because there is no note to write
  // to. Neither brings the note back, as the empty list confirms.
  expect(() => restore(5, id)).toThrow('note-outdated')
  expect(() => restore(6, id)).toThrow('note-not-found')
  expect(await notesList(ctx)).toEqual([])
})

test('an update of the list carries only the rows that changed', async () => {
  const { ctx, db, clock } = await openTestMemory()
  const [edited, filed, deleted] = ['a', 'b', 'c', 'd'].map(markdown => noteSave(ctx, { markdown }).id)
  const known = await notesList(ctx)
  clock.ms += 1_000
  noteSave(ctx, { id: edited, markdown: 'e' })
  // This statement sets the project and no time, so a row version built from the time of the edit
  // alone would miss the change and leave the old project in the list.
  db.run(`UPDATE notes SET project_id = 'project:x' WHERE id = ?`, filed)
  deleteNote(ctx, deleted ?? '')
  const notes = await notesList(ctx)
  const update = noteListUpdate(notes, known.map(noteRowVersion))
  // Of the four notes one is edited, one filed and one deleted. The number 0 stands for the
  // fourth, unchanged one: it is not sent again, and `applyNoteListUpdate` takes it from the known
  // list. The deleted note is simply absent, which is how the receiver learns of it.
  expect(update).toMatchObject([{ id: edited }, 0, { id: filed }])
  expect(applyNoteListUpdate(known, update)).toEqual(notes)
})

test('refuses a note that is too large, deleted, or of another account', async () => {
  const { ctx } = await openTestMemory()
  // Each of these characters takes three bytes in UTF-8, so the note has 900,000 bytes. It is
  // accepted, and the same text with one more letter is refused, which pins the limit to the byte.
  const markdown = 'あ'.repeat(300_000)
  const { id } = noteSave(ctx, { markdown })
  expect(() => noteSave(ctx, { id, markdown: `${markdown}a` })).toThrow('note-too-large')
  // Three characters repeated 290,000 times are 870,000 bytes, fewer than the note accepted above,
  // so the plain length can't be what refuses it. Written as JSON, the quote and the backslash
  // take two characters each, which makes five per repeat and 1,450,000 in total.
  expect(() => noteSave(ctx, { markdown: '"\\n'.repeat(290_000) })).toThrow('note-too-large')
  expect(() => noteSave(ctx, { markdown: 'a', userId: 'user-2' })).toThrow('account-changed')
  deleteNote(ctx, id)
  expect(() => noteSave(ctx, { id, markdown: 'a' })).toThrow('note-not-found')
})

test('search completes words, prefers titles, and sees a synced edit with an older time', async () => {
  const { ctx, db, clock } = await openTestMemory()
  const inBody = saveDictationNote(ctx, 'Errands\nsee the harbour')
  const inTitle = noteSave(ctx, { title: 'Harbour', markdown: 'cranes' })
  const found = async (query: string) => (await notesSearch(ctx, { query })).map(({ id }) => id)
  // The beginning of a word is enough, and the note with the word in its title comes before the
  // one that has it in the body. A single letter finds nothing.
  expect(await found('harb')).toEqual([inTitle.id, inBody.id])
  expect(await found('h')).toEqual([])
  // Puts the clock years before the first saves and then changes the row directly, not through
  // `noteSave`. A search that looked only for rows with a newer time would go on finding 'harb' in
  // this note and would never find its new text.
  clock.ms = Date.parse('2020-01-01T00:00:00.000Z')
  updateNoteRow(db, inBody.id, { markdown: '見積もりを送る' })
  expect([await found('harb'), await found('見積')]).toEqual([[inTitle.id], [inBody.id]])
})

// The second column is the body of the note that has to come first, before its comma is replaced.
// The rows cover whole words, beginnings of words, filler words around the ones that matter, and
// Japanese, where no blanks separate the words of the text.
test.each([
  ['anna budget', 'Anna, budget'],
  ['ann budg', 'Anna, budget'],
  ['call with anna', 'Anna, call'],
  ['there is the zebra', 'Zebra'],
  ['佐藤 予算', '佐藤、予算'],
])('a search for "%s" finds the note with all its words first', async (query, found) => {
  const { ctx } = await openTestMemory()
  const weather = 'There is rain on the way, and then the sun comes out. 天気がよい。'.repeat(9)
  // Makes 45 decoys, nine for each title, with one of the words in both title and body. A note
  // that has both words, but only in its body, must still come before these title matches.
  for (const title of ['Anna', 'Budget', 'Notes on the weather', '佐藤', '予算'])
    for (let i = 0; i < 9; i++) noteSave(ctx, { title, markdown: `${title} ${i}` })
  // The comma gives way to nine repeats of the weather text, so the two words stand far apart.
  // 'Zebra' has no comma and stays a single word, while the other three notes are full of 'There
  // is' and 'the'. The query 'there is the zebra' must not be won by those. The title marks the
  // expected note, because the bodies are too long to compare by eye.
  for (const words of ['Anna, budget', 'Anna, call', '佐藤、予算', 'Zebra'])
    noteSave(ctx, {
      title: words === found ? 'This one' : 'Another',
      markdown: words.replace(/[,、]/, ` ${weather} `),
    })
  expect((await notesSearch(ctx, { query }))[0]?.title).toBe('This one')
})

test('links lead back, and tasks are listed and ticked', async () => {
  const { ctx, db } = await openTestMemory()
  const { id } = noteSave(ctx, { markdown: '', projectId: 'project:x' })
  // The text mixes what the parser has to cope with: a Windows line break, a `*` bullet, a mention
  // inside a task, a date in the middle of the line, and a box with no words after it.
  const markdown = `[[note:${id}]] [[meeting:m1]]\r\n* [ ] Ask @[person:anna|Anna] due:2026-03-01 now\r\n- [ ]`
  noteSave(ctx, { id, markdown })
  const other = noteSave(ctx, { markdown: `[[note:${id}]]` })
  addTombstone(db, { kind: 'meeting', ref: 'm1' })
  // The note is linked from `other`, so that one is its backlink. The meeting it links to has a
  // tombstone and is therefore reported as deleted, although the link itself is still in the text.
  expect(noteGet(ctx, id)).toMatchObject({ backlinks: [{ id: other.id }], deletedMeetingIds: ['m1'] })
  // 'person:ann' is the beginning of 'person:anna' and must match nothing, so ids are compared
  // whole. The project counts through the note's own `projectId`, which the second save didn't
  // mention and therefore left as it was.
  const counts = ['person:anna', 'person:ann', 'project:x'].map(
    entityId => notesBacklinks(ctx, { entityId }).length,
  )
  expect(counts).toEqual([1, 0, 1])
  expect(await notesTasks(ctx)).toMatchObject([
    { line: 1, text: 'Ask Anna now', ownerId: 'person:anna', due: '2026-03-01' },
  ])
  expect(noteSetTask(ctx, { noteId: id, line: 9, done: true }).markdown).toBe(markdown)
  expect(noteSetTask(ctx, { noteId: id, line: 1, done: true }).markdown).toBe(markdown.replace('[ ]', '[x]'))
})

test('a task that is ticked or gets another date is asked about, and pages show no boxes', async () => {
  const { ctx, db, replies, prompts, pending, decide, runJobs } = await scripted()
  const evidenceOf = (quote: string) => ({ evidence: [{ u: 1, quote }] })
  // The model reports this as done in every reply, and the line is ticked from the start. No
  // promise to call the printer was ever made, so the report must never turn up among the
  // questions.
  const called = { statement: 'Ada called the printer', ...evidenceOf('[x] Call the printer') }
  let id: string | undefined
  const write = async (box: string, due: string) => {
    const task = `[${box}] Send the offer due:${due}`
    // `promise` gives the name of the list first and the entry second. The reply is built by hand
    // here, so the name is skipped.
    const [, promised] = promise('self', `Ada will send the offer by ${due}`, { due, ...evidenceOf(task) })
    const [, unanswered] = promise('self', 'Ada will order flags', evidenceOf('Order flags'))
    replies.set('note_extraction', JSON.stringify({ items: [promised, unanswered], completions: [called] }))
    id = noteSave(ctx, { id, markdown: `- ${task}\n- [x] Call the printer\n- [ ] Order flags` }).id
    await runJobs(200_000)
    return pending().map(({ action, item }) => [action, item?.dueDate])
  }
  // The question about the flags is left unanswered throughout. Its place in each expected list
  // shows that answers and edits concerning the offer don't disturb it.
  const flags = ['create_item', null]
  expect(await write(' ', '2026-03-20')).toEqual([['create_item', '2026-03-20'], flags])
  await decide('create_item')
  // Goes to the 27th, back to the 20th, and to the 27th again. Each step has to be asked about,
  // even though that date had been accepted before; remembering answered dates for good would
  // swallow the second and third change.
  for (const date of ['2026-03-27', '2026-03-20', '2026-03-27']) {
    expect(await write(' ', date)).toEqual([['supersede_item', date], flags])
    await decide('supersede_item')
  }
  // A completion carries no new item, so its date is undefined. Removing the tick withdraws the
  // question in the next step, and ticking again has to raise it once more.
  expect(await write('x', '2026-03-27')).toEqual([['complete_item', undefined], flags])
  expect(await write(' ', '2026-03-27')).toEqual([flags])
  await write('x', '2026-03-27')
  await decide('complete_item')
  expect(db.all(`SELECT due_date, status FROM items WHERE statement LIKE '%offer%'`)).toEqual([
    { due_date: '2026-03-27', status: 'completed' },
  ])
  // The model does get to see the boxes, without the bullets, because it needs them to tell open
  // tasks from done ones.
  expect(prompts.at(-1)).toContain('u1 [x] Send the offer due:2026-03-27\n[x] Call the printer\n')

  const notes = retrieveNotesForAnswer(ctx, 'Was the offer sent?', [])
  expect(notes[0]?.text).toContain('[x] Send the offer')
  // The text for an answer keeps the box, but the three places that end up on a page, the
  // previews, the citations and the stored quotes, must not contain `[ ]` or `[x]`.
  const shown = [await notesList(ctx), citeNotes('Yes. [N1]', notes), db.all('SELECT quote FROM evidence')]
  expect(JSON.stringify(shown)).not.toMatch(/\[[ x]\]/)
})

test('a task that gave two promises settles both, and one that was reworded has the date that is accepted', async () => {
  const { ctx, db, replies, pending, decide, runJobs } = await scripted()
  let id: string | undefined
  const write = async (task: string, due: string, ...said: string[]) => {
    // Each phrase quotes a part of the same line, so one task yields as many promises as there are
    // phrases.
    const items = said.map(quote => promise('self', `Ada: ${quote}`, { due, evidence: [{ u: 1, quote }] })[1])
    replies.set('note_extraction', JSON.stringify({ items }))
    id = noteSave(ctx, { id, markdown: task }).id
    await runJobs(200_000)
    return pending().map(({ action }) => action)
  }
  const both = ['book the tent', 'order the flags']
  await write('- [ ] I book the tent and order the flags due:2026-03-20', '2026-03-20', ...both)
  for (const _ of both) await decide('create_item')
  await write('- [ ] Today I book the tent and order the flags due:2026-03-27', '2026-03-27', ...both)
  // The reworded line is asked about as something to create, not as a change of date. Accepting it
  // must still find the two promises that exist: the table ends with two rows, both moved to the
  // 27th, and not with four.
  for (const _ of both) await decide('create_item')
  expect(db.column('SELECT due_date FROM items')).toEqual(['2026-03-27', '2026-03-27'])
  const ticked = '- [x] Today I book the tent and order the flags due:2026-03-27'
  // With no phrases the model returns an empty list. The two questions therefore come from the
  // tick itself and from what the line is known to have promised.
  expect(await write(ticked, '')).toEqual(['complete_item', 'complete_item'])
})

test('a task for each week is done and new each time, and a line that stands as it was asks for no other date', async () => {
  const { ctx, db, replies, pending, decide, runJobs } = await scripted()
  const read = async (
    id: string | undefined,
    markdown: string,
    ...said: Array<[words: string, due: string]>
  ) => {
    // The due date is passed apart from the line, so a test can let the model read 'tomorrow' as
    // another day on a later reading of the same words.
    const items = said.map(([quote, due]) => {
      const [, item] = promise('self', `Ada: ${quote}`, { due, evidence: [{ u: 1, quote }] })
      return item
    })
    replies.set('note_extraction', JSON.stringify({ items }))
    const note = noteSave(ctx, { id, markdown })
    await runJobs(200_000)
    return { id: note.id, asked: pending().map(({ action, item }) => `${action} ${item?.dueDate ?? ''}`) }
  }
  const [monday, next] = ['2026-03-16', '2026-03-23']
  const first = `- [ ] Send the report due:${monday}`
  const { id } = await read(
    undefined,
    `${first}\nI'll call Ben tomorrow`,
    ['Send the report', monday],
    ['call Ben', '2026-03-11'],
  )
  await decide('create_item')
  await decide('create_item')
  // a meeting has moved it
  db.run(`UPDATE items SET due_date = '2026-03-18' WHERE due_date = ?`, monday)
  // Both known lines are unchanged, but both dates now differ from what the note would give: the
  // report was moved to the 18th in the table, and 'tomorrow' is read as the 13th instead of the
  // 11th. Neither may lead to a question, since nobody edited those lines.
  const more = await read(
    id,
    `${first}\nI'll call Ben tomorrow\nMore`,
    ['Send the report', monday],
    ['call Ben', '2026-03-13'],
  )
  expect(more.asked).toEqual([])
  // The ticked line and the open one have the same words and differ in date. The old promise is
  // asked about as done and the new week as a promise of its own, rather than the first being
  // moved to the 23rd. The completion has no date, hence the blank at the end of the expected
  // text.
  const both = `${first.replace('[ ]', '[x]')}\n- [ ] Send the report due:${next}`
  expect((await read(id, both, ['Send the report', next])).asked).toEqual([
    'complete_item ',
    `create_item ${next}`,
  ])
})

/** A memory whose model finds a promise in each open task. */
async function withTasks() {
  const memory = await scripted()
  const { ctx, db, replies, pending, runJobs } = memory
  return {
    ...memory,
    async write(id: string | undefined, ...tasks: string[]) {
      const items = tasks.flatMap(task => {
        // For '[ ] Send the hours due:2026-04-10' this gives the words 'Send the hours' and the
        // date. A ticked task or a plain word such as 'More' doesn't match, so `words` is empty
        // and the model finds no promise there. A task without a date gets null.
        const [, words = '', due = null] = /^\[ \] (.*?)(?: due:(.*))?$/.exec(task) ?? []
        const more = { predicate: 'deliverable', due, evidence: [{ u: 1, quote: words }] }
        return words ? [promise('self', `Ada: ${words}`, more)[1]] : []
      })
      replies.set('note_extraction', JSON.stringify({ items }))
      const note = noteSave(ctx, { id, markdown: tasks.map(task => `- ${task}`).join('\n') })
      await runJobs(200_000)
      return { id: note.id, asked: pending().map(({ action }) => action) }
    },
    // SQLite sorts null before other values, so promises without a date come first in the expected
    // lists.
    open: () => db.column(`SELECT due_date FROM items WHERE status = 'active' ORDER BY due_date`),
  }
}

test('a task that was done counts again, but not a promise whose line was only left open', async () => {
  const { db, write, decide, hold } = await withTasks()
  let id: string | undefined
  // The first round starts with a new note, the second opens the ticked line again, and the third
  // leaves the ticked line in place and adds an open one below it. All three have to count as a
  // new promise, since the previous one was completed.
  for (const lines of [[], [], ['[x] Water the plants']]) {
    const open = await write(id, ...lines, '[ ] Water the plants')
    expect(open.asked).toEqual(['create_item'])
    id = open.id
    await decide('create_item')
    expect((await write(id, '[x] Water the plants')).asked).toEqual(['complete_item'])
    await decide('complete_item')
  }
  const offer = promise('self', 'Ada: Send the offer', { predicate: 'deliverable' })
  await hold('m', 1, ['Me', "I'll send the offer", ...offer])
  const listed = await write(undefined, '[ ] Send the offer')
  // The promise is completed behind the note's back, while the line stays open. Adding 'More'
  // makes the note be read again, but the line itself never went through a tick, so it must not
  // come back as a new promise.
  db.run(`UPDATE items SET status = 'completed'`)
  expect((await write(listed.id, '[ ] Send the offer', 'More')).asked).toEqual([])
})

test.each([
  ['that was accepted', true],
  ['that nobody has answered yet', false],
])(
  'a task %s and was ticked on another computer is new when it is open again here',
  async (_, isAccepted) => {
    const { db, write, decide } = await withTasks()
    const { id } = await write(undefined, '[ ] Water the plants')
    if (isAccepted) await decide('create_item')
    // Keeps what this computer remembers of its last reading, when the task was still open.
    // Putting it back after the tick recreates the state of a computer that never read the ticked
    // version and sees an open line before and after. The task must be new all the same.
    const readHere = getMeta(db, `note_extracted:${id}`)!
    await write(id, '[x] Water the plants')
    if (isAccepted) await decide('complete_item')
    setMeta(db, `note_extracted:${id}`, readHere)
    expect((await write(id, '[ ] Water the plants')).asked).toEqual(['create_item'])
  },
)

test('a task for another week is a promise of its own while the first stands, and else has moved it', async () => {
  const { write, decide, hold, open } = await withTasks()
  const week = (day: number) => `[ ] Send the hours due:2026-04-${day}`
  const hours = promise('self', 'Ada: Send the hours', { predicate: 'deliverable', due: '2026-04-03' })
  await hold('m', 1, ['Me', "I'll send the hours by the third", ...hours])
  const { id } = await write(undefined, week(10))
  await decide('create_item')
  // Both weeks stand in the note at once, so the 17th can't be the 10th moved; it becomes a third
  // promise beside the one from the meeting.
  await write(id, week(10), week(17))
  await decide('create_item')
  expect(open()).toEqual(['2026-04-03', '2026-04-10', '2026-04-17'])
  // Taking the line for the 10th away asks nothing, and its promise stays active for now.
  expect((await write(id, week(17))).asked).toEqual([])
  // The promise for the 10th no longer has a line in a note, so the task for the 24th takes it
  // over: the 10th disappears and the 24th appears, still three rows. The 17th has its line and is
  // left alone.
  await write(undefined, week(24))
  await decide('create_item')
  expect(open()).toEqual(['2026-04-03', '2026-04-17', '2026-04-24'])
  // Here the line for the 17th stays beside the new one, so nothing has moved and a fourth promise
  // is added.
  await write(id, week(17), '[ ] Send the hours due:2026-05-01')
  await decide('create_item')
  expect(open()).toEqual(['2026-04-03', '2026-04-17', '2026-04-24', '2026-05-01'])
})

test('a task that is written into another note while its tick waits is the next one', async () => {
  const { write, decide, open } = await withTasks()
  const { id } = await write(undefined, '[ ] Water the plants')
  await decide('create_item')
  await write(id, '[x] Water the plants')
  // The first promise has been ticked but the question is unanswered, so it still counts as
  // active. The same words in another note must not be merged into it, or the new task would be
  // completed together with the old one. Two rows are active until the tick is accepted, then one.
  await write(undefined, '[ ] Water the plants')
  await decide('create_item')
  expect(open()).toEqual([null, null])
  await decide('complete_item')
  expect(open()).toEqual([null])
})

test('a task that is open again is no longer asked about as done, though its neighbour was answered', async () => {
  const { write, decide, open } = await withTasks()
  const { id, asked } = await write(undefined, '[ ] Order flags', '[ ] Water the plants')
  for (const _ of asked) await decide('create_item')
  expect((await write(id, '[x] Order flags', '[x] Water the plants')).asked).toHaveLength(2)
  await decide('complete_item')
  // The flags have been settled and the plants are open again. Reading the note must withdraw the
  // question about the plants, even though it was raised together with one that has been answered.
  expect((await write(id, '[x] Order flags', '[ ] Water the plants')).asked).toEqual([])
  await write(id, '[x] Order flags')
  // The promise about the plants outlives its deleted line and is still active, so writing the
  // task into a new note finds it again. Nothing is asked, and there is one open promise rather
  // than two.
  expect([(await write(undefined, '[ ] Water the plants')).asked, open()]).toEqual([[], [null]])
})

test('what a meeting told to be done is still asked about after a change of the note', async () => {
  const { write, decide, hold } = await withTasks()
  const sent = { owner: 'self', statement: 'Ada sent the offer' }
  // The later meeting is put in first, so its report of a sent offer has no promise to settle
  // until the second one arrives. The question it leads to comes from a meeting, not from a tick,
  // so editing the note must not withdraw it.
  await hold('later', '2026-03-05', ['Me', 'I have sent the offer', 'completions', sent])
  const offer = promise('self', 'Ada: Send the offer', { predicate: 'deliverable' })
  await hold('first', 1, ['Me', "I'll send the offer", ...offer])
  const { id } = await write(undefined, '[ ] Send the offer')
  await decide('create_item')
  expect((await write(id, '[ ] Send the offer', 'More')).asked).toEqual(['complete_item'])
})

test('a question that waited while its task got another date makes no second promise', async () => {
  const { ctx, write, decide, open } = await withTasks()
  const week = (day: string) => `[ ] Send the hours due:2026-04-${day}`
  const { id } = await write(undefined, '[ ] Order flags', week('03'))
  await decide('create_item')
  const { asked } = await write(id, '[ ] Order flags', week('10'))
  // Accepts both waiting questions. The hours must end up with a single promise on the 10th and
  // none on the 3rd; the null belongs to the flags, which have no date.
  for (const _ of asked) await decide('create_item')
  expect([asked.length, open()]).toEqual([2, [null, '2026-04-10']])

  const next = await write(undefined, week('17'))
  // Saves without running the jobs, so the question about the 17th is accepted while the note
  // already says the 24th and nobody has read that yet. The next reading has to move that promise
  // and not add one, which is why the 17th is missing at the end.
  noteSave(ctx, { id: next.id, markdown: `- ${week('24')}` })
  await decide('create_item')
  for (const action of (await write(next.id, week('24'))).asked) await decide(action as 'create_item')
  expect(open()).toEqual([null, '2026-04-10', '2026-04-24'])
})

test('a task that only confirmed a known promise offers no "Undo", which would delete it', async () => {
  const { db, write, decide } = await withTasks()
  // Both notes are written before either question is answered, so there are two questions for what
  // turns out to be one promise. The exclamation mark makes the lines differ in text but not in
  // meaning.
  for (const end of ['', '!']) await write(undefined, `[ ] Water the plants${end}`)
  for (const _ of [1, 2]) await decide('create_item')
  // The first acceptance made the row and can be undone; the second only confirmed it and has no
  // token. Undoing the second would take away the promise that the first note still stands for.
  const offered = `SELECT undo_token IS NOT NULL FROM audit WHERE op = 'accept_create_item' ORDER BY rowid`
  expect([db.column('SELECT status FROM items'), db.column(offered)]).toEqual([['active'], [1, 0]])
})

// The line in the note is the same in each row, so only the model's statement and the person the
// note is about can tell promises apart. 'will write' and 'has to write' are the same; another
// name, an added day or another subject each makes a new promise.
test.each([
  ['has to write interview feedback for Rosa', undefined, []],
  ['has to write interview feedback for Tom', undefined, ['create_item']],
  ['has to write interview feedback for Rosa on Monday', undefined, ['create_item']],
  ['has to write interview feedback for Rosa', 'person:ann', ['create_item']],
])(
  'a task copied into the next note is the same promise if it says the same: Ada %s, about %s',
  async (...next) => {
    const { ctx, replies, runJobs, decide, pending } = await scripted()
    const line = 'Write interview feedback'
    const read = async (statement: string, entityId?: string) => {
      const [, item] = promise('self', `Ada ${statement}`, { evidence: [{ u: 1, quote: line }] })
      replies.set('note_extraction', JSON.stringify({ items: [item] }))
      noteSave(ctx, { markdown: `- [ ] ${line}`, entityId })
      await runJobs(200_000)
      return pending().map(({ action }) => action)
    }
    await read('will write interview feedback for Rosa')
    await decide('create_item')
    const [statement, about, asked] = next
    expect(await read(statement, about)).toEqual(asked)
  },
)

test('two tasks that the model calls alike are two promises, also when they are reworded and copied', async () => {
  const { ctx, replies, pending, decide, runJobs } = await scripted()
  const write = async (id: string | undefined, ...tasks: string[]) => {
    const items = tasks.flatMap(task => {
      // A ticked task has no '[ ] ' to remove, so the quote equals the task and no entry is made.
      // Both open tasks get the same object, which leaves their words as the thing that tells them
      // apart.
      const quote = task.replace('[ ] ', '')
      const more = { predicate: 'deliverable', object: 'the hall', evidence: [{ u: 1, quote }] }
      return quote === task ? [] : [promise('self', `Ada will ${quote}`, more)[1]]
    })
    replies.set('note_extraction', JSON.stringify({ items }))
    const note = noteSave(ctx, { id, markdown: tasks.map(task => `- ${task}`).join('\n') })
    await runJobs(200_000)
    return { id: note.id, asked: pending().map(({ summary }) => summary) }
  }
  const [choir, fair] = ['[ ] book the hall for the choir', '[ ] book the hall for the fair']
  const { id } = await write(undefined, choir)
  await decide('create_item')
  expect((await write(id, choir, fair)).asked).toEqual(['Ada will book the hall for the fair'])
  await decide('create_item')
  const reworded = '[ ] book the big hall for the fair'
  expect((await write(id, choir, reworded)).asked).toEqual([])
  const ticked = ['Mark done: Ada will book the hall for the fair']
  // Replaces the first blank, which is the one inside the box. The completion names the promise as
  // it was first accepted, not in the words of the reworded line.
  expect((await write(id, choir, reworded.replace(' ', 'x'))).asked).toEqual(ticked)
  await write(id, choir, fair)
  // the first task of the list isn't the first promise
  const copy = await write(undefined, fair, choir)
  // The copy lists the tasks in reverse. Matching by position would tick the choir; the expected
  // question is about the fair.
  expect([copy.asked, (await write(copy.id, fair.replace(' ', 'x'), choir)).asked]).toEqual([[], ticked])
})

test('a task that only says "Offer" is the one of a meeting, also beside another for the same person', async () => {
  const { ctx, replies, pending, hold, runJobs } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  const offer = { predicate: 'deliverable', object: 'the offer' }
  const made = promise('self', 'Ada sends Anna Berg the offer', { ...offer, counterparty: 'Anna Berg' })
  await hold('m', 1, ['Me', 'You get the offer', ...made])
  // The entry names no recipient. The other line of the note mentions Anna Berg, and that must
  // neither keep the task from being found as the meeting's promise nor make it a new one.
  const [, item] = promise('self', 'Ada: Offer', { ...offer, evidence: [{ u: 1, quote: 'Offer' }] })
  replies.set('note_extraction', JSON.stringify({ items: [item] }))
  const { id } = noteSave(ctx, { markdown: '- [ ] Offer\n- [ ] Call Anna Berg' })
  await runJobs(200_000)
  expect(pending()).toEqual([])
  // The scripted reply is not replaced, so the model still names the offer although its box is now
  // ticked. The tick decides, and the question names the meeting's promise in full.
  noteSave(ctx, { id, markdown: '- [x] Offer\n- [ ] Call Anna Berg' })
  await runJobs(200_000)
  expect(pending().map(({ summary }) => summary)).toEqual(['Mark done: Ada sends Anna Berg the offer'])
})

test('a copied task that holds two promises settles both', async () => {
  const { ctx, replies, pending, decide, runJobs } = await scripted()
  const line = 'Book the tent and order the flags'
  const write = async (box: string, id?: string) => {
    const items = ['Ada will book the tent', 'Ada will order the flags'].map(
      statement => promise('self', statement, { evidence: [{ u: 1, quote: line }] })[1],
    )
    replies.set('note_extraction', JSON.stringify({ items }))
    const note = noteSave(ctx, { id, markdown: `- [${box}] ${line}` })
    await runJobs(200_000)
    return { id: note.id, asked: pending().map(({ action }) => action) }
  }
  for (const _ of (await write(' ')).asked) await decide('create_item')
  // A second note with the same line asks nothing, because both promises are known. Ticking the
  // copy must settle both of them, not only the first one that matches the line.
  const { id, asked } = await write(' ')
  expect([asked, (await write('x', id)).asked]).toEqual([[], ['complete_item', 'complete_item']])
})

const SUMMARY = 'Ada will send Anna Berg the summary after the call'
// Columns: what the meeting promised, the task, the model's statement, and the expected questions.
// An empty list means the task was taken as the same promise. Leaving words out is fine, as in
// 'Summary', while an extra word, another person or another action makes it new. Sharing a word
// isn't enough: 'Update the website' is new beside updating the prices on it, and 'Sign the lease'
// is new beside sending the signed lease.
test.each([
  [SUMMARY, 'Send Anna the summary', 'Ada sends the summary to Anna Berg', []],
  [SUMMARY, 'Summary', 'Ada: Summary', []],
  [SUMMARY, 'Summary due:2026-03-20', 'Ada: Summary', []],
  [SUMMARY, 'Call Anna', 'Ada will call Anna Berg', ['create_item']],
  [SUMMARY, 'Send Anna the long summary', 'Ada sends the long summary to Anna Berg', ['create_item']],
  [SUMMARY, 'Send Tom the summary', 'Ada sends the summary to Tom Reed', ['create_item']],
  [
    'Ada will update the prices on the website',
    'Update the website',
    'Ada: Update the website',
    ['create_item'],
  ],
  ['Ada will send Anna Berg the offer', 'Check the offer', 'Ada will check the offer', ['create_item']],
  ['Adaは修理の請求書を送る', '請求書', 'Ada: 請求書', []],
  ['Adaは修理の請求書を送る', '修理', 'Ada: 修理', ['create_item']],
  ['Ada will send Anna Berg the offer', 'Offer', 'Ada checks the offer', ['create_item']],
  ['Ada will send the signed lease', 'Sign the lease', 'Ada will sign the lease', ['create_item']],
  ['Ada books the hotel in Oslo', 'Book the hotel', 'Ada will book the hotel', []],
  ['Adaは契約書を確認する', '契約書を返す', 'Adaは契約書を返す', ['create_item']],
  ['Adaは契約書を確認する', '契約書を送る', 'Adaは契約書を送る', ['create_item']],
  ['Adaは歓迎会の準備をする', '歓迎会の連絡', 'Adaは歓迎会の連絡をする', ['create_item']],
])(
  'beside what a meeting promised, "%s", the task "%s" is the same if it only says less',
  async (...told) => {
    const [promised, task, statement, asked] = told
    const { ctx, db, replies, hold, pending, runJobs } = await scripted()
    for (const name of ['Anna Berg', 'Tom Reed'])
      await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
    // Takes the recipient from the text, so the entry agrees with its statement. Where no name is
    // found the value is undefined, and `JSON.stringify` leaves it out of the reply.
    const forWhom = (text: string) => ({ counterparty: /Anna Berg|Tom Reed/.exec(text)?.[0] })
    await hold('m', 1, ['Me', 'I will', ...promise('self', promised, forWhom(promised))])
    const [quote = '', due = null] = task.split(' due:')
    const [, item] = promise('self', statement, { due, ...forWhom(statement), evidence: [{ u: 1, quote }] })
    replies.set('note_extraction', JSON.stringify({ items: [item] }))
    noteSave(ctx, { markdown: `- [ ] ${task}` })
    await runJobs(200_000)
    expect(pending().map(({ action }) => action)).toEqual(asked)
    // There is one row in each case, because a new promise is only asked about here and never
    // accepted. In the row with 'due:2026-03-20' the meeting had given no date, so the known
    // promise takes the one from the task without a question.
    expect(db.column('SELECT due_date FROM items')).toEqual([due])
  },
)

test('a line of a note that does more than a meeting promised asks about the rest', async () => {
  const { replies, ctx, hold, summaries, runJobs } = await scripted()
  const filed = { predicate: 'deliverable', object: 'contract' }
  await hold('m', 1, ['Me', 'I will sign it', ...promise('self', 'Ada will sign the contract', filed)])
  // Both entries share the object and the quoted line, and so does the meeting's promise its
  // object. Only the statements show that signing is known and printing is not.
  const line = { ...filed, evidence: [{ u: 1, quote: 'Sign the contract and print it' }] }
  const items = ['Ada signs the contract', 'Ada prints the contract'].map(
    statement => promise('self', statement, line)[1],
  )
  replies.set('note_extraction', JSON.stringify({ items }))
  noteSave(ctx, { markdown: '- [ ] Sign the contract and print it' })
  await runJobs(200_000)
  expect(summaries()).toEqual(['Ada prints the contract'])
})

test('"by Friday" is no later day when the note gets another line, and no new promise once it was kept', async () => {
  for (const status of ['active', 'completed']) {
    const { ctx, db, clock, replies, hold, summaries, runJobs } = await scripted()
    await hold('m', 1, ['Me', 'You get it', ...promise('self', 'Ada will send the offer')])
    const line = 'Send the offer by Friday'
    const write = async (due: string, ...more: string[]) => {
      const [, item] = promise('self', 'Ada sends the offer', { due, evidence: [{ u: 1, quote: line }] })
      replies.set('note_extraction', JSON.stringify({ items: [item] }))
      // `noteId` is declared further down, which works because `write` is first called after that
      // declaration. It is undefined on the first call and the id of the note on the second.
      const { id } = noteSave(ctx, { id: noteId, markdown: [line, ...more].join('\n') })
      await runJobs(200_000)
      return id
    }
    let noteId: string | undefined
    noteId = await write('2026-03-06')
    db.run('UPDATE items SET status = ?', status)
    // A week later the model reads the same 'by Friday' as March 13. The line was not touched, so
    // the date from the first reading stays, both while the promise is active and after it was
    // completed.
    clock.ms += 7 * 86_400_000
    await write('2026-03-13', 'Buy milk')
    expect([summaries(), db.column('SELECT due_date FROM items')]).toEqual([[], ['2026-03-06']])
  }
})

test.each([true, false])(
  'the question about a line that was corrected goes, though an older one was answered (after a newer one: %s)',
  async hasNewer => {
    const { ctx, clock, replies, summaries, pending, runJobs } = await scripted()
    let id: string | undefined
    const write = async (...lines: string[]) => {
      const items = lines.map(quote => promise('self', `Ada: ${quote}`, { evidence: [{ u: 1, quote }] })[1])
      replies.set('note_extraction', JSON.stringify({ items }))
      clock.ms += 60_000
      id = noteSave(ctx, { id, markdown: lines.join('\n') }).id
      await runJobs(200_000)
    }
    const accept = async (words: string) => {
      // Picks the question by words in its summary, because several are waiting and the test has
      // to answer a particular one.
      const { proposalId, changeId } = pending().find(({ summary }) => summary.includes(words))!
      await decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
    }
    await write('Book the hall', 'Order the flags')
    await accept('hall')
    if (hasNewer) {
      await write('Book the hall', 'Order the flags', 'Paint the fence')
      await accept('flags')
    }
    // The second line is replaced. Without `hasNewer` the question about the flags is still
    // waiting and must go; with it, the flags were accepted and the one about the fence must go.
    // In both cases the roof is the one question left.
    await write('Book the hall', 'Repair the roof')
    expect(summaries()).toEqual(['Ada: Repair the roof'])
  },
)

test('only the newest copy of a task is asked about, unless it is another one', async () => {
  const { ctx, replies, summaries, runJobs } = await scripted()
  for (const name of ['Anna Berg', 'Tom Reed'])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  const quote = 'Send the minutes'
  // Each pass saves a new note with the same task line. The second note for Anna Berg says what
  // the first did and leaves one question, while the two for Tom Reed differ in the choir and the
  // fair and keep one each: four notes, three questions.
  for (const whom of ['Anna Berg', 'Tom Reed for the choir', 'Anna Berg', 'Tom Reed for the fair']) {
    const more = { counterparty: whom.split(' for')[0], evidence: [{ u: 1, quote }] }
    const [, item] = promise('self', `Ada sends the minutes to ${whom}`, more)
    replies.set('note_extraction', JSON.stringify({ items: [item] }))
    noteSave(ctx, { markdown: `${whom}\n- [ ] ${quote}` })
    await runJobs(200_000)
  }
  const asked = ['Anna Berg', 'Tom Reed for the choir', 'Tom Reed for the fair']
  expect(summaries()).toEqual(asked.map(whom => `Ada sends the minutes to ${whom}`))
})

test('a tick is still asked about once its task was deleted, but not twice once it was reworded', async () => {
  const { write, decide, pending, open } = await withTasks()
  const { id } = await write(undefined, '[ ] Order flags', '[ ] Water the plants')
  for (const _ of [1, 2]) await decide('create_item')
  await write(id, '[x] Order flags', '[x] Water the plants')
  // The line about the plants is gone and the flags are reworded, still ticked, and read twice.
  // One question remains, about the plants. After it is accepted the promise about the flags is
  // still active, which is the single row at the end.
  for (const more of ['one', 'two']) await write(id, '[x] Order the big flags', more)
  expect(pending().map(({ summary }) => summary)).toEqual(['Mark done: Ada: Water the plants'])
  await decide('complete_item')
  expect(open()).toHaveLength(1)
})

// The number is how many promises exist afterwards. 1 means the meeting said the same thing in a
// full sentence; 2 means it spoke of something else, as with the figures that are only meant for
// the budget review. The task comes first here, so a short wording has to be recognised from the
// longer, later one.
test.each([
  ['Budget review', 'Ada will send the figures for the budget review', 2],
  ['Budget review', 'Ada will do the review of the budget', 1],
  ['Slides for the workshop', 'Ada will finish the slides for the workshop', 1],
  ['見積書の作成', 'Adaは見積書を作成する', 1],
])('a task "%s" and what a meeting promises later, "%s", are %i', async (task, promised, count) => {
  const { db, write, decide, hold } = await withTasks()
  await write(undefined, `[ ] ${task}`)
  await decide('create_item')
  await hold('m', '2027-03-01', ['Me', 'I will', ...promise('self', promised)])
  expect(db.column('SELECT statement FROM items')).toHaveLength(count)
})

/** A memory in which a note says what the test wrote beside it. */
async function withReadNotes() {
  const memory = await scripted()
  const { ctx, replies, runJobs, summaries } = memory
  // Maps a name chosen by the test to the id of its note: writing under the same name again edits
  // that note, and a new name makes another.
  const ids = new Map<string, string>()
  return {
    ...memory,
    async write(name: string, quote: string, reply: Record<string, object[]>, markdown = quote) {
      const entries = Object.entries(reply).map(([list, each]) => [
        list,
        each.map(entry => ({ evidence: [{ u: 1, quote }], ...entry })),
      ])
      replies.set('note_extraction', JSON.stringify({ items: [], ...Object.fromEntries(entries) }))
      ids.set(name, noteSave(ctx, { id: ids.get(name), markdown }).id)
      await runJobs(200_000)
      return summaries()
    },
  }
}

test('a plain line is what a meeting promised, too, but not the next step with it', async () => {
  const { db, hold, write } = await withReadNotes()
  await hold('m', 1, [
    'Me',
    "I'll draft it",
    ...promise('self', 'Ada will draft the agenda for the workshop'),
  ])
  // The line serves as the name of the note too, so each call makes a note of its own. The bullet
  // has no box, which makes it a plain line and not a task.
  const read = (line: string) =>
    write(line, line, { items: [promise('self', `Ada: ${line}`)[1]] }, `- ${line}`)
  expect([await read('Draft the agenda'), await read('Print the agenda')]).toEqual([
    [],
    ['Ada: Print the agenda'],
  ])
  // Drafting was joined to the meeting's promise and printing is merely asked about, so one row
  // exists.
  expect(db.column('SELECT statement FROM items')).toHaveLength(1)
})

const allergy = (object: string) => fact('Anna Berg', 'allergy', object)[1]
const works = (to: string) => ({ from: 'Anna Berg', to, type: 'colleague_of' })

test.each([
  ['Allergic to nuts', 'Allergic to nuts and eggs', allergy('nuts'), allergy('eggs'), 1],
  ['Allergic to nuts', 'Allergic to nuts and eggs', allergy('nuts'), allergy('nuts and eggs'), 1],
  ['Allergic to nuts', 'Allergic to nuts of all kinds', allergy('nuts'), allergy('nuts of all kinds'), 0],
  ['ナッツにアレルギー', 'ナッツにアレルギー、卵にも', allergy('ナッツ'), allergy('卵'), 1],
  ['Works with Ben Lee', 'Works with Ben Lee and Tom Reed', works('Ben Lee'), works('Tom Reed'), 1],
])('of "%s", which was accepted and is now "%s", only an addition is asked about', async (...told) => {
  const [first, second, known, added, count] = told
  const { ctx, decide, write } = await withReadNotes()
  for (const name of ['Anna Berg', 'Ben Lee', 'Tom Reed'])
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
  // Only relations have a `from`, so this tells which list of the reply, and later which kind of
  // question, a row is about.
  const list = 'from' in known ? 'relations' : 'items'
  await write('Anna', first, { [list]: [known] })
  await decide('from' in known ? 'create_relation' : 'create_item')
  // The model repeats the accepted fact beside the new one, so a count of 1 means that only the
  // addition was asked about. 'nuts of all kinds' says nothing beyond 'nuts' and gives 0.
  expect(await write('Anna', second, { [list]: [known, added] })).toHaveLength(count)
  if (count > 0) await decide('from' in known ? 'create_relation' : 'create_item', { action: 'reject' })
  // The exclamation mark changes the text so that the note is read again. The addition was
  // rejected in the step before, and the same reply must not bring it back.
  expect(await write('Anna', `${second}!`, { [list]: [known, added] })).toEqual([])
})

test('a promise that a note calls off is asked about, also after the next edit', async () => {
  const { db, hold, decide, write } = await withReadNotes()
  await hold('m', 1, ['Me', 'You get the manual', ...promise('self', 'Ada will write the manual')])
  const line = 'Nobody needs the manual any more'
  const earlier = [{ promise: null, now: 'withdrawn', statement: 'Write the manual', owner: 'self' }]
  // The second pass edits the note and gets the same reply. There must be exactly one question
  // after each pass, neither lost by the edit nor doubled.
  for (const text of [line, `${line}\nMore`])
    expect(await write('n', line, { earlier }, text)).toEqual(['Called off: Ada will write the manual'])
  await decide('supersede_item')
  expect(db.column(`SELECT status FROM items WHERE kind = 'commitment'`)).toEqual(['superseded'])
  // The reply still calls the promise off, but it is already superseded, so there is nothing left
  // to ask.
  expect(await write('n', line, { earlier }, `${line}\nEven more`)).toEqual([])
})

test.each([['create_entity', 'create_item'] as const, ['create_item', 'create_entity'] as const])(
  'the tasks of the note that introduces a project are its own, when %s is accepted before %s',
  async (...order) => {
    const { ctx, db, replies, runJobs, pending, decide } = await scripted()
    const tasks = ['Order the flags', 'Book the hall']
    const entries = tasks.map(quote => {
      const [, entry] = promise('self', quote, { project: 'Kestrel' })
      return { ...entry, evidence: [{ u: 1, quote }] }
    })
    const projects = [{ name: 'Kestrel', evidence: [{ u: 1, quote: 'Kestrel starts in May' }] }]
    replies.set('note_extraction', JSON.stringify({ items: entries, projects }))
    noteSave(ctx, {
      markdown: ['Kestrel starts in May', ...tasks.map(task => `- [ ] ${task}`)].join('\n'),
    })
    await runJobs(600_000)
    // Two tasks make two `create_item` changes, so each kind is answered until none is waiting.
    // When the tasks go first, the project isn't accepted yet at that moment, and they still have
    // to end up in it.
    for (const action of order)
      while (pending().some(change => change.action === action)) await decide(action)
    expect(db.column('SELECT context_project_id FROM items')).toEqual(['project:kestrel', 'project:kestrel'])
  },
)

test('"tomorrow" counts from the day on which a note was written', async () => {
  const { clock, prompts, write } = await withTasks()
  // One minute before midnight, in local time since the text names no zone. A TODAY taken from
  // some later moment than the save would say March 3, and 'tomorrow' would slip by a day.
  clock.ms = Date.parse('2026-03-02T23:59:00')
  await write(undefined, '[ ] Order flags tomorrow')
  expect(prompts.find(prompt => prompt.includes('Extract now'))).toContain('TODAY: 2026-03-02')
})

test('the same sentence in a later note is a promise of its own', async () => {
  const { ctx, replies, runJobs, decide, open } = await withTasks()
  for (const due of ['2026-04-03', '2026-04-10']) {
    // This is a plain sentence and not a task with a box. The words are identical in both notes,
    // yet each is accepted as a promise with its own Friday, so the first must not be moved to the
    // 10th.
    const quote = "I'll send the hours by Friday."
    const [, item] = promise('self', 'Ada: Send the hours', { due, evidence: [{ u: 1, quote }] })
    replies.set('note_extraction', JSON.stringify({ items: [item] }))
    noteSave(ctx, { markdown: quote })
    await runJobs(200_000)
    await decide('create_item')
  }
  expect(open()).toEqual(['2026-04-03', '2026-04-10'])
})

test('a date that a meeting moved stays when another line of the note is edited', async () => {
  const { write, hold, open } = await withTasks()
  const moved = { statement: 'Ada: Send the hours', owner: 'self' }
  const hours = promise('self', moved.statement, { predicate: 'deliverable', due: '2026-04-03' })
  await hold('first', 1, ['Me', "I'll send the hours", ...hours])
  const { id } = await write(undefined, '[ ] Send the hours due:2026-04-03')
  await write(id, '[ ] Send the hours due:2026-04-10')
  // The new date in the note took effect without a question being answered. That is the state the
  // later meeting then changes to the 15th.
  expect(open()).toEqual(['2026-04-10'])
  await hold('later', '2026-03-10', ['Me', 'On the 15th', 'reminders', { ...moved, due: '2026-04-15' }])
  // The line still says the 10th, but only 'More' was added. The date of an unchanged line must
  // not be applied again, or it would undo what the meeting decided.
  await write(id, '[ ] Send the hours due:2026-04-10', 'More')
  expect(open()).toEqual(['2026-04-15'])
})

test.each([
  ['How much is the lamp?', '4 May\nThe harbour lamp costs 90 euros.'],
  ['How much is the crane?\nAnd the lamp?', '4 May\nThe harbour lamp costs 90 euros.'],
  ['What is new at the harbour?', '4 May\nThe harbour lamp costs 90 euros.'],
  ['桟橋の修理はいくらですか？', '桟橋の修理は12万円です。'],
  ['Who has the key?', 'Ben has the key of the shed.'],
])('of a long log the answer to "%s" is told', async (question, told) => {
  const { ctx } = await openTestMemory()
  // The days come to about 17,800 characters, far beyond the 6,100 that the text may have, so
  // passages have to be chosen. Each day mentions the harbour and the crane, which makes those
  // words useless for finding the right one.
  const days = Array.from({ length: 400 }, (_, i) => `Day ${i}\nThe harbour crane moved ${i} crates.\n`)
  const log = [
    'Ben has the key of the shed.',
    ...days,
    '4 May',
    'The harbour lamp costs 90 euros.',
    '雨でした。桟橋の修理は12万円です。',
  ]
  // The title holds the words that the questions look for, so a match there can't stand in for
  // finding the passage. The wanted lines are at the very beginning and the very end of the log,
  // and '4 May' must come along with the sentence below it.
  noteSave(ctx, { title: 'Log of the harbour, key, lamp and 桟橋', markdown: log.join('\n') })
  const [note] = retrieveNotesForAnswer(ctx, question, [])
  expect(note?.text).toContain(told)
  expect(note?.text.length).toBeLessThan(6_100)
})

test('who was merged into another contact is still found by what notes say of them', async () => {
  const { ctx } = await openTestMemory()
  const people = ['Bob Miller', 'Robert Klein']
  await ctx.identity.applyOps(people.map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  const [from, into] = ['person:bob-miller', 'person:robert-klein']
  const { id } = noteSave(ctx, { markdown: `Ask @[${from}|Bob Miller] for the key` })
  // The note was saved before the merge and still mentions the old id, so both lookups have to
  // follow the merge from the new contact back to it. The question 'Anything new?' shares no word
  // with the note, which leaves the contact as the only way to find it.
  await ctx.identity.applyOps([{ op: 'mergeEntities', from, into }])
  expect(notesBacklinks(ctx, { entityId: into })).toMatchObject([{ id }])
  expect(retrieveNotesForAnswer(ctx, 'Anything new?', [into])).toMatchObject([{ noteId: id }])
  expect(noteGet(ctx, id).mergedEntityIds).toEqual([[from, into]])
})

test('a linked meeting and a mentioned contact have their present names in the list, tasks and search', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  const [person] = Object.values(
    (await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Ann Berg' }])).entities,
  )
  saveMeeting({ id: 'm1', title: 'Hello Jonas', lines: [['Me', 'Hello.']] })
  await runJobs()
  const markdown = `See [[meeting:m1|Hello Jonas]]\n- [ ] Ask @[${person!.id}|Ann Berg] of [[meeting:m1|Hello Jonas]]`
  const { id } = noteSave(ctx, { title: 'Plan', markdown })
  const known = await notesList(ctx)
  // Changes the title in the table alone; the note is not saved again. The square brackets in the
  // new title check that it doesn't break the link syntax it is put into.
  db.run(`UPDATE meetings SET title = 'The pier [2]'`)
  await ctx.identity.applyOps([{ op: 'renameEntity', entity: person!.id, name: 'Ann Bergmann' }])
  // The note's own text and time are unchanged, but the names it shows are not. Its row version
  // has to differ, or the update would carry a number here and the list would keep the old names.
  const [note] = noteListUpdate(await notesList(ctx), known.map(noteRowVersion))
  expect(note).toMatchObject({ preview: expect.stringMatching(/^See The pier \[2\] /) })
  expect(await notesTasks(ctx)).toMatchObject([{ text: 'Ask Ann Bergmann of The pier [2]' }])
  // The stored text keeps the names it was written with; the present ones are filled in for
  // reading. The search goes by the present ones as well, so 'Jonas' finds nothing although it
  // still stands in the markdown.
  expect(noteGet(ctx, id).markdown).toBe(markdown)
  const found = await Promise.all(['Bergmann', 'pier', 'Jonas'].map(query => notesSearch(ctx, { query })))
  expect(found.map(notes => notes.length)).toEqual([1, 1, 0])
})

test('a dismissed title or task is not suggested again in other words', async () => {
  const reply = { title: 'Crane rental', tasks: [{ text: 'Order the crane for Bergen' }] }
  const { ctx, runJobs } = await openTestMemory({
    llm: { complete: async () => ({ text: JSON.stringify(reply), usage: null as never }) },
  })
  const { id } = noteSave(ctx, { markdown: 'We need a crane.' })
  await runJobs(20_000)
  // Turns down the title and the task. The model's reply reads `reply` at each call, so changing
  // the object below changes the next reply.
  for (const chip of noteGet(ctx, id).suggestions)
    noteSuggestionDecide(ctx, { noteId: id, chipId: chip.id, accept: false })
  reply.title = 'A crane for Bergen'
  // The first text is the dismissed task in another order and must stay away, as must the reworded
  // title. The second differs in a single word, but Oslo is another place, so it is offered.
  reply.tasks = ['Crane for Bergen: order it', 'Order the crane for Oslo'].map(text => ({ text }))
  noteSave(ctx, { id, markdown: 'We need a crane. And one for Oslo.' })
  await runJobs(20_000)
  expect(noteGet(ctx, id).suggestions.map(({ label }) => label)).toEqual(['Order the crane for Oslo'])
})

test('suggestions add only what is new, and are never offered twice', async () => {
  const reply = {
    title: 'Crane',
    project: 'J9',
    people: [{ key: 'P1', text: 'Anna' }, { name: 'Nobody' }],
    tasks: [{ text: 'PAY  rent' }, { text: 'Order it', owner: 'P1', due: '2026-04-01' }],
    tags: ['##big lift', 'port', 'later'],
  }
  // `count` tells how often suggestions were asked for, and `meanwhile` runs during each model
  // call, so that a test can change a note while the model is still working.
  const calls = { count: 0, meanwhile: () => {} }
  const { ctx, runJobs } = await openTestMemory({
    llm: {
      async complete({ task }) {
        if (task === 'note_suggestions') calls.count++
        calls.meanwhile()
        // Puts words before the JSON, so the reader has to find the object inside the text.
        return { text: `Here: ${JSON.stringify(reply)}`, usage: null as never }
      },
    },
  })
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  const { id } = noteSave(ctx, { markdown: 'Anna has a crane.\n- [ ] Pay rent due:2026-03-01' })
  await runJobs(20_000)
  const { suggestions } = noteGet(ctx, id)
  // Of the reply, 'PAY  rent' is missing because the note already has that task, whatever its case
  // and blanks. The project 'J9' and the person without a key give no chip, and '##big lift' is
  // turned into a usable tag.
  expect(suggestions.map(({ label }) => label)).toEqual([
    'Crane',
    'Anna Berg',
    'Order it',
    'big-lift',
    'port',
    'later',
  ])
  for (const chip of suggestions)
    noteSuggestionDecide(ctx, { noteId: id, chipId: chip.id, accept: chip.label !== 'later' })
  await runJobs(20_000)
  // The accepted chips changed the note, which led to one more call. It got the same reply, and
  // the empty list below shows that neither accepted nor dismissed suggestions are offered again.
  expect(calls.count).toBe(2)
  expect(noteGet(ctx, id)).toMatchObject({
    title: 'Crane',
    suggestions: [],
    markdown: `@[person:anna-berg|Anna] has a crane.\n- [ ] Pay rent due:2026-03-01
- [ ] Order it @[person:anna-berg|Anna Berg] due:2026-04-01\n#big-lift #port`,
  })
  expect(() => noteSuggestionDecide(ctx, { noteId: id, chipId: 'sg_0', accept: true })).toThrow(
    'suggestion-not-found',
  )

  const late = noteSave(ctx, { markdown: 'before' })
  // Saves the note during the call, so the reply was made for 'before' while the note already says
  // 'after'. Suggestions for a text that is gone are not kept.
  calls.meanwhile = () => void noteSave(ctx, { id: late.id, markdown: 'after' })
  await runJobs(20_000)
  expect(noteGet(ctx, late.id).suggestions).toEqual([])
})

test('action items come in the language asked for and stand as the memory knows, without a damaged meeting', async () => {
  // Each section has an action and a plain point with the same text, so the single result below
  // shows that points are left out.
  const section = (text: string) => [
    {
      bullets: [
        { id: 'b', kind: 'action', text, ownerId: 4, owner: 'Ken', cite: 2 },
        { kind: 'point', text },
      ],
    },
  ]
  const notes = { primary_language: 'en', sections: section('Send'), renderings: { ja: section('送る') } }
  const library = {
    getMeetingsList: async () =>
      ['bad', 'good'].map(id => ({ id, folder_path: '/nowhere' }) as MeetingIndexEntry),
    // The notes of 'bad' have no sections at all. That meeting has to be passed over without
    // keeping the actions of 'good' from being listed.
    loadNotes: async (id: string) => (id === 'bad' ? {} : notes) as MeetingNotes,
  }
  const { ctx } = await openTestMemory()
  // The notes are in English with a Japanese rendering. With this language the text comes from the
  // rendering, '送る' rather than 'Send'.
  vi.spyOn(ctx, 'lang').mockReturnValue('ja')
  const actions = () => collectMeetingActions(ctx, library)
  expect(await actions()).toMatchObject([{ meetingId: 'good', text: '送る', owner: 'Ken', item: null }])

  const promise = { kind: 'commitment', subjectId: 'person:self' } as const
  // This promise comes from another meeting and must not be attached to the action. The next one
  // comes from 'good' and is, although its words differ from the action's, and its status
  // 'completed' shows as 'done'.
  learnedItem(ctx, { ...promise, statement: 'Ada calls' }, 'another')
  const { id } = learnedItem(ctx, { ...promise, statement: 'Ada sends it', status: 'completed' }, 'good')
  expect(await actions()).toMatchObject([{ item: { id, commitmentState: 'done' } }])
})
