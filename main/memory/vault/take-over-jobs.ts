/**
 * Jobs that stand where older versions of the program kept them: the role in the employment, both on the contact's card.
 * Ids are derived, so that every device arrives at the same ones.
 */
import { firstAttribute, JOB_ATTRIBUTES } from '../../../common/identity/entities.ts'
import { entityIdFor } from '../../../common/identity/entity-ids.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { ownValue } from '../../../common/values.ts'
import { employerNamed } from '../../identity/model/split-ops.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { dayOf, nowIso } from '../db/times.ts'
import { addItemEvidence } from '../rows/add-evidence.ts'
import { evidenceForTarget, evidenceViews } from '../rows/evidence.ts'
import { getItemRow, updateItemRow } from '../rows/items.ts'
import { hasRole, IS_ROLE, insertRole } from '../rows/jobs.ts'
import {
  currentEmployment,
  currentEmployments,
  insertRelation,
  updateRelationRow,
} from '../rows/relations.ts'
import { legacyId, provenanceOf } from './provenance.ts'

const TAKEN_OVER = 'jobs_taken_over_at'

/**
 * Once, from every card. What the cards say of jobs is never read again, but stays for the user's other computers, which
 * may have an older version. Returns the employers that the store lacks.
 */
export function takeOverCards(db: MemoryDb, store: VaultStore): VaultOp[] {
  if (getMeta(db, TAKEN_OVER)) return []
  setMeta(db, TAKEN_OVER, nowIso())
  const people = Object.values(store.entities).filter(({ kind }) => kind === 'person')
  return people.flatMap(person => {
    const { id, attributeSources, updatedAt } = person
    // Several keys may hold a role or an employer; they are tried in the order of JOB_ATTRIBUTES.
    const [role, org] = [JOB_ATTRIBUTES.role, JOB_ATTRIBUTES.org].map(keys => firstAttribute(person, ...keys))
    const copied = (keys: readonly string[]) => {
      // The first key with a recorded source decides; without any, the value counts as inferred
      // from a meeting.
      const source = keys.map(key => ownValue(attributeSources, key)).find(Boolean) ?? 'meeting'
      return { ...provenanceOf(source, 'migration'), status: 'active' } as const
    }
    const roleId = legacyId('mi', `${id}|attr|role`)
    // A role from the card is passed over if its derived id exists in whatever status, if the
    // person has an active role, or if the same text was ever recorded. A role that has ended is
    // thus not revived by an old card.
    const isKnown = `SELECT 1 FROM items WHERE id = ?1
      OR (subject_id = ?2 AND ${IS_ROLE} AND (status = 'active' OR object_text = ?3))`
    if (role && !db.get(isKnown, roleId, id, role))
      insertRole(db, {
        ...copied(JOB_ATTRIBUTES.role),
        id: roleId,
        subjectId: id,
        objectText: role,
        observedAt: updatedAt || nowIso(),
        legacyFactId: `${id}|attr|role`,
      })
    // Comes after the role, so a person whose card names no employer still keeps the role.
    if (!org || currentEmployment(db, id)) return []
    // For a firm that the store lacks, the id is worked out from its name. The relation can then
    // point to it before the caller creates it from the operation returned below.
    const orgId = employerNamed(store, org) ?? entityIdFor('org', org)
    const relationId = legacyId('rel', `${id}|attr|org`)
    // Status is not tested, so a job that was ended before stays ended.
    const hadJob = `SELECT 1 FROM relations WHERE id = ? OR (from_id = ? AND to_id = ? AND type = 'works_at')`
    if (db.get(hadJob, relationId, id, orgId)) return []
    insertRelation(db, {
      ...copied(JOB_ATTRIBUTES.org),
      id: relationId,
      fromId: id,
      toId: orgId,
      type: 'works_at',
      legacyRelationshipId: `${id}|attr|org`,
    })
    return entityById(store, orgId) ? [] : { op: 'upsertEntity', kind: 'org', name: org }
  })
}

/** Also after a sync: another device may have an older version, or was told another role at the same time. */
export function settleRoles(db: MemoryDb): void {
  // Works in two steps whose order matters: roles still kept in an employment first become items,
  // and then count among the open roles from which one is kept for each person and employer.
  db.tx(() => {
    const jobs = db.all<RelationRow>(
      `SELECT * FROM relations WHERE type = 'works_at' AND role IS NOT NULL AND status = 'active' AND valid_to IS NULL`,
    )
    for (const job of jobs) if (currentEmployment(db, job.from_id)?.id === job.id) moveRole(db, job)

    // Picks open roles of people who have more than one. Sticky rows come first, then the latest,
    // and the id breaks ties, so the same rows give the same order everywhere.
    const several = db.all<ItemRow>(
      `SELECT * FROM (SELECT *, COUNT(*) OVER (PARTITION BY original_subject_id) AS count FROM items
         WHERE ${IS_ROLE} AND status = 'active' AND valid_to IS NULL AND conflict_group IS NULL
         AND subject_id = original_subject_id AND subject_id LIKE 'person:%')
       WHERE count > 1 ORDER BY sticky DESC, observed_at DESC, id`,
    )
    const employments = currentEmployments(db)
    // A role without an employer is counted with the current one, so it competes with a role that
    // names that employer.
    const jobOf = ({ subject_id: id, context_org_id: employerId }: ItemRow) =>
      `${id} ${employerId ?? employments.get(id)?.to_id}`
    for (const [newest, ...others] of Map.groupBy(several, jobOf).values()) {
      // Grouping keeps the order of the query, so the first row of each group is the one that
      // stays.
      const { id: supersededBy, observed_at: toldAt } = newest!
      // what was heard after the user's word may be a promotion
      const former = others.filter(({ observed_at }) => observed_at <= toldAt)
      // With a stated role from Monday, an inferred one from the Friday before is superseded as of
      // Monday, while one heard on Tuesday stays active.
      for (const { id } of former)
        updateItemRow(db, id, { status: 'superseded', validTo: dayOf(toldAt), supersededBy })
    }
  })
}

function moveRole(db: MemoryDb, job: RelationRow): void {
  const { id, from_id: subjectId, role, origin, confidence, created_by: createdBy } = job
  const evidence = evidenceForTarget(db, 'relation', id)
  const known = `SELECT 1 FROM items WHERE subject_id = ? AND ${IS_ROLE} AND object_text = ? AND status = 'active'`
  // The time of the last change is part of the id, so one version of a row yields one item, and a
  // role written later yields another.
  const itemId = legacyId('mi', `${id}|role|${role}|${job.updated_at}`)
  if (role && !db.get(known, subjectId, role) && !getItemRow(db, itemId)) {
    // The evidence goes along with the role. An inferred role is dated by the meeting of its first
    // evidence, a stated one by the last change of the employment.
    const told = evidenceViews(db, evidence)
    const item = insertRole(db, {
      ...{ id: itemId, subjectId, objectText: role, origin, confidence, createdBy, status: 'active' },
      sticky: Boolean(job.sticky),
      contextOrgId: job.to_id,
      sourceMeetingId: told[0]?.meetingId,
      observedAt: (job.sticky ? null : told[0]?.meetingDate) ?? job.updated_at,
    })
    addItemEvidence(db, item, told)
  }
  // The column is emptied only when a role item for this employer is found, so the role is not
  // lost if none was made.
  if (hasRole(db, subjectId, job.to_id)) updateRelationRow(db, id, { role: null })
}
