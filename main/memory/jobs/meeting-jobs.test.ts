/*
 * Follows meetings through the queue of background jobs: indexing, embedding, extraction, purging
 * and catching up after missed events. Most tests save a meeting or raise an event, let runJobs
 * work the queue off, and compare memoryStatus or the rows themselves. Reconcile is called where
 * the memory has to find out by itself what is left to do. Network services are replaced by mocks,
 * so a test can also prove that nothing was sent.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { learnedItem, meetingDataOf, openTestMemory, TEST_NOW } from '../../../tests/support/memory.ts'
import { BACKFILL_OPEN, backfillLedger } from '../context/backfill.ts'
import type { MemoryContext } from '../context/context.ts'
import { allowNetwork, priorityFor, queueItemEmbedding } from '../context/queue-work.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { addDays, nowIso } from '../db/times.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { recordUsage, usageReport } from '../service/ai-usage.ts'
import { setSettings } from '../service/settings.ts'
import { memoryStatus } from '../service/status.ts'
import { rebuild } from './rebuild.ts'
import { reconcile } from './reconcile.ts'
import { runIndex } from './run-index.ts'

const lines = [['Me', 'We will ship the harbour plan in April.']] as const
/**
 * The pattern takes jobs whose key has an id starting with m after the colon, so that jobs not
 * tied to these test meetings stay out. A lower priority number comes first.
 */
const queued = ({ db }: MemoryContext) =>
  db.column(`SELECT key || ' ' || priority FROM jobs WHERE key GLOB '*:m*' ORDER BY priority, next_run_at`)
/**
 * Gives the same vector for any text, which is enough because these tests ask whether something
 * was embedded, not how well it matches.
 */
const embed = () =>
  vi.fn(async (texts: string[]) => ({ model: 'm', dims: 2, vectors: texts.map(() => Float32Array.of(1, 0)) }))

test('older meetings are less urgent', async () => {
  await openTestMemory()
  const dates = [1, -2, -30, -365, -5_000].map(days => addDays(TEST_NOW, days))
  // Tomorrow counts as recent. A missing date and an unreadable one both get 92, the same as a
  // meeting from a year ago.
  expect([...dates, null, 'soon'].map(date => priorityFor(date, 40))).toEqual([10, 10, 44, 92, 110, 92, 92])
})

test('a back-fill makes all meetings searchable before it learns from any, and ends', async () => {
  const { ctx, db, library, runJobs } = await openTestMemory({ llm: { embed: embed() } })
  for (const [id, days] of [
    ['m-old', -700],
    ['m-new', -30],
  ] as const)
    library.set(id, meetingDataOf({ id, date: addDays(TEST_NOW, days), lines }))
  await reconcile(ctx)
  // Reconcile has queued just the indexing so far, the newer meeting first, and marked the
  // back-fill as open.
  expect([queued(ctx), getMeta(db, BACKFILL_OPEN)]).toEqual([['index:m-new 19', 'index:m-old 37'], '1'])
  for (const meetingId of library.keys()) await runIndex(ctx, { meetingId, backfill: true })
  // The later index job has 37 and the earliest extraction 44, so both meetings are indexed before
  // either is learned from.
  expect(queued(ctx).filter(job => !job.startsWith('index'))).toEqual([
    'embed:m-new 34',
    'embed:m-old 38',
    'extract:m-new 44',
    'extract:m-old 110',
  ])
  await runJobs()
  // No extraction service is mocked here, so equal hashes stand for finished extraction; the next
  // reconcile then finds nothing left and closes the back-fill.
  db.run('UPDATE meetings SET extracted_hash = content_hash')
  await reconcile(ctx)
  expect([queued(ctx), getMeta(db, BACKFILL_OPEN)]).toEqual([[], '0'])
})

