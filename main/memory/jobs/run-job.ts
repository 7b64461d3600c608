import type { MemoryContext } from '../context.ts'
import { purgeMeetingMemory } from '../removal/meeting-memory.ts'
import { retentionSweep } from '../removal/retention.ts'
import { runEntitySummary } from '../summaries/entity-summary.ts'
import { runEmbed, runEmbedItems } from '../vectors/embed-jobs.ts'
import { BACKFILL_MEETINGS_PER_DAY, backfilledOn } from './backfill.ts'
import type { Job } from './job-kinds.ts'
import { embeddingsWanted } from './queue-work.ts'
import { reconcile } from './reconcile.ts'
import { runIndex } from './run-index.ts'

/** A kind that this version doesn't know counts as done. */
export async function runJob(ctx: MemoryContext, { kind, payload }: Job): Promise<void> {
  switch (kind) {
    case 'reconcile':
      return reconcile(ctx)
    case 'index':
      return runIndex(ctx, payload)
    case 'embed':
      return runEmbed(ctx, payload.meetingId)
    case 'embed-items':
      return runEmbedItems(ctx)
    case 'entity-summary':
      return runEntitySummary(ctx, payload.entityId)
    case 'purge-meeting':
      purgeMeetingMemory(ctx.db, payload.meetingId, ctx.nowIso())
      return ctx.emitChanged()
    case 'retention-sweep': {
      const { removedItems, removedRelations } = retentionSweep(
        ctx.db,
        ctx.settings.retentionDays,
        ctx.nowIso(),
      )
      if (removedItems + removedRelations > 0) ctx.emitChanged()
      return
    }
  }
}

/** Whether a job may call the language model or the embedding service now. */
export function allowNetwork(ctx: MemoryContext, { kind, payload }: Job): boolean {
  if (ctx.settings.paused) return false
  if (kind === 'embed' || kind === 'embed-items') return embeddingsWanted(ctx)
  return (
    kind !== 'extract' || !payload.backfill || backfilledOn(ctx.db, ctx.nowIso()) < BACKFILL_MEETINGS_PER_DAY
  )
}
