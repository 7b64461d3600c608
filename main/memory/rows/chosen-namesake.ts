import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'

/** Whom the user picked when a reading of this meeting or note asked about the name. Only the audit trail keeps the answer. */
export function chosenNamesake(
  db: MemoryDb,
  sourceId: string | null,
  key: string,
  ids: readonly string[],
): string | null {
  const answers = db.all<{ id: string; name: string | null }>(
    `SELECT target_id AS id, p.changes_json ->> '$[0].entity.name' AS name
     FROM audit JOIN proposals p ON p.id = audit.proposal_id
     WHERE target_type = 'entity' AND target_id IN ${ID_LIST} AND op = 'resolve_identity' AND p.source_ref = ?`,
    idList(ids),
    sourceId,
  )
  return answers.find(({ name }) => normalizeNameKey(name ?? '') === key)?.id ?? null
}
