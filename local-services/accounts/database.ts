import { chmodSync, existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { backup, DatabaseSync } from 'node:sqlite'
import { DAY_MS } from '../../common/clock.ts'

const copyOf = (file: string) => `${file}.bak`

/** A damaged file is set aside, and its last copy takes its place, or an empty one. */
export function openDatabase(file: string, schema: string): DatabaseSync {
  try {
    return open(file, schema)
  } catch (error) {
    if (!isDamage(error)) throw error
    const kept = `${file}.corrupt-${Date.now()}`
    renameSync(file, kept)
    for (const log of ['-wal', '-shm']) rmSync(file + log, { force: true })
    const hasCopy = existsSync(copyOf(file))
    if (hasCopy) renameSync(copyOf(file), file)
    const instead = hasCopy ? 'its last copy takes its place' : 'it starts empty'
    console.warn(`[LocalServices] ${file} was damaged, ${instead}; kept as ${kept}`)
    return openDatabase(file, schema)
  }
}

/** Once a day; `backup` copies in small steps between requests. */
export async function keepCopy(database: DatabaseSync, file: string): Promise<void> {
  const last = statSync(copyOf(file), { throwIfNoEntry: false })?.mtimeMs ?? 0
  if (Date.now() - last < DAY_MS) return
  const unfinished = `${copyOf(file)}.new`
  rmSync(unfinished, { force: true })
  await backup(database, unfinished)
  chmodSync(unfinished, 0o600)
  renameSync(unfinished, copyOf(file))
}

/** What is deleted for good must not come back with it. */
export const removeCopy = (file: string) => rmSync(copyOf(file), { force: true })

function open(file: string, schema: string): DatabaseSync {
  const database = new DatabaseSync(file)
  try {
    chmodSync(file, 0o600)
    database.exec(schema)
    // a page that only a request would read must not end the services again and again
    const tables = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all()
    for (const { name } of tables) database.prepare(`SELECT count(*) FROM "${name}"`).get()
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

/** SQLITE_CORRUPT and SQLITE_NOTADB; a full disk or a locked file is no damage. */
function isDamage(error: unknown): boolean {
  return error instanceof Error && 'errcode' in error && [11, 26].includes(Number(error.errcode) & 0xff)
}
