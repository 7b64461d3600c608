import { firstAttribute, JOB_ATTRIBUTES } from '../../../common/identity/entities.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../../../common/identity/vault-store.ts'
import { sortBy } from '../model/text-order.ts'

export interface IdentityFields {
  name: string
  role: string
  org: string
  aliases: string
}

export function identityFields(store: VaultStore, entity: VaultEntity): IdentityFields {
  const jobs = Object.values(store.relationships).filter(
    ({ fromId, type }) => fromId === entity.id && type === 'works_at',
  )
  const [job] = sortBy(jobs, ({ toId }) => toId)
  return {
    name: entity.name,
    role: firstAttribute(entity, ...JOB_ATTRIBUTES.role),
    org: firstAttribute(entity, ...JOB_ATTRIBUTES.org) || (job && store.entities[job.toId]?.name) || '',
    aliases: entity.aliases.join(', '),
  }
}

/** The operations for the fields that differ from what is stored. */
export function identityOperations(store: VaultStore, entity: VaultEntity, typed: IdentityFields): VaultOp[] {
  const { id } = entity
  const shown = identityFields(store, entity)
  const operations: VaultOp[] = []
  const name = typed.name.trim()
  if (name !== entity.name) {
    operations.push(
      id === SELF_ID
        ? { op: 'setProfile', profile: { ...store.profile, name } }
        : { op: 'renameEntity', entity: id, name },
    )
  }
  const aliases = [
    ...new Set(
      typed.aliases
        .split(/[,、\n]/)
        .map(alias => alias.trim())
        .filter(Boolean),
    ),
  ]
  // an untouched field must not split a stored alias that holds a comma
  if (typed.aliases !== shown.aliases && aliases.join('\n') !== entity.aliases.join('\n')) {
    const operation: VaultOp = { op: 'setAliases', entity: id, aliases }
    // the new name makes another name of the former one, which must not be replaced unless it was typed too
    if (id === SELF_ID || aliases.includes(entity.name)) operations.push(operation)
    else operations.unshift(operation)
  }
  for (const field of ['role', 'org'] as const) {
    const value = typed[field].trim()
    const keys = JOB_ATTRIBUTES[field]
    // the role that stays is the one at the new employer, or without one
    const movesAlong = field === 'role' && typed.org.trim() !== shown.org
    if (value === shown[field] && !(value && movesAlong)) continue
    if (value) operations.push({ op: 'setAttribute', entity: id, key: keys[0], value })
    // the first also where there is no attribute: the employment ends with it
    else
      for (const key of keys)
        if (key === keys[0] || key in entity.attributes)
          operations.push({ op: 'deleteAttribute', entity: id, key })
  }
  return operations
}
