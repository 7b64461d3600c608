/*
 * Finds, for promises given by item id, the moment in a meeting that shows they were kept.
 * Evidence from waiting changes that would complete the item comes first; only if none of it has a
 * moment is a completion event looked up. The evidence is then sorted, turned into transcript
 * passages, and the first that leads to a segment is taken.
 */
import type { EvidenceRef } from '../../../common/memory/records.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { evidenceForTarget, evidenceViews } from '../rows/evidence.ts'
import { getItemRow } from '../rows/items.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { waitingChanges } from '../rows/waiting-changes.ts'
import { findCompletionEvent } from '../rules/completion-events.ts'
import { passageFromSegment, type SegmentPassage, segmentAt } from './passages/segment-rows.ts'

/** The passage that shows that a promise was kept. */
interface DeliveryPassage extends SegmentPassage {
  /**
   * Copied from the evidence, while the passage is built from the segment.
   */
  quote: string
}

/** By item id; an item without such a passage is left out. */
export function deliveryPassages(
  ctx: MemoryContext,
  itemIds: readonly string[],
): Map<string, DeliveryPassage> {
  const { db } = ctx
  // Read once, before the loop, and matched to the items by their target id.
  const completions = waitingChanges(db, '"action":"complete_item"').filter(
    ({ action }) => action === 'complete_item',
  )
  const deliveries = new Map<string, DeliveryPassage>()
  for (const id of itemIds) {
    const item = getItemRow(db, id)
    if (!item) continue
    // If this leaves anything, the completion event isn't consulted, even when no segment is found
    // for it later.
    const proposed = completions
      .flatMap(change => (change.targetItemId === id ? change.evidence : []))
      .filter(hasMoment)
    // Gives 1 for the meeting where the promise was made and 0 for others, so a later sort puts
    // other meetings first. With evidence from the source m1 and from m2, m2 wins whatever the
    // dates.
    const fromSource = ({ meetingId }: EvidenceRef) => Number(meetingId === item.source_meeting_id)
    const delivery = (proposed.length ? proposed : completionEventEvidence(ctx, item))
      .sort((a, b) => fromSource(a) - fromSource(b) || newestFirst(a.meetingDate, b.meetingDate))
      .map(evidence => deliveryAt(db, evidence))
      .find(Boolean)
    if (delivery) deliveries.set(id, delivery)
  }
  return deliveries
}

/**
 * deliveryAt relies on this check for its non-null assertions. The type test lets second 0
 * through, which a truth test would drop.
 */
const hasMoment = ({ meetingId, startSec }: EvidenceRef) => Boolean(meetingId) && typeof startSec === 'number'

function completionEventEvidence(ctx: MemoryContext, commitment: ItemRow): EvidenceRef[] {
  const { db } = ctx
  const event = findCompletionEvent({ db, names: ctx.names(), selfName: ctx.ownerDisplayName() }, commitment)
  return event ? evidenceViews(db, evidenceForTarget(db, 'item', event.id)).filter(hasMoment) : []
}

/**
 * Gives undefined for an unknown or excluded meeting or a moment without a segment, and the caller
 * moves on to the next evidence.
 */
function deliveryAt(db: MemoryDb, { meetingId, startSec, quote }: EvidenceRef): DeliveryPassage | undefined {
  const meeting = getMeetingRow(db, meetingId!)
  const segment = meeting && !meeting.excluded ? segmentAt(db, meeting.id, startSec!) : undefined
  return (
    segment && { passage: passageFromSegment(db, segment, meeting, '', 0, ['item']), rid: segment.rid, quote }
  )
}
