import type { MemoryDb, SqlValue } from '../db/memory-db.ts'
import { nowIso } from '../db/times.ts'

type Columns = Record<string, SqlValue>

/** The keys of `row` become SQL, so they must come from code, never from a request. False when `OR IGNORE` ignored it. */
export function insertRow(
  db: MemoryDb,
  table: string,
  row: Columns,
  conflict: '' | 'OR IGNORE' | 'OR REPLACE' = '',
): boolean {
  const columns = Object.keys(row)
  const sql = `INSERT ${conflict} INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`
  return db.run(sql, ...Object.values(row)).changes > 0
}

/** Writes the fields of `patch` that `columns` knows. Undefined is skipped, null is written. */
export function updateRow(
  db: MemoryDb,
  table: string,
  id: string,
  columns: Readonly<Record<string, string>>,
  patch: Columns,
): void {
  const changed = Object.entries(columns).filter(([field]) => patch[field] !== undefined)
  if (changed.length === 0) return
  db.run(
    `UPDATE ${table} SET ${changed.map(([, column]) => `${column} = ?`).join(', ')}, updated_at = ? WHERE id = ?`,
    ...changed.map(([field]) => patch[field]),
    nowIso(),
    id,
  )
}

/** A full-text row can't be updated, only deleted and written again. Null leaves none. */
export function replaceFtsRow(
  db: MemoryDb,
  table: 'entity_fts' | 'items_fts' | 'notes_fts',
  rid: number,
  tokens: string | null,
): void {
  db.run(`DELETE FROM ${table} WHERE rowid = ?`, rid)
  if (tokens !== null) db.run(`INSERT INTO ${table} (rowid, tok) VALUES (?, ?)`, rid, tokens)
}

/** With its full-text row and vector. False when there is none. */
export function deleteIndexedRow(db: MemoryDb, type: 'item' | 'note', id: string): boolean {
  const rid = db.scalar(`DELETE FROM ${type}s WHERE id = ? RETURNING rid`, id)
  if (rid === undefined) return false
  replaceFtsRow(db, `${type}s_fts`, rid, null)
  deleteVector(db, type, id)
  return true
}

export function deleteVector(db: MemoryDb, ownerType: 'item' | 'note' | 'entity', ownerId: string): void {
  db.run('DELETE FROM vectors WHERE owner_type = ? AND owner_id = ?', ownerType, ownerId)
}
