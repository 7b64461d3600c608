// The history's rows are copied into the memory database, from where record sync takes them to other devices.
import { randomUUID } from 'node:crypto'
import { BLANK_ENTRY, type DictationHistoryEntry } from '../../../common/dictation/history.ts'
import { fieldsOf, jsonEqual, parseJson } from '../../../common/values.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { getMeta, setMeta } from '../../memory/db/meta.ts'
import { withSyncApplying } from '../../sync/records/outbox.ts'
import { formatEntryTime } from '../lexicon/lexicon-rows.ts'
import type { DictationHistoryStore, HistoryChange } from './history-store.ts'

const EPOCH_KEY = 'dictation_history_epoch'
const MIRRORED_ID = /^[\w-]{1,128}$/
const IN_LIST = 'id IN (SELECT value FROM json_each(?))'

/** Clips never leave the device that recorded them. */
const historyPayload = ({ hasAudio: _, ...entry }: DictationHistoryEntry) => JSON.stringify(entry)

/** Our own fields are plain values, those of a later version may be anything. */
function sameEntry(a: DictationHistoryEntry, b: DictationHistoryEntry): boolean {
  const fields = Object.keys({ ...a, ...b }) as Array<keyof DictationHistoryEntry>
  return fields.every(field => field === 'hasAudio' || a[field] === b[field] || jsonEqual(a[field], b[field]))
}

/** Fields that only another version knows are kept. */
function readHistoryPayload({ id, payload }: { id: string; payload: string }): DictationHistoryEntry | null {
  const given = fieldsOf(parseJson(payload))
  if (given.id !== id || !MIRRORED_ID.test(id) || !Number.isFinite(given.createdAt)) return null
  const textOf = (value: unknown) => (typeof value === 'string' ? value : null)
  // the statistics add them up
  const numberOf = (value: unknown) => Number(value) || 0
  return {
    ...BLANK_ENTRY,
    ...given,
    appName: textOf(given.appName),
    raw: textOf(given.raw),
    text: textOf(given.text),
    words: numberOf(given.words),
    speechSec: numberOf(given.speechSec),
    hasAudio: false,
  } as DictationHistoryEntry
}

/** A memory database that was made anew gets every row again; its emptiness must not pass for deletions. */
function ensureHistoryEpoch(db: MemoryDb, store: DictationHistoryStore): void {
  let epoch = getMeta(db, EPOCH_KEY)
  if (!epoch) {
    epoch = randomUUID()
    setMeta(db, EPOCH_KEY, epoch)
  }
  if (store.getMeta(EPOCH_KEY) === epoch) return
  store.unmirrorAll()
  store.setMeta(EPOCH_KEY, epoch)
}

function upsertMirroredRow(db: MemoryDb, entry: DictationHistoryEntry): boolean {
  const { id } = entry
  const payload = db.scalar<string>('SELECT payload FROM dictation_history WHERE id = ?', id)
  const stored = payload && readHistoryPayload({ id, payload })
  if (!MIRRORED_ID.test(id) || (stored && sameEntry(stored, entry))) return false
  db.run(
    `INSERT INTO dictation_history (id, created_at, updated_at, payload) VALUES (?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET payload = excluded.payload, updated_at = excluded.updated_at`,
    ...[id, formatEntryTime(entry.createdAt), new Date().toISOString(), historyPayload(entry)],
  )
  return true
}

function deleteMirroredRows(db: MemoryDb, store: DictationHistoryStore, ids: string[]): number {
  const { changes } = db.run(`DELETE FROM dictation_history WHERE ${IN_LIST}`, JSON.stringify(ids))
  for (const id of ids) store.forgetGone(id)
  return changes
}

/** Every device purges by its own setting. */
function dropMirroredRowsLocally(db: MemoryDb, ids: string[]): void {
  if (ids.length === 0) return
  withSyncApplying(db, () => {
    db.run(`DELETE FROM dictation_history WHERE ${IN_LIST}`, JSON.stringify(ids))
    db.run(`DELETE FROM sync_outbox WHERE kind = 'dictation' AND ${IN_LIST}`, JSON.stringify(ids))
  })
}

/** Returns whether there is something new to sync. */
export function mirrorHistory(db: MemoryDb, store: DictationHistoryStore, change: HistoryChange): boolean {
  ensureHistoryEpoch(db, store)
  if (change.type === 'put') {
    const wrote = upsertMirroredRow(db, change.row)
    store.markMirrored(change.row.id)
    return wrote
  }
  if (change.type === 'delete') return deleteMirroredRows(db, store, change.ids) > 0
  dropMirroredRowsLocally(db, change.ids)
  return false
}

/** Catches up in both directions. */
export function reconcileHistory(db: MemoryDb, store: DictationHistoryStore, cutoffMs: number | null) {
  ensureHistoryEpoch(db, store)
  const deleted = deleteMirroredRows(db, store, store.goneIds())
  const present = new Set(db.column('SELECT id FROM dictation_history'))
  const removed = store.all().filter(({ id }) => store.isMirrored(id) && !present.has(id))
  for (const { id } of removed) store.removeRemote(id)

  const unmirrored = store.all().filter(({ id }) => !store.isMirrored(id) && MIRRORED_ID.test(id))
  const pushed = db.tx(() => unmirrored.filter(entry => upsertMirroredRow(db, entry)).length)
  // only after the commit: a mark without its row would later pass for a deletion
  for (const { id } of unmirrored) store.markMirrored(id)

  let pulled = 0
  const expired: string[] = []
  for (const row of db.all<{ id: string; payload: string }>('SELECT id, payload FROM dictation_history')) {
    const remote = readHistoryPayload(row)
    const local = store.get(row.id)
    if (!remote) continue
    if (cutoffMs !== null && remote.createdAt < cutoffMs) {
      if (!local) expired.push(row.id)
    } else if (!local || !sameEntry(local, remote)) {
      store.applyRemote(remote)
      pulled++
    }
  }
  dropMirroredRowsLocally(db, expired)
  return { pushed, deleted, pulled, removed: removed.length }
}
