import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultEntity } from '../../../common/identity/vault-store.ts'
import { distinctValues, ownValue } from '../../../common/values.ts'
import type { MemoryContext } from '../context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { currentEmployment } from '../rows/relations.ts'

const ROLE_PREDICATES = ['role', 'title', 'job_title', 'position']

/** Brings the organisation and role on a contact's card in line with the accepted items and relations. */
export async function syncEmploymentAttributes(
  ctx: MemoryContext,
  items: ItemRow[],
  relations: RelationRow[],
): Promise<void> {
  const ops = distinctValues([
    ...relations.filter(({ type }) => type === 'works_at').map(relation => relation.from_id),
    ...items
      .filter(({ predicate }) => [...ROLE_PREDICATES, 'employer'].includes(predicate))
      .map(item => item.subject_id),
  ]).flatMap(id => {
    const person = ownValue(ctx.identity.store.entities, id)
    return person?.kind === 'person' ? attributeChanges(ctx, person) : []
  })
  if (ops.length > 0) await ctx.identity.applyOps(ops)
}

function attributeChanges(ctx: MemoryContext, { id, attributes }: VaultEntity): VaultOp[] {
  const { db } = ctx
  const keyInUse = (usual: string, older: string) =>
    older in attributes && !(usual in attributes) ? older : usual
  const set = (key: string, value: string | null | undefined): VaultOp[] =>
    value && value !== attributes[key] ? [{ op: 'setAttribute', entity: id, key, value }] : []
  const orgKey = keyInUse('org', 'organization')
  const job = currentEmployment(db, id)
  const role =
    job?.role ||
    db.scalar<string | null>(
      `SELECT object_text FROM items WHERE subject_id = ? AND status = 'active' AND sticky AND predicate IN ${ID_LIST}
       ORDER BY updated_at DESC LIMIT 1`,
      id,
      idList(ROLE_PREDICATES),
    )
  const ops = set(keyInUse('role', 'title'), role)
  if (job) return [...set(orgKey, ctx.names().name(job.to_id)), ...ops]
  return hasLeft(db, id, attributes[orgKey])
    ? [{ op: 'deleteAttribute', entity: id, key: orgKey }, ...ops]
    : ops
}

function hasLeft(db: MemoryDb, personId: string, organisation: unknown): boolean {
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
