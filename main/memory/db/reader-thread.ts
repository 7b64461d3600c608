/** The program of the thread behind `MemoryReaderWorker`. */
import { DatabaseSync, type StatementSync } from 'node:sqlite'
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../../common/values.ts'
import { CHECKPOINT, type ReaderAnswer, type ReaderQuery } from './reader.ts'

/**
 * If opening fails, the error leaves the module and reaches the `error` handler of
 * `MemoryReaderWorker`, which gives up the thread for good.
 */
const connection = new DatabaseSync(workerData, { readOnly: true, timeout: 5_000 })
connection.exec('PRAGMA temp_store = MEMORY')
/**
 * Keyed by the SQL text and kept until the thread ends, so values belong in `params`: written into
 * the text, each new value would add another statement.
 */
const statements = new Map<string, StatementSync>()

parentPort?.on('message', (query: ReaderQuery) => parentPort?.postMessage(answer(query)))

function answer({ id, sql, params }: ReaderQuery): ReaderAnswer {
  try {
    if (sql === CHECKPOINT) return { id, rows: checkpoint() }
    let statement = statements.get(sql)
    if (!statement) {
      statement = connection.prepare(sql)
      statements.set(sql, statement)
    }
    return { id, rows: statement.all(...params) }
  } catch (error) {
    // A failure goes back as an answer and rejects only its own query. Thrown from here, it would
    // end the thread and all queries still waiting.
    return { id, error: messageOf(error) }
  }
}

function checkpoint(): unknown[] {
  // The shared connection is read-only, so the checkpoint gets a connection of its own, closed
  // even when the statement fails.
  const writer = new DatabaseSync(workerData)
  try {
    return writer.prepare(CHECKPOINT).all()
  } finally {
    writer.close()
  }
}
