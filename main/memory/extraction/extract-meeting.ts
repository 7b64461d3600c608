/*
 * Reads one indexed meeting with the model and stores what came of it. Cheap checks come first,
 * then a lease is taken, the model reads, and one transaction replaces the meeting's old evidence
 * with the new. The content hash of the row loaded at the start ties the steps together: it is
 * compared with the files before and after the reading, and again by the update that marks the
 * meeting as read. Summaries and embeddings are only queued, after the commit.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import { isPlaceholderId } from '../../../common/memory/keys.ts'
import { distinctValues } from '../../../common/values.ts'
import { BACKFILL_OPEN, backfillLedger, countBackfilled, recordBackfillSpend } from '../context/backfill.ts'
import type { MemoryContext } from '../context/context.ts'
import { FRESH_PRIORITY, priorityFor, queueIndex, queueItemEmbedding } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { setMeta } from '../db/meta.ts'
import type { MeetingRow } from '../db/row-types.ts'
import { finalUtterances, transcriptContentHash } from '../indexing/segments.ts'
import { quoteFoundIn } from '../prompts/quotes.ts'
import { entitiesLearnedOf, resetMeetingEvidence } from '../removal/meeting-memory.ts'
import { followDates } from '../review/follow-dates.ts'
import { moveOwnWords } from '../review/move-own-words.ts'
import { insertAudit } from '../rows/audit.ts'
import { EXTRACT_AGAIN, getMeetingRow } from '../rows/meetings.ts'
import { repointEntity } from '../rows/repoint.ts'
import { queueEntitySummary, renewSummaries } from '../summaries/entity-summary.ts'
import { applyExtraction } from './apply/apply-extraction.ts'
import { earlierItems, toldByLines } from './apply/earlier-reading.ts'
import type { ApplyContext, SourceMeeting } from './apply/run.ts'
import { formerLines } from './former-lines.ts'
import { ExtractionLease, PIPELINE_VERSION, reopenExtraction } from './lease.ts'
import { linkMeetingProjects } from './project-links.ts'
import { readMeeting } from './read-meeting.ts'
import type { ExtractionReply } from './reply/parse-reply.ts'
import { rosterFor } from './roster.ts'

const LEASE_RETRY_MS = 300_000
const SUMMARY_DELAY_MS = 600_000

/** Learns from one indexed meeting. Everything is written in one transaction at the end, or nothing is. */
export async function runExtract(ctx: MemoryContext, meetingId: string, backfill = false): Promise<void> {
  const { db } = ctx
  await ctx.catchUp()
  if (ctx.settings.paused) return
  // A backfill that has reached its cap closes itself before the meeting is even looked up; a
  // fresh meeting passes whatever the ledger says.
  if (backfill && backfillLedger(db).capped) return setMeta(db, BACKFILL_OPEN, '0')
  const meeting = getMeetingRow(db, meetingId)
  if (!meeting?.content_hash || meeting.excluded) return
  const data = await unchangedMeeting(ctx, meeting)
  if (!data) return

  // Comes before the lease is asked for, as a refusal of "done" further down would mark the
  // meeting as read without reading it.
  if (meeting.extracted_hash === EXTRACT_AGAIN) await reopenExtraction(ctx, meetingId)
  const lease = new ExtractionLease(ctx, meetingId, meeting.content_hash)
  try {
    if (await lease.acquire()) await extractLeased(ctx, meeting, data, lease, backfill)
  } finally {
    // Runs also when the model throws, so that the lease is given back; the error still reaches
    // the caller.
    await lease.release()
  }
  // The database may have been closed while the model read. After "server" the meeting is neither
  // marked nor queued again here.
  if (!db.isOpen || !lease.refusal || lease.refusal === 'server') return
  if (lease.refusal === 'done') {
    markExtracted(db, meeting)
    return ctx.emitStatus()
  }
  const priority = backfill ? priorityFor(meeting.date, 40) : FRESH_PRIORITY
  ctx.jobs.enqueue(
    'extract',
    `extract:${meetingId}:lease`,
    { meetingId, backfill },
    priority,
    LEASE_RETRY_MS,
    { debounce: true },
  )
}

