/*
 * Creates the tables that sync keeps beside the memory and the triggers that notice local changes.
 * A write to a synchronised table queues its record in sync_outbox and, except for gists, stamps
 * the changed parts in sync_parts; both happen in the transaction of the write itself. The
 * triggers keep still while sync_applying has its row, so what comes from the server isn't queued
 * to go back. Their SQL is put together from SYNC_KINDS and the columns that the tables have at
 * the time, so those tables must exist before the installation.
 */
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { EPOCH, localIdSql, partOf, SYNC_KINDS, type TableKind } from './kinds.ts'
import { CHANGE_AGAIN_SQL, markOutbox, stampSql } from './outbox.ts'
import { WHOLE } from './stamps.ts'

/**
 * A database that has a table already keeps it as it is, so a column added here doesn't reach it.
 * The order of columns counts too: writeStamps, noteAncestry and noteSent insert by position.
 */
const TABLES = `
-- Local changes that the server hasn't accepted; rev rises with every further change
CREATE TABLE IF NOT EXISTS sync_outbox (
  kind TEXT NOT NULL, id TEXT NOT NULL, changed_at TEXT NOT NULL, rev INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (kind, id)
);
-- Has its row while remote changes are written, which silences the triggers
CREATE TABLE IF NOT EXISTS sync_applying (one INTEGER PRIMARY KEY CHECK (one = 1));
-- With a row, the triggers stamp this time; only tests write one
CREATE TABLE IF NOT EXISTS sync_clock (one INTEGER PRIMARY KEY CHECK (one = 1), now TEXT NOT NULL);
-- The latest server version that this device has dealt with
CREATE TABLE IF NOT EXISTS sync_records (
  kind TEXT NOT NULL, id TEXT NOT NULL, server_seq INTEGER NOT NULL, updated_at TEXT NOT NULL,
  deleted INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (kind, id)
);
CREATE INDEX IF NOT EXISTS sync_records_in_order ON sync_records (server_seq);
-- Remote records that can't be applied yet, by wire id
CREATE TABLE IF NOT EXISTS sync_pending (
  kind TEXT NOT NULL, id TEXT NOT NULL, server_seq INTEGER NOT NULL, updated_at TEXT NOT NULL, deleted_at TEXT,
  device_id TEXT NOT NULL, v INTEGER NOT NULL, enc_blob TEXT, reason TEXT NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (kind, id)
);
CREATE TABLE IF NOT EXISTS sync_wire (kind TEXT NOT NULL, wid TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY (kind, wid));
CREATE UNIQUE INDEX IF NOT EXISTS sync_wire_id ON sync_wire (kind, id);
-- By which this device knows the versions again that it sent
CREATE TABLE IF NOT EXISTS sync_sent_seals (
  kind TEXT NOT NULL, id TEXT NOT NULL, updated_at TEXT NOT NULL, seal TEXT NOT NULL, PRIMARY KEY (kind, id, updated_at)
);
-- The version in sync_records and those before it
CREATE TABLE IF NOT EXISTS sync_ancestry (
  kind TEXT NOT NULL, id TEXT NOT NULL, versions TEXT NOT NULL, seal TEXT NOT NULL, PRIMARY KEY (kind, id)
);
-- When the parts of a record that were changed since it was made were changed, and when by the user
CREATE TABLE IF NOT EXISTS sync_parts (
  kind TEXT NOT NULL, id TEXT NOT NULL, part TEXT NOT NULL, at TEXT NOT NULL, by_user_at TEXT NOT NULL,
  met_at TEXT, PRIMARY KEY (kind, id, part)
) WITHOUT ROWID;
-- The versions that lost
CREATE TABLE IF NOT EXISTS sync_conflicts (
  rid INTEGER PRIMARY KEY, kind TEXT NOT NULL, id TEXT NOT NULL, lost_json TEXT NOT NULL,
  lost_at TEXT NOT NULL, winner_at TEXT NOT NULL, at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS sync_conflicts_record ON sync_conflicts (kind, id);
-- Fingerprints of identity records: as last pushed or applied, and as last queued
CREATE TABLE IF NOT EXISTS sync_identity (kind TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL, PRIMARY KEY (kind, id));
CREATE TABLE IF NOT EXISTS sync_scan (kind TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL, PRIMARY KEY (kind, id));
-- Fields from a newer build, for which this one has no column
CREATE TABLE IF NOT EXISTS sync_extra (kind TEXT NOT NULL, id TEXT NOT NULL, extra_json TEXT NOT NULL, PRIMARY KEY (kind, id));
-- Gists may arrive before this device has indexed their meeting
CREATE TABLE IF NOT EXISTS sync_gists (
  meeting_id TEXT NOT NULL, entity_id TEXT NOT NULL, gist TEXT NOT NULL, PRIMARY KEY (meeting_id, entity_id)
);
`

