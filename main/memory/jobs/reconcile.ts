import { BACKFILL_OPEN, backfillLedger } from '../context/backfill.ts'
import type { MemoryContext } from '../context/context.ts'
import {
  embeddingsWanted,
  needsEmbedding,
  needsExtraction,
  priorityFor,
  queueEmbedding,
  queueExtraction,
  queueIndex,
  queueItemEmbedding,
} from '../context/queue-work.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { timeSlices } from '../db/time-slices.ts'
import { newestFirst } from '../db/times.ts'
import { mergeSegmentIndex } from '../indexing/merge-index.ts'
import { retitleSegments } from '../indexing/write-index.ts'
import { reindexItem } from '../rows/items.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { reindexNote } from '../rows/notes.ts'
import { hasTombstone } from '../rows/tombstones.ts'
import { queueFailedSummaries } from '../summaries/entity-summary.ts'
import { removeDeletedMeetings } from './removal-jobs.ts'

/** Holds the version of the words by which passages are found: with their meeting's title, with "R&D", and with 佐々木. */
const INDEXED_WORDS = 'index:titles'
const WORDS_VERSION = '3'

/** Queues whatever the library's meetings still lack in the memory, and removes those that are gone. */
export async function reconcile(ctx: MemoryContext): Promise<void> {
  const { db } = ctx
  ctx.embedUnavailable = false
  const meetings = (await ctx.meetings.list()).toSorted((a, b) => newestFirst(a.date, b.date))
  await removeDeletedMeetings(
    ctx,
    meetings.map(({ id }) => id),
  )
  const { capped } = backfillLedger(db)
  const lacksWords = getMeta(db, INDEXED_WORDS) !== WORDS_VERSION
  const giveWay = timeSlices(db, 15)
  // The counts serve as delays in milliseconds, which keep jobs of one priority in the order of the list.
  let readings = 0
  let embeddings = 0
  for (const { id, date } of meetings) {
    await giveWay()
    if (hasTombstone(db, 'meeting', id)) continue
    const row = getMeetingRow(db, id)
    if (!row?.indexed_hash) {
      queueIndex(ctx, id, {
        backfill: true,
        priority: Math.min(priorityFor(date, 15), 37),
        delayMs: readings++,
      })
      continue
    }
    if (lacksWords) db.tx(() => retitleSegments(db, id, row.title))
    if (needsExtraction(row) && !ctx.settings.paused && !capped) queueExtraction(ctx, row, true, readings++)
    if (needsEmbedding(row) && embeddingsWanted(ctx)) queueEmbedding(ctx, row, true, embeddings++)
  }
  queueItemEmbedding(ctx)
  queueFailedSummaries(ctx)
  if (lacksWords) {
    for (const [table, reindex] of [['items', reindexItem] as const, ['notes', reindexNote] as const]) {
      for (const id of db.column(`SELECT id FROM ${table}`)) {
        await giveWay()
        reindex(db, id)
      }
    }
    setMeta(db, INDEXED_WORDS, WORDS_VERSION)
    await mergeSegmentIndex(db)
  }
  if (readings > 0) setMeta(db, BACKFILL_OPEN, '1')
  else if (capped || embeddings === 0) setMeta(db, BACKFILL_OPEN, '0')
  ctx.emitStatus()
}
