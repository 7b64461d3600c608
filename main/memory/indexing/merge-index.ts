import type { MemoryDb } from '../db/memory-db.ts'
import { yieldToEventLoop } from '../db/time-slices.ts'

const PAGES_PER_STEP = 32
/** Often enough to stay ahead of SQLite's own checkpoint, but no more: the write after one waits for the disk. */
const STEPS_PER_CHECKPOINT = 16

/** Merges the full-text index in short steps. Left to SQLite, it all happens at once inside some meeting's commit. */
export async function mergeSegmentIndex(db: MemoryDb): Promise<void> {
  const changeCount = () => db.scalar('SELECT total_changes()')!
  for (let step = 1; ; step++) {
    await yieldToEventLoop()
    const before = changeCount()
    db.run(`INSERT INTO segments_fts (segments_fts, rank) VALUES ('merge', ?)`, PAGES_PER_STEP)
    // the command itself counts as one change
    if (changeCount() - before < 2) return
    if (step % STEPS_PER_CHECKPOINT === 0) await db.checkpoint()
  }
}
