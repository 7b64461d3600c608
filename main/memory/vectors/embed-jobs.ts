import { hash64 } from '../../../common/memory/hash64.ts'
import type { EmbedResult } from '../../ai/llm-client.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueReconcile } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { getItemRow } from '../rows/items.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { embeddingBatches, isPlaceholderSummary } from './embedding-inputs.ts'
import { upsertVector, type VectorOwner } from './vector-store.ts'

/** What gets a vector: a segment by its row id, a summary by its meeting's id, an item by its own. */
interface Embedded {
  type: VectorOwner
  id: string
  text: string
}

const MOST_ITEMS = 2_000
const EMBED_AGAIN_MS = 3_600_000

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
  const written = (await ctx.meetings.get(meetingId))?.summary
  if (!wanted()) return
  const summary = written && !isPlaceholderSummary(written) ? written : null
  const segments = db.all<Embedded>(
    `SELECT 'segment' AS type, CAST(rid AS TEXT) AS id, text FROM segments WHERE meeting_id = ? ORDER BY seq`,
    meetingId,
  )
  const opening = segments.slice(0, 3).map(({ text }) => text)
  const parts = [
    ...segments,
    { type: 'summary', id: meetingId, text: summary ?? opening.join('\n') } as const,
  ]
  const modelBefore = embedModel(db)
  if (!(await embedChanged(ctx, meetingId, parts, wanted))) return
  // a new model also wiped the vectors of this meeting that had counted as current
  if (embedModel(db) !== modelBefore && !(await embedChanged(ctx, meetingId, parts, wanted))) return
  db.run(
    'UPDATE meetings SET embedded_hash = content_hash, summary_hash = ? WHERE id = ?',
    summary && hash64(summary),
    meetingId,
  )
  ctx.emitStatus()
}

export async function runEmbedItems(ctx: MemoryContext): Promise<void> {
  const { db } = ctx
  const items = db.all<Embedded>(
    `SELECT 'item' AS type, id, statement || ' ' || COALESCE(object_text, '') AS text FROM items i
     WHERE status = 'active'
       AND NOT EXISTS (SELECT 1 FROM vectors WHERE owner_type = 'item' AND owner_id = i.id)
       AND NOT EXISTS (SELECT 1 FROM meetings WHERE id = i.source_meeting_id AND excluded)
     LIMIT ${MOST_ITEMS}`,
  )
  for (const batch of embeddingBatches(items, ({ text }) => text)) {
    if (!ctx.settings.semanticIndex) return
    const answer = await embed(ctx, batch.inputs, 'items')
    if (!answer || !db.isOpen || !usesModel(db, answer.model)) return
    storeVectors(ctx, null, batch.items, answer)
  }
}

/** False when it had to stop early. */
async function embedChanged(
  ctx: MemoryContext,
  meetingId: string,
  parts: readonly Embedded[],
  wanted: () => boolean,
): Promise<boolean> {
  const { db } = ctx
  const hashOf = ({ type, id }: Embedded) =>
    db.scalar<string>('SELECT text_hash FROM vectors WHERE owner_type = ? AND owner_id = ?', type, id)
  const changed = parts.filter(part => hashOf(part) !== hash64(part.text))
  for (const batch of embeddingBatches(changed, ({ text }) => text)) {
    const answer = await embed(ctx, batch.inputs, meetingId)
    if (!answer || !wanted()) return false
    if (!usesModel(db, answer.model)) switchModel(ctx, answer.model)
    storeVectors(ctx, meetingId, batch.items, answer)
  }
  return true
}

async function embed(ctx: MemoryContext, inputs: string[], ref: string): Promise<EmbedResult | null> {
  const answer = await ctx.llm.embed(inputs, ref, ctx.signal)
  if (!answer) {
    // it may only be away for now
    ctx.embedUnavailable = true
    ctx.jobs.enqueue('reconcile', 'reconcile:embeddings', {}, 5, EMBED_AGAIN_MS)
    ctx.emitStatus()
  }
  return answer
}

function storeVectors(
  ctx: MemoryContext,
  meetingId: string | null,
  owners: readonly Embedded[],
  { model, vectors }: EmbedResult,
): void {
  const { db } = ctx
  db.tx(() => {
    owners.forEach(({ type, id, text }, i) => {
      // an item may have been deleted while the service answered
      if (type === 'item' && !getItemRow(db, id)) return
      const vec = vectors[i]!
      upsertVector(db, { ownerType: type, ownerId: id, meetingId, model, vec, textHash: hash64(text) })
    })
  })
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
}
