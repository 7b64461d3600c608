/*
 * Gives sync one way to read, write and remove records, through a map from a kind to its adapter.
 * Kinds in SYNC_KINDS share a generic adapter built from their table and keys, while settings and
 * meeting gists have their own. Fields for which the table has no column go to sync_extra and are
 * added again on reading, so they survive a round trip through this device. The adapters don't
 * open a transaction themselves, and a write can take several statements.
 */
import { fieldsOf, parseJson } from '../../../common/values.ts'
import type { MemoryDb, SqlValue } from '../../memory/db/memory-db.ts'
import { getMeta, setMeta } from '../../memory/db/meta.ts'
import { reindexItem } from '../../memory/rows/items.ts'
import { reindexNote } from '../../memory/rows/notes.ts'
import { deleteIndexedRow } from '../../memory/rows/write-row.ts'
import { type Payload, SYNC_KINDS, splitLocalId, type TableKind } from './kinds.ts'

/** Reads and writes one kind inside the caller's transaction. */
export interface TableAdapter {
  read: (db: MemoryDb, id: string) => Payload | null
  write: (db: MemoryDb, id: string, payload: Payload) => void
  remove: (db: MemoryDb, id: string) => void
}

/** For a kind that is kept outside the database. */
export interface ExternalRecordAdapter {
  ids: () => Promise<Array<{ id: string; at: string }>>
  read: (id: string) => Promise<object | null>
  /** Nobody else writes while `change` turns the stored record into the new one, or into null to remove it. */
  update: (id: string, change: (stored: object | null) => object | null) => Promise<void>
  /** The remote version with what only the local one has. */
  unite: (local: object, remote: Payload) => Payload
}

/** Remote writes bypass the row layer, so the search index is kept up here. */
const REINDEX: Record<string, (db: MemoryDb, id: string) => unknown> = {
  item: reindexItem,
  note: reindexNote,
}

function tableRecordAdapter({ kind, table, keys, whereSql }: TableKind): TableAdapter {
  const byKey = keys.map(key => `${key} = ?`).join(' AND ')
  // The id of a kind with several keys is split into their values, which must come in the order of
  // keys because they are matched by position.
  const keyValues = (id: string) => (keys.length > 1 ? splitLocalId(id) : [id])
  const forgetExtras = (db: MemoryDb, id: string) =>
    db.run('DELETE FROM sync_extra WHERE kind = ? AND id = ?', kind, id)
  // Column names are read once for each database and then kept, so the table's columns have to be
  // settled before the first write. The weak map doesn't keep a discarded database alive.
  const schemas = new WeakMap<MemoryDb, string[]>()
  const columnsOf = (db: MemoryDb) => {
    const columns =
      schemas.get(db) ?? db.column(`SELECT name FROM pragma_table_info(?) WHERE name <> 'rid'`, table)
    schemas.set(db, columns)
    return columns
  }
  return {
    read(db, id) {
      const found = db.get(
        `SELECT * FROM ${table} WHERE ${byKey} AND ${whereSql?.(table) ?? 'true'}`,
        ...keyValues(id),
      )
      if (!found) return null
      // rid stays on this device: reading leaves it out, and writing ignores one in the payload.
      const { rid: _, ...row } = found
      const extras = parseJson(
        db.scalar<string>('SELECT extra_json FROM sync_extra WHERE kind = ? AND id = ?', kind, id) ?? '{}',
      )
      // Columns come last so that they win over an extra of the same name, as when the table has
      // gained a column for a field that was stored as an extra.
      return { ...fieldsOf(extras), ...row }
    },
    write(db, id, { rid: _, ...payload }) {
      // The keys are taken from the id and override those in the payload, so the row written is
      // the one that was asked for.
      const row: Payload = {
        ...payload,
        ...Object.fromEntries(keys.map((key, i) => [key, keyValues(id)[i]])),
      }
      // only the table's own column names become SQL
      const columns = columnsOf(db).filter(column => column in row)
      // Columns missing from the payload stay out of the statement, so an existing row keeps its
      // values there. With the key id and a payload of id and title, the conflict part becomes
      // UPDATE SET title = excluded.title; with id alone it is NOTHING. The template joins the
      // arrays with commas.
      const changes = columns
        .filter(column => !keys.includes(column))
        .map(column => `${column} = excluded.${column}`)
      db.run(
        `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})
         ON CONFLICT (${keys}) DO ${changes.length ? `UPDATE SET ${changes}` : 'NOTHING'}`,
        ...columns.map(column => toSqlValue(row[column])),
      )
      const extras = Object.entries(row).filter(([field]) => !columns.includes(field))
      // Done even if no extras follow, or a field that the new version dropped would come back on
      // the next read.
      forgetExtras(db, id)
      if (extras.length)
        db.run(
          'INSERT INTO sync_extra VALUES (?, ?, ?)',
          kind,
          id,
          JSON.stringify(Object.fromEntries(extras)),
        )
      REINDEX[kind]?.(db, id)
    },
    remove(db, id) {
      if (kind === 'item' || kind === 'note') deleteIndexedRow(db, kind, id)
      else db.run(`DELETE FROM ${table} WHERE ${byKey}`, ...keyValues(id))
      forgetExtras(db, id)
    },
  }
}

