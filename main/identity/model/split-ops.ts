import {
  isJobAttribute,
  JOB_ATTRIBUTES,
  newEntityId,
  resolveEntity,
} from '../../../common/identity/entities.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { canonicalRelationType } from '../../../common/identity/relations.ts'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp, VaultOpOf } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { relationTargetKind } from '../../../common/memory/predicates.ts'

/**
 * Identity stays in the store's file; facts, relationships, role and employer go to the database; notes to both. The
 * user's own role and employer stand in their profile, too.
 */
export function splitLegacyOps(
  store: VaultStore,
  ops: readonly VaultOp[],
): { identityOps: VaultOp[]; memoryOps: VaultOp[] } {
  const identityOps: VaultOp[] = []
  const memoryOps: VaultOp[] = []
  const created = new Set(['', 'self'])
  const need = (name: unknown, kind: 'person' | 'org') => {
    if (typeof name !== 'string' || created.has(normalizeNameKey(name)) || resolveEntityId(store, name))
      return
    created.add(normalizeNameKey(name))
    identityOps.push({ op: 'upsertEntity', kind, name })
  }

  const needEmployer = (name: unknown) => {
    if (typeof name !== 'string' || name.trim() === '' || employerNamed(store, name)) return
    identityOps.push({ op: 'upsertEntity', kind: 'org', name, exactly: true })
  }

  for (const op of ops) {
    switch (op.op) {
      case 'setFact':
        need(op.subject, op.kind === 'org' ? 'org' : 'person')
        break
      case 'addRelationship':
        need(op.from, 'person')
        need(op.to, relationTargetKind(canonicalRelationType(op.type ?? '').type))
        break
      case 'deleteFact':
      case 'deleteRelationship':
        break
      case 'addNote':
      case 'setNote':
        identityOps.push(op)
        break
      case 'setAttribute':
      case 'deleteAttribute':
        if (!isJobAttribute(op.key) || (resolveEntity(store, op.entity)?.kind ?? 'person') !== 'person') {
          identityOps.push(op)
          continue
        }
        need(op.entity, 'person')
        if (resolveEntityId(store, op.entity) === SELF_ID) {
          const field = isEmployerKey(op.key) ? 'org' : 'role'
          const profile = { [field]: op.op === 'setAttribute' ? op.value : '' }
          if (store.profile?.[field] !== undefined) identityOps.push({ op: 'setProfile', profile })
        }
        if (op.op === 'setAttribute' && isEmployerKey(op.key)) needEmployer(op.value)
        break
      case 'deleteEntity':
        identityOps.push({ op: 'setEntityArchived', entity: op.entity, archived: true })
        break
      default:
        identityOps.push(op)
        // Created with its own kind, so a later operation of this list must not create it as a person.
        if (op.op === 'upsertEntity' && typeof op.name === 'string') {
          created.add(normalizeNameKey(op.name))
          const entity = op.another ? newEntityId(store, op.kind, op.name) : op.name
          for (const job of op.kind === 'person' ? jobOf(entity, op.attributes) : []) {
            if (isEmployerKey(job.key)) needEmployer(job.value)
            memoryOps.push(job)
          }
        }
        continue
    }
    memoryOps.push(op)
  }
  return { identityOps, memoryOps }
}

const isEmployerKey = (key: string) => JOB_ATTRIBUTES.org.some(each => each === key)

/** The job that a contact is created with, as operations of its own. */
const jobOf = (entity: string, attributes?: object | null): Array<VaultOpOf<'setAttribute'>> =>
  Object.entries(attributes ?? {}).flatMap(([key, value]) =>
    isJobAttribute(key) && typeof value === 'string' ? { op: 'setAttribute', entity, key, value } : [],
  )

/** Never a person, who may share the name: Anna Berg is also known as "Berg", and so is a company. */
export function employerNamed(store: VaultStore, name: string): string | null {
  return resolveEntityId(store, name, 'org') ?? resolveEntityId(store, name, 'tool')
}
