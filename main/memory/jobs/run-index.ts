/*
 * Brings one meeting's index up to date and then queues extraction and embedding where the stored
 * row still lacks them. The slow preparation is awaited first, and its result goes to
 * `indexMeeting`, which writes without an await.
 */
import type { MemoryContext } from '../context/context.ts'
import type { JobPayloads } from '../context/job-kinds.ts'
import {
  embeddingsWanted,
  needsEmbedding,
  needsExtraction,
  queueEmbedding,
  queueExtraction,
} from '../context/queue-work.ts'
import { mergeSegmentIndex } from '../indexing/merge-index.ts'
import { prepareMeetingIndex } from '../indexing/prepare-index.ts'
import { indexMeeting } from '../indexing/write-index.ts'
import { getMeetingRow } from '../rows/meetings.ts'

/** Indexes one meeting and queues the stages that follow. */
export async function runIndex(
  ctx: MemoryContext,
  { meetingId, force = false, backfill = false }: JobPayloads['index'],
): Promise<void> {
  const { db } = ctx
  const item = (await ctx.meetings.list()).find(({ id }) => id === meetingId)
  // A meeting that has left the list ends the job with nothing written.
  if (!item) return
  const meeting = { item, data: await ctx.meetings.get(meetingId) }
  const prepared = await prepareMeetingIndex(db, { ...meeting, store: ctx.identity.store, force })
  // the user may have excluded the meeting meanwhile
  const changed = indexMeeting(db, { ...meeting, store: ctx.identity.store, prepared })

  // Read only after the write, so that the checks below judge the hashes as they are now.
  const row = getMeetingRow(db, meetingId)
  if (!row?.content_hash) return
  if (needsExtraction(row) && !ctx.settings.paused) queueExtraction(ctx, row, backfill)
  if (needsEmbedding(row) && embeddingsWanted(ctx)) queueEmbedding(ctx, row, backfill)
  // Stands below the queueing, so an unchanged index still gets its missing stages and only skips
  // the upkeep.
  if (!changed) return
  ctx.emitStatus()
  await mergeSegmentIndex(db)
  await db.checkpoint()
}
