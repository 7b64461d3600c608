/*
 * Remembers what a merge is about to move, so that undoing it can separate the two entities again.
 * The record holds row ids, whole link rows, speakers, segment links, mutual relations and waiting
 * proposals, and is kept as an undo entry under a token derived from the merged entity's id.
 * Moving back reads that entry, returns each kind of reference in turn and finally deletes the
 * entry.
 */
import { isRecord } from '../../../common/values.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { nowIso } from '../db/times.ts'
import { changesOf, getProposalRow, quotedId, saveChanges } from '../rows/proposals.ts'
import { ENDS, LINKS, OTHER_REFERENCES } from '../rows/references.ts'
import { createUndo, type MovedRows, readUndo } from '../rows/undo-records.ts'
import { waitingProposals } from '../rows/waiting-changes.ts'
import { insertRow } from '../rows/write-row.ts'

const tokenFor = (fromId: string) => `merge:${fromId}`

/** To be called before a merge moves them: afterwards nothing tells the rows of the two apart. */
export function recordMovedRows(db: MemoryDb, fromId: string, intoId: string): void {
  const ids = [...ENDS, ...OTHER_REFERENCES].map(([table, column]) => [
    `${table}.${column}`,
    db.column(`SELECT id FROM ${table} WHERE ${column} = ?`, fromId),
  ])
  // Link rows are kept whole, not just by id, because a merge drops the merged entity's row when
  // the survivor already has the same link. Such a row is marked as shared and has to be inserted
  // again later.
  const links = LINKS.flatMap(({ table, column, key }) =>
    db
      .all<MovedRows['links'][number]['row']>(`SELECT * FROM ${table} WHERE ${column} = ?`, fromId)
      .flatMap(row => {
        const sql = `SELECT * FROM ${table} WHERE ${column} = ? AND meeting_id = ? AND ${key} = ?`
        const own = db.get<typeof row>(sql, intoId, row.meeting_id, row[key])
        // An active link of the merged entity displaces the survivor's link of another status.
        // Then the active row is the one that moves, and the survivor's own row is the one to
        // insert again. Their order matters: the moved row must have left the survivor before its
        // old row can take that place.
        const givesWay = own && own.status !== row.status && row.status === 'active'
        return givesWay
          ? [
              { table, row, shared: false },
              { table, row: own, shared: true },
            ]
          : { table, row, shared: own !== undefined }
      }),
  )
  const payload: MovedRows = {
    fromId,
    intoId,
    ids: Object.fromEntries(ids),
    links,
    speakers: db.all('SELECT meeting_id, speaker_id FROM meeting_speakers WHERE entity_id = ?', fromId),
    segments: db.all(
      `SELECT meeting_id, seq, role, EXISTS (SELECT 1 FROM segment_entities own
         WHERE own.segment_rid = rid AND own.role = moved.role AND own.entity_id = ?) AS shared
       FROM segment_entities moved JOIN segments ON rid = segment_rid WHERE entity_id = ?`,
      intoId,
      fromId,
    ),
    relations: db.all(
      'SELECT * FROM relations WHERE (from_id = ?1 AND to_id = ?2) OR (from_id = ?2 AND to_id = ?1)',
      fromId,
      intoId,
    ),
    proposals: waitingProposals(db, quotedId(fromId)).map(({ id, changes_json }) => ({ id, changes_json })),
  }
  // The token is the same for each merge of this entity, so the record of an earlier merge has to
  // go first.
  db.run('DELETE FROM undo WHERE token = ?', tokenFor(fromId))
  createUndo(db, { kind: 'moved_rows', payload }, tokenFor(fromId))
}

/** What the user has moved elsewhere since stays there. False without a record of the merge. */
export function moveRowsBack(db: MemoryDb, fromId: string, intoId: string): boolean {
  const record = readUndo(db, tokenFor(fromId))
  if (record?.kind !== 'moved_rows') return false
  const { ids, links, speakers, segments, relations, proposals } = record.payload

  // Relations between the two would point from the survivor to itself after the merge and are
  // deleted there, so they come back from the stored copies.
  for (const row of relations) insertRow(db, 'relations', row, 'OR IGNORE')
  for (const [table, column] of [...ENDS, ...OTHER_REFERENCES]) {
    const moved = idList(ids[`${table}.${column}`] ?? [])
    db.run(
      `UPDATE ${table} SET ${column} = ? WHERE ${column} = ? AND id IN ${ID_LIST}`,
      fromId,
      intoId,
      moved,
    )
    if (table === 'items' || table === 'relations')
      db.run(
        `UPDATE ${table} SET updated_at = ? WHERE ${column} = ? AND id IN ${ID_LIST}`,
        nowIso(),
        fromId,
        moved,
      )
  }
  for (const { table, row, shared } of links) {
    const { column, key } = LINKS.find(link => link.table === table)!
    if (shared) insertRow(db, table, row, 'OR IGNORE')
    else
      db.run(
        `UPDATE OR IGNORE ${table} SET ${column} = ? WHERE ${column} = ? AND meeting_id = ? AND ${key} = ?`,
        fromId,
        intoId,
        row.meeting_id,
        row[key],
      )
  }
  for (const { meeting_id, speaker_id } of speakers)
    db.run(
      'UPDATE meeting_speakers SET entity_id = ? WHERE entity_id = ? AND meeting_id = ? AND speaker_id = ?',
      fromId,
      intoId,
      meeting_id,
      speaker_id,
    )
  for (const { meeting_id, seq, role, shared } of segments) {
    // Segments are recorded by meeting and seq, and the rid is looked up afresh. A segment that no
    // longer exists is skipped.
    const rid = db.scalar('SELECT rid FROM segments WHERE meeting_id = ? AND seq = ?', meeting_id, seq)
    if (rid === undefined) continue
    const link = { segment_rid: rid, entity_id: fromId, role }
    insertRow(db, 'segment_entities', link, 'OR IGNORE')
    // A survivor that had the same link before the merge keeps it; otherwise its link came from
    // the merged entity and is removed.
    if (!shared)
      db.run(
        'DELETE FROM segment_entities WHERE segment_rid = ? AND entity_id = ? AND role = ?',
        rid,
        intoId,
        role,
      )
  }
  for (const before of proposals) {
    const row = getProposalRow(db, before.id)
    if (!row) continue
    // Changes are matched by changeId, not by position, so edits made to the proposal since the
    // merge stay, and a change without an earlier counterpart is left as it is.
    const changesBefore = new Map(changesOf(before).map(change => [change.changeId, change]))
    const changes = changesOf(row).map(change =>
      withIdBack(change, changesBefore.get(change.changeId), fromId, intoId),
    )
    saveChanges(db, row.id, changes)
  }
  db.run('DELETE FROM undo WHERE token = ?', tokenFor(fromId))
  return true
}

/** The change as it is now, with the id again where it stood before the merge. */
function withIdBack<T>(value: T, before: unknown, fromId: string, intoId: string): T {
  // Only an id that was fromId before and is intoId now goes back. With A merged into B, [A, B]
  // before and [B, B] now give [A, B]: the second B was the survivor's own. Array entries are
  // compared by position.
  if (before === fromId && value === intoId) return fromId as T
  if (Array.isArray(value) && Array.isArray(before))
    return value.map((entry, i) => withIdBack(entry, before[i], fromId, intoId)) as T
  if (!isRecord(value) || !isRecord(before)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => [key, withIdBack(entry, before[key], fromId, intoId)]),
  ) as T
}
