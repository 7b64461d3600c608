import { inBackground } from '../../basics/in-background.ts'
import { isGone } from '../../library/meeting-folder.ts'
import { contactsLeftBy } from '../contacts/brought-contacts.ts'
import type { MemoryContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import { reopenExtraction } from '../extraction/lease.ts'
import { purgeMeetingMemory, type Removal, removeMeetingMemory } from '../removal/meeting-memory.ts'
import { retentionSweep } from '../removal/retention.ts'
import { followDates } from '../review/follow-dates.ts'
import { ADDED_BY_LINK, getMeetingRow } from '../rows/meetings.ts'
import { forgetExpiredUndos } from '../rows/undo-records.ts'
import { queueEntitySummary } from '../summaries/entity-summary.ts'

export async function runPurge(ctx: MemoryContext, meetingId: string): Promise<void> {
  const isAdded = getMeetingRow(ctx.db, meetingId)?.origin === ADDED_BY_LINK
  announce(ctx, purgeMeetingMemory(ctx.db, meetingId))
  // It may come back from another device's trash, and has to be learned anew then.
  inBackground('memory', 'extraction not reopened', () => reopenExtraction(ctx, meetingId))
  const contacts = isAdded ? contactsLeftBy(ctx, meetingId) : []
  if (contacts.length)
    await ctx.identity.applyOps(
      contacts.map(entity => ({ op: 'deleteEntity', entity })),
      'meeting',
    )
}

export async function runRetentionSweep(ctx: MemoryContext): Promise<void> {
  const removal = retentionSweep(ctx.db, ctx.settings.retentionDays)
  if (removal.removedItems + removal.removedRelations > 0) announce(ctx, removal)
  forgetExpiredUndos(ctx.db)
  followDates(ctx)
}

/**
 * Catches up on deletions that the memory didn't hear of (a crash, a full disk, an account change). A meeting that
 * only fell out of the list, or whose drive is away, is not taken for deleted, and none gets a tombstone.
 */
export async function removeDeletedMeetings(ctx: MemoryContext, listedIds: readonly string[]): Promise<void> {
  const unlisted = ctx.db.all<{ id: string; folder_path: string }>(
    `SELECT id, folder_path FROM meetings WHERE folder_path IS NOT NULL AND id NOT IN ${ID_LIST}`,
    idList(listedIds),
  )
  for (const { id, folder_path: folder } of unlisted) {
    if ((await isGone(folder)) && !ctx.jobs.payloadOf(`index:${id}`))
      announce(ctx, removeMeetingMemory(ctx.db, id))
  }
}

function announce(ctx: MemoryContext, { staleSummaries }: Removal): void {
  for (const entityId of staleSummaries) queueEntitySummary(ctx, entityId, 70)
  ctx.emitChanged()
}
