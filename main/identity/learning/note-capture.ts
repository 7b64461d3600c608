/*
 * Turns free text into vault operations, either to create contacts from a description or to update
 * one entry from its notes. Both ways build a prompt from the prompt store, ask the model, match
 * the names in its reply to known contacts and apply the result under the account scope taken at
 * the start. They differ on failure: the first throws, the second goes on and saves the notes.
 */
import { resolveEntity } from '../../../common/identity/entities.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import { parseLlmJson } from '../../../common/language-model/model-json.ts'
import { incomplete } from '../../ai/llm-answer.ts'
import { withKnownContacts, withNames } from '../model/known-contacts.ts'
import { parseOpsArray } from '../model/model-ops.ts'
import type { VaultContext } from '../vault-context.ts'
import { buildEntryNotesPrompt, buildNoteOpsPrompt } from './note-prompts.ts'
import { EXTRACT_NOW } from './prompt-parts.ts'

/** Turns a spoken or typed description into contacts. */
export async function createFromText({ vault, model }: VaultContext, text: string) {
  const scope = vault.account()
  const known = await vault.getPromptStore(scope)
  const note = text.trim()
  // An empty note costs no model call and skips the check below, so it ends with no operations
  // instead of an error.
  const reply = note && (await model.complete(buildNoteOpsPrompt(note, known), EXTRACT_NOW, scope.signal))
  // An empty array is a valid answer and passes, as it is truthy; only a reply without readable
  // JSON is an error.
  if (note && !parseLlmJson(reply)) throw incomplete('The reply held no operations.')
  const { clear, unclear } = withKnownContacts(parseOpsArray(reply), known)
  // the user is asked to write it more clearly, and would have the rest twice
  const ops = unclear.length > 0 ? [] : clear
  const { store, savedOps } = await vault.applyRouted(ops, 'voice-create', scope)
  return {
    appliedOps: ops.length,
    savedOps: withNames(savedOps, store),
    unclear: unclear.map(({ name }) => name),
    store,
  }
}

/** Saves an entry's notes and takes over what they state. The notes are saved also when the model fails. */
export async function smartNote({ vault, model }: VaultContext, reference: string, note: string) {
  const scope = vault.account()
  const before = await vault.getStore(scope)
  const entity = resolveEntity(before, reference)
  if (!entity) return { changes: [], savedOps: [], store: before }
  // Taken before both writes below, so that it holds the entry without the operations and without
  // the new notes.
  vault.keepUndoSnapshot(before, scope)

  let ops: VaultOp[] = []
  try {
    const known = await vault.getPromptStore(scope)
    const prompt = buildEntryNotesPrompt(entity, known, note.trim())
    const reply = note.trim() && (await model.complete(prompt, EXTRACT_NOW, scope.signal))
    // The entry is passed along so that its name means itself even when others share it. Names
    // that stay unclear are skipped without holding back the rest.
    ops = withKnownContacts(parseOpsArray(reply), known, entity).clear
  } catch (error) {
    console.warn('[Vault] smart-note extraction failed (raw note still saved):', error)
  }
  const { changes, savedOps } = await vault.applyRouted(ops, 'manual', scope)
  // Stands outside the try and uses the note as typed, while the model got it trimmed.
  const store = await vault.applyEdit([{ op: 'setNote', entity: entity.id, note }], 'manual', scope)
  return { changes, savedOps: withNames(savedOps, store), store }
}
