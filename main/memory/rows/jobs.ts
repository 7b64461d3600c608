/**
 * Where somebody works is a relation, and the role that they have is an item of theirs. A job that is over, or stands
 * beside the current one, keeps the role that was held in it.
 */
import { isJobAttribute } from '../../../common/identity/entities.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import { ROLE_PREDICATES } from '../../../common/memory/predicates.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { isOver } from '../../../common/memory/validity.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { dayOf, nowIso, today } from '../db/times.ts'
import { addItemEvidence } from './add-evidence.ts'
import { ITEM_NOT_EXCLUDED, RELATION_NOT_EXCLUDED } from './evidence.ts'
import { insertItem, type NewItem, updateItemRow, VALUE_TIME } from './items.ts'
import { currentEmployment, currentEmployments, holdsNow, updateRelationRow } from './relations.ts'
import type { RoleChange } from './undo-records.ts'

interface Known {
  /** Without what only excluded meetings taught. */
  skipExcluded?: boolean
}

/** For a WHERE clause on items. A "Dr" is shown for want of a role, but belongs to no job. */
export const IS_ROLE_OR_TITLE = `predicate IN (${ROLE_PREDICATES.map(predicate => `'${predicate}'`).join()})`
export const IS_ROLE = `${IS_ROLE_OR_TITLE} AND predicate <> 'title'`

type RoleItem = Pick<ItemRow, 'subject_id' | 'object_text' | 'observed_at'>

/** The one to show first: what was heard is less than what the user said. */
const rolesNow = (condition: string) =>
  `SELECT subject_id, object_text, observed_at FROM items WHERE ${IS_ROLE_OR_TITLE} AND object_text IS NOT NULL AND ${holdsNow('items')} AND ${condition}
   ORDER BY predicate = 'title', sticky DESC, ${VALUE_TIME} DESC`

/** What the person does now, as it was told or entered. */
export function roleItem(
  db: MemoryDb,
  personId: string,
  { skipExcluded = false }: Known = {},
): RoleItem | undefined {
  return db.get<RoleItem>(
    rolesNow(`subject_id = ? ${skipExcluded ? `AND ${ITEM_NOT_EXCLUDED}` : ''}`),
    personId,
  )
}

export function currentRole(db: MemoryDb, personId: string, known: Known = {}): string | null {
  return roleItem(db, personId, known)?.object_text ?? currentEmployment(db, personId, known)?.role ?? null
}

/** Whether somebody has a role whose end isn't known yet. */
export function hasRole(db: MemoryDb, personId: string): boolean {
  const role = `SELECT 1 FROM items WHERE subject_id = ? AND ${IS_ROLE} AND status = 'active' AND valid_to IS NULL`
  return db.get(role, personId) !== undefined
}

/** The role in one job. */
export function roleIn(db: MemoryDb, job: RelationRow): string | null {
  const isCurrent = job.type === 'works_at' && currentEmployment(db, job.from_id)?.id === job.id
  return isCurrent ? currentRole(db, job.from_id) : job.role
}

type CurrentJobs = ReadonlyMap<string, { role: string | null; employerId: string | null }>

/** As its own text says it: no sentence told it. */
export function insertRole(
  db: MemoryDb,
  role: Omit<NewItem, 'kind' | 'epistemic' | 'predicate' | 'statement'> & { objectText: string },
): ItemRow {
  const statement = `role: ${role.objectText}`
  return insertItem(db, { kind: 'fact', epistemic: 'fact', predicate: 'role', statement, ...role })
}

/** Role and employer of everybody at once, by person. */
export function currentJobs(db: MemoryDb, { skipExcluded = false }: Known = {}): CurrentJobs {
  const people = `subject_id IN (SELECT id FROM entity_index WHERE kind = 'person')`
  const roles = db
    .all<RoleItem>(rolesNow(`${people} AND ${skipExcluded ? ITEM_NOT_EXCLUDED : 'TRUE'}`))
    .reverse()
  const roleOf = new Map(roles.map(row => [row.subject_id, row.object_text]))
  const employments = currentEmployments(db, skipExcluded ? RELATION_NOT_EXCLUDED : 'TRUE')
  return new Map(
    [...new Set([...roleOf.keys(), ...employments.keys()])].map(id => {
      const job = employments.get(id)
      return [id, { role: roleOf.get(id) ?? job?.role ?? null, employerId: job?.to_id ?? null }]
    }),
  )
}

/** A person's card, whose role and employer are those that the memory knows. */
export function withCurrentJob(entity: VaultEntity, jobs: CurrentJobs, store: VaultStore): VaultEntity {
  if (entity.kind !== 'person') return entity
  const { role, employerId } = jobs.get(entity.id) ?? {}
  const org = employerId && entityById(store, employerId)?.name
  const others = Object.entries(entity.attributes).filter(([key]) => !isJobAttribute(key))
  return {
    ...entity,
    attributes: { ...(role && { role }), ...(org && { org }), ...Object.fromEntries(others) },
  }
}

interface Told {
  /** When a meeting said so: a role that they were heard to have since then stays. */
  toldAt?: string
  endedOn: string
}

/** Before somebody's job ends: the role goes with it if it is the current one. */
export function leaveJob(db: MemoryDb, job: RelationRow, told: Told): RoleChange {
  const isCurrent = job.type === 'works_at' && currentEmployment(db, job.from_id)?.id === job.id
  return { left: isCurrent ? leaveRole(db, job, told) : [] }
}

function leaveRole(db: MemoryDb, job: RelationRow, { toldAt, endedOn }: Told): ItemRow[] {
  updateRelationRow(db, job.id, { role: roleItem(db, job.from_id)?.object_text ?? job.role })
  const roles = db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ?1 AND ${IS_ROLE} AND status = 'active'
     AND NOT EXISTS (SELECT 1 FROM evidence e JOIN meetings m ON m.id = e.meeting_id
       WHERE target_type = 'item' AND target_id = items.id AND m.date >= ?2)`,
    job.from_id,
    toldAt,
  )
  const status = isOver(endedOn) ? 'superseded' : 'active'
  for (const { id } of roles) updateItemRow(db, id, { status, validTo: endedOn })
  return roles
}

/**
 * After a job was stored on the user's word: if it is the current one from now on, or from its first day on, its role
 * is what the person does. `former`: the job whose role ends with that.
 */
export function startJob(
  db: MemoryDb,
  job: RelationRow,
  former: RelationRow | undefined,
  { toldAt, evidence = [] }: { toldAt?: string; evidence?: readonly EvidenceRef[] } = {},
): RoleChange {
  const { type, status, from_id: personId, valid_from: since, valid_to, role } = job
  const isNext = (since ?? '') > today() || currentEmployment(db, personId)?.id === job.id
  if (type !== 'works_at' || status !== 'active' || valid_to || !isNext) return { left: [] }
  const left = former ? leaveRole(db, former, { toldAt, endedOn: since ?? dayOf(toldAt ?? nowIso()) }) : []
  updateRelationRow(db, job.id, { role: null })
  if (!role || hasRole(db, personId)) return { left }
  const item = insertRole(db, {
    origin: job.origin,
    sticky: Boolean(job.sticky),
    status: 'active',
    subjectId: personId,
    objectText: role,
    validFrom: since,
    observedAt: toldAt ?? nowIso(),
    sourceMeetingId: evidence[0]?.meetingId,
    confidence: job.confidence,
    createdBy: job.created_by,
    proposalId: job.proposal_id,
  })
  addItemEvidence(db, item, evidence)
  return { left, told: item.id }
}
