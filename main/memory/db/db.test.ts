/*
 * Exercises the memory database against real SQLite, on temporary files where bytes, permissions,
 * a size limit or a second connection matter and in memory elsewhere. The tests go from opening
 * and refusing files through transactions and memoised values to the reader worker and the order
 * of ids. Most check what remains after something fails: a rollback, a full disk, a dead reader or
 * a closed connection. Each test opens its own database, so they share no rows.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { newId } from './ids.ts'
import { MemoryDb } from './memory-db.ts'
import { getMeta, setMeta } from './meta.ts'
import { IN_MEMORY, openMemoryDb } from './open.ts'
import { MemoryReaderWorker } from './reader.ts'
import { nowIso } from './times.ts'

/**
 * A folder of its own, because SQLite puts the `-wal` file beside the database and both must go
 * when the test ends.
 */
function newPath(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-memory-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return join(folder, 'memory.sqlite')
}

/**
 * Uses a plain connection instead of `openMemoryDb`, so the file holds just what `sql` sets up.
 */
function prepared(sql: string): string {
  const path = newPath()
  const connection = new DatabaseSync(path)
  connection.exec(sql)
  connection.close()
  return path
}

const keys = (db: MemoryDb) => db.column('SELECT key FROM meta ORDER BY key')
const fail = () => {
  throw new Error('no')
}

test('a new database is private to the user and has the current schema', () => {
  const path = newPath()
  const db = openMemoryDb(path)
  expect(['page_size', 'user_version', 'journal_mode'].map(name => db.scalar(`PRAGMA ${name}`))).toEqual([
    8192,
    1,
    'wal',
  ])
  // Checked before `close`, since closing the last connection normally removes the `-wal` file.
  // The mask drops the file type bits from the mode.
  for (const file of [path, `${path}-wal`]) expect(statSync(file).mode & 0o777).toBe(0o600)
  db.close()
})

test('an older file gains the later columns and keeps its rows and its page size', () => {
  const db = openMemoryDb(
    prepared(`PRAGMA page_size = 4096; PRAGMA user_version = 1;
      CREATE TABLE notes (rid INTEGER PRIMARY KEY, id TEXT, entity_id TEXT, text TEXT);
      INSERT INTO notes (text) VALUES ('kept')`),
  )
  // The table above lacks `pinned` and `markdown` although its `user_version` is already 1, so the
  // version alone doesn't tell which columns exist.
  expect(db.get('SELECT text, pinned, markdown FROM notes')).toEqual({
    text: 'kept',
    pinned: 0,
    markdown: null,
  })
  expect(db.scalar('PRAGMA page_size')).toBe(4096)
  db.close()
})

test('a newer or damaged file is refused and left as it is', () => {
  const damaged = newPath()
  writeFileSync(damaged, 'not a database '.repeat(1_000))
  for (const [path, message] of [
    [prepared('PRAGMA user_version = 2'), 'memory database schema 2 is newer than this app (1)'],
    [damaged, 'not a database'],
  ] as const) {
    const before = readFileSync(path)
    expect(() => openMemoryDb(path)).toThrow(message)
    expect(readFileSync(path).equals(before)).toBe(true)
  }
})

test('an inner transaction fails alone, an outer one with everything in it', () => {
  const db = openMemoryDb(IN_MEMORY)
  const write = (key: string, then: () => void) =>
    db.tx(() => {
      setMeta(db, key, '')
      then()
    })
  // The outer body catches the inner error, so only the savepoint is undone and 'outer' is
  // committed.
  write('outer', () => expect(() => write('inner', fail)).toThrow('no'))
  expect(() =>
    write('lost', () => {
      // This memoises keys that the outer rollback then undoes. The change count doesn't go back,
      // so without clearing the memos the last check would still see 'lost' and 'lost too'.
      write('lost too', () => db.memo('keys', () => keys(db)))
      fail()
    }),
  ).toThrow('no')
  expect(db.memo('keys', () => keys(db))).toEqual(['outer'])
})

