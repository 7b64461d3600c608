import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { getMeta } from '../../memory/db/meta.ts'
import type { ServerRecord } from './wire.ts'

const keyOf = ({ kind, id }: Pick<ServerRecord, 'kind' | 'id'>) => `${kind}|${id}`

/**
 * The last records before the cursor, and those that this device sent since. A healthy server still has each of them
 * under its number, or a later version under a higher one.
 */
export class Landmarks {
  readonly firstSeq: number
  readonly #cursor: number
  readonly #unmet: Map<string, number>

  constructor(db: MemoryDb, count: number) {
    this.#cursor = Number(getMeta(db, 'sync_cursor')) || 0
    const last = ['sync_records', 'sync_pending'].flatMap(table =>
      db.column<number>(
        `SELECT server_seq FROM ${table} WHERE server_seq BETWEEN 1 AND ? ORDER BY server_seq DESC LIMIT ?`,
        this.#cursor,
        count,
      ),
    )
    this.firstSeq = last.sort((a, b) => b - a)[Math.min(count, last.length) - 1] ?? this.#cursor + 1
    const records = db.all<Pick<ServerRecord, 'kind' | 'id' | 'server_seq'>>(
      `SELECT kind, wid AS id, server_seq FROM sync_records JOIN sync_wire USING (kind, id) WHERE server_seq >= ?1
       UNION ALL SELECT kind, id, server_seq FROM sync_pending WHERE server_seq >= ?1 ORDER BY server_seq`,
      this.firstSeq,
    )
    this.#unmet = new Map(records.map(record => [keyOf(record), record.server_seq]))
  }

  /** False when a number before the cursor belongs to a record that this device doesn't know there. */
  meet(page: ServerRecord[]): boolean {
    return page.every(record => {
      const expected = this.#unmet.get(keyOf(record))
      if (record.server_seq <= this.#cursor && record.server_seq !== expected) return false
      if (expected !== undefined && record.server_seq >= expected) this.#unmet.delete(keyOf(record))
      return true
    })
  }

  get areAllMet(): boolean {
    return this.#unmet.size === 0
  }
}
