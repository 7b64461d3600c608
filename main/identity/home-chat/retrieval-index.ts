import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { type Bm25Index, bm25Rank, buildBm25Index } from '../../../common/search/bm25.ts'

export interface RetrievedChunk {
  meetingId: string
  text: string
}

interface MeetingChunks {
  mtimeMs: number
  chunks: string[]
  index: Bm25Index
}

/** A word index over the plain transcripts, in memory. A transcript is read again only when its file changed. */
export class RetrievalIndex {
  #meetings = new Map<string, MeetingChunks>()

  /** The best chunks of these meetings, best first. */
  async search(
    entries: readonly MeetingIndexEntry[],
    query: string,
    limit: number,
  ): Promise<RetrievedChunk[]> {
    const meetings = new Map<string, MeetingChunks>()
    const df = new Map<string, number>()
    for (const entry of entries) {
      const chunks = await this.#chunksOf(entry).catch(() => null)
      if (!chunks) continue
      meetings.set(entry.id, chunks)
      // summed here, between the file reads, so that a large library never holds the main loop for long
      for (const [token, count] of chunks.index.df) df.set(token, (df.get(token) ?? 0) + count)
    }
    this.#meetings = meetings

    const docs = [...meetings.values()].flatMap(({ index }) => index.docs)
    const avgLen = docs.reduce((sum, { len }) => sum + len, 0) / (docs.length || 1)
    return bm25Rank({ df, docs, n: docs.length, avgLen }, query, limit).map(({ id }) => {
      const [meetingId, number] = id.split('#') as [string, string]
      return { meetingId, text: meetings.get(meetingId)!.chunks[Number(number)]! }
    })
  }

  async #chunksOf({ id, folder_path }: MeetingIndexEntry): Promise<MeetingChunks> {
    const path = join(folder_path, 'transcript.txt')
    const { mtimeMs } = await stat(path)
    const cached = this.#meetings.get(id)
    if (cached?.mtimeMs === mtimeMs) return cached
    const chunks = chunkTranscript(await readFile(path, 'utf8'))
    return { mtimeMs, chunks, index: buildBm25Index(chunks.map((text, i) => ({ id: `${id}#${i}`, text }))) }
  }
}

/** Overlapping pieces that end at a line's end where one is near. */
export function chunkTranscript(transcript: string, size = 1_200, overlap = 200): string[] {
  const text = transcript.trim()
  const chunks: string[] = []
  for (let start = 0, end = 0; end < text.length; start = Math.max(end - overlap, start + 1)) {
    end = Math.min(start + size, text.length)
    const lineEnd = start + text.slice(start, end).lastIndexOf('\n')
    if (end < text.length && lineEnd > start + size / 2) end = lineEnd
    chunks.push(text.slice(start, end).trim())
  }
  return chunks.filter(Boolean)
}
