/**
 * Where somebody works is a relation, and the role that they have is an item of theirs, which names the employer if it
 * was told with the job. A job that is over, or stands beside the current one, keeps the role that was held in it.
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
import {
  currentEmployment,
  currentEmployments,
  heardIn,
  holdsNow,
  knownSince,
  updateRelationRow,
  wasLatestJob,
} from './relations.ts'
import type { JobUndo } from './undo-records.ts'

/** For a WHERE clause on items. A "Dr" is shown for want of a role, but belongs to no job. */
export const IS_ROLE_OR_TITLE = `predicate IN (${ROLE_PREDICATES.map(predicate => `'${predicate}'`).join()})`
export const IS_ROLE = `${IS_ROLE_OR_TITLE} AND predicate <> 'title'`

interface CurrentJob {
  /** Of several, the one that their card shows. */
  employment: RelationRow | undefined
  role: string | null
  /** When the role was told, unless only a title is known. */
  roleToldAt?: string
}

interface Known {
  /** Without what only excluded meetings taught. */
  skipExcluded?: boolean
}

/** The one to show comes last: what was heard is less than what the user said. */
const rolesNow = (whose: string, { skipExcluded }: Known) =>
  `SELECT subject_id, predicate, object_text, observed_at, context_org_id FROM items
   WHERE subject_id ${whose} AND ${IS_ROLE_OR_TITLE} AND object_text IS NOT NULL AND ${holdsNow('items')}
   AND ${skipExcluded ? ITEM_NOT_EXCLUDED : 'TRUE'} ORDER BY predicate <> 'title', sticky, ${VALUE_TIME}`

function jobWith(employment: RelationRow | undefined, roles: readonly ItemRow[] = []): CurrentJob {
  const told = roles.findLast(
    ({ context_org_id: id }) => !employment || [null, employment.to_id].includes(id),
  )
  const roleToldAt = told?.predicate === 'title' ? undefined : told?.observed_at
  return { employment, role: told?.object_text ?? employment?.role ?? null, roleToldAt }
}

export function currentJob(db: MemoryDb, personId: string, known: Known = {}): CurrentJob {
  return jobWith(currentEmployment(db, personId, known), db.all(rolesNow('= ?', known), personId))
}

/** Everybody's, by person. */
export function currentJobs(db: MemoryDb, known: Known = {}): ReadonlyMap<string, CurrentJob> {
  const employments = currentEmployments(db, known.skipExcluded ? RELATION_NOT_EXCLUDED : 'TRUE')
  const people = `IN (SELECT id FROM entity_index WHERE kind = 'person')`
  const roles = Map.groupBy(db.all<ItemRow>(rolesNow(people, known)), row => row.subject_id)
  const ids = new Set([...employments.keys(), ...roles.keys()])
  return new Map([...ids].map(id => [id, jobWith(employments.get(id), roles.get(id))]))
}

/** Whether somebody has a role, with that employer, whose end isn't known yet. `named`: not if it was told without one. */
export function hasRole(db: MemoryDb, personId: string, employerId: string | null, named = false): boolean {
  const role = `SELECT 1 FROM items WHERE subject_id = ? AND ${IS_ROLE} AND status = 'active' AND valid_to IS NULL
    AND COALESCE(context_org_id = ?, ?)`
  return db.get(role, personId, employerId, !named) !== undefined
}

export function roleIn(db: MemoryDb, job: RelationRow): string | null {
  const { employment, role } = currentJob(db, job.from_id)
  if (employment?.id === job.id) return role
  const told = `SELECT object_text FROM items WHERE subject_id = ? AND context_org_id = ? AND ${IS_ROLE} AND status = 'active'`
  return job.role ?? ((job.status === 'active' && db.scalar<string>(told, job.from_id, job.to_id)) || null)
}

/** As its own text says it: no sentence told it. */
export function insertRole(
  db: MemoryDb,
  role: Omit<NewItem, 'kind' | 'epistemic' | 'predicate' | 'statement'> & { objectText: string },
): ItemRow {
  const statement = `role: ${role.objectText}`
  return insertItem(db, { kind: 'fact', epistemic: 'fact', predicate: 'role', statement, ...role })
}

/** A person's card, whose role and employer are those that the memory knows. */
export function withCurrentJob(
  entity: VaultEntity,
  jobs: ReadonlyMap<string, CurrentJob>,
  store: VaultStore,
): VaultEntity {
  if (entity.kind !== 'person') return entity
  const { role, employment } = jobs.get(entity.id) ?? {}
  const org = employment && entityById(store, employment.to_id)?.name
  const others = Object.entries(entity.attributes).filter(([key]) => !isJobAttribute(key))
  return {
    ...entity,
    attributes: { ...(role && { role }), ...(org && { org }), ...Object.fromEntries(others) },
  }
}