test('an excluded meeting is not sent anywhere nor waited for, until it is taken back', async () => {
  const llm = { embed: embed(), complete: vi.fn() }
  const { ctx, saveMeeting, runJobs } = await openTestMemory({ llm })
  // Excluded before it is saved, so there is no moment in which the meeting could be sent.
  await ctx.identity.applyOps([{ op: 'setMeetingExcludedFromVault', meetingId: 'm1', excluded: true }])
  saveMeeting({ id: 'm1', lines })
  await runJobs()
  await reconcile(ctx)
  await runJobs()
  // The meeting is indexed on the device all the same, and its missing embedding neither counts as
  // pending nor keeps the semantic search from being ready.
  expect(memoryStatus(ctx)).toMatchObject({ indexedMeetings: 1, semantic: 'ready', pendingJobs: 0 })
  expect([llm.embed.mock.calls, llm.complete.mock.calls]).toEqual([[], []])
  // The stored flag now differs from the library's, which makes prepareMeetingIndex go on although
  // the transcript is the same.
  await ctx.identity.applyOps([{ op: 'setMeetingExcludedFromVault', meetingId: 'm1', excluded: false }])
  await runJobs()
  await runJobs()
  expect(memoryStatus(ctx).embeddedMeetings).toBe(1)
})

test.each([
  ['added by a link takes', 's1', false],
  ['recorded leaves', undefined, true],
])('a deleted meeting that was %s speakers of whom nothing else is known', async (_, share, stay) => {
  const { ctx, library, saveMeeting, runJobs } = await openTestMemory()
  const names = ['Kim', 'Noted Nora', 'Owing Olaf', 'Seen Sam']
  const upsert = (name: string) => ({ op: 'upsertEntity', kind: 'person', name }) as const
  await ctx.identity.applyOps([upsert('Known Kai')])
  // Kai was already known without this meeting; the other four come into being through it. Below,
  // Nora gets a note, Olaf owes something and Sam speaks in a second meeting, which leaves Kim as
  // the one with nothing else.
  await ctx.identity.applyOps(
    [...names, 'Known Kai'].map(name => ({ ...upsert(name), meetingId: 'm1' })),
    'meeting',
  )
  await ctx.identity.applyOps([{ op: 'addNote', entity: 'Noted Nora', note: 'Likes tea' }])
  learnedItem(ctx, { subjectId: 'person:self', ownerId: 'person:owing-olaf', statement: 'Send it' })
  saveMeeting({ id: 'm1', lines: names.map(name => [name, 'Good morning.']) })
  // Set before the jobs run, because indexing is what copies the origin of the meeting into its
  // row.
  Object.assign(library.get('m1')!.metadata, { imported_from_share: share })
  saveMeeting({ id: 'm2', lines: [['Seen Sam', 'Good morning.']] })
  await runJobs()
  ctx.onMeetingEvent('deleted', 'm1')
  await runJobs()
  const left = Object.values(ctx.identity.store.entities).map(({ name }) => name)
  // Everybody but Kim stays in both cases; whether Kim does depends on how the meeting came in.
  expect(left).toEqual(expect.arrayContaining([...names.slice(1), 'Known Kai']))
  expect(left.includes('Kim')).toBe(stay)
})

test('a meeting that is restored before its purge ran is not purged, and one restored later returns', async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  saveMeeting({ id: 'm1', lines })
  await runJobs()
  ctx.onMeetingEvent('deleted', 'm1')
  // No job runs between the two events, so the restoring has to undo a purge that is still
  // waiting.
  ctx.onMeetingEvent('restored', 'm1')
  await runJobs()
  expect(ctx.meetingTombstonedAt('m1')).toBeNull()
  ctx.onMeetingEvent('deleted', 'm1')
  await runJobs()
  // This time the purge has run: the row is gone and a tombstone is left, which the later
  // restoring must overcome.
  expect([getMeetingRow(db, 'm1'), ctx.meetingTombstonedAt('m1')]).toEqual([undefined, nowIso()])
  ctx.onMeetingEvent('restored', 'm1')
  await runJobs()
  expect(memoryStatus(ctx).indexedMeetings).toBe(1)
})

