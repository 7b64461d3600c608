/** Where the tables refer to an entity. */

/** Moving one of these counts as a change of the record. */
export const ENDS = [
  ['items', 'subject_id'],
  ['relations', 'from_id'],
  ['relations', 'to_id'],
] as const

/** The project or organisation that a record belongs to. */
export const CONTEXT_COLUMNS = [
  ['items', 'context_project_id'],
  ['items', 'context_org_id'],
  ['relations', 'context_id'],
  ['notes', 'project_id'],
] as const

export const OTHER_REFERENCES = [
  ['items', 'object_entity_id'],
  ['items', 'owner_id'],
  ['items', 'counterparty_id'],
  ['evidence', 'speaker_entity_id'],
  ['notes', 'entity_id'],
  ['proposals', 'entity_id'],
  ...CONTEXT_COLUMNS,
] as const

/** These have one row for a meeting, an entity and a `key`, so the survivor of a merge may have its own. */
export const LINKS = [
  { table: 'meeting_entities', column: 'entity_id', key: 'role' },
  { table: 'meeting_projects', column: 'project_id', key: 'meeting_id' },
] as const
