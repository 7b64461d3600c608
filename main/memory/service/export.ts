/*
 * Exports a memory as a single JSON document. Entities are read in one go; the other tables are
 * read one after another, and their rows become views with pauses in between so that a large
 * memory doesn't block the process. The file is written once everything has been collected, and
 * the caller gets its path and the counts.
 */
import type { MemoryExportResult } from '../../../common/memory/status.ts'
import { replaceJsonFile } from '../../basics/atomic-file.ts'
import type { MemoryContext } from '../context/context.ts'
import type { AuditRow, ItemRow, NoteRow, ProposalRow, RelationRow } from '../db/row-types.ts'
import { MEMORY_SCHEMA_VERSION } from '../db/schema.ts'
import { timeSlices } from '../db/time-slices.ts'
import { nowIso } from '../db/times.ts'
import { auditView } from '../rows/audit.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { entityNoteView } from '../rows/notes.ts'
import { proposalView } from '../rows/proposals.ts'
import { itemView, relationView } from '../rows/record-views.ts'

/** Writes the whole memory into one JSON file. */
export async function exportTo(ctx: MemoryContext, path: string): Promise<MemoryExportResult> {
  // One name resolver serves the whole export, so items and relations are named by the same rules.
  const { db, names } = ctx.readCtx()
  const giveWay = timeSlices(db, 12)
  // Row order is kept. The pause comes before each conversion, because the views may query the
  // database again for every row.
  async function views<Row, View>(sql: string, view: (row: Row) => View): Promise<View[]> {
    const all: View[] = []
    for (const row of await db.allAsync<Row>(sql)) {
      await giveWay()
      all.push(view(row))
    }
    return all
  }

  // Archived entities are included and marked, so items and relations that refer to them can still
  // be matched to a name.
  const entities = listEntityRows(db, { includeArchived: true }).map(row => ({
    id: row.id,
    kind: row.kind,
    name: row.name,
    aliases: rowAliases(row),
    archived: Boolean(row.archived),
  }))
  const items = await views('SELECT * FROM items', (row: ItemRow) => itemView(db, row, names))
  const relations = await views('SELECT * FROM relations', (row: RelationRow) => relationView(db, row, names))
  // Deleted notes are left out here, whereas the queries for items, relations and proposals have
  // no such condition.
  const notes = await views('SELECT * FROM notes WHERE deleted_at IS NULL', (row: NoteRow) =>
    entityNoteView(db, row),
  )
  const proposals = await views('SELECT * FROM proposals', (row: ProposalRow) => proposalView(row))
  // The audit is the one table with a limit: the newest 10,000 entries, newest first. It is not
  // among the returned counts.
  const audit = await views('SELECT * FROM audit ORDER BY at DESC LIMIT 10000', (row: AuditRow) =>
    auditView(db, row),
  )
  // Mode 0o600 lets only the file's owner read and write it.
  await replaceJsonFile(
    path,
    {
      schema: 'tavrine-memory-export',
      schemaVersion: MEMORY_SCHEMA_VERSION,
      exportedAt: nowIso(),
      identity: { profile: ctx.identity.store.profile ?? null, entities },
      items,
      relations,
      notes,
      proposals,
      audit,
      settings: ctx.settings,
    },
    { mode: 0o600 },
  )
  return {
    path,
    counts: {
      entities: entities.length,
      items: items.length,
      relations: relations.length,
      notes: notes.length,
      proposals: proposals.length,
    },
  }
}
