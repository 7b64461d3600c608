/*
 * Kills a separate indexing process over and over on one database file, and checks after each kill
 * that no meeting was left half written. Each round goes on from what the last one left behind,
 * and a final run without a kill must complete all the meetings. `wholeMeetings` makes the same
 * checks after every run.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { openMemoryDb } from '../../main/memory/db/open.ts'
import { finalUtterances, segmentTranscript } from '../../main/memory/indexing/segments.ts'
import { generatedMeeting } from '../support/generated-meetings.ts'
import { meetingDataOf } from '../support/memory.ts'

const MEETINGS = 120
const KILLS = 8
const node = join(import.meta.dirname, '..', '..', 'node_modules', '.bin', 'node')

test('indexing that is killed at random moments leaves a sound database and is finished at the next start', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-indexing-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'memory.sqlite')
  const start = () =>
    spawn(node, [join(import.meta.dirname, 'indexing-program.ts'), path, String(MEETINGS)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })

  for (let kill = 0; kill < KILLS; kill++) {
    const program = start()
    const ended = once(program, 'exit')
    // The first output shows that indexing is under way. A program that has nothing left to index
    // may end without any, so its exit ends the wait too.
    await Promise.race([once(program.stdout, 'data'), ended])
    await wait(Math.random() * 40)
    program.kill('SIGKILL')
    await ended
    wholeMeetings(path)
  }
  const program = start()
  // Nobody reads this output, and a full pipe could block the program.
  program.stdout.resume()
  expect(await once(program, 'exit')).toEqual([0, null])
  expect(wholeMeetings(path)).toBe(MEETINGS)
})

/** Checks the database and every meeting in it, and counts them. */
function wholeMeetings(path: string): number {
  const db = openMemoryDb(path)
  try {
    expect(db.column('PRAGMA integrity_check')).toEqual(['ok'])
    expect(db.scalar('SELECT COUNT(*) FROM segments_fts')).toBe(db.scalar('SELECT COUNT(*) FROM segments'))
    // Only a meeting whose two hashes agree counts as indexed. Segments of any other meeting would
    // be the trace of a half-done write, so the two lists must be equal.
    const ids = db.column('SELECT id FROM meetings WHERE indexed_hash = content_hash ORDER BY id')
    expect(db.column('SELECT DISTINCT meeting_id FROM segments ORDER BY 1')).toEqual(ids)
    for (const id of ids) {
      // The number in the id is enough to generate the same meeting again, which gives the segment
      // count to expect.
      const lines = finalUtterances(meetingDataOf(generatedMeeting(Number(id.split('-')[1]), 30)))
      expect(db.scalar('SELECT COUNT(*) FROM segments WHERE meeting_id = ?', id)).toBe(
        segmentTranscript(lines).length,
      )
    }
    return ids.length
  } finally {
    db.close()
  }
}
