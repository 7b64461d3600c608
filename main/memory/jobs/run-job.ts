/*
 * Hands each queued job to the function that does its work. The promise of that function is
 * returned, so a failure reaches the caller of `runJob`, and an unmatched `kind` falls through the
 * switch and resolves normally.
 */
import type { MemoryContext } from '../context/context.ts'
import type { Job } from '../context/job-kinds.ts'
import { runExtract } from '../extraction/extract-meeting.ts'
import { runNoteExtraction } from '../notes/note-extraction.ts'
import { runNoteSuggestions } from '../notes/suggestions/suggest.ts'
import { runEntitySummary } from '../summaries/entity-summary.ts'
import { settleRoles } from '../vault/take-over-jobs.ts'
import { runEmbed, runEmbedItems } from '../vectors/embed-jobs.ts'
import { reconcile } from './reconcile.ts'
import { runPurge, runRetentionSweep } from './removal-jobs.ts'
import { runIndex } from './run-index.ts'

/** A kind that this version doesn't know counts as done. */
export async function runJob(ctx: MemoryContext, { kind, payload }: Job): Promise<void> {
  // Switching on `kind` also narrows `payload`, which is why each case can read its own fields
  // without a cast.
  switch (kind) {
    case 'reconcile':
      return reconcile(ctx)
    case 'index':
      return runIndex(ctx, payload)
    case 'extract':
      // the model is shown them: of two jobs the other one may be the current one by now
      settleRoles(ctx.db)
      return runExtract(ctx, payload.meetingId, payload.backfill)
    case 'note-extract':
      return runNoteExtraction(ctx, payload.noteId)
    case 'note-suggest':
      return runNoteSuggestions(ctx, payload.noteId)
    case 'embed':
      return runEmbed(ctx, payload.meetingId)
    // Like reconcile and the retention sweep, this takes nothing from the payload and finds its
    // work through `ctx`.
    case 'embed-items':
      return runEmbedItems(ctx)
    case 'entity-summary':
      return runEntitySummary(ctx, payload.entityId)
    case 'purge-meeting':
      return runPurge(ctx, payload.meetingId)
    case 'retention-sweep':
      return runRetentionSweep(ctx)
  }
}