interface Told {
  /** When a meeting said so: a role that they were heard to have since then, wherever, stays. */
  toldAt?: string
  endedOn: string
  /** The reporting lines that may go with it, by default all. */
  lineIds?: readonly string[]
}

/** Before somebody's job ends: the role and the reporting lines there go with it. Answers what brings them back. */
export function leaveJob(db: MemoryDb, job: RelationRow, told: Told): JobUndo[] {
  if (job.type !== 'works_at') return []
  const current = currentEmployment(db, job.from_id)
  return [
    ...(hasRoleOf(current, job) ? [] : leaveRole(db, job, told, current?.id === job.id)),
    ...leaveLines(db, job, told),
  ]
}

/** What is accepted of a person, a role or these reporting lines, may have been told before they left. */
export function leaveEndedJobs(db: MemoryDb, personId: string, lineIds: readonly string[] = []): JobUndo[] {
  const ended = `SELECT * FROM relations WHERE from_id = ? AND type = 'works_at' AND valid_to IS NOT NULL`
  return db.all<RelationRow>(ended, personId).flatMap(job => {
    const toldAt = endToldOn(db, job) ?? `${job.valid_to}~`
    return leaveJob(db, job, { endedOn: job.valid_to!, toldAt, lineIds })
  })
}

/** The first meeting after the end, or the last that announced it. */
export function endToldOn(db: MemoryDb, job: RelationRow): string | undefined {
  const dates = heardIn(db, job)
  return dates.find(date => date > job.valid_to!) ?? dates.at(-1)
}

/** Before a job is removed that never was: only the role that was told with it goes. */
export function removeJob(db: MemoryDb, job: RelationRow): JobUndo[] {
  const isHeld = job.type === 'works_at' && !hasRoleOf(currentEmployment(db, job.from_id), job)
  return isHeld ? leaveRole(db, job, { endedOn: today() }) : []
}

/** Of two jobs with one employer, the current one has the role that is an item. */
const hasRoleOf = (current: RelationRow | undefined, job: RelationRow) =>
  current?.to_id === job.to_id && current.id !== job.id

/** Who reports to whom at the employer, or to somebody of whom no employer is known. */
function leaveLines(db: MemoryDb, job: RelationRow, told: Told): JobUndo[] {
  const { toldAt = nowIso(), endedOn, lineIds } = told
  const { from_id: personId, to_id: employerId } = job
  const otherThere = `SELECT 1 FROM relations WHERE from_id = ? AND to_id = ? AND type = 'works_at' AND id <> ?
    AND ${holdsNow()}`
  if (db.get(otherThere, personId, employerId, job.id)) return []
  const lines = db.all<RelationRow>(
    `SELECT * FROM relations WHERE type = 'reports_to' AND status = 'active' AND valid_to IS NULL AND ? IN (from_id, to_id)`,
    personId,
  )
  const left = lines.filter(line => {
    if (lineIds && !lineIds.includes(line.id)) return false
    const since = knownSince(db, line)
    const employers = db.column<string>(
      `SELECT to_id FROM relations WHERE from_id = ? AND type = 'works_at' AND status <> 'pending'
       AND COALESCE(valid_to, '9999') || '~' > ?`,
      line.from_id === personId ? line.to_id : line.from_id,
      since,
    )
    const wasThere = employers.length > 0 ? employers.includes(employerId) : wasToldOf(db, job, told, since)
    const heard = heardIn(db, line).at(-1) ?? since
    return wasThere && !(heard > toldAt && heard > `${endedOn}~`)
  })
  const status = isOver(endedOn) ? 'ended' : 'active'
  for (const { id } of left) updateRelationRow(db, id, { status, validTo: endedOn })
  return left.map(row => ({ kind: 'restore_relation', payload: { row } }))
}

/** Whether what a meeting said of a person without an employer was about this job, and not about one after it. */
function wasToldOf(
  db: MemoryDb,
  job: RelationRow,
  { toldAt = '9999', endedOn }: Told,
  time: string,
): boolean {
  const wasThere = time < `${endedOn}~` || heardIn(db, job).some(date => date < toldAt && date >= time)
  return wasThere && time < toldAt && wasLatestJob(db, job, time)
}

