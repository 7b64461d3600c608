/*
 * Runs the history store, its mirror in the memory database, and the statistics and search over
 * entries. Each test starts with a fresh folder holding a real database and store, so sealing and
 * mirroring go through the disk. The mirror tests change one side, through the store or straight
 * in the table, then call `reconcile` and check its counts. A second run that counts nothing shows
 * that the two sides agree.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  computeHistoryStats,
  type DictationHistoryEntry,
  searchHistory,
} from '../../../common/dictation/history.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { openMemoryDb } from '../../memory/db/open.ts'
import { installSyncSchema } from '../../sync/records/schema.ts'
import { HistoryCipher } from './history-cipher.ts'
import { mirrorHistory, reconcileHistory } from './history-mirror.ts'
import { DictationHistoryStore } from './history-store.ts'

const DAY = 86_400_000
/**
 * One key for the whole run, so that a store reopened within a test can read what the earlier one
 * sealed.
 */
const cipher = new HistoryCipher(randomBytes(32))
const entry = (id: string, more?: Partial<DictationHistoryEntry>): DictationHistoryEntry => ({
  id,
  createdAt: Date.now(),
  appName: 'Editor',
  category: 'docs',
  mode: 'dictate',
  outcome: 'inserted',
  raw: 'a secret plan',
  text: 'A secret plan.',
  words: 3,
  speechSec: 2,
  llmUsed: false,
  latencyMs: 10,
  cleanOutcome: 'skipped',
  hasAudio: false,
  feedback: null,
  failure: null,
  retranscribedAt: null,
  ...more,
})

let folder: string
let db: MemoryDb
let store: DictationHistoryStore
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'history-'))
  db = openMemoryDb(join(folder, 'memory.sqlite'))
  installSyncSchema(db)
  store = new DictationHistoryStore(folder, cipher)
})
// Both databases lie in the folder, so they are closed first; some systems refuse to delete open
// files.
afterEach(() => {
  store.close()
  db.close()
  rmSync(folder, { recursive: true })
})
/**
 * Reads `db` and `store` when called, because some tests replace them halfway.
 */
const reconcile = (cutoff: number | null = null) => reconcileHistory(db, store, cutoff)
const nothing = { pushed: 0, deleted: 0, pulled: 0, removed: 0 }
/**
 * Writes to the table past the store, as a row from another device would appear.
 */
const arrive = (row: DictationHistoryEntry) =>
  db.run(
    "INSERT OR REPLACE INTO dictation_history (id, created_at, updated_at, payload) VALUES (?, '', '', ?)",
    row.id,
    JSON.stringify(row),
  )

test('texts and clips are sealed on disk, and outlast a start without the key', () => {
  store.add(entry('a'))
  store.saveClip('a', Buffer.from('secret sound'))
  store.close()
  // Latin-1 gives one character per byte, so sealed bytes can be searched for plain text without
  // decoding errors.
  for (const file of ['history.db', 'clips/a.clip'])
    expect(readFileSync(join(folder, file), 'latin1')).not.toMatch(/secret|Editor/)
  // Without the key the store counts no entries, yet its purge must leave the sealed row and clip
  // alone: the next opening with the key expects both.
  store = new DictationHistoryStore(folder, null)
  store.purge(30)
  expect(store.count()).toBe(0)
  store.close()
  store = new DictationHistoryStore(folder, cipher)
  expect([store.get('a')?.text, String(store.readClip('a'))]).toEqual(['A secret plan.', 'secret sound'])
  store.clear()
  expect([store.count(), readdirSync(join(folder, 'clips'))]).toEqual([0, []])
})

test('changes made while the memory was closed win over its older copies', () => {
  // All three rows agree after the first `reconcile`. Then each is changed on one side only, and a
  // fourth arrives, so every count below is 1. 'changed' and 'new' are the two that stay.
  for (const id of ['changed', 'deleted', 'elsewhere']) store.add(entry(id))
  reconcile()
  store.update('changed', { feedback: 'down' })
  store.delete('deleted')
  db.run("DELETE FROM dictation_history WHERE id = 'elsewhere'")
  arrive(entry('new'))
  expect(reconcile()).toEqual({ pushed: 1, deleted: 1, pulled: 1, removed: 1 })
  expect([store.get('changed')?.feedback, store.get('new')?.cleanOutcome, store.count()]).toEqual([
    'down',
    'skipped',
    2,
  ])
  expect(reconcile()).toEqual(nothing)
})

test('a new memory database gets every row and deletes none', () => {
  store.add(entry('a'))
  reconcile()
  db.close()
  // The empty table lacks 'a' just as if another device had deleted it, but here the row must be
  // pushed instead of removed from the store.
  db = openMemoryDb(join(folder, 'new.sqlite'))
  expect(reconcile()).toEqual({ ...nothing, pushed: 1 })
})

test('an entry of another version keeps its fields, and its numbers count also as texts', () => {
  store.add(entry('ours'))
  // Numbers as strings, and a field that `entry` doesn't set. The cast to `object` keeps the
  // compiler from checking them.
  const theirs = { words: '3', speechSec: '2', languages: ['ja', 'en'] }
  arrive({ ...entry('theirs'), ...(theirs as object) })
  reconcile()
  // Two entries of 3 words in 2 seconds: 6 words in 4 seconds make 90 a minute. Joined as strings,
  // the sums would come out wrong.
  expect(computeHistoryStats(store.all(), Date.now())).toMatchObject({ totalWords: 6, wpm: 90 })
  expect(reconcile()).toEqual(nothing)
  const row = store.update('theirs', { feedback: 'down' })
  expect(row).toMatchObject({ words: 3, speechSec: 2, languages: ['ja', 'en'] })
})

test("this device's retention never reaches the others", () => {
  store.add(entry('old', { createdAt: Date.now() - 9 * DAY }))
  reconcile()
  store.purge(7)
  // A prune takes the row out of this table but may leave nothing in the outbox, or the other
  // devices would delete theirs too. The row that arrives next is already past the cutoff: it
  // leaves the table without being counted as pulled or removed.
  mirrorHistory(db, store, { type: 'prune', ids: ['old'] })
  arrive(entry('older', { createdAt: 1 }))
  expect(reconcile(Date.now() - 7 * DAY)).toEqual(nothing)
  expect([
    db.all('SELECT * FROM dictation_history'),
    db.all("SELECT * FROM sync_outbox WHERE kind = 'dictation'"),
  ]).toEqual([[], []])
})

test('statistics and search', () => {
  // Noon, so that going back whole days stays clear of midnight.
  const now = new Date(2026, 0, 15, 12).getTime()
  const rows = [
    entry('a', { createdAt: now - DAY }),
    entry('b', { createdAt: now - 2 * DAY, words: 100, speechSec: 400, text: 'Other', raw: null }),
    entry('c', { createdAt: now, outcome: 'cancelled' }),
  ]
  // The cancelled 'c' adds neither words nor a dictation: 3 + 100 = 103. The pace is that of 'a',
  // 3 words in 2 seconds; pooled with the 400 seconds of 'b' it would be about 15. The streak
  // holds although today has only a cancelled entry.
  expect(computeHistoryStats(rows, now)).toEqual({ totalWords: 103, wpm: 90, streakDays: 2, dictations: 2 })
  // Full-width letters and extra spaces still match. Cancelled entries are found too, and the
  // newest comes first.
  expect(searchHistory(rows, ' ＳＥＣＲＥＴ  plan').map(row => row.id)).toEqual(['c', 'a'])
})
