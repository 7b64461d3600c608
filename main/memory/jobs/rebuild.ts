/*
 * Picks the meetings to read again, estimates hours, cost and days from them, and unless the run
 * is dry queues their extraction followed by one reconcile job. The estimate comes from the same
 * rows in both modes, so a dry run shows what a real one would queue.
 */
import type { RebuildEstimate, RebuildRequest } from '../../../common/memory/status.ts'
import { BACKFILL_MEETINGS_PER_DAY } from '../context/backfill.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueExtraction, queueReconcile } from '../context/queue-work.ts'
import type { MeetingRow } from '../db/row-types.ts'
import { EXTRACT_AGAIN } from '../rows/meetings.ts'

/** Extraction and embedding together. */
const USD_PER_MEETING_HOUR = 0.0032

/** Reads meetings again, all of them or those not yet learned from. A dry run only estimates. */
export function rebuild(
  ctx: MemoryContext,
  { scope, dryRun }: RebuildRequest = { scope: 'missing', dryRun: true },
): RebuildEstimate {
  const { db } = ctx
  const meetings = db.all<MeetingRow>(
    'SELECT * FROM meetings WHERE excluded = 0 AND (? OR extracted_hash IS NULL OR extracted_hash IS NOT content_hash) ORDER BY date DESC',
    scope === 'all',
  )
  // Each meeting counts for at least a quarter of an hour, and one without a duration for half an
  // hour. Ten without a duration make 5 hours, so 5 * 0.0032 = 0.016, shown as 0.02.
  const hours = meetings.reduce((sum, row) => sum + Math.max(0.25, (row.duration_sec ?? 1_800) / 3_600), 0)
  if (!dryRun) {
    db.tx(() => {
      if (scope === 'all') db.run('UPDATE meetings SET extracted_hash = ? WHERE excluded = 0', EXTRACT_AGAIN)
      for (const row of meetings) queueExtraction(ctx, row, true)
      queueReconcile(ctx)
    })
    ctx.emitStatus(true)
  }
  return {
    meetings: meetings.length,
    estimatedUsd: Number((hours * USD_PER_MEETING_HOUR).toFixed(2)),
    estimatedDays: Math.ceil(meetings.length / BACKFILL_MEETINGS_PER_DAY),
    started: !dryRun,
  }
}