/**
 * Times are compared as text in stampSql and CHANGE_AGAIN_SQL, which works only while they all
 * have this form. A row in sync_clock must have it too.
 */
const syncClockNowSql = `COALESCE((SELECT now FROM sync_clock), strftime('%Y-%m-%dT%H:%M:%fZ', 'now'))`
const NOT_APPLYING = 'NOT EXISTS (SELECT 1 FROM sync_applying)'

/**
 * The kind goes in as a literal, the id as an SQL expression such as one on NEW or OLD. A repeated
 * change raises rev: if a push read the entry at rev 0 and an edit makes it 1, removeOutboxEntry
 * finds no rev 0 to delete and the edit stays queued.
 */
function queueSql(kind: string, id: string, where = 'true'): string {
  return `INSERT INTO sync_outbox (kind, id, changed_at) SELECT '${kind}', ${id}, ${stampSql(`'${kind}'`, id, syncClockNowSql)} WHERE ${where}
    ON CONFLICT (kind, id) DO ${CHANGE_AGAIN_SQL};`
}

/** Stamps the parts that a query names, with the time of the record's entry in the outbox. */
function stampPartsSql(kind: string, id: string, parts: string): string {
  const isRecord = `kind = '${kind}' AND id = ${id}`
  // The last time that the user changed this part or the whole record; for the whole record, the
  // latest of all its parts.
  const byUserAt = `SELECT max(by_user_at) FROM sync_parts WHERE ${isRecord} AND (part IN (changed.part, '${WHOLE}') OR changed.part = '${WHOLE}')`
  // Must run after queueSql for the same record, since the time comes from its outbox row. An
  // automatic change at 10:00 to a part that the user changed at 09:00 gets at 10:00 and
  // by_user_at 09:00, so it doesn't pass for a newer word of the user; without an earlier one,
  // by_user_at is empty. SQLite has no is_automatic() of its own: the connection must register it,
  // or writes to these tables fail.
  return `INSERT INTO sync_parts
    SELECT '${kind}', ${id}, changed.part, changed_at, iif(is_automatic(), COALESCE((${byUserAt}), ''), changed_at), NULL
    FROM (${parts}) AS changed, sync_outbox WHERE ${isRecord}
    ON CONFLICT (kind, id, part) DO UPDATE SET at = excluded.at, by_user_at = excluded.by_user_at, met_at = NULL;`
}

/** What follows from other fields, or tells only the time of a change, is no change. */
const FOLLOWING = ['rid', 'updated_at', 'base_updated_at', 'dedupe_key']

const WHOLE_SQL = `SELECT '${WHOLE}' AS part`

function changedPartsSql({ kind, keys, jsonColumn }: TableKind, columns: string[]): string {
  // Each top-level key is a part; a nested object or list counts as one value.
  if (jsonColumn)
    return `SELECT key AS part FROM json_each(NEW.${jsonColumn}) AS after
      LEFT JOIN json_each(OLD.${jsonColumn}) AS before USING (key) WHERE after.value IS NOT before.value`
  // one decision, or one text
  if (!keys.includes('id')) return WHOLE_SQL
  // IS NOT also sees a change from or to NULL, which <> would miss. The list is joined by commas
  // when it is put into the query below, where DISTINCT is needed because several columns can
  // belong to one part.
  const changes = columns
    .filter(column => ![...keys, ...FOLLOWING].includes(column))
    .map(column => `('${partOf(kind, column)}', NEW.${column} IS NOT OLD.${column})`)
  return `SELECT DISTINCT column1 AS part FROM (VALUES ${changes}) WHERE column2`
}

