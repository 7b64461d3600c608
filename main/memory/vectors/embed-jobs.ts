import { hash64 } from '../../../common/memory/hash64.ts'
import type { EmbedResult } from '../../ai/llm-client.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueItemEmbedding, queueReconcile } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { SegmentRow } from '../db/row-types.ts'
import { getItemRow } from '../rows/items.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { embeddingBatches, isPlaceholderSummary } from './embedding-inputs.ts'
import { upsertVector, type VectorOwner } from './vector-store.ts'

type SegmentText = Pick<SegmentRow, 'rid' | 'text'>

const MOST_ITEMS = 2_000

/** Embeds a meeting's changed segments and its summary. Nothing of an excluded meeting leaves the computer. */
export async function runEmbed(ctx: MemoryContext, meetingId: string): Promise<void> {
  const { db } = ctx
  const contentHash = getMeetingRow(db, meetingId)?.content_hash
  // asked again after every wait, in which the user may have excluded the meeting
  const wanted = () => {
    const meeting = db.isOpen ? getMeetingRow(db, meetingId) : undefined
    return (
      ctx.settings.semanticIndex &&
      Boolean(contentHash) &&
      meeting?.content_hash === contentHash &&
      !meeting?.excluded
    )
  }
  if (!wanted()) return
  const modelBefore = embedModel(db)
  if (!(await embedSegments(ctx, meetingId, wanted))) return
  // a new model also wiped the vectors of this meeting that had counted as current
  if (embedModel(db) !== modelBefore && !(await embedSegments(ctx, meetingId, wanted))) return

  const written = (await ctx.meetings.get(meetingId))?.summary
  const summary = written && !isPlaceholderSummary(written) ? written : null
  if (!wanted()) return
  await embedSummary(ctx, meetingId, summary, wanted)
  if (!wanted()) return
  db.run(
    'UPDATE meetings SET embedded_hash = content_hash, summary_hash = ? WHERE id = ?',
    summary && hash64(summary),
    meetingId,
  )
  ctx.emitStatus()
}

export async function runEmbedItems(ctx: MemoryContext): Promise<void> {
  const { db } = ctx
  const items = db.all<{ id: string; text: string }>(
    `SELECT id, statement || ' ' || COALESCE(object_text, '') AS text FROM items i
     WHERE status = 'active'
       AND NOT EXISTS (SELECT 1 FROM vectors WHERE owner_type = 'item' AND owner_id = i.id)
       AND NOT EXISTS (SELECT 1 FROM meetings WHERE id = i.source_meeting_id AND excluded)
     LIMIT ${MOST_ITEMS}`,
  )
  for (const batch of embeddingBatches(items, ({ text }) => text)) {
    if (!ctx.settings.semanticIndex) return
    const answer = await embed(ctx, batch.inputs, 'items')
    if (!answer || !db.isOpen || !usesModel(db, answer.model)) return
    // an item may have been deleted while the service answered
    const owners = batch.items.map(({ id, text }) => (getItemRow(db, id) ? { id, text } : null))
    storeVectors(ctx, 'item', null, owners, answer)
  }
}

/** False when it had to stop early. */
async function embedSegments(ctx: MemoryContext, meetingId: string, wanted: () => boolean): Promise<boolean> {
  const { db } = ctx
  const pending = db
    .all<SegmentText>('SELECT rid, text FROM segments WHERE meeting_id = ? ORDER BY seq', meetingId)
    .filter(({ rid, text }) => !isEmbedded(db, 'segment', String(rid), text))
  for (const batch of embeddingBatches(pending, ({ text }) => text)) {
    const answer = await embed(ctx, batch.inputs, meetingId)
    if (!answer || !wanted()) return false
    if (!usesModel(db, answer.model)) switchModel(ctx, answer.model)
    storeVectors(
      ctx,
      'segment',
      meetingId,
      batch.items.map(({ rid, text }) => ({ id: String(rid), text })),
      answer,
    )
  }
  return true
}

async function embedSummary(
  ctx: MemoryContext,
  meetingId: string,
  summary: string | null,
  wanted: () => boolean,
): Promise<void> {
  const { db } = ctx
  const text =
    summary ??
    db.column('SELECT text FROM segments WHERE meeting_id = ? ORDER BY seq LIMIT 3', meetingId).join('\n')
  if (!text.trim() || isEmbedded(db, 'summary', meetingId, text)) return
  const answer = await embed(ctx, [text.slice(0, 8_000)], meetingId)
  if (answer && wanted() && usesModel(db, answer.model))
    storeVectors(ctx, 'summary', meetingId, [{ id: meetingId, text }], answer)
}

async function embed(ctx: MemoryContext, inputs: string[], ref: string): Promise<EmbedResult | null> {
  const answer = await ctx.llm.embed(inputs, ref, ctx.signal)
  if (!answer) {
    ctx.embedUnavailable = true
    ctx.emitStatus()
  }
  return answer
}

function storeVectors(
  ctx: MemoryContext,
  ownerType: VectorOwner,
  meetingId: string | null,
  owners: Array<{ id: string; text: string } | null>,
  { model, vectors }: EmbedResult,
): void {
  const now = ctx.nowIso()
  ctx.db.tx(() => {
    owners.forEach((owner, i) => {
      const vec = vectors[i]
      if (owner && vec?.length)
        upsertVector(ctx.db, {
          ownerType,
          ownerId: owner.id,
          meetingId,
          model,
          vec,
          textHash: hash64(owner.text),
          now,
        })
    })
  })
}

function isEmbedded(db: MemoryDb, ownerType: VectorOwner, ownerId: string, text: string): boolean {
  return (
    db.scalar<string>(
      'SELECT text_hash FROM vectors WHERE owner_type = ? AND owner_id = ?',
      ownerType,
      ownerId,
    ) === hash64(text)
  )
}

const embedModel = (db: MemoryDb) => getMeta(db, 'embed_model')

/** The first model to answer is recorded as the memory's. */
function usesModel(db: MemoryDb, model: string): boolean {
  if (embedModel(db) === null) setMeta(db, 'embed_model', model)
  return embedModel(db) === model
}

/** Vectors of two models can't be compared, so all are made anew. */
export function switchModel(ctx: MemoryContext, model: string): void {
  const { db } = ctx
  db.tx(() => {
    db.run('DELETE FROM vectors')
    db.run('UPDATE meetings SET embedded_hash = NULL')
    setMeta(db, 'embed_model', model)
  })
  queueReconcile(ctx)
  queueItemEmbedding(ctx)
}
