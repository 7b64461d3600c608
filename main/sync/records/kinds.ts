export type Payload = Record<string, unknown>

export const EPOCH = '1970-01-01T00:00:00.000Z'

/** Lower ranks are applied and pushed first, so that what a record refers to is there before it. */
export const APPLY_ORDER: ReadonlyMap<string, number> = new Map(
  [
    ['settings', 'profile'],
    ['entity'],
    ['merge'],
    ['label', 'tombstone'],
    [
      'item',
      'relation',
      'note',
      'proposal',
      'research',
      'meeting_project',
      'entity_summary',
      'conversation',
      'dictionary',
      'dictation',
    ],
    ['evidence'],
    ['meeting_gist'],
  ].flatMap((kinds, rank) => kinds.map(kind => [kind, rank] as const)),
)
export const UNKNOWN_RANK = 9
export const IDENTITY_KINDS = ['entity', 'profile']

/** A kind whose records are rows of one table. `row` in its SQL is "NEW", "OLD" or the table. */
export interface TableKind {
  kind: string
  table: string
  /** Their values, joined by "|", are the local id. */
  keys: string[]
  /** Where the id is more than that. */
  idSql?: (row: string) => string
  /** Which rows are synchronised. */
  whereSql?: (row: string) => string
  /** The time of a row from before the first sync; the epoch without one. */
  seedTimeSql?: string
  /** Fields that make sense only together. The first names them. */
  together?: string[][]
  /** The one column with a JSON object, whose fields are merged like those of a row. */
  jsonColumn?: string
}

const byId = (kind: string, table: string, seedTimeSql: string, ...together: string[][]): TableKind => ({
  kind,
  table,
  keys: ['id'],
  seedTimeSql,
  together,
})
const LAST_CHANGE = 'COALESCE(updated_at, created_at)'
const STANDING = ['status', 'valid_to', 'superseded_by']

export const SYNC_KINDS: TableKind[] = [
  byId(
    'item',
    'items',
    LAST_CHANGE,
    ['statement', 'object_text', 'object_entity_id', 'predicate', 'dedupe_key'],
    STANDING,
  ),
  byId('relation', 'relations', LAST_CHANGE, STANDING),
  byId('evidence', 'evidence', 'created_at'),
  // who deletes a note deletes the text that they saw
  byId('note', 'notes', LAST_CHANGE, ['text', 'markdown', 'deleted_at']),
  byId('proposal', 'proposals', 'COALESCE(decided_at, created_at)', ['status', 'decided_at', 'changes_json']),
  byId('label', 'labels', 'created_at'),
  byId('tombstone', 'tombstones', 'created_at'),
  byId('research', 'research_tasks', 'COALESCE(finished_at, started_at, created_at)'),
  { kind: 'entity_summary', table: 'entity_summaries', keys: ['entity_id'], seedTimeSql: 'updated_at' },
  byId('dictionary', 'dictionary_entries', LAST_CHANGE),
  byId('dictation', 'dictation_history', LAST_CHANGE),
  {
    kind: 'meeting_project',
    table: 'meeting_projects',
    keys: ['meeting_id', 'project_id'],
    // a meeting is read by one device only, and what it asks about a link is in its proposal
    whereSql: row => `${row}.status <> 'pending'`,
  },
  {
    kind: 'settings',
    table: 'meta',
    keys: ['key'],
    idSql: row =>
      `CASE ${row}.key WHEN 'settings' THEN 'memory' ELSE 'backfill:' || substr(${row}.key, 17) END`,
    whereSql: row => `(${row}.key = 'settings' OR ${row}.key GLOB 'backfill_ledger:*')`,
    jsonColumn: 'value',
  },
]

const PARTS = new Map(
  SYNC_KINDS.flatMap(({ kind, together = [] }) =>
    together.flatMap(fields => fields.map(field => [`${kind}.${field}`, fields[0] as string] as const)),
  ),
)

export function partOf(kind: string, field: string): string {
  return PARTS.get(`${kind}.${field}`) ?? field
}

export function localIdSql({ keys, idSql }: Pick<TableKind, 'keys' | 'idSql'>, row: string): string {
  return idSql?.(row) ?? keys.map(key => `${row}.${key}`).join(` || '|' || `)
}

export function splitLocalId(id: string): [string, string] {
  const at = id.indexOf('|')
  return at < 0 ? [id, ''] : [id.slice(0, at), id.slice(at + 1)]
}

/** An unparsable time counts as the epoch. */
export function instant(time: unknown): number {
  return Date.parse(String(time)) || 0
}

/** In this one spelling, text order is time order. */
export function normalisedTime(time: unknown): string {
  return new Date(instant(time)).toISOString()
}

const REFERENCES = new Map([
  ['item', ['subject_id']],
  ['relation', ['from_id', 'to_id']],
  ['note', ['entity_id']],
  ['entity_summary', ['entity_id']],
])

export function referencedEntityIds(kind: string, payload: Payload): string[] {
  return (REFERENCES.get(kind) ?? [])
    .map(column => payload[column])
    .filter((id): id is string => typeof id === 'string' && id !== '')
}
