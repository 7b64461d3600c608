import type { ProposedRelation } from '../../../common/memory/proposals.ts'
import type { MemoryRelation } from '../../../common/memory/records.ts'
import { newId } from '../db/ids.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { RelationRow } from '../db/row-types.ts'
import { nowIso, today } from '../db/times.ts'
import { deleteEvidenceOf, RELATION_NOT_EXCLUDED } from './evidence.ts'
import { insertRow, updateRow } from './write-row.ts'

interface RelationFields
  extends Omit<ProposedRelation, 'toId' | 'toName' | 'toKind'>,
    Pick<MemoryRelation, 'toId' | 'status' | 'origin' | 'sticky' | 'confidence'> {
  supersededBy?: string | null
}

export interface NewRelation extends RelationFields {
  id?: string
  supersedes?: string | null
  legacyRelationshipId?: string | null
  proposalId?: string | null
  createdBy: string
}

export type RelationRowPatch = Partial<RelationFields>

const RELATION_COLUMNS = {
  fromId: 'from_id',
  toId: 'to_id',
  type: 'type',
  label: 'label',
  role: 'role',
  contextId: 'context_id',
  validFrom: 'valid_from',
  validTo: 'valid_to',
  status: 'status',
  origin: 'origin',
  sticky: 'sticky',
  confidence: 'confidence',
  supersededBy: 'superseded_by',
} as const satisfies Record<keyof RelationFields, keyof RelationRow>

const FIELDS = Object.keys(RELATION_COLUMNS) as Array<keyof RelationFields>

/** Who is a client on two projects may leave one of them. A relation that names none may be either. */
export const areOnOtherProjects = (
  a: Pick<ProposedRelation, 'type' | 'contextId'> | undefined,
  b: Pick<ProposedRelation, 'type' | 'contextId'> | undefined,
): boolean =>
  a?.type === 'client_of' &&
  b?.type === 'client_of' &&
  Boolean(a.contextId && b.contextId && a.contextId !== b.contextId)

export function getRelationRow(db: MemoryDb, id: string): RelationRow | undefined {
  return db.get<RelationRow>('SELECT * FROM relations WHERE id = ?', id)
}

/** For a WHERE clause: neither over nor only announced. */
export const holdsNow = (table = 'relations') =>
  `${table}.status = 'active' AND COALESCE(${table}.valid_from, '') <= '${today()}'
   AND COALESCE(${table}.valid_to, '9999') > '${today()}'`

/**
 * For a query of relations: since when each is known to hold, in whatever order the meetings were reviewed. What was
 * said before somebody left and came back doesn't count.
 */
const SINCE = `MIN(COALESCE(relations.valid_to, '9999'), COALESCE(relations.valid_from, (
   SELECT MIN(told.date) FROM (
     SELECT COALESCE(MAX(valid_to) || '~', '') AS day FROM relations former
     WHERE former.status = 'ended' AND former.id <> relations.id
     AND former.from_id = relations.from_id AND former.to_id = relations.to_id AND former.type = relations.type
   ) ended CROSS JOIN (
     SELECT m.date FROM evidence e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.target_type = 'relation' AND e.target_id = relations.id UNION ALL SELECT relations.created_at
   ) told WHERE told.date > ended.day), relations.created_at))`

export const knownSince = (db: MemoryDb, { id }: RelationRow) =>
  db.scalar<string>(`SELECT ${SINCE} FROM relations WHERE id = ?`, id)!

/** The dates of the meetings that spoke of it, the oldest first. */
export const heardIn = (db: MemoryDb, { id }: RelationRow) =>
  db.column<string>(
    `SELECT m.date FROM evidence e JOIN meetings m ON m.id = e.meeting_id
     WHERE e.target_type = 'relation' AND e.target_id = ? ORDER BY m.date`,
    id,
  )

/** Whether a job was the latest of that person's at a time, or the first after it. */
export function wasLatestJob(db: MemoryDb, job: RelationRow, time: string): boolean {
  const other = `SELECT 1 FROM relations WHERE from_id = ?1 AND type = 'works_at' AND id <> ?2 AND status <> 'pending'
    AND CASE WHEN ?3 > ?4 THEN ${SINCE} < ?3 AND COALESCE(valid_to, '9999') > ?3
      ELSE ${SINCE} > ?3 AND ${SINCE} <= ?4 AND COALESCE(valid_to, '9999') || '~' > ?4 END`
  return !db.get(other, job.from_id, job.id, knownSince(db, job), time)
}

/** Where a person works now; what the user confirmed wins over what was heard later. */
export function currentEmployment(
  db: MemoryDb,
  personId: string,
  { skipExcluded = false } = {},
): RelationRow | undefined {
  return db.get<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND type = 'works_at' AND ${holdsNow()}
     ${skipExcluded ? `AND ${RELATION_NOT_EXCLUDED}` : ''}
     ORDER BY sticky DESC, CASE WHEN COUNT(*) OVER () > 1 THEN ${SINCE} END DESC LIMIT 1`,
    personId,
  )
}

/** The same for everybody at once, by person. */
export function currentEmployments(db: MemoryDb, condition = 'TRUE'): ReadonlyMap<string, RelationRow> {
  return db.memo(`current-employments:${condition}`, () => {
    const rows = db.all<RelationRow>(
      `SELECT * FROM relations WHERE type = 'works_at' AND ${holdsNow()} AND ${condition}
       ORDER BY sticky, CASE WHEN COUNT(*) OVER (PARTITION BY from_id) > 1 THEN ${SINCE} END`,
    )
    return new Map(rows.map(row => [row.from_id, row]))
  })
}

export function insertRelation(db: MemoryDb, relation: NewRelation): RelationRow {
  const id = relation.id ?? newId('rel')
  const now = nowIso()
  insertRow(db, 'relations', {
    id,
    ...Object.fromEntries(FIELDS.map(field => [RELATION_COLUMNS[field], relation[field]])),
    original_from_id: relation.fromId,
    original_to_id: relation.toId,
    supersedes: relation.supersedes,
    legacy_relationship_id: relation.legacyRelationshipId,
    proposal_id: relation.proposalId,
    created_by: relation.createdBy,
    created_at: now,
    updated_at: now,
  })
  return getRelationRow(db, id)!
}

export function updateRelationRow(
  db: MemoryDb,
  id: string,
  patch: RelationRowPatch,
): RelationRow | undefined {
  updateRow(db, 'relations', id, RELATION_COLUMNS, patch)
  return getRelationRow(db, id)
}

/** The patch that would make a relation look like this row. */
export function relationPatchOf(row: RelationRow): RelationRowPatch {
  return Object.fromEntries(FIELDS.map(field => [field, row[RELATION_COLUMNS[field]]]))
}

/** With their evidence. Returns how many there were. */
export function deleteRelationRows(db: MemoryDb, ids: Iterable<string>): number {
  let deleted = 0
  for (const id of ids) {
    deleteEvidenceOf(db, 'relation', id)
    deleted += db.run('DELETE FROM relations WHERE id = ?', id).changes
  }
  return deleted
}