test('a deletion that the memory missed is caught up on, but only when the folder is really gone', async () => {
  const { ctx, db, library, saveMeeting, runJobs } = await openTestMemory()
  // The first folder is missing from a place that exists, the second still exists, and for the
  // third even the parent is missing, as with a drive that is not connected. Only the first proves
  // a deletion.
  const folders = {
    deleted: join(tmpdir(), 'tavrine-gone'),
    unlisted: tmpdir(),
    unmounted: '/no/drive/meeting',
  }
  for (const [id, folder] of Object.entries(folders)) {
    saveMeeting({ id, lines })
    await runJobs()
    // Set after indexing, which writes the folder from the library's entry and would replace it.
    db.run('UPDATE meetings SET folder_path = ? WHERE id = ?', folder, id)
  }
  library.clear()
  ctx.meetings.forget()
  await reconcile(ctx)
  expect(db.column('SELECT meeting_id FROM segments ORDER BY 1')).toEqual(['unlisted', 'unmounted'])
  // Catching up removes the rows but leaves no tombstone, unlike a deletion reported by an event.
  expect(ctx.meetingTombstonedAt('deleted')).toBeNull()
})

test("what a deleted meeting taught does not live on in a contact's summary", async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Ann' }])
  saveMeeting({ id: 'm1', lines })
  await runJobs()
  learnedItem(ctx, { subjectId: 'person:ann', statement: 'Ann is leaving.' }, 'm1')
  // Both have a summary, but only Ann has an item learned from the meeting, so hers alone has to
  // go.
  for (const id of ['person:ann', 'person:self'])
    db.run(`INSERT INTO entity_summaries VALUES (?, 'Leaving.', '', '')`, id)
  ctx.onMeetingEvent('deleted', 'm1')
  await runJobs()
  expect(db.column('SELECT entity_id FROM entity_summaries')).toEqual(['person:self'])
})

test('a second event does not take the force from a waiting index job', async () => {
  const { ctx } = await openTestMemory()
  ctx.onMeetingEvent('speakersChanged', 'm1')
  // Both events meet in the one waiting job `index:m1`. The later payload must not simply replace
  // the earlier one, or the segments would keep the old speakers when the transcript's hash is
  // unchanged.
  ctx.onMeetingEvent('transcriptChanged', 'm1')
  expect(ctx.jobs.payloadOf('index:m1')).toMatchObject({ force: true })
})

test('while paused meetings are only indexed; resuming catches up', async () => {
  const { ctx, saveMeeting, runJobs } = await openTestMemory({ llm: { embed: embed() } })
  // Values that make no sense are replaced, not stored: a negative retention becomes null, and a
  // word where a boolean belongs becomes true.
  expect(setSettings(ctx, { paused: true, retentionDays: -5, semanticIndex: 'no' as never })).toMatchObject({
    paused: true,
    retentionDays: null,
    semanticIndex: true,
  })
  saveMeeting({ id: 'm1', lines })
  await runJobs()
  expect(memoryStatus(ctx)).toMatchObject({ indexedMeetings: 1, embeddedMeetings: 0, extractedMeetings: 0 })
  // The meeting is not saved again, so resuming itself has to bring the skipped work back.
  setSettings(ctx, { paused: false })
  await runJobs()
  expect(memoryStatus(ctx).semantic).toBe('ready')
})

