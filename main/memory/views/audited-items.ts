/** For queries of the audit log about the changes of a project. */

/** Neither undone nor a reading that found nothing. */
export const TELLS_A_CHANGE = `undone_at IS NULL AND summary NOT LIKE 'Read %: 0 memories, 0 for review'`

/** Where the item of an audit row belongs. A deleted one is only known from the row itself. */
export const AUDITED_ITEM = `SELECT context_project_id, subject_id FROM items WHERE id = audit.target_id
  UNION ALL SELECT before_json ->> '$.context_project_id', before_json ->> '$.subject_id' WHERE audit.op = 'delete_item'`

/** ?1 is the entity, ?2 its `quotedId`. */
export const PROPOSALS_ABOUT = `target_id IN (
  SELECT id FROM proposals WHERE entity_id = ?1 OR instr(changes_json, ?2))`