interface HeardRole extends ItemRow {
  heard_at: string | null
  /** When the role that took its place was told. */
  replaced_at: string | null
}

/** `isCurrent`: one that the user entered without an employer was held in the current job; unknown if the job never was. */
function leaveRole(
  db: MemoryDb,
  job: RelationRow,
  { toldAt, endedOn }: Told,
  isCurrent?: boolean,
): JobUndo[] {
  const { from_id: personId, to_id: employerId } = job
  const others = db.all<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND type = 'works_at' AND id <> ? AND ${holdsNow()}`,
    personId,
    job.id,
  )
  // who does the same at another employer was heard to have it there, too, and keeps it with the last of these jobs
  const wasHeldThere = ({
    source_meeting_id: source,
    observed_at: time,
    heard_at: heard,
    status,
    replaced_at: replaced,
  }: HeardRole) => {
    // with the end, the next role may have been told, and accepted first
    const isLast = status === 'active' || (toldAt && replaced && replaced >= toldAt)
    if (!source) return isCurrent && isLast && !(toldAt && time >= toldAt)
    const times = [time, heard ?? time]
    return (
      times.some(each => wasToldOf(db, job, { toldAt, endedOn }, each)) &&
      !others.some(other =>
        times.some(each => knownSince(db, other) <= each && wasLatestJob(db, other, each)),
      )
    )
  }
  const roles = db
    .all<HeardRole>(
      `SELECT *, (SELECT MAX(m.date) FROM evidence e JOIN meetings m ON m.id = e.meeting_id
           WHERE target_type = 'item' AND target_id = items.id) AS heard_at,
         (SELECT observed_at FROM items next WHERE next.id = items.superseded_by) AS replaced_at
       FROM items WHERE subject_id = ?1 AND ${IS_ROLE} AND (status = 'active' OR superseded_by IS NOT NULL)
       AND (context_org_id = ?2 OR (context_org_id IS NULL AND COALESCE(heard_at < ?3, TRUE)))
       ORDER BY status = 'active' DESC, ${VALUE_TIME} DESC`,
      personId,
      employerId,
      toldAt,
    )
    .filter(role => role.context_org_id || (isCurrent !== undefined && wasHeldThere(role)))
  const left = roles.filter(({ status }) => status === 'active')
  updateRelationRow(db, job.id, { role: left[0]?.object_text ?? job.role ?? roles[0]?.object_text })
  const status = isOver(endedOn) ? 'superseded' : 'active'
  for (const { id } of left) updateItemRow(db, id, { status, validTo: endedOn })
  return left.map(row => ({ kind: 'restore_item', payload: { row } }))
}

/** The role that was told while an older job was the latest belongs there. */
function leaveRoleBefore(db: MemoryDb, job: RelationRow, current: RelationRow): JobUndo[] {
  const began = knownSince(db, current)
  const left = leaveRole(db, job, { toldAt: began, endedOn: current.valid_from ?? dayOf(began) }, false)
  if (job.role) updateRelationRow(db, job.id, { role: job.role })
  return left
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
): JobUndo[] {
  const { type, status, from_id: personId, valid_from: since, valid_to, role } = job
  if (type !== 'works_at' || status !== 'active' || valid_to) return []
  const current = currentEmployment(db, personId)
  if ((since ?? '') <= today() && current?.id !== job.id)
    return current && toldAt ? leaveRoleBefore(db, job, current) : []
  const known = currentJob(db, personId)
  const isSame = former?.to_id === job.to_id && known.roleToldAt && known.role === role
  const endedOn = since ?? dayOf(toldAt ?? nowIso())
  // one that was told without an employer gives way, too
  const isReplaced = role && known.role !== role && !hasRole(db, personId, job.to_id, true)
  const before = former ?? (isReplaced ? job : undefined)
  const left = before && !isSame ? leaveRole(db, before, { toldAt, endedOn }, true) : []
  updateRelationRow(db, job.id, { role: null })
  if (!role || hasRole(db, personId, job.to_id)) return left
  const item = insertRole(db, {
    origin: job.origin,
    sticky: Boolean(job.sticky),
    status: 'active',
    subjectId: personId,
    objectText: role,
    contextOrgId: job.to_id,
    validFrom: since,
    observedAt: toldAt ?? nowIso(),
    sourceMeetingId: evidence[0]?.meetingId,
    confidence: job.confidence,
    createdBy: job.created_by,
    proposalId: job.proposal_id,
  })
  addItemEvidence(db, item, evidence)
  return [{ kind: 'delete_item', payload: { id: item.id } }, ...left]
}