function outboxTriggerSql(db: MemoryDb, spec: TableKind): string {
  const { kind, table, keys, whereSql = () => 'true' } = spec
  const [newId, oldId] = [localIdSql(spec, 'NEW'), localIdSql(spec, 'OLD')]
  const columns = db.column('SELECT name FROM pragma_table_info(?)', table)
  const isMoved = `${oldId} IS NOT ${newId}`
  // a record with an id of its own is made once, unless it was deleted before
  const mayBeMadeAgain = keys.includes('id')
    ? `EXISTS (SELECT 1 FROM sync_parts WHERE kind = '${kind}' AND id = ${newId})`
    : 'true'
  // An update is also queued when the row leaves the filter, and if its id changes, the old id is
  // queued and stamped as a whole, as for a deletion. In the delete trigger the order matters: the
  // stamp for the whole takes the latest by_user_at of all parts, so the parts may go only
  // afterwards. That stamp remains, and by it the insert trigger knows a record that is made
  // again.
  return `
    CREATE TRIGGER sync_ob_${table}_i AFTER INSERT ON ${table} WHEN ${NOT_APPLYING} AND ${whereSql('NEW')}
    BEGIN ${queueSql(kind, newId)} ${stampPartsSql(kind, newId, `${WHOLE_SQL} WHERE ${mayBeMadeAgain}`)} END;
    CREATE TRIGGER sync_ob_${table}_u AFTER UPDATE ON ${table} WHEN ${NOT_APPLYING} AND (${whereSql('NEW')} OR ${whereSql('OLD')})
    BEGIN
      ${queueSql(kind, newId)} ${stampPartsSql(kind, newId, changedPartsSql(spec, columns))}
      ${queueSql(kind, oldId, isMoved)} ${stampPartsSql(kind, oldId, `${WHOLE_SQL} WHERE ${isMoved}`)}
    END;
    CREATE TRIGGER sync_ob_${table}_d AFTER DELETE ON ${table} WHEN ${NOT_APPLYING} AND ${whereSql('OLD')}
    BEGIN
      ${queueSql(kind, oldId)}
      ${stampPartsSql(kind, oldId, WHOLE_SQL)}
      DELETE FROM sync_parts WHERE kind = '${kind}' AND id = ${oldId} AND part <> '${WHOLE}';
      DELETE FROM sync_conflicts WHERE kind = '${kind}' AND id = ${oldId};
      DELETE FROM sync_extra WHERE kind = '${kind}' AND id = ${oldId};
    END;`
}

const SAME_PAIR = 'meeting_id = NEW.meeting_id AND entity_id = NEW.entity_id'
/**
 * A gist equal to the one in sync_gists is known already and needn't be sent.
 */
const IS_NEW_GIST = `${NOT_APPLYING} AND NEW.gist IS NOT NULL AND NOT EXISTS (SELECT 1 FROM sync_gists WHERE ${SAME_PAIR} AND gist = NEW.gist)`
const QUEUE_GIST = queueSql('meeting_gist', `NEW.meeting_id || '|' || NEW.entity_id`)

/**
 * The fill trigger also works while remote changes are applied. Its update sets off the update
 * trigger, but the text then equals that in sync_gists, so nothing is queued.
 */
const GIST_TRIGGERS_SQL = `
  CREATE TRIGGER sync_ob_meeting_entities_i AFTER INSERT ON meeting_entities WHEN ${IS_NEW_GIST}
  BEGIN ${QUEUE_GIST} END;
  CREATE TRIGGER sync_ob_meeting_entities_u AFTER UPDATE OF gist ON meeting_entities
  WHEN ${IS_NEW_GIST} AND NEW.gist IS NOT OLD.gist
  BEGIN ${QUEUE_GIST} END;
  CREATE TRIGGER sync_gist_fill AFTER INSERT ON meeting_entities
  WHEN NEW.gist IS NULL AND EXISTS (SELECT 1 FROM sync_gists WHERE ${SAME_PAIR})
  BEGIN
    UPDATE meeting_entities SET gist = (SELECT gist FROM sync_gists WHERE ${SAME_PAIR}) WHERE ${SAME_PAIR} AND role = NEW.role;
  END;`

/** The triggers are made afresh at every start, so they always match the running build. */
export function installSyncSchema(db: MemoryDb): void {
  db.tx(() => {
    db.exec(TABLES)
    // Read before anything is dropped, because the text of the old triggers shows which steps
    // below are still due. In a new database there are none, and the first step copies from an
    // empty outbox.
    const old = db.all<{ name: string; sql: string }>(
      `SELECT name, sql FROM sqlite_master WHERE type = 'trigger' AND (name GLOB 'sync_ob_*' OR name = 'sync_gist_fill')`,
    )
    // what an older build left to be sent was changed, too
    if (!old.some(({ sql }) => sql.includes('sync_parts')))
      db.exec(
        `INSERT OR REPLACE INTO sync_parts SELECT kind, id, '${WHOLE}', changed_at, changed_at, NULL FROM sync_outbox`,
      )
    // older builds sent only the links that the user had decided about
    if (old.some(({ sql }) => sql.includes("NEW.origin = 'user'"))) {
      const links = `SELECT meeting_id || '|' || project_id FROM meeting_projects WHERE origin = 'auto' AND status = 'active'`
      // A link that is queued already keeps its time and rev.
      for (const id of db.column(links)) markOutbox(db, 'meeting_project', id, EPOCH, { onlyIfAbsent: true })
    }
    // The triggers are created without IF NOT EXISTS, so one that is left over makes the
    // installation fail. A new trigger needs a name that the query above finds, or the next start
    // fails on it.
    for (const { name } of old) db.exec(`DROP TRIGGER "${name}"`)
    db.exec(SYNC_KINDS.map(spec => outboxTriggerSql(db, spec)).join('') + GIST_TRIGGERS_SQL)
  })
}
