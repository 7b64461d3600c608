/*
 * Exercises indexing at two levels: the plain functions that cut a transcript and count names, and
 * the whole path from a saved meeting through the jobs to a search result or the stored rows.
 * Tests of the second kind open a memory of their own, save a meeting and call runJobs before they
 * look. Where a change is followed by a check without another runJobs, the change has to take
 * effect on the rows directly.
 */
import { expect, test } from 'vitest'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { learnedItem, openTestMemory } from '../../../tests/support/memory.ts'
import { runExtract } from '../extraction/extract-meeting.ts'
import { reconcile } from '../jobs/reconcile.ts'
import { deleteEntity } from '../removal/contact-deletion.ts'
import { relinkMeetingSpeakers } from '../rows/relink-speakers.ts'
import { search } from '../search/search.ts'
import { findMentions } from './mentions.ts'
import { segmentTranscript, spokenText } from './segments.ts'

/**
 * As `texts.map(line)` hands over the position as `i`, the ids run u0, u1 and so on, and a span
 * like u0-u1 tells which lines a segment covers.
 */
const line = (text: string, i = 0) => ({
  id: `u${i}`,
  speakerId: 1,
  label: 'Bo',
  text,
  start: 3_700 + i,
  end: 3_701 + i,
})
const spans = (texts: string[]) =>
  segmentTranscript(texts.map(line)).map(one => `${one.startUtteranceId}-${one.endUtteranceId}`)

test('segments share a line, are shorter in Japanese, and cut a very long line', () => {
  // The limit is 1,200 here. One line counts 512, a second fits (512 + 500 = 1,012), a third does
  // not (1,024 + 500 = 1,524), and the last line of a segment opens the next one.
  expect(spans(Array(4).fill('x'.repeat(500)))).toEqual(['u0-u1', 'u1-u2', 'u2-u3'])
  // With Japanese text the limit is 600, so two lines of 400 don't fit together, and a segment of
  // one line has nothing to share.
  expect(spans(Array(3).fill('あ'.repeat(400)))).toEqual(['u0-u0', 'u1-u1', 'u2-u2'])
  // 5,000 characters are cut into pieces of 2,400, 2,400 and 200, which all keep the id of their
  // line.
  expect(spans(['x'.repeat(5_000)])).toEqual(['u0-u0', 'u0-u0', 'u0-u0'])
  expect(segmentTranscript([line('Hello')])[0]!.text).toBe('[1:01:40] Bo: Hello')
})

test('a name is a mention as a whole word, and a shared one only for its attendee', () => {
  const keys = [
    { key: 'ann', entityIds: ['a'] },
    { key: '田中', entityIds: ['t'] },
    { key: 'kim', entityIds: ['k1', 'k2'] },
    { key: 'くりす', entityIds: ['person:c'] },
    { key: 'とよた', entityIds: ['org:t'] },
  ]
  // spokenText removes the two "Ann:" labels; otherwise Ann would be counted three times instead
  // of once.
  const text = spokenText(
    '[00:01] Ann: Joanne met ANN and Kim.\n[00:05] Ann: 田中さんとクリスチャン、クリスさん、トヨタグループ',
  )
  // Kim is absent because two contacts hold the name and neither attended. The hiragana keys match
  // katakana text: クリスさん counts for the person but クリスチャン does not, while the organisation is
  // still found inside トヨタグループ.
  expect(Object.fromEntries(findMentions(text, keys, new Set()))).toEqual({
    a: 1,
    t: 1,
    'person:c': 1,
    'org:t': 1,
  })
  expect(findMentions(text, keys, new Set(['k2'])).get('k2')).toBe(1)
})

test('a full disk leaves the old index whole, and the work is done once there is room', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  const texts = () => db.column('SELECT text FROM segments')
  saveMeeting({ id: 'm', lines: [['Me', 'The first version']] })
  await runJobs()
  saveMeeting({
    id: 'm',
    lines: Array.from({ length: 400 }, (_, i) => ['Me', `Second version ${i} `.repeat(40)]),
  })
  // Three spare pages are far too few for 400 long lines, so the write fails midway and its
  // transaction has to bring the old segment back.
  db.exec(`PRAGMA max_page_count = ${db.scalar('PRAGMA page_count')! + 3}`)
  await runJobs()
  expect(db.scalar(`SELECT last_error FROM jobs WHERE kind = 'index'`)).toMatch(/full/)
  expect(texts()).toEqual(['[00:00] Me: The first version'])

  // The cap must be lifted before the next run, or the retried job would fail in the same way.
  db.exec('PRAGMA max_page_count = 100000')
  await runJobs(61_000)
  expect((await search(ctx, { query: 'second version' })).status).toBe('found')
  expect(texts().join()).not.toContain('first')
})

