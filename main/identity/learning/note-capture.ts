import { resolveEntity } from '../../../common/identity/entities.ts'
import { nameWords, normalizeNameKey } from '../../../common/identity/name-key.ts'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultEntityKind, VaultStore } from '../../../common/identity/vault-store.ts'
import { parseLlmJson } from '../../../common/language-model/model-json.ts'
import { distinctValues } from '../../../common/values.ts'
import { incomplete } from '../../ai/llm-answer.ts'
import { parseOpsArray } from '../model/model-ops.ts'
import type { VaultContext } from '../vault-context.ts'
import { buildEntryNotesPrompt, buildNoteOpsPrompt } from './note-prompts.ts'
import { EXTRACT_NOW } from './prompt-parts.ts'

/** Turns a spoken or typed description into contacts. `changes` names the people and organisations in it. */
export async function createFromText({ vault, model }: VaultContext, text: string) {
  const scope = vault.account()
  const before = await vault.getStore(scope)
  const note = text.trim()
  const reply = note && (await model.complete(buildNoteOpsPrompt(note, before), EXTRACT_NOW, scope.signal))
  if (note && !parseLlmJson(reply)) throw incomplete('The reply held no operations.')
  const ops = withKnownNames(parseOpsArray(reply), before)
  const store =
    ops.length > 0 ? await vault.applyEdit(ops, 'voice-create', scope) : await vault.getStore(scope)
  const changes = distinctValues(ops.map(op => (op.op === 'upsertEntity' ? op.name : null)))
  return { appliedOps: ops.length, changes, store }
}

/** "Lea" is the only Lea among the contacts and the note's newcomers. A company of that name is none of them. */
function withKnownNames(ops: VaultOp[], store: VaultStore): VaultOp[] {
  const named = ops.filter(op => op.op === 'upsertEntity')
  const kinds = new Map(named.map(({ name, kind }) => [normalizeNameKey(name), kind]))
  const newcomers = named.filter(({ name }) => !resolveEntityId(store, name))
  const contacts = Object.values(store.entities).filter(({ archived }) => !archived)
  const people = [...contacts, ...newcomers].filter(({ kind }) => kind === 'person')
  const known = (name: string, kind: VaultEntityKind) => {
    const key = normalizeNameKey(name)
    if ((kinds.get(key) ?? kind) !== 'person' || resolveEntityId(store, name)) return name
    const called = people.filter(
      each => nameWords(each.name)[0] === key && normalizeNameKey(each.name) !== key,
    )
    return called.length === 1 ? called[0]!.name : name
  }
  return ops.map(op => {
    const fields = Object.entries(op).map(([field, value]) => {
      const isName = ['name', 'entity', 'subject', 'from', 'to'].includes(field)
      const kind = field === 'to' ? 'org' : 'kind' in op && op.kind ? op.kind : 'person'
      return [field, isName ? known(value, kind) : value]
    })
    return Object.fromEntries(fields) as VaultOp
  })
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
    const prompt = buildEntryNotesPrompt(entity, await vault.getPromptStore(scope), note.trim())
    if (note.trim()) ops = parseOpsArray(await model.complete(prompt, EXTRACT_NOW, scope.signal))
  } catch (error) {
    console.warn('[Vault] smart-note extraction failed (raw note still saved):', error)
  }
  const { changes, savedOps } = await vault.applyRouted(ops, 'manual', scope)
  return {
    changes,
    savedOps,
    store: await vault.applyEdit([{ op: 'setNote', entity: entity.id, note }], 'manual', scope),
  }
}
