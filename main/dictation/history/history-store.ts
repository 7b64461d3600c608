/*
 * Keeps the dictation history in an SQLite file, with the rows it could open also in memory and
 * the sound clips as files beside it. A write goes to the database first and then to the maps,
 * from which entries are read. Local changes are reported through onChange after they are stored.
 * Changes that come from the mirror, through applyRemote and removeRemote, are not reported, so
 * the two sides don't echo each other.
 */
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import {
  type DictationHistoryEntry,
  newestFirst,
  retentionCutoff,
} from '../../../common/dictation/history.ts'
import { MemoryDb } from '../../memory/db/memory-db.ts'
import type { HistoryCipher } from './history-cipher.ts'

export type HistoryChange =
  | { type: 'put'; row: DictationHistoryEntry }
  /** A deletion reaches the other devices; a prune is this device's own retention. */
  | { type: 'delete' | 'prune'; ids: string[] }

/**
 * Whether the body is sealed is noted for each row, so rows written with and without a key can
 * share the table.
 */
interface StoredRow {
  id: string
  created_at: number
  meta: string
  body: Uint8Array
  enc: number
  mirrored: number
}

/**
 * With secure_delete SQLite overwrites deleted content with zeros; the checkpoint in #drop does
 * the same service for the log.
 */
const SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS rows (id TEXT PRIMARY KEY, created_at INTEGER NOT NULL, meta TEXT NOT NULL,
    body BLOB NOT NULL, enc INTEGER NOT NULL, mirrored INTEGER NOT NULL DEFAULT 0);
  CREATE INDEX IF NOT EXISTS rows_created ON rows (created_at);
  CREATE TABLE IF NOT EXISTS gone (id TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS kv (key TEXT PRIMARY KEY, value TEXT NOT NULL);`

/**
 * One account's dictations. The texts and the application's name are sealed on disk, so all rows are held
 * in memory for searching. "gone" lists deletions that haven't reached the memory database yet.
 */
export class DictationHistoryStore {
  readonly #db: MemoryDb
  readonly #clips: string
  readonly #cipher: HistoryCipher | null
  readonly #onChange: (change: HistoryChange) => void
  /**
   * Rows that couldn't be opened are missing here, so this can be smaller than the table.
   */
  readonly #entries = new Map<string, DictationHistoryEntry>()
  readonly #mirrored = new Set<string>()

  constructor(
    folder: string,
    cipher: HistoryCipher | null,
    onChange: (change: HistoryChange) => void = () => {},
  ) {
    this.#clips = join(folder, 'clips')
    this.#cipher = cipher
    this.#onChange = onChange
    mkdirSync(this.#clips, { recursive: true, mode: 0o700 })
    const file = join(folder, 'history.db')
    // Opening for append creates an empty file where there is none and leaves an existing one
    // alone. The mode is thus set before any row is written.
    closeSync(openSync(file, 'a'))
    chmodSync(file, 0o600)
    const { DatabaseSync } = process.getBuiltinModule('node:sqlite')
    this.#db = new MemoryDb(new DatabaseSync(file), null)
    this.#db.exec(SCHEMA)
    // The schema leaves a table that exists as it is, so a missing column is added here. Its rows
    // then count as not mirrored.
    if (!this.#db.column("SELECT name FROM pragma_table_info('rows')").includes('mirrored')) {
      this.#db.exec('ALTER TABLE rows ADD COLUMN mirrored INTEGER NOT NULL DEFAULT 0')
    }
    for (const row of this.#db.all<StoredRow>('SELECT * FROM rows')) this.#load(row)
  }

  close(): void {
    this.#db.close()
  }

  count(): number {
    return this.#entries.size
  }

  get(id: string): DictationHistoryEntry | null {
    return this.#entries.get(id) ?? null
  }

  all(): DictationHistoryEntry[] {
    // The array is new at each call and may be changed by the caller, but the entries in it are
    // the store's own.
    return [...this.#entries.values()].sort(newestFirst)
  }

  /**
   * The row is written as not mirrored, so one that the listener misses is found by a later
   * reconcile. The report comes last, because the listener may mark the row and a write after that
   * would clear the mark. An id that is added again no longer counts as deleted.
   */
  add(row: DictationHistoryEntry): void {
    this.#write(row, false)
    this.forgetGone(row.id)
    this.#onChange({ type: 'put', row })
  }

  update(id: string, changes: Partial<DictationHistoryEntry>): DictationHistoryEntry | null {
    const known = this.get(id)
    // Going through add clears the mirrored mark and reports the edited row like a new one.
    if (known) this.add({ ...known, ...changes })
    return this.get(id)
  }

  delete(id: string): void {
    this.#drop([id], 'delete')
  }

  clear(): void {
    // The ids come from the table and not from memory, so rows that couldn't be opened are deleted
    // too.
    this.#drop(this.#db.column('SELECT id FROM rows'), 'delete')
    this.#dropStrayClips()
  }

  /** Returns the number of rows dropped. */
  purge(retentionDays: number | null): number {
    const cutoff = retentionCutoff(Date.now(), retentionDays)
    // A null cutoff drops nothing. A row made exactly at the cutoff stays.
    const ids = cutoff === null ? [] : this.#db.column('SELECT id FROM rows WHERE created_at < ?', cutoff)
    this.#drop(ids, 'prune')
    this.#dropStrayClips()
    return ids.length
  }

  /** Nothing is kept for a row that was deleted while its clip was being encoded. */
  saveClip(id: string, mp3: Uint8Array): void {
    if (!this.get(id)) return
    writeFileSync(this.#clipFile(id), this.#cipher?.encrypt(mp3) ?? mp3, { mode: 0o600 })
    // Set after the file is written, so a failed write leaves no entry that claims a clip.
    this.update(id, { hasAudio: true })
  }

  readClip(id: string): Buffer | null {
    try {
      // A missing file, a malformed id and a failed decryption all end in null.
      const stored = readFileSync(this.#clipFile(id))
      return this.#cipher?.decrypt(stored) ?? stored
    } catch {
      return null
    }
  }

  isMirrored(id: string): boolean {
    return this.#mirrored.has(id)
  }

  markMirrored(id: string): void {
    this.#db.run('UPDATE rows SET mirrored = 1 WHERE id = ?', id)
    this.#mirrored.add(id)
  }

  unmirrorAll(): void {
    this.#db.run('UPDATE rows SET mirrored = 0')
    this.#mirrored.clear()
  }

  applyRemote(entry: DictationHistoryEntry): void {
    // A deletion that hasn't been passed on yet wins, or the row would come back from the mirror.
    if (this.#db.column('SELECT id FROM gone WHERE id = ?', entry.id).length > 0) return
    // Whether there is a clip is judged by this device's own folder, not by the entry that came
    // in.
    this.#write({ ...entry, hasAudio: existsSync(this.#clipFile(entry.id)) }, true)
  }

  removeRemote(id: string): void {
    // Without a type, #drop neither lists the id as gone nor reports it, as the mirror has already
    // lost the row.
    this.#drop([id])
  }

  goneIds(): string[] {
    return this.#db.column('SELECT id FROM gone ORDER BY id')
  }

  forgetGone(id: string): void {
    this.#db.run('DELETE FROM gone WHERE id = ?', id)
  }

  getMeta(key: string): string | undefined {
    return this.#db.scalar('SELECT value FROM kv WHERE key = ?', key)
  }

  setMeta(key: string, value: string): void {
    this.#db.run('INSERT OR REPLACE INTO kv (key, value) VALUES (?, ?)', key, value)
  }

  #load({ id, created_at, meta, body, enc, mirrored }: StoredRow): void {
    try {
      if (enc && !this.#cipher) throw new Error('no key')
      const texts = JSON.parse(String(enc ? this.#cipher?.decrypt(body) : Buffer.from(body)))
      // The meta part was written without the id, the time and the texts, so these spreads don't
      // overwrite one another.
      this.#entries.set(id, { id, createdAt: created_at, ...JSON.parse(meta), ...texts })
      if (mirrored) this.#mirrored.add(id)
    } catch {
      // it stays in the file: its key may come back
    }
  }

  #write(entry: DictationHistoryEntry, mirrored: boolean): void {
    // Only the two texts and the application's name go into the sealed body. All other fields,
    // such as the word count, are stored as plain JSON in meta.
    const { id, createdAt, raw, text, appName, ...meta } = entry
    const body = Buffer.from(JSON.stringify({ raw, text, appName }))
    this.#db.run(
      `INSERT INTO rows (id, created_at, meta, body, enc, mirrored) VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (id)
       DO UPDATE SET meta = excluded.meta, body = excluded.body, enc = excluded.enc, mirrored = excluded.mirrored`,
      ...[
        id,
        createdAt,
        JSON.stringify(meta),
        this.#cipher?.encrypt(body) ?? body,
        this.#cipher !== null,
        mirrored,
      ],
    )
    // A copy, so that a caller who later sets a field on its own object doesn't change the store.
    this.#entries.set(id, { ...entry })
    if (mirrored) this.#mirrored.add(id)
    else this.#mirrored.delete(id)
  }

  #drop(wanted: string[], type?: 'delete' | 'prune'): void {
    const stored = 'FROM rows WHERE id IN (SELECT value FROM json_each(?))'
    const list = JSON.stringify(wanted)
    // Narrowed to the ids that have a row, so an unknown id is neither listed as gone nor
    // reported.
    const ids = this.#db.column(`SELECT id ${stored}`, list)
    if (ids.length === 0) return
    this.#db.tx(() => {
      // Reads the ids from the rows, so it must run before they are deleted. Both are in one
      // transaction, so no deletion is kept without its note.
      if (type === 'delete') this.#db.run(`INSERT OR IGNORE INTO gone (id) SELECT id ${stored}`, list)
      this.#db.run(`DELETE ${stored}`, list)
    })
    // the log still holds the pages as they were
    if (type) this.#db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    for (const id of ids) {
      // The entry is asked before it is removed below. A row that couldn't be opened has none, and
      // its clip is left to #dropStrayClips.
      if (this.get(id)?.hasAudio) rmSync(this.#clipFile(id), { force: true })
      this.#entries.delete(id)
      this.#mirrored.delete(id)
    }
    // Comes last, so the listener finds the table and the maps already in agreement.
    if (type) this.#onChange({ type, ids })
  }

  #dropStrayClips(): void {
    // Taken from the table, so the clip of a row that couldn't be opened is kept along with it.
    const wanted = new Set(this.#db.column('SELECT id FROM rows').map(id => `${id}.clip`))
    for (const name of readdirSync(this.#clips))
      if (!wanted.has(name)) rmSync(join(this.#clips, name), { force: true })
  }

  #clipFile(id: string): string {
    // Dots and slashes are refused, so the path stays inside the clips folder: a-1 passes, ../a
    // throws.
    if (!/^[\w-]+$/.test(id)) throw new Error('bad id')
    return join(this.#clips, `${id}.clip`)
  }
}