test('the search by meaning comes back after a moment without its service', async () => {
  const llm = { embed: embed() }
  // Just the first call gets null; later ones receive vectors again.
  llm.embed.mockResolvedValueOnce(null as never)
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory({ llm })
  const { id } = learnedItem(ctx, { subjectId: 'person:self', statement: 'Has a crane.' })
  queueItemEmbedding(ctx)
  await runJobs()
  saveMeeting({ id: 'm1', lines })
  await runJobs()
  // The item's failed request has switched the semantic search off, so the meeting saved
  // afterwards is not embedded either.
  expect(memoryStatus(ctx)).toMatchObject({ embeddedMeetings: 0, semantic: 'off' })
  await runJobs(3_600_000)
  await runJobs()
  expect(memoryStatus(ctx)).toMatchObject({ embeddedMeetings: 1, semantic: 'ready' })
  // The item whose request failed is caught up on as well, without being queued again by the test.
  expect(db.column(`SELECT owner_id FROM vectors WHERE owner_type = 'item'`)).toEqual([id])
})

test('the back-fill has a daily limit and a cap across devices', async () => {
  const { ctx, db } = await openTestMemory()
  const usage = {
    inputTokens: 5,
    outputTokens: 0,
    cachedInputTokens: 0,
    usd: 0.25,
    ttftMs: null,
    totalMs: 1,
    tier: 'embed',
  } as const
  // The same cost is recorded once with the back-fill closed and once with it open. The report
  // shows both, 0.50 in all, while the back-fill ledger holds just the second 0.25.
  for (const open of ['0', '1']) {
    setMeta(db, BACKFILL_OPEN, open)
    recordUsage(ctx, { task: 'embedding', ref: null, usage })
  }
  expect(usageReport(ctx)).toMatchObject({
    totalUsd: 0.5,
    totalCalls: 2,
    byTask: [{ task: 'embedding', inputTokens: 10 }],
  })
  expect(backfillLedger(db)).toEqual({ usd: 0.25, meetings: 0, capped: false })
  // Another device's 1.25 and the 0.25 from here make 1.50, which reaches the cap. The unreadable
  // entry is passed over instead of failing the sum.
  setMeta(db, 'backfill_ledger:laptop', '{"usd":1.25,"meetings":3}')
  setMeta(db, 'backfill_ledger:broken', '{')
  expect(backfillLedger(db)).toEqual({ usd: 1.5, meetings: 3, capped: true })
  setMeta(db, 'backfill:2026-03-10', '150')
  // With these limits reached, an extraction for the back-fill has to wait, while one for a
  // meeting outside it may still run.
  expect(
    [true, false].map(backfill =>
      allowNetwork(ctx, { kind: 'extract', payload: { meetingId: 'm', backfill } }),
    ),
  ).toEqual([false, true])
})

test('a rebuild is estimated first, and then reads every meeting that is not excluded', async () => {
  const { ctx, db } = await openTestMemory()
  // The hashes are equal, so none of the four needs reading by itself. The first has no duration
  // but still counts as a meeting; the last is excluded and must not add its long duration to the
  // estimate.
  for (const [id, seconds, excluded] of [
    ['m1', null, 0],
    ['m2', 3_600, 0],
    ['m3', 600, 0],
    ['m4', 99_999, 1],
  ] as const)
    db.run(
      `INSERT INTO meetings (id, title, date, duration_sec, excluded, content_hash, extracted_hash, updated_at) VALUES (?, '', ?, ?, ?, 'h', 'h', '')`,
      id,
      TEST_NOW,
      seconds,
      excluded,
    )
  expect(rebuild(ctx)).toEqual({ meetings: 0, estimatedUsd: 0, estimatedDays: 0, started: false })
  expect(rebuild(ctx, { scope: 'all', dryRun: true })).toEqual({
    meetings: 3,
    estimatedUsd: 0.01,
    estimatedDays: 1,
    started: false,
  })
  // The dry run has estimated three meetings and queued none.
  expect(queued(ctx)).toEqual([])
  rebuild(ctx, { scope: 'all', dryRun: false })
  // Called without a scope, rebuild found nothing at first; now it counts the three that were just
  // marked to be read again.
  expect([queued(ctx).length, rebuild(ctx).meetings]).toEqual([3, 3])
})
