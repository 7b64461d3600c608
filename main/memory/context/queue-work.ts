import { DAY_MS } from '../../../common/clock.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
/** Which job is queued for what, and how urgently. A lower number runs first. */
import type { MeetingEventKind } from '../../../common/meeting.ts'
import type { MeetingRow, MeetingSpeakerRow } from '../db/row-types.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { removeTombstones } from '../rows/tombstones.ts'
import { BACKFILL_MEETINGS_PER_DAY, backfilledOn } from './backfill.ts'
import type { MemoryContext } from './context.ts'
import type { Job } from './job-kinds.ts'

/** What just happened; ahead of the back-fill of older meetings. */
export const FRESH_PRIORITY = 10

/** A meeting of the last two days counts as fresh; an older one loses a step for each week. */
export function priorityFor(date: string | null | undefined, base = 20): number {
  const days = (Date.now() - Date.parse(date ?? '')) / DAY_MS
  const age = Number.isFinite(days) ? days : 365
  return age <= 2 ? FRESH_PRIORITY : base + Math.min(70, Math.floor(age / 7))
}

export function embeddingsWanted(ctx: MemoryContext): boolean {
  return ctx.settings.semanticIndex && !ctx.embedUnavailable
}

export function queueReconcile(ctx: MemoryContext): void {
  ctx.jobs.enqueue('reconcile', 'reconcile', {}, 5)
}

/** `occasion` tells sweeps apart: the day, the time when the setting changes. */
export function queueRetentionSweep(ctx: MemoryContext, occasion: string): void {
  ctx.jobs.enqueue('retention-sweep', `retention:${occasion}`, {}, 90)
}

export function queueItemEmbedding(ctx: MemoryContext): void {
  if (embeddingsWanted(ctx)) ctx.jobs.enqueue('embed-items', 'embed-items', {}, 60, 5_000)
}

export function queueIndex(
  ctx: MemoryContext,
  meetingId: string,
  { force = false, backfill = false, priority = FRESH_PRIORITY, delayMs = 0 } = {},
): void {
  const key = `index:${meetingId}`
  // The new payload replaces a waiting one, which must not lose its reason to be forced.
  const forced = force || ctx.jobs.payloadOf(key)?.force === true
  ctx.jobs.enqueue('index', key, { meetingId, force: forced, backfill }, priority, delayMs)
}

export function needsExtraction(row: MeetingRow): boolean {
  return !row.excluded && row.extracted_hash !== row.content_hash
}

export function needsEmbedding(row: MeetingRow): boolean {
  return !row.excluded && row.embedded_hash !== row.content_hash
}

export function queueExtraction(
  ctx: MemoryContext,
  { id, date }: MeetingRow,
  backfill: boolean,
  delayMs = 0,
): void {
  const priority = backfill ? priorityFor(date, 40) : FRESH_PRIORITY
  ctx.jobs.enqueue('extract', `extract:${id}`, { meetingId: id, backfill }, priority, delayMs)
}

/** Always ahead of the meeting's extraction, so that search doesn't wait for the language model. */
export function queueEmbedding(
  ctx: MemoryContext,
  { id, date }: MeetingRow,
  backfill: boolean,
  delayMs = 0,
): void {
  const priority = backfill ? Math.min(priorityFor(date, 30), 38) : FRESH_PRIORITY - 1
  ctx.jobs.enqueue('embed', `embed:${id}`, { meetingId: id }, priority, delayMs)
}

/** The identity store asks for a meeting to be read. */
export function enqueueMeeting(ctx: MemoryContext, meetingId: string): void {
  queueIndex(ctx, meetingId)
  const row = getMeetingRow(ctx.db, meetingId)
  if (row?.content_hash) queueExtraction(ctx, row, false)
}

/** A meeting may arrive from another device before the contacts who spoke in it, or be read while they are hidden. */
export function queueMeetingsOfNewcomers(ctx: MemoryContext, before: VaultStore): void {
  const newcomers = Object.values(ctx.identity.store.entities).filter(({ id, archived }) => {
    const known = before.entities[id]
    return !known || (known.archived && !archived)
  })
  const names = new Set(newcomers.flatMap(({ name, aliases }) => [name, ...aliases]).map(normalizeNameKey))
  const unknown = ctx.db.all<MeetingSpeakerRow>('SELECT * FROM meeting_speakers WHERE entity_id IS NULL')
  const named = unknown.filter(({ label }) => names.has(normalizeNameKey(label)))
  for (const meetingId of new Set(named.map(({ meeting_id }) => meeting_id))) {
    // older meetings that are still to be read by the model keep to the daily limit
    const isFresh = ['index', 'extract'].some(
      kind => ctx.jobs.payloadOf(`${kind}:${meetingId}`)?.backfill === false,
    )
    queueIndex(ctx, meetingId, { force: true, backfill: !isFresh })
  }
}

export function onMeetingEvent(ctx: MemoryContext, kind: MeetingEventKind, meetingId: string): void {
  const { db, jobs } = ctx
  const delayMs = 1_000
  switch (kind) {
    case 'deleted':
      return jobs.enqueue('purge-meeting', `purge:${meetingId}`, { meetingId }, 0)
    case 'restored':
      // A purge that still waits would mark the meeting as deleted again, here and on the other devices.
      jobs.cancel(`purge:${meetingId}`)
      removeTombstones(db, 'meeting', meetingId)
      ctx.onLocalChange()
      return queueIndex(ctx, meetingId, { force: true, delayMs })
    case 'summaryChanged':
      if (embeddingsWanted(ctx) && !getMeetingRow(db, meetingId)?.excluded)
        jobs.enqueue('embed', `embed:${meetingId}`, { meetingId }, 30, 5_000)
      return
    case 'materialized':
      return queueIndex(ctx, meetingId, { backfill: true, priority: 20, delayMs })
    default:
      return queueIndex(ctx, meetingId, { force: kind === 'speakersChanged', delayMs })
  }
}

/** Whether a job may call the language model or the embedding service now. */
export function allowNetwork(ctx: MemoryContext, { kind, payload }: Job): boolean {
  if (ctx.settings.paused) return false
  if (kind === 'embed' || kind === 'embed-items') return embeddingsWanted(ctx)
  return kind !== 'extract' || !payload.backfill || backfilledOn(ctx.db) < BACKFILL_MEETINGS_PER_DAY
}