test('all that one transaction writes has the same time, however long it takes', () => {
  const db = openMemoryDb(IN_MEMORY)
  const begun = db.tx(() => {
    const times = [nowIso()]
    const nextMs = Date.now() + 1
    while (Date.now() <= nextMs);
    db.tx(() => times.push(nowIso()))
    return [...new Set([...times, nowIso()])]
  })
  expect(begun).toHaveLength(1)
  expect(nowIso() > begun[0]!).toBe(true)
})

test('on a full disk nothing of a transaction stays, even when its body carries on', () => {
  const db = openMemoryDb(newPath())
  // With no page to spare, 100,000 characters can't fit: they need more than twelve pages of 8192
  // bytes.
  db.exec(`PRAGMA max_page_count = ${db.scalar('PRAGMA page_count')}`)
  expect(() =>
    db.tx(() => {
      setMeta(db, 'first half', '')
      expect(() => db.run('INSERT INTO meta VALUES (?, ?)', 'large', 'x'.repeat(100_000))).toThrow('full')
      // SQLite has already ended the transaction, so this write must throw; otherwise it would be
      // committed by itself.
      setMeta(db, 'second half', '')
    }),
  ).toThrow('rolled back')
  expect(keys(db)).toEqual([])
  db.tx(() => setMeta(db, 'small', 'fits'))
  expect(getMeta(db, 'small')).toBe('fits')
  db.close()
})

test('a memoised value lasts until the next write, also one that lands while it is computed', async () => {
  const db = openMemoryDb(IN_MEMORY)
  let computed = 0
  const count = async () => ++computed
  // The stamp is taken before computing, so the write inside makes the stored 0 outdated at once.
  // `count` then runs once for both calls.
  await db.memo('n', async () => {
    setMeta(db, 'a', '')
    return 0
  })
  expect([await db.memo('n', count), await db.memo('n', count)]).toEqual([1, 1])
})

test('reads fall back to the main connection when the reader fails, but not after closing', async () => {
  const path = newPath()
  openMemoryDb(path).close()
  const reader = new MemoryReaderWorker(path)
  const db = new MemoryDb(new DatabaseSync(path), reader)
  // The number must match the text key '7', which it does only when bound as an integer.
  const read = () => db.allAsync('SELECT value FROM meta WHERE key = ?', 7)
  setMeta(db, '7', 'seven')
  expect(await reader.all('SELECT value FROM meta', [])).toEqual([{ value: 'seven' }])
  await expect(reader.all('DELETE FROM meta', [])).rejects.toThrow('readonly')
  await expect(db.allAsync('SELECT * FROM nowhere')).rejects.toThrow('no such table')

  let inside: Promise<unknown> | undefined
  db.tx(() => {
    setMeta(db, '7', 'uncommitted')
    // Within a transaction the read runs at once on the main connection, so it sees the value
    // before the next line replaces it.
    inside = read()
    setMeta(db, '7', 'seven')
  })
  expect(await inside).toEqual([{ value: 'uncommitted' }])

  const stopped = reader.start()?.terminate()
  expect(await Promise.all([read(), read()])).toEqual([[{ value: 'seven' }], [{ value: 'seven' }]])
  await stopped
  expect(db.readerActive).toBe(false)
  db.close()

  const again = openMemoryDb(path)
  // Rows that arrive after `close` are dropped, and the fallback then finds no connection.
  const waiting = again.allAsync('SELECT 1')
  again.close()
  await expect(waiting).rejects.toThrow('account-changed')
  expect(() => again.tx(() => {})).toThrow('account-changed')
})

test('ids sort in the order in which they were made, also within a millisecond', () => {
  // Within one millisecond the random part counts up: a tail of digits 5, 31 becomes 6, 0.
  const ids = [0, ...Array<number>(2_000).fill(1_700_000_000_000), 1_700_000_000_001].map(ms =>
    newId('mi', ms),
  )
  expect(ids[0]).toMatch(/^mi_0{10}[0-9A-HJKMNP-TV-Z]{16}$/)
  expect([...new Set(ids)].sort()).toEqual(ids)
})
