import { nameWords, normalizeNameKey } from '../../../common/identity/name-key.ts'
import { canonicalRelationType } from '../../../common/identity/relations.ts'
import { entityById, resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import {
  SELF_ID,
  type VaultEntity,
  type VaultEntityKind,
  type VaultStore,
} from '../../../common/identity/vault-store.ts'
import { relationTargetKind } from '../../../common/memory/predicates.ts'

function mapReferences(op: VaultOp, map: (reference: string, field: string) => string): VaultOp {
  const fields = Object.entries(op).map(([field, value]) => {
    const isNewName = op.op === 'renameEntity' && field === 'name'
    const isReference = !isNewName && ['name', 'entity', 'subject', 'from', 'to'].includes(field)
    return [field, isReference ? map(value, field) : value]
  })
  return Object.fromEntries(fields)
}

/** For showing them. */
export const withNames = (ops: readonly VaultOp[], store: VaultStore) =>
  ops.map(op => mapReferences(op, reference => entityById(store, reference)?.name ?? reference))

/**
 * Refers to contacts by id, since two may share a name. `about` is the one whose note it is. "Lea" is the only Lea among
 * the contacts and the reply's newcomers, and a company of that name is none of them. What tells of a name that may mean
 * several is `unclear`, and so is the correction of a name that nobody has, or into one that somebody else has.
 */
export function withKnownContacts(given: readonly VaultOp[], store: VaultStore, about?: VaultEntity) {
  const contacts = Object.values(store.entities).filter(({ archived }) => !archived)
  const idIn = (reference: unknown) => {
    const [id] = /(?:person|org|project|tool):[^\s();]+/.exec(String(reference)) ?? []
    return id && entityById(store, id) ? id : null
  }
  const ids = new Set([about?.id, ...given.flatMap(op => Object.values(op).map(idIn))])
  const upserted = given.filter(op => op.op === 'upsertEntity').map(op => ({ ...op, id: op.name }))
  const people = [
    ...contacts,
    ...upserted.filter(({ id }) => !idIn(id) && !resolveEntityId(store, id)),
  ].filter(({ kind }) => kind === 'person')
  const meant = (reference: string, expected: VaultEntityKind) => {
    const id = idIn(reference)
    if (id) return [id]
    const key = normalizeNameKey(reference)
    const isNamed = ({ name, aliases = [] }: { name: string; aliases?: string[] }) =>
      [name, ...aliases].some(known => normalizeNameKey(known) === key)
    const kind = upserted.find(isNamed)?.kind ?? expected
    const named = contacts.filter(isNamed)
    const ofKind = named.filter(each => each.kind === kind)
    const called: Array<{ id: string }> = ofKind.length > 0 ? ofKind : named
    if (called.length === 0 && kind === 'person')
      called.push(...people.filter(each => nameWords(each.name)[0] === key && !isNamed(each)))
    // a reply may give the id once and go on with the name
    const told = called.filter(each => ids.has(each.id))
    return (told.length === 1 ? told : called).map(each => each.id)
  }
  const unclear: Array<{ op: VaultOp; name: string }> = []
  const clear = given.flatMap(op => {
    let shared: string | undefined
    const settled = mapReferences(op, (reference, field) => {
      const isTarget = field === 'to' && op.op === 'addRelationship'
      const kind = isTarget ? relationTargetKind(canonicalRelationType(op.type).type) : 'person'
      const [id = reference, another] = meant(reference, 'kind' in op && op.kind ? op.kind : kind)
      if (another) shared = reference
      // the id would become one of the user's names
      return id === SELF_ID ? store.entities[SELF_ID]!.name : id
    })
    if (settled.op === 'renameEntity') {
      const id = resolveEntityId(store, settled.entity)
      if (id === SELF_ID) return { op: 'setProfile', profile: { name: settled.name } } as const
      const renamed = store.entities[id ?? '']
      const key = normalizeNameKey(settled.name)
      const isNamesake = ({ id, kind, name, aliases }: VaultEntity) =>
        id !== renamed?.id &&
        kind === renamed?.kind &&
        [name, ...aliases].some(known => normalizeNameKey(known) === key)
      if (!id) shared = settled.entity
      else if (contacts.some(isNamesake)) shared = settled.name
    }
    if (!shared) return settled
    unclear.push({ op, name: shared })
    return []
  })
  return { clear, unclear }
}
