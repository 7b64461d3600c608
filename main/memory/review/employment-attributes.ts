/*
 * Keeps the organisation and role on a person's card equal to what the database holds about their
 * jobs and roles. The database is read and, where needed, corrected first; the card changes are
 * then derived from it as a list of operations and applied in one go. Callers that end a job or
 * drop a role must have stored that before they call, because the current employment and the
 * confirmed role are looked up afresh. Values on the card that no stored job or role explains are
 * not deleted, though a known job or role replaces them.
 */
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultEntity } from '../../../common/identity/vault-store.ts'
import { ROLE_PREDICATES } from '../../../common/memory/predicates.ts'
import { isOver } from '../../../common/memory/validity.ts'
import { distinctValues, ownValue } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { updateItemRow } from '../rows/items.ts'
import { pendingEmployment } from '../rows/proposals.ts'
import { currentEmployment, holdsNow, updateRelationRow } from '../rows/relations.ts'
import { containsName } from '../rules/name-in-text.ts'

/** Brings the organisation and role on a contact's card in line with the accepted items and relations. */
export async function syncEmploymentAttributes(
  ctx: MemoryContext,
  items: ItemRow[],
  relations: RelationRow[],
): Promise<void> {
  // A person may turn up through several relations and items; taking each id once avoids repeated
  // operations for the same card.
  const ops = distinctValues([
    ...relations.filter(({ type }) => type === 'works_at').map(relation => relation.from_id),
    ...items
      .filter(({ predicate }) => [...ROLE_PREDICATES, 'employer'].includes(predicate))
      .map(item => item.subject_id),
  ]).flatMap(id => {
    const person = ownValue(ctx.identity.store.entities, id)
    if (person?.kind !== 'person') return []
    // Must run before attributeChanges, which reads the role from the employment row that this may
    // update.
    followNewRole(ctx, id)
    return attributeChanges(ctx, person)
  })
  if (ops.length > 0) await ctx.identity.applyOps(ops)
}

/** Takes an employment that doesn't hold any more off the contact's card, or puts the one that is left there. */
export async function leaveEmployment(
  ctx: MemoryContext,
  { type, from_id, to_id, role }: RelationRow,
): Promise<void> {
  const person = ownValue(ctx.identity.store.entities, from_id)
  if (type !== 'works_at' || person?.kind !== 'person') return
  const organisation = normalizeNameKey(ctx.names().name(to_id))
  // With no job left, a value is deleted only if it belongs to the job that ended. If the card
  // says firm B and the job at firm A ended, firm B stays. The organisation is compared by
  // normalised name, the role exactly.
  const isOfThisJob = ([key, value]: [string, unknown]) =>
    ['org', 'organization'].includes(key)
      ? normalizeNameKey(String(value)) === organisation
      : ['role', 'title'].includes(key) && value === role
  const ops = currentEmployment(ctx.db, from_id)
    ? attributeChanges(ctx, person)
    : Object.entries(person.attributes)
        .filter(isOfThisJob)
        .map(([key]): VaultOp => ({ op: 'deleteAttribute', entity: from_id, key }))
  if (ops.length > 0) await ctx.identity.applyOps(ops)
}

/** Takes a role that the user deleted, or said not to hold, off the contact's card; the one before it may return. */
export async function leaveRole(ctx: MemoryContext, item: ItemRow): Promise<void> {
  const { db } = ctx
  const { subject_id: id, object_text: role } = item
  const person = ownValue(ctx.identity.store.entities, id)
  if (!role || !isRole(item) || person?.kind !== 'person') return
  // The item must no longer hold in the database at this point, or this could find the very role
  // that is being taken away.
  const before = confirmedRole(db, id)?.object_text
  const job = currentEmployment(db, id)
  if (job?.role === role) updateRelationRow(db, job.id, { role: before ?? null })
  // Read again because the line above may have changed the job's role. A job with a different role
  // wins over the earlier confirmed one; with neither, the key is deleted.
  const value = currentEmployment(db, id)?.role || before
  const ops = Object.keys(person.attributes)
    .filter(key => ['role', 'title'].includes(key) && person.attributes[key] === role)
    .map(
      (key): VaultOp =>
        value ? { op: 'setAttribute', entity: id, key, value } : { op: 'deleteAttribute', entity: id, key },
    )
  if (ops.length > 0) await ctx.identity.applyOps(ops)
}

/** The other way round, after an undo. */
export async function returnRole(ctx: MemoryContext, item: ItemRow): Promise<void> {
  if (!isRole(item) || item.status !== 'active') return
  const job = currentEmployment(ctx.db, item.subject_id)
  // Fills an empty role only, so a role that the job got in the meantime isn't overwritten.
  if (job && !job.role) updateRelationRow(ctx.db, job.id, { role: item.object_text })
  await syncEmploymentAttributes(ctx, [item], [])
}

const isRole = ({ predicate }: ItemRow) => ROLE_PREDICATES.includes(predicate ?? '')

