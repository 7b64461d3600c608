/*
 * Asks a language model which vault entries look out of place, and separately deletes the ones
 * that were chosen. The scan turns the store into a prompt and matches the names in the reply back
 * to entities. Deletion takes ids and looks them up again in the store as it is by then. Each
 * function takes the account scope once and passes it to its vault calls.
 */
import type { RemovalCandidate } from '../../../bridge/vault.ts'
import { resolveEntity } from '../../../common/identity/entities.ts'
import { entityById } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { parseLlmJson } from '../../../common/language-model/model-json.ts'
import { distinctValues } from '../../../common/values.ts'
import { incomplete } from '../../ai/llm-answer.ts'
import type { VaultContext } from '../vault-context.ts'
import { buildVaultPrunePrompt, parsePruneReply } from './prune-prompt.ts'

/** Entries that may not belong to the user's world. Changes nothing. */
export async function cleanupScan({ vault, model }: VaultContext): Promise<RemovalCandidate[]> {
  const scope = vault.account()
  const store = await vault.getStore(scope)
  if (Object.keys(store.entities).length === 0) return []

  const prompt = buildVaultPrunePrompt(await vault.getPromptStore(scope))
  const reply = await model.complete(prompt, 'Return the removals now.', scope.signal, 'consolidation')
  // An unreadable reply has to fail, or it could pass for "nothing to remove".
  if (!parseLlmJson(reply)) throw incomplete('The reply held no list of entries.')
  const candidates = new Map<string, RemovalCandidate>()
  for (const { name, reason } of parsePruneReply(reply)) {
    // The prompt lists entries as "name (kind)", so "Anna Berg (person)" is first looked up as
    // "Anna Berg". The full text is tried only if that finds nothing.
    const entity =
      resolveEntity(store, name.replace(/(?<!\s)\s*\([^()]*\)\s*$/, '')) ?? resolveEntity(store, name)
    // When two names lead to the same entity, the first reason stays.
    if (!entity || entity.id === SELF_ID || candidates.has(entity.id)) continue
    candidates.set(entity.id, { id: entity.id, name: entity.name, kind: entity.kind, reason })
  }
  return [...candidates.values()]
}

/** Removes the chosen entries in one step that `undoLast` takes back. */
export async function cleanupApply({ vault }: VaultContext, ids: readonly string[]) {
  const scope = vault.account()
  const before = await vault.getStore(scope)
  const entities = distinctValues(ids.map(id => entityById(before, id))).filter(({ id }) => id !== SELF_ID)
  if (entities.length === 0) return { store: before, removed: [] }
  // Comes after the check for an empty selection, which would otherwise leave an undo step that
  // undoes nothing.
  vault.keepUndoSnapshot(before, scope)
  const ops = entities.map(({ id }): VaultOp => ({ op: 'deleteEntity', entity: id }))
  return { store: await vault.applyEdit(ops, 'manual', scope), removed: entities.map(({ name }) => name) }
}
