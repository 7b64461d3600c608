import { chmodSync, existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import { DAY_MS } from '../../common/clock.ts'

const BUSY_MS = 10_000
const copyOf = (file: string) => `${file}.bak`

/** A damaged or lost file is set aside, and its last copy takes its place, or an empty one. */
export function openDatabase(file: string, schema: string): DatabaseSync {
  const hasCopy = existsSync(copyOf(file))
  // SQLite would take a file that a crash has left empty for a new one
  const isLost = hasCopy && !statSync(file, { throwIfNoEntry: false })?.size
  const database = isLost ? null : openSound(file, schema)
  if (database) return database

  const kept = `${file}.corrupt-${Date.now()}`
  // the latest changes may stand only in its log
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) renameSync(file + part, kept + part)
  if (hasCopy) renameSync(copyOf(file), file)
  const instead = hasCopy ? 'its last copy takes its place' : 'it starts empty'
  console.warn(`[LocalServices] ${file} was damaged, ${instead}; kept as ${kept}`)
  return openDatabase(file, schema)
}

/** Once a day; `backup` copies in small steps between requests. */
export async function keepCopy(database: DatabaseSync, file: string): Promise<void> {
  const last = statSync(copyOf(file), { throwIfNoEntry: false })?.mtimeMs ?? 0
  if (Date.now() - last < DAY_MS) return
  const unfinished = `${copyOf(file)}.new`
  rmSync(unfinished, { force: true })
  await backup(database, unfinished)
  // damage that came while the file was in use must not replace a sound copy
  const copy = openSound(unfinished, '')
  if (!copy) throw new Error(`${file} is damaged`)
  copy.close()
  renameSync(unfinished, copyOf(file))
}

/** What is deleted for good must stand neither in the copy nor in a damaged file that was set aside. */
export function removeCopies(file: string): void {
  for (const name of readdirSync(dirname(file)))
    if (name.startsWith(`${basename(file)}.`)) rmSync(join(dirname(file), name), { force: true })
}

/** All or nothing. The command that joins an account to the sample company writes, too, but never in between. */
export function inTransaction<Result>(database: DatabaseSync, work: () => Result): Result {
  database.exec('BEGIN IMMEDIATE')
  try {
    const result = work()
    database.exec('COMMIT')
    return result
  } catch (error) {
    // a full disk has ended it already
    if (database.isTransaction) database.exec('ROLLBACK')
    throw error
  }
}

/** Null when it is damaged. */
function openSound(file: string, schema: string): DatabaseSync | null {
  const database = new DatabaseSync(file, { timeout: BUSY_MS })
  try {
    chmodSync(file, 0o600)
    database.exec(schema)
    // a damaged page that only requests read would fail them for good
    if (database.prepare('PRAGMA quick_check(1)').get()?.quick_check === 'ok') return database
    database.close()
    return null
  } catch (error) {
    database.close()
    if (isDamage(error)) return null
    throw error
  }
}

/** SQLITE_CORRUPT and SQLITE_NOTADB; a full disk or a locked file is no damage. */
function isDamage(error: unknown): boolean {
  return error instanceof Error && 'errcode' in error && [11, 26].includes(Number(error.errcode) & 0xff)
}
