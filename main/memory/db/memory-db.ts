import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'
import { MemoryDbClosedError } from './errors.ts'
import { CHECKPOINT, type MemoryReaderWorker } from './reader.ts'
import { atOneTime } from './times.ts'

export type SqlValue = string | number | boolean | Uint8Array | Int8Array | null | undefined
type Row = Record<string, unknown>
type Synchronous<T> = T extends PromiseLike<unknown> ? never : T

/**
 * The one write connection to an account's memory. Everything that uses the memory shares it, so a write by
 * anybody is seen by all at once and invalidates every memoised value. After `close` every call fails with
 * `MemoryDbClosedError`, which is how long tasks learn that the account has changed.
 */
export class MemoryDb {
  #connection: DatabaseSync | null
  #reader: MemoryReaderWorker | null
  readonly #statements = new Map<string, StatementSync>()
  readonly #memos = new Map<string, { stamp: number; value: unknown }>()
  #depth = 0

  constructor(connection: DatabaseSync, reader: MemoryReaderWorker | null) {
    this.#connection = connection
    this.#reader = reader
  }

  get isOpen(): boolean {
    return this.#connection !== null
  }

  /** `allAsync` would leave the main loop, so callers may ask for more rows at a time. */
  get readerActive(): boolean {
    return this.#depth === 0 && this.#reader?.usable === true
  }

  exec(sql: string): void {
    this.#handle().exec(sql)
  }

  all<T = Row>(sql: string, ...values: SqlValue[]): T[] {
    return this.#statement(sql).all(...toSqlParams(values)) as T[]
  }

  get<T = Row>(sql: string, ...values: SqlValue[]): T | undefined {
    return this.#statement(sql).get(...toSqlParams(values)) as T | undefined
  }

  /** The first column of the first row. */
  scalar<T = number>(sql: string, ...values: SqlValue[]): T | undefined {
    const row = this.get<Record<string, T>>(sql, ...values)
    return row && Object.values(row)[0]
  }

  /** The first column of every row. */
  column<T = string>(sql: string, ...values: SqlValue[]): T[] {
    return this.all<Record<string, T>>(sql, ...values).map(row => Object.values(row)[0] as T)
  }

  run(sql: string, ...values: SqlValue[]): { changes: number; lastInsertRowid: number } {
    const { changes, lastInsertRowid } = this.#statement(sql).run(...toSqlParams(values))
    return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) }
  }

  /** Like `all`, on the reader thread where it can. A reader's failure is never the caller's. */
  async allAsync<T = Row>(sql: string, ...values: SqlValue[]): Promise<T[]> {
    if (this.#reader && this.readerActive) {
      const rows = await this.#reader.all(sql, toSqlParams(values)).catch(() => null)
      if (rows && this.isOpen) return rows as T[]
    }
    return this.all<T>(sql, ...values)
  }

  /** After a large write: flushes the log on the reader's thread, before a later commit has to do it on this one. */
  async checkpoint(): Promise<void> {
    // when it fails, SQLite's automatic checkpoint still comes
    if (this.readerActive) await this.#reader?.all(CHECKPOINT, []).catch(() => {})
  }

  /** Computes once until the next write to any table. A promise is kept as such, for whoever asks meanwhile. */
  memo<T>(key: string, compute: () => T): T {
    const stamp = this.#changeCount()
    const known = this.#memos.get(key)
    if (known?.stamp === stamp) return known.value as T
    const value = compute()
    this.#memos.set(key, { stamp, value })
    return value
  }

  /** All of the body's writes or none. Inside another transaction it is a savepoint, which alone is rolled back. */
  tx<T>(body: () => Synchronous<T>): T {
    const savepoint = this.#depth > 0 ? `sp${this.#depth}` : null
    this.exec(savepoint ? `SAVEPOINT ${savepoint}` : 'BEGIN IMMEDIATE')
    this.#depth++
    try {
      const result = atOneTime(body)
      this.exec(savepoint ? `RELEASE ${savepoint}` : 'COMMIT')
      return result
    } catch (error) {
      // A rollback leaves the change count as it is, so values computed from the undone rows would look current.
      this.#memos.clear()
      if (this.#connection?.isTransaction)
        this.#connection.exec(savepoint ? `ROLLBACK TO ${savepoint}; RELEASE ${savepoint}` : 'ROLLBACK')
      throw error
    } finally {
      this.#depth--
    }
  }

  close(): void {
    const connection = this.#connection
    if (!connection) return
    this.#connection = null
    this.#reader?.close()
    this.#reader = null
    this.#statements.clear()
    this.#memos.clear()
    connection.close()
  }

  #handle(): DatabaseSync {
    if (!this.#connection) throw new MemoryDbClosedError()
    // SQLite ends the whole transaction on a full disk; a body that carried on would commit its second half.
    if (this.#depth > 0 && !this.#connection.isTransaction) throw new Error('the transaction was rolled back')
    return this.#connection
  }

  #statement(sql: string): StatementSync {
    const connection = this.#handle()
    let statement = this.#statements.get(sql)
    if (!statement) {
      statement = connection.prepare(sql)
      this.#statements.set(sql, statement)
    }
    return statement
  }

  #changeCount(): number {
    return this.scalar('SELECT total_changes()') ?? 0
  }
}

/** Whole numbers are bound as integers: as reals they would read "7.0" in a text column. */
function toSqlParams(values: SqlValue[]): SQLInputValue[] {
  return values.map(value =>
    typeof value === 'boolean' || Number.isSafeInteger(value)
      ? BigInt(value as boolean | number)
      : (value ?? null),
  )
}
