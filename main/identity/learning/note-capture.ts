import { resolveEntity } from '../../../common/identity/entities.ts'
import { nameWords, normalizeNameKey } from '../../../common/identity/name-key.ts'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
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
  const ops = parseOpsArray(reply).map(op => withKnownNames(op, before))
  const store =
    ops.length > 0 ? await vault.applyEdit(ops, 'voice-create', scope) : await vault.getStore(scope)
  const changes = distinctValues(ops.map(op => (op.op === 'upsertEntity' ? op.name : null)))
  return { appliedOps: ops.length, changes, store }
}

/** "Lea" is the only Lea among the contacts. */
function withKnownNames(op: VaultOp, store: VaultStore): VaultOp {
  const known = (name: string) => {
    const key = normalizeNameKey(name)
    if (resolveEntityId(store, name)) return name
    const people = Object.values(store.entities).filter(
      ({ kind, archived, name }) => kind === 'person' && !archived && nameWords(name)[0] === key,
    )
    return people.length === 1 ? people[0]!.name : name
  }
  const named = ['name', 'entity', 'subject', 'from', 'to'].flatMap(field => {
    const value = (op as unknown as Record<string, unknown>)[field]
    return typeof value === 'string' ? [[field, known(value)]] : []
  })
  return { ...op, ...Object.fromEntries(named) }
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
