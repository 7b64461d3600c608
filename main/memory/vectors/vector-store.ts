/*
 * Keeps embeddings as signed bytes in the vectors table and reads them back, one at a time or as a
 * list of all for one owner type and model. Such a list stays in memory with a stamp made from the
 * row count and the newest time. Writing a vector drops the list it belongs to, while rows deleted
 * elsewhere are noticed through the stamp.
 */
import type { MemoryDb } from '../db/memory-db.ts'
import { yieldToEventLoop } from '../db/time-slices.ts'
import { nowIso } from '../db/times.ts'
import { type QuantizedVector, quantizeVector } from './quantize.ts'

export type VectorOwner = 'segment' | 'summary' | 'item'

interface NewVector {
  ownerType: VectorOwner
  ownerId: string
  meetingId: string | null
  model: string
  vec: ArrayLike<number>
  textHash: string
}

interface CachedVector {
  ownerId: string
  meetingId: string | null
  q: QuantizedVector
}

export type VectorRow = { owner_id: string; meeting_id: string | null; scale: number; vec: Uint8Array }

const PAGE = 500

/** By connection, then by owner type and model. */
const caches = new WeakMap<MemoryDb, Map<string, { stamp: string; rows: CachedVector[] }>>()

export function upsertVector(
  db: MemoryDb,
  { ownerType, ownerId, meetingId, model, vec, textHash }: NewVector,
): void {
  const { scale, data } = quantizeVector(vec)
  db.run(
    `INSERT OR REPLACE INTO vectors (owner_type, owner_id, meeting_id, model, dims, scale, vec, text_hash, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ownerType,
    ownerId,
    meetingId,
    model,
    data.length,
    scale,
    new Uint8Array(data.buffer),
    textHash,
    nowIso(),
  )
  // its stamp would miss a vector that is replaced within the same millisecond
  caches.get(db)?.delete(`${ownerType}|${model}`)
}

/**
 * The result is a view of the row's bytes and not a copy, so the offset matters when they lie
 * inside a larger buffer. A stored 255 is read as -1.
 */
export function vectorOfRow({ scale, vec }: Pick<VectorRow, 'scale' | 'vec'>): QuantizedVector {
  return { scale, data: new Int8Array(vec.buffer, vec.byteOffset, vec.byteLength) }
}

/**
 * The model isn't checked, so a caller that compares the result must know that both vectors come
 * from the same one.
 */
export function readVector(db: MemoryDb, ownerType: VectorOwner, ownerId: string): QuantizedVector | null {
  const row = db.get<VectorRow>(
    'SELECT scale, vec FROM vectors WHERE owner_type = ? AND owner_id = ?',
    ownerType,
    ownerId,
  )
  return row ? vectorOfRow(row) : null
}

/** All vectors of one kind; they are read again only after one of them changed. */
export async function loadVectorCache(
  db: MemoryDb,
  ownerType: VectorOwner,
  model: string,
): Promise<CachedVector[]> {
  const [state] = await db.allAsync(
    'SELECT COUNT(*) AS count, MAX(created_at) AS newest FROM vectors WHERE owner_type = ? AND model = ?',
    ownerType,
    model,
  )
  // Taken before the rows are read, so a vector added during the reading gives the next call a
  // different stamp.
  const stamp = `${state?.count}|${state?.newest}`
  const cache = caches.get(db) ?? new Map()
  caches.set(db, cache)
  const key = `${ownerType}|${model}`
  if (cache.get(key)?.stamp !== stamp) cache.set(key, { stamp, rows: await readAll(db, ownerType, model) })
  // This is the cached array itself, shared by all callers, who must not change it.
  return cache.get(key).rows
}

/**
 * Each page starts after the last id read, so no offset has to be skipped: 600 vectors come as 500
 * and 100. A short page marks the end.
 */
async function readAll(db: MemoryDb, ownerType: VectorOwner, model: string): Promise<CachedVector[]> {
  const rows: CachedVector[] = []
  for (;;) {
    // the "+" keeps SQLite on the primary key, which gives the order without sorting
    const page = await db.allAsync<VectorRow>(
      `SELECT owner_id, meeting_id, scale, vec FROM vectors
       WHERE owner_type = ? AND +model = ? AND owner_id > ? ORDER BY owner_id LIMIT ${PAGE}`,
      ownerType,
      model,
      rows.at(-1)?.ownerId ?? '',
    )
    for (const row of page)
      rows.push({ ownerId: row.owner_id, meetingId: row.meeting_id, q: vectorOfRow(row) })
    if (page.length < PAGE) return rows
    await yieldToEventLoop()
  }
}
