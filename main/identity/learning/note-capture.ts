import { resolveEntity } from '../../../common/identity/entities.ts'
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
import { parseLlmJson } from '../../../common/language-model/model-json.ts'
import { relationTargetKind } from '../../../common/memory/predicates.ts'
import { distinctValues } from '../../../common/values.ts'
import { incomplete } from '../../ai/llm-answer.ts'
import { parseOpsArray } from '../model/model-ops.ts'
import type { VaultContext } from '../vault-context.ts'
import { buildEntryNotesPrompt, buildNoteOpsPrompt } from './note-prompts.ts'
import { EXTRACT_NOW } from './prompt-parts.ts'

/** Turns a spoken or typed description into contacts. `changes` names the people and organisations in it. */
export async function createFromText({ vault, model }: VaultContext, text: string) {
  const scope = vault.account()
  const known = await vault.getPromptStore(scope)
  const note = text.trim()
  const reply = note && (await model.complete(buildNoteOpsPrompt(note, known), EXTRACT_NOW, scope.signal))
  if (note && !parseLlmJson(reply)) throw incomplete('The reply held no operations.')
  const { ops: clear, unclear } = withKnownContacts(parseOpsArray(reply), known)
  // the user is asked to write it more clearly, and would have the rest twice
  const ops = unclear.length > 0 ? [] : clear
  const { store, savedOps } = await vault.applyRouted(ops, 'voice-create', scope)
  const changes = distinctValues(withNames(ops, store).map(op => (op.op === 'upsertEntity' ? op.name : null)))
  return { appliedOps: ops.length, changes, savedOps: withNames(savedOps, store), unclear, store }
}

function mapReferences(op: VaultOp, map: (reference: string, field: string) => string): VaultOp {
  const fields = Object.entries(op).map(([field, value]) => {
    const isReference = ['name', 'entity', 'subject', 'from', 'to'].includes(field)
    return [field, isReference ? map(value, field) : value]
  })
  return Object.fromEntries(fields)
}

const withNames = (ops: readonly VaultOp[], store: VaultStore) =>
  ops.map(op => mapReferences(op, reference => entityById(store, reference)?.name ?? reference))

/**
 * Refers to contacts by id, since two may share a name. `about` is the one whose note it is. "Lea" is the only Lea among
 * the contacts and the note's newcomers, and a company of that name is none of them. Operations on a name that may mean
 * several are left out, and the name is `unclear`.
 */
function withKnownContacts(given: readonly VaultOp[], store: VaultStore, about?: VaultEntity) {
  const contacts = Object.values(store.entities).filter(({ archived }) => !archived)
  const upserted = given.filter(op => op.op === 'upsertEntity')
  const kinds = new Map(upserted.map(({ name, kind }) => [normalizeNameKey(name), kind]))
  const idIn = (reference: unknown) => {
    const [id] = /(?:person|org|project|tool):[^\s();]+/.exec(String(reference)) ?? []
    return id && entityById(store, id) ? id : null
  }
  const newcomers = upserted
    .filter(({ name }) => !idIn(name) && !resolveEntityId(store, name))
    .map(({ name, kind }) => ({ id: name, name, kind }))
  const told = new Set(given.flatMap(op => Object.values(op).map(idIn)))
  const meant = (reference: string, kind: VaultEntityKind) => {
    const id = idIn(reference)
    if (id) return [id]
    const key = normalizeNameKey(reference)
    const isNamed = (...names: string[]) => names.some(name => normalizeNameKey(name) === key)
    if (about && isNamed(about.name, ...about.aliases)) return [about.id]
    const isFirstName = ({ kind, name }: { kind: VaultEntityKind; name: string }) =>
      kind === 'person' && nameWords(name)[0] === key && !isNamed(name)
    const called =
      [
        contacts.filter(({ name }) => isNamed(name)),
        contacts.filter(({ aliases }) => isNamed(...aliases)),
        (kinds.get(key) ?? kind) === 'person' ? [...contacts, ...newcomers].filter(isFirstName) : [],
      ].find(({ length }) => length > 0) ?? []
    const ofKind = called.filter(each => each.kind === kind)
    const ids = (ofKind.length > 0 ? ofKind : called).map(each => each.id)
    // a reply may give the id once, and then go on with the name
    const [known, another] = ids.filter(id => told.has(id))
    return known && !another ? [known] : ids
  }
  const unclear = new Set<string>()
  const ops = given.flatMap(op => {
    let isClear = true
    const settled = mapReferences(op, (reference, field) => {
      const isTarget = field === 'to' && op.op === 'addRelationship'
      const kind = isTarget ? relationTargetKind(canonicalRelationType(op.type).type) : 'person'
      const [id = reference, another] = meant(reference, 'kind' in op && op.kind ? op.kind : kind)
      if (another) unclear.add(reference)
      isClear &&= !another
      // the id would become one of the user's names
      return id === SELF_ID ? store.entities[SELF_ID]!.name : id
    })
    return isClear ? settled : []
  })
  return { ops, unclear: [...unclear] }
}

/** Saves an entry's notes and takes over what they state. The notes are saved also when the model fails. */
export async function smartNote({ vault, model }: VaultContext, reference: string, note: string) {
  const scope = vault.account()
  const before = await vault.getStore(scope)
  const entity = resolveEntity(before, reference)
  if (!entity) return { changes: [], savedOps: [], store: before }
  vault.keepUndoSnapshot(before, scope)

  let ops: VaultOp[] = []
  try {
    const known = await vault.getPromptStore(scope)
    const prompt = buildEntryNotesPrompt(entity, known, note.trim())
    const reply = note.trim() && (await model.complete(prompt, EXTRACT_NOW, scope.signal))
    ops = withKnownContacts(parseOpsArray(reply), known, entity).ops
  } catch (error) {
    console.warn('[Vault] smart-note extraction failed (raw note still saved):', error)
  }
  const { changes, savedOps } = await vault.applyRouted(ops, 'manual', scope)
  const store = await vault.applyEdit([{ op: 'setNote', entity: entity.id, note }], 'manual', scope)
  return { changes, savedOps: withNames(savedOps, store), store }
}
