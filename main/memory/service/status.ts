/*
 * Tells how far the memory has come, counted afresh from the database and the job queue on each
 * call. A meeting counts as indexed, embedded or extracted when the hash kept for that step equals
 * its current content hash, so changed content counts as undone again.
 */
import type { MemoryStatus } from '../../../common/memory/status.ts'
import type { MemoryContext } from '../context/context.ts'
import { embeddingsWanted } from '../context/queue-work.ts'
import { MEMORY_SCHEMA_VERSION } from '../db/schema.ts'
import { unindexedMeetingIds } from '../rows/meetings.ts'

type Counts = Record<'total' | 'indexed' | 'embedded' | 'extracted' | 'toEmbed', number>

export function memoryStatus(ctx: MemoryContext): MemoryStatus {
  // An excluded meeting is never embedded, so nothing waits for it.
  const counts = ctx.db.get<Counts>(
    `SELECT COUNT(*) AS total,
       COUNT(*) FILTER (WHERE indexed_hash = content_hash) AS "indexed",
       COUNT(*) FILTER (WHERE embedded_hash = content_hash) AS embedded,
       COUNT(*) FILTER (WHERE extracted_hash = content_hash) AS extracted,
       COUNT(*) FILTER (WHERE excluded = 0 AND (embedded_hash = content_hash) IS NOT TRUE) AS toEmbed
     FROM meetings`,
  )!
  // Added to the total and held against 'ready': with 10 rows, nothing to embed and 2 unindexed,
  // the total is 12 and the state 'building'. An empty memory is 'building' too.
  const unindexed = unindexedMeetingIds(ctx.db).length
  return {
    ready: true,
    migrated: ctx.migrated,
    schemaVersion: MEMORY_SCHEMA_VERSION,
    totalMeetings: counts.total + unindexed,
    indexedMeetings: counts.indexed,
    embeddedMeetings: counts.embedded,
    extractedMeetings: counts.extracted,
    pendingJobs: ctx.jobs.pendingCount(),
    pausedUntil: ctx.jobs.pausedUntil,
    paused: ctx.settings.paused,
    semantic: !embeddingsWanted(ctx)
      ? 'off'
      : counts.total > 0 && counts.toEmbed + unindexed === 0
        ? 'ready'
        : 'building',
    lastError: ctx.lastError,
  }
}
