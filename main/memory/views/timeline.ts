/*
 * Gathers the dated history of one entity and hands it out in pages. Five readers turn meetings,
 * items, relations, notes and the user's edits into events of one shape; they are merged, sorted
 * and only then cut to the page asked for. Evidence is looked up for the events of that page
 * alone. The module keeps no state between calls, so every page gathers and sorts again.
 */
import type { TimelineEvent, TimelinePage, TimelineRequest } from '../../../common/memory/views.ts'
import { labelIn } from '../../../common/speakers/speaker-labels.ts'
import type { ReadContext } from '../context/context.ts'
import type { AuditRow, ItemRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { evidenceForTarget, evidenceViews } from '../rows/evidence.ts'
import { pendingCompletionIds, quotedId } from '../rows/proposals.ts'
import { commitmentStateOf, shownStatement } from '../rows/record-views.ts'
import { usableToken } from '../rows/undo-records.ts'
import { PROPOSALS_ABOUT } from './audited-items.ts'
import { entityMeetings } from './connections.ts'
import { notesOf, relationsOf, relationText } from './entity-page.ts'
import { heldBetween, INVOLVING } from './item-lists.ts'

/**
 * Items beyond this many, counted from the newest observed_at, are on no page at all.
 */
const MOST_OF_A_KIND = 2_000

/** One page of everything that happened with an entity, newest first. The cursor is an offset. */
export function buildEntityTimeline(
  ctx: ReadContext,
  { entityId, cursor, limit = 50 }: TimelineRequest,
): TimelinePage {
  const events = [meetingEvents, itemEvents, relationEvents, noteEvents, editEvents]
    .flatMap(eventsOf => eventsOf(ctx, entityId))
    .sort((a, b) => newestFirst(a.at, b.at))
  // A missing or unreadable cursor gives NaN, which becomes 0, and a negative one is raised to 0.
  // Cursor '3' with a limit of 3 shows events 3 to 5 and names '6' as the next cursor if more
  // follow.
  const start = Math.max(0, Math.floor(Number(cursor)) || 0)
  const end = start + heldBetween(limit, 200)
  return {
    events: events.slice(start, end).map(event => withEvidence(ctx, event)),
    nextCursor: end < events.length ? String(end) : null,
  }
}

function meetingEvents(ctx: ReadContext, entityId: string): TimelineEvent[] {
  return entityMeetings(ctx, entityId, MOST_OF_A_KIND).map(({ date, title, gist, meetingId }) => ({
    at: date,
    kind: 'meeting',
    title,
    detail: gist,
    meetingId,
  }))
}

/** An item stands where it was first said. */
function itemEvents({ db, lang }: ReadContext, entityId: string): TimelineEvent[] {
  const likelyDone = pendingCompletionIds(db)
  // The earliest evidence sets the date. Evidence without a meeting is ranked by its created_at
  // but has no date to give, so such an item falls back to observed_at.
  const rows = db.all<ItemRow & { at: string }>(
    `SELECT *, COALESCE((
       SELECT m.date FROM evidence e LEFT JOIN meetings m ON m.id = e.meeting_id
       WHERE e.target_type = 'item' AND e.target_id = items.id ORDER BY COALESCE(m.date, e.created_at) LIMIT 1
     ), observed_at) AS at
     FROM items WHERE ${INVOLVING} AND status NOT IN ('pending', 'retracted') ORDER BY observed_at DESC LIMIT ${MOST_OF_A_KIND}`,
    entityId,
  )
  return rows.flatMap((row): TimelineEvent[] => {
    const said = {
      at: row.at,
      kind: 'item',
      title: shownStatement(row, lang),
      detail: row.kind,
      itemId: row.id,
    } as const
    // A row with a commitment state and a due date yields two events: when it was said, and when
    // it is due, with the state as detail.
    const state = commitmentStateOf(row, likelyDone.has(row.id))
    return state && row.due_date
      ? [said, { ...said, at: row.due_date, kind: 'commitment_due', detail: state }]
      : [said]
  })
}

function withEvidence({ db }: ReadContext, event: TimelineEvent): TimelineEvent {
  // A commitment_due event carries the same itemId but passes through unchanged, so the evidence
  // appears once per item.
  if (event.kind !== 'item' || !event.itemId) return event
  const [evidence] = evidenceViews(db, evidenceForTarget(db, 'item', event.itemId).slice(0, 1))
  return evidence ? { ...event, meetingId: evidence.meetingId ?? undefined, evidence } : event
}

function relationEvents(ctx: ReadContext, entityId: string): TimelineEvent[] {
  return relationsOf(ctx.db, entityId).flatMap(row => {
    const title = labelIn(ctx.lang, relationText(ctx.names, row))
    // A missing date yields no event, so a relation gives none, one or two.
    const on = (at: string | null, kind: TimelineEvent['kind']) =>
      at ? [{ at, kind, title, detail: row.role, relationId: row.id }] : []
    return [...on(row.valid_from, 'relation_start'), ...on(row.valid_to, 'relation_end')]
  })
}

function noteEvents({ db }: ReadContext, entityId: string): TimelineEvent[] {
  return notesOf(db, entityId).map(note => ({
    at: note.created_at,
    kind: 'note',
    title: note.text.slice(0, 140),
    detail: null,
    noteId: note.id,
  }))
}

/**
 * Edits that were undone drop out, and only the 200 newest of the rest are read.
 */
function editEvents({ db }: ReadContext, entityId: string): TimelineEvent[] {
  return db
    .all<Pick<AuditRow, 'at' | 'summary' | 'undo_token'>>(
      `SELECT at, summary, undo_token FROM audit WHERE actor = 'user' AND undone_at IS NULL AND (
         (target_type IN ('entity', 'meeting_link') AND target_id = ?1)
         OR (target_type = 'proposal' AND ${PROPOSALS_ABOUT}))
       ORDER BY at DESC LIMIT 200`,
      entityId,
      quotedId(entityId),
    )
    .map(({ at, summary, undo_token }) => ({
      at,
      kind: 'user_edit',
      title: summary,
      detail: null,
      undoToken: usableToken(db, undo_token),
    }))
}