function confirmedRole(db: MemoryDb, personId: string): ItemRow | undefined {
  // Sticky rows are those that stand on the user's word; of several, the one updated last counts.
  return db.get<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND ${holdsNow('items')} AND sticky AND predicate IN ${ID_LIST}
     ORDER BY updated_at DESC LIMIT 1`,
    personId,
    idList(ROLE_PREDICATES),
  )
}

/** A promotion changes the role but not the employer, and it is the employment's role that every screen shows. */
function followNewRole(ctx: MemoryContext, personId: string): void {
  const { db } = ctx
  const job = currentEmployment(db, personId)
  const role = confirmedRole(db, personId)
  // with another employer waiting for review, the role may be the one held there
  if (!job?.role || !role?.object_text || job.role === role.object_text || pendingEmployment(db, personId))
    return
  // Tells since when the job has had its role: the last recorded update of the relation, else the
  // earliest meeting that gives evidence for it, else, below, the creation of the row.
  const jobRoleSince = db.scalar<string | null>(
    `SELECT COALESCE(
       (SELECT MAX(at) FROM audit WHERE target_type = 'relation' AND target_id = ?1 AND op = 'update_relation'),
       (SELECT MIN(m.date) FROM evidence e JOIN meetings m ON m.id = e.meeting_id
        WHERE e.target_type = 'relation' AND e.target_id = ?1))`,
    job.id,
  )
  // Only a role observed later than that replaces the job's. One heard in March doesn't undo a
  // change made to the job in April.
  if (role.observed_at > (jobRoleSince ?? job.created_at))
    updateRelationRow(db, job.id, { role: role.object_text })
}

function attributeChanges(ctx: MemoryContext, { id, attributes }: VaultEntity): VaultOp[] {
  const { db } = ctx
  // A card that has just "title" keeps using it instead of getting a second key; with both or
  // neither, "role" is used.
  const keyInUse = (usual: string, older: string) =>
    older in attributes && !(usual in attributes) ? older : usual
  // An empty or unchanged value gives no operation, so a card that is already right causes no
  // write.
  const set = (key: string, value: string | null | undefined): VaultOp[] =>
    value && value !== attributes[key] ? [{ op: 'setAttribute', entity: id, key, value }] : []
  const orgKey = keyInUse('org', 'organization')
  const job = currentEmployment(db, id)
  const role = job?.role || confirmedRole(db, id)?.object_text
  const roleKey = keyInUse('role', 'title')
  // A current job without a known role doesn't clear the card by itself. The role goes only if it
  // is the one stored with an ended job.
  const ops: VaultOp[] =
    job && !role && wasRoleOfEndedJob(db, id, attributes[roleKey])
      ? [{ op: 'deleteAttribute', entity: id, key: roleKey }]
      : set(roleKey, role)
  if (job) return [...set(orgKey, ctx.names().name(job.to_id)), ...ops]
  // Without a current job, the organisation is removed only if a stored employment there has ended
  // or has an end date. One typed by hand with no such relation stays.
  return hasLeft(db, id, attributes[orgKey])
    ? [{ op: 'deleteAttribute', entity: id, key: orgKey }, ...ops]
    : ops
}

function wasRoleOfEndedJob(db: MemoryDb, personId: string, role: unknown): boolean {
  const ended = `SELECT 1 FROM relations WHERE from_id = ? AND type = 'works_at' AND status = 'ended' AND role = ?`
  return typeof role === 'string' && db.get(ended, personId, role) !== undefined
}

/** The role that a person had with an employer ends with the employment, unless they still have it after that. */
export function endRolesOf(db: MemoryDb, { type, from_id, to_id, role }: RelationRow, endedOn: string): void {
  if (type !== 'works_at') return
  const organisation = db.scalar<string>('SELECT name_key FROM entity_index WHERE id = ?', to_id)
  // Roles with evidence from a meeting on or after the end date are left out. Of the rest, those
  // end that equal the job's role or whose statement names the employer.
  const roles = db
    .all<ItemRow>(
      `SELECT * FROM items WHERE subject_id = ? AND status = 'active' AND predicate IN ${ID_LIST}
       AND id NOT IN (SELECT target_id FROM evidence e JOIN meetings m ON m.id = e.meeting_id
         WHERE target_type = 'item' AND m.date >= ?)`,
      from_id,
      idList(ROLE_PREDICATES),
      endedOn,
    )
    .filter(
      ({ object_text, statement }) =>
        object_text === role || (organisation && containsName(normalizeNameKey(statement), organisation)),
    )
  // With an end date still to come, the role stays active and just gets the date; followDates
  // closes it when the day has come.
  const status = isOver(endedOn) ? 'superseded' : 'active'
  for (const { id } of roles) updateItemRow(db, id, { status, validTo: endedOn })
}

function hasLeft(db: MemoryDb, personId: string, organisation: unknown): boolean {
  // Compared by key in entity_keys, so the card may use any name stored there for the
  // organisation.
  return Boolean(
    typeof organisation === 'string' &&
      db.get(
        `SELECT 1 FROM relations JOIN entity_keys ON entity_id = to_id
         WHERE from_id = ? AND type = 'works_at' AND (status = 'ended' OR valid_to IS NOT NULL) AND key = ?`,
        personId,
        normalizeNameKey(organisation),
      ),
  )
}