async function extractLeased(
  ctx: MemoryContext,
  meeting: MeetingRow,
  data: MeetingData,
  lease: ExtractionLease,
  backfill: boolean,
): Promise<void> {
  const { db } = ctx
  const { imported_from_share } = data.metadata
  const roster = await rosterFor(ctx, meeting.id, data.metadata)
  const lines = finalUtterances(data)
  const mayGoOn = async () => (await lease.renewIfDue()) && isStillWanted(db, meeting)
  const reading = await readMeeting(ctx, { meeting, lines, roster, backfill, mayGoOn })
  // The last check before anything is written. A reading whose lease is lost or whose transcript
  // has changed is dropped as a whole.
  if (!reading || !(await lease.renew()) || !(await unchangedMeeting(ctx, meeting))) return

  // Null leaves an item where it is. It moves only if its line still exists, has another speaker
  // now and still contains the quote: words stored for speaker 1 on a line that is now speaker 2's
  // go to the roster entry of speaker 2.
  moveOwnWords(ctx, meeting.id, ({ utterance_id, speaker_id, quote }) => {
    const line = lines.find(({ id }) => id === utterance_id)
    if (!line || line.speakerId === speaker_id || !quoteFoundIn(quote, line.text)) return null
    return roster.find(({ speakerId }) => speakerId === line.speakerId)
  })
  const { id, title, date, created_at: createdAt } = meeting
  // Taken before storeReading clears the evidence: somebody whom the new reading no longer
  // mentions couldn't be found afterwards, yet their summary needs renewing.
  const formerly = entitiesLearnedOf(db, id)
  const former = await formerLines(ctx, data)
  const { touchedEntities, projectIds } = storeReading(ctx, meeting, reading.reply, {
    source: imported_from_share ? 'import' : 'meeting',
    meeting: {
      id,
      title,
      date,
      createdAt,
      // contacts may have been merged, or told apart again, while the model read
      roster: await rosterFor(ctx, meeting.id, data.metadata),
      utterances: lines,
      refs: reading.refs,
      readBefore: meeting.extracted_hash !== null,
      formerLines: former,
    },
  })
  if (backfill) {
    countBackfilled(db)
    recordBackfillSpend(db, 0, 1)
  }
  for (const entityId of touchedEntities) {
    if (entityId !== SELF_ID && !isPlaceholderId(entityId))
      queueEntitySummary(ctx, entityId, 70, SUMMARY_DELAY_MS)
  }
  // it is read again because something was corrected in it
  if (!backfill) renewSummaries(ctx, formerly)
  queueItemEmbedding(ctx)
  ctx.emitChanged(touchedEntities, projectIds)
  // Reported only after the commit. If storing throws, the finally in runExtract gives the lease
  // back instead.
  await lease.done()
  followDates(ctx)
}

function storeReading(
  ctx: MemoryContext,
  row: MeetingRow,
  reply: ExtractionReply,
  { source, meeting }: { source: ApplyContext['source']; meeting: Omit<SourceMeeting, 'earlier' | 'told'> },
): { touchedEntities: Set<string>; projectIds: string[] } {
  const { db, lang } = ctx.readCtx()
  const { id: meetingId, title } = meeting
  const attendees = new Set(distinctValues(meeting.roster.map(({ entityId }) => entityId)))
  return db.tx(() => {
    // Comes first, so that what is collected as known below already has the ids of contacts in
    // place of speaker placeholders.
    settleSpeakers(db, meeting)
    // Collected before the reset, which takes away the evidence of the last reading.
    const known = { earlier: earlierItems(db, meeting), told: toldByLines(db, meetingId) }
    resetMeetingEvidence(db, meetingId)
    const result = applyExtraction(ctx, { source, meeting: { ...meeting, ...known } }, reply)
    const text = meeting.utterances
      .map(line => line.text)
      .join('\n')
      .slice(0, 200_000)
    const linked = linkMeetingProjects(db, {
      meetingId,
      title,
      text,
      attendees,
      tagged: result.touchedProjects,
      lang,
    })
    // Inside the transaction, so that a failed write also leaves the meeting unread.
    markExtracted(db, row)
    const summary = `Read ${title}: ${result.appliedItems.length} memories, ${result.proposalIds.length} for review`
    insertAudit(db, {
      actor: 'extraction',
      op: 'extract_meeting',
      targetType: 'meeting_link',
      targetId: meetingId,
      summary,
    })
    return { touchedEntities: result.touchedEntities, projectIds: [...linked, ...result.touchedProjects] }
  })
}

/** What was stored or proposed for an unnamed speaker belongs to the contact who it turned out to be. */
function settleSpeakers(db: MemoryDb, { id, roster }: Pick<SourceMeeting, 'id' | 'roster'>): void {
  for (const { speakerId, entityId } of roster) {
    if (entityId && !isPlaceholderId(entityId)) repointEntity(db, `speaker:${id}:${speakerId}`, entityId)
  }
}

function isStillWanted(db: MemoryDb, { id, content_hash }: MeetingRow): boolean {
  // A closed database or a missing row gives undefined, which can't equal the hash, as runExtract
  // lets only meetings with a hash through.
  const current = db.isOpen ? getMeetingRow(db, id) : undefined
  return current?.content_hash === content_hash && !current.excluded
}

/** The files are asked, not only the index: the job that would index an edit waits behind this one. */
async function unchangedMeeting(ctx: MemoryContext, meeting: MeetingRow): Promise<MeetingData | null> {
  const data = await ctx.meetings.get(meeting.id)
  if (!data || !isStillWanted(ctx.db, meeting)) return null
  if (transcriptContentHash(finalUtterances(data)) === meeting.content_hash) return data
  // The index is behind the files. The meeting is indexed anew, and this reading ends without
  // marking it.
  queueIndex(ctx, meeting.id)
  return null
}

function markExtracted(db: MemoryDb, { id, content_hash }: MeetingRow): void {
  // If the meeting was indexed again since the row was loaded, the hash no longer matches, no row
  // is updated and the new text still counts as unread.
  db.run(
    'UPDATE meetings SET extracted_hash = content_hash, pipeline_version = ? WHERE id = ? AND content_hash = ?',
    PIPELINE_VERSION,
    id,
    content_hash,
  )
}