test('who attended follows the user’s corrections, which naming a speaker and reading again leave alone', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  const people = ['Carol', 'Dan', 'Eve']
  await ctx.identity.applyOps(people.map(name => ({ op: 'upsertEntity', kind: 'person', name })))
  const lines = [
    ['Dan', 'The penguin pump leaks'],
    ['Speaker 3', 'We will mend it'],
  ] as const
  saveMeeting({ id: 'm', lines })
  await runJobs()
  // The user's own entity is left out, so that the lists compared below hold just the contacts.
  const attendees = () =>
    db.column(`SELECT entity_id FROM meeting_entities WHERE role = 'attendee' AND entity_id <> 'person:self'`)
  const correct = (person: string, attending: boolean) =>
    ctx.identity.applyOps([{ op: 'setPersonMeetingAttendance', person, meetingId: 'm', attending }])
  await correct('Carol', true)
  expect(attendees().sort()).toEqual(['person:carol', 'person:dan'])
  // Carol speaks no line in this meeting; having attended is enough for a question with her name
  // to reach the passage.
  expect((await search(ctx, { query: 'What did Carol say about the penguin pump?' })).status).toBe('found')

  await deleteEntity(ctx, { entityId: 'person:dan', scope: 'unlink_meetings' })
  // The label "Speaker 3" names nobody, so the second speaker has no contact until this link is
  // made.
  relinkMeetingSpeakers(db, 'm', [{ speakerId: 2, entityId: 'person:eve' }])
  const corrected = ['person:carol', 'person:eve']
  expect(attendees().sort()).toEqual(corrected)
  // Reading the meeting again must not bring Dan back, although his name is still the label of the
  // first speaker.
  await runExtract(ctx, 'm')
  expect(attendees().sort()).toEqual(corrected)
  await correct('Carol', false)
  expect(attendees()).toEqual(['person:eve'])
})

test('naming a speaker links their passages without indexing again', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Bo Chen' }])
  saveMeeting({ id: 'm', lines: [['Speaker 2', 'Good morning']] })
  await runJobs()
  const link = [{ speakerId: 1, entityId: 'person:bo-chen' }]
  // The second call finds the link already in place and reports that nothing changed. No job runs
  // between linking and searching.
  expect([relinkMeetingSpeakers(db, 'm', link), relinkMeetingSpeakers(db, 'm', link)]).toEqual([true, false])
  expect((await search(ctx, { query: 'What did Bo Chen say?' })).passages).toMatchObject([
    { speakerEntityIds: ['person:bo-chen'] },
  ])
})

test('a meeting is found by its title, also after it was renamed', async () => {
  const { ctx, saveMeeting, runJobs } = await openTestMemory()
  const statuses: string[] = []
  for (const title of ['Harbour review', 'Office move']) {
    // The lines are the same in both rounds, and neither query occurs in them, so a hit can come
    // from the title alone.
    saveMeeting({ id: 'm', title, lines: [['Bo', 'Then we take the second floor.']] })
    await runJobs()
    for (const query of ['harbour', 'office']) statuses.push((await search(ctx, { query })).status)
  }
  expect(statuses).toEqual(['found', 'nothing_found', 'nothing_found', 'found'])
})

test('an index from before titles were searched gets them without a look at the library', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  saveMeeting({ id: 'm', title: 'Harbour review', lines: [['Bo', 'Then we take the second floor.']] })
  await runJobs()
  const { id } = learnedItem(ctx, { subjectId: SELF_ID, statement: 'Rents the second floor' }, 'm')
  // Emptying both full-text tables and dropping the marker imitates the older state; the segments
  // and items themselves stay stored.
  db.exec(`DELETE FROM meta WHERE key = 'index:titles'; DELETE FROM segments_fts; DELETE FROM items_fts`)
  // Any attempt to load the meeting now fails the test, so the search rows have to be rebuilt from
  // what the database holds.
  ctx.meetings.get = async () => expect.unreachable()
  await reconcile(ctx)
  expect((await search(ctx, { query: 'harbour' })).status).toBe('found')
  const found = await search(ctx, { query: 'floor' })
  expect(found).toMatchObject({ status: 'found', items: [{ id }] })
})