/**
 * Objects and arrays are stored as JSON text, while null is passed on as it is.
 */
function toSqlValue(value: unknown): SqlValue {
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : (value as SqlValue)
}

/**
 * The id memory maps to settings, and backfill:x to backfill_ledger:x. The prefix is cut by its
 * length without a check, so ids of another form must not get here.
 */
const metaKey = (id: string) =>
  id === 'memory' ? 'settings' : `backfill_ledger:${id.slice('backfill:'.length)}`

const settingsRecordAdapter: TableAdapter = {
  read(db, id) {
    const json = getMeta(db, metaKey(id))
    return json === null ? null : { json }
  },
  write: (db, id, { json }) => setMeta(db, metaKey(id), String(json ?? '{}')),
  remove: (db, id) => db.run('DELETE FROM meta WHERE key = ?', metaKey(id)),
}

const PAIR = 'meeting_id = ? AND entity_id = ?'

const gistRecordAdapter: TableAdapter = {
  read(db, id) {
    const from = (table: string) =>
      db.scalar<string>(`SELECT gist FROM ${table} WHERE ${PAIR} AND gist IS NOT NULL`, ...splitLocalId(id))
    // The copy in sync_gists serves a pair that has no gist in meeting_entities.
    const gist = from('meeting_entities') ?? from('sync_gists')
    return gist === undefined ? null : { gist }
  },
  write(db, id, payload) {
    const gist = String(payload.gist ?? '')
    // Stored here as well because the UPDATE below changes nothing while the pair has no row in
    // meeting_entities, and the gist would be lost.
    db.run('INSERT OR REPLACE INTO sync_gists VALUES (?, ?, ?)', ...splitLocalId(id), gist)
    db.run(`UPDATE meeting_entities SET gist = ? WHERE ${PAIR}`, gist, ...splitLocalId(id))
  },
  remove(db, id) {
    db.run(`DELETE FROM sync_gists WHERE ${PAIR}`, ...splitLocalId(id))
    // Clears the gist but keeps the row. Both places have to be cleared, or read would still find
    // the gist in the other.
    db.run(`UPDATE meeting_entities SET gist = NULL WHERE ${PAIR}`, ...splitLocalId(id))
  },
}

export const TABLE_ADAPTERS: ReadonlyMap<string, TableAdapter> = new Map([
  ...SYNC_KINDS.map(
    spec => [spec.kind, spec.kind === 'settings' ? settingsRecordAdapter : tableRecordAdapter(spec)] as const,
  ),
  ['meeting_gist', gistRecordAdapter],
])
