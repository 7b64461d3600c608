import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { timeSlices } from '../db/time-slices.ts'
import { int8Cosine, type QuantizedVector } from './quantize.ts'
import { TopK } from './top-k.ts'
import { loadVectorCache, type VectorOwner, type VectorRow, vectorOfRow } from './vector-store.ts'

interface VectorQuery {
  ownerType: VectorOwner
  model: string
  meetingIds?: ReadonlySet<string>
  k: number
}

interface VectorHit {
  ownerId: string
  meetingId: string | null
  score: number
}

/** Up to so many meetings, reading just their vectors is cheaper than keeping all in memory. */
const MOST_MEETINGS_READ = 900

/** The k most similar vectors, best first. */
export async function vectorSearch(
  db: MemoryDb,
  query: QuantizedVector,
  wanted: VectorQuery,
): Promise<VectorHit[]> {
  const { ownerType, model, meetingIds, k } = wanted
  const best = new TopK<VectorHit>(k)
  const giveWay = timeSlices(db, 8)
  if (meetingIds && meetingIds.size <= MOST_MEETINGS_READ) {
    const ids = [...meetingIds]
    // The reader's answer is unpacked on the main thread in one piece, so its batches stay small too.
    for (let at = 0; at < ids.length; at += 40) {
      const rows = await db.allAsync<VectorRow>(
        `SELECT owner_id, meeting_id, scale, vec FROM vectors
         WHERE owner_type = ? AND model = ? AND meeting_id IN ${ID_LIST}`,
        ownerType,
        model,
        idList(ids.slice(at, at + 40)),
      )
      for (const row of rows)
        best.push({
          ownerId: row.owner_id,
          meetingId: row.meeting_id,
          score: int8Cosine(query, vectorOfRow(row)),
        })
      await giveWay()
    }
    return best.sorted()
  }
  let scored = 0
  for (const { ownerId, meetingId, q } of await loadVectorCache(db, ownerType, model)) {
    if (meetingIds && !(meetingId && meetingIds.has(meetingId))) continue
    best.push({ ownerId, meetingId, score: int8Cosine(query, q) })
    if (++scored % 128 === 0) await giveWay()
  }
  return best.sorted()
}
