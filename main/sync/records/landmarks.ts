import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { getMeta } from '../../memory/db/meta.ts'
import { instant } from './kinds.ts'
import type { ServerRecord } from './wire.ts'

type Landmark = Pick<ServerRecord, 'kind' | 'id' | 'server_seq' | 'updated_at'>

const keyOf = ({ kind, id }: Pick<ServerRecord, 'kind' | 'id'>) => `${kind}|${id}`

/**
 * The last records before the cursor, and those that this device sent since. A healthy server still has each of them
 * under its number, or a later version under a higher one.
 */
export class Landmarks {
  readonly firstSeq: number
  readonly #cursor: number
  readonly #unmet: Map<string, Landmark>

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
    const records = db.all<Landmark>(
      `SELECT kind, wid AS id, server_seq, updated_at FROM sync_records JOIN sync_wire USING (kind, id) WHERE server_seq >= ?1
       UNION ALL SELECT kind, id, server_seq, updated_at FROM sync_pending WHERE server_seq >= ?1 ORDER BY server_seq`,
      this.firstSeq,
    )
    this.#unmet = new Map(records.map(record => [keyOf(record), record]))
  }

  /** False when a number before the cursor belongs to a version that this device doesn't know there. */
  meet(page: ServerRecord[]): boolean {
    return page.every(record => {
      const expected = this.#unmet.get(keyOf(record))
      // a server that was put back may have given the number to another version of the same record
      const isSame =
        record.server_seq === expected?.server_seq &&
        instant(record.updated_at) === instant(expected.updated_at)
      if (record.server_seq <= this.#cursor && !isSame) return false
      if (isSame || (expected && record.server_seq > expected.server_seq)) this.#unmet.delete(keyOf(record))
      return true
    })
  }

  get areAllMet(): boolean {
    return this.#unmet.size === 0
  }
}
