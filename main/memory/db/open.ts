import { closeSync, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import { isAutomatic } from './automatic.ts'
import { MemoryDb } from './memory-db.ts'
import { MemoryReaderWorker } from './reader.ts'
import { LATER_COLUMNS, MEMORY_SCHEMA_VERSION, memorySchemaSql } from './schema.ts'

export const IN_MEMORY = ':memory:'

/** Opens or creates the database and brings it to the current schema. A newer or damaged file is left as it is. */
export function openMemoryDb(path: string): MemoryDb {
  const isFile = path !== IN_MEMORY
  if (isFile) {
    mkdirSync(dirname(path), { recursive: true })
    createPrivateFile(path)
  }
  const { DatabaseSync } = process.getBuiltinModule('node:sqlite')
  const connection = new DatabaseSync(path, { timeout: 5_000 })
  // for the triggers of the record sync
  connection.function('is_automatic', () => Number(isAutomatic()))
  const db = new MemoryDb(connection, isFile ? new MemoryReaderWorker(path) : null)
  try {
    const version = db.scalar('PRAGMA user_version') ?? 0
    if (version > MEMORY_SCHEMA_VERSION)
      throw new Error(`memory database schema ${version} is newer than this app (${MEMORY_SCHEMA_VERSION})`)
    applyPragmas(db)
    migrateMemoryDb(db, version)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** SQLite gives its journal files the mode of the database. */
function createPrivateFile(path: string): void {
  try {
    // Never an existing file: closing a descriptor would drop the locks that this process holds on it.
    closeSync(openSync(path, 'wx', 0o600))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

/**
 * With `secure_delete`, what the user deletes doesn't linger in the file's free pages. By default only 2 MB are kept in
 * memory, so that with a year's data every query would read the file again.
 */
function applyPragmas(db: MemoryDb): void {
  if (!db.scalar('PRAGMA page_count')) db.exec('PRAGMA page_size = 8192')
  db.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = NORMAL;
    PRAGMA foreign_keys = ON;
    PRAGMA temp_store = MEMORY;
    PRAGMA secure_delete = ON;
    PRAGMA cache_size = -65536;
  `)
}

function migrateMemoryDb(db: MemoryDb, version: number): void {
  db.tx(() => {
    db.exec(memorySchemaSql)
    for (const [table, column, type] of LATER_COLUMNS)
      if (!db.get('SELECT 1 FROM pragma_table_info(?) WHERE name = ?', table, column))
        db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`)
    // `mergeSegmentIndex` does it instead
    db.exec(`INSERT INTO segments_fts (segments_fts, rank) VALUES ('automerge', 0)`)
    if (version < MEMORY_SCHEMA_VERSION) db.exec(`PRAGMA user_version = ${MEMORY_SCHEMA_VERSION}`)
  })
}
