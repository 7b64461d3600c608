/*
 * Reads vault operations out of a model's reply and holds the prompt text that tells the model how
 * to write them. JSON values are found in the reply, lists and wrapper objects are opened, and
 * each candidate is tidied, normalised and checked against a table of allowed fields. What fails
 * is dropped without an error, so callers get a shorter or empty list. An answer meant for display
 * takes the same path block by block, and the blocks with operations are cut from its text.
 */
import { normalizeVaultOp, type VaultOp } from '../../../common/identity/vault-op.ts'
import { parseLlmJson, parseLlmValues } from '../../../common/language-model/model-json.ts'
import { isRecord, ownValue } from '../../../common/values.ts'

type Check = (value: unknown) => boolean

const text: Check = value => typeof value === 'string' && value.trim() !== ''
const kind: Check = value => ['person', 'org', 'project', 'tool'].includes(value as string)
const texts: Check = value => Array.isArray(value) && value.every(text)
/**
 * Looser than `text`: empty strings pass, and so does a record without fields.
 */
const textRecord: Check = value =>
  isRecord(value) && Object.values(value).every(field => typeof field === 'string')
/**
 * Null does not count as absent here; it is `tidied` that removes null fields before the check.
 */
const optional =
  (check: Check): Check =>
  value =>
    value === undefined || check(value)

/** The operations that a model may propose, with the fields they take. */
const MODEL_VAULT_OPS: Partial<Record<VaultOp['op'], Record<string, Check>>> = {
  upsertEntity: { kind, name: text, aliases: optional(texts), attributes: optional(textRecord) },
  setAttribute: { entity: text, key: text, value: text, kind: optional(kind) },
  setFact: { subject: text, predicate: text, object: text, kind: optional(kind) },
  addRelationship: { from: text, to: text, type: text },
  addNote: { entity: text, note: text },
  renameEntity: { entity: text, name: text },
  setProfile: { profile: textRecord },
}

export const VAULT_OPS_EXAMPLE = [
  '```vault-ops',
  '[{"op":"upsertEntity","kind":"person","name":"Dana Whitlock"},{"op":"setAttribute","entity":"Dana Whitlock","key":"role","value":"CEO"}]',
  '```',
].join('\n')

/**
 * Has to agree with `MODEL_VAULT_OPS`: an operation named only here would be dropped from the
 * reply, and so would a field.
 */
export const VAULT_OPS_RULE =
  'Allowed ops: upsertEntity {kind,name,aliases?,attributes?} with the kind "person", "org", "project" or "tool", setAttribute {entity,key,value,kind?}, setFact {subject,predicate,object}, addRelationship {from,to,type}, addNote {entity,note}, renameEntity {entity,name}, setProfile {profile:{name?,role?,org?,about?}}. Use names for entity references, the id for somebody whose name is listed with one, and "self" for the user. What the user says about themself goes into setProfile, never into a person of their name, with their company as an organisation. Where somebody works now is setAttribute with the key org, for the user setProfile with org, which ends their former job; addRelationship with works_at adds a job beside the ones they keep. Create new people and organisations with upsertEntity in the same block. Use renameEntity only when the user corrects the name of a contact ("Pryce, not Price"), first in the block and with the whole name. Keep the keys role, org, employer, location and status and the types works_at, client_of, partner_of, friend_of, colleague_of and reports_to as they are here; any other key, predicate or type is a short name in the language of the user.'

export const ONBOARDING_RULE =
  "The user's contacts are still empty. When the user describes their world, organise it: setProfile for the user, an upsertEntity (with the role) for each person, an upsertEntity for each company, and addRelationship from people to their organisations. Keep to the people and organisations of the user's own world."

/** The well-formed operations of a reply: a list, one by one, or inside an object; in a fence or in prose. */
export function parseOpsArray(reply: string): VaultOp[] {
  // The reply is parsed as a whole only when no separate values are found in it.
  const values = parseLlmValues(reply)
  return modelOpsOf((values.length > 0 ? values : [parseLlmJson(reply)]).flatMap(opsIn))
}

function opsIn(value: unknown): unknown[] {
  if (Array.isArray(value)) return value.flatMap(opsIn)
  if (!isRecord(value)) return []
  // An object that is an operation itself is taken whole; others are searched through their
  // values, so {"operations":[…]} works too. The test has to come first, or an operation would be
  // taken apart into its fields.
  return normalizeVaultOp(value) ? [value] : Object.values(value).flatMap(opsIn)
}

/** A fence that may lack its end, or a list without one that ends the answer. */
const BLOCKS =
  /```[ \t]*([\w-]*)([\s\S]*?)(?:```|(?![\s\S]))|^[ \t]*\[\s*\{\s*"op"\s*:[\s\S]*\]\s*(?![\s\S])/gm

/** Parts a home answer into what is shown and the operations of its "vault-ops" block. */
export function splitVaultOps(answer: string): { display: string; ops: VaultOp[] } {
  const ops: VaultOp[] = []
  // A list without a fence fills neither group of the pattern, so `content` falls back to the
  // whole block.
  const display = answer.replace(BLOCKS, (block: string, name?: string, content = block) => {
    const found = parseOpsArray(content)
    ops.push(...found)
    // A fence named vault-ops is hidden even when nothing in it can be read, so the user does not
    // see broken JSON. Other fences, such as a code sample, stay unless they yield an operation.
    return found.length > 0 || /^vault[-_]?ops$/i.test(name ?? '') ? '' : block
  })
  return { display: display.trim(), ops }
}

function modelOpsOf(list: unknown[]): VaultOp[] {
  return list.flatMap(entry => {
    // Tidying goes first, so that normalising and the checks see an amount as a string.
    const op = withKnownKind(normalizeVaultOp(tidied(entry)) as Record<string, unknown> | null)
    const fields = op && ownValue(MODEL_VAULT_OPS, op.op as string)
    // One bad field drops the whole operation: a setAttribute without a value is not kept in part.
    if (!fields || !Object.entries(fields).every(([name, check]) => check(op[name]))) return []
    // Fields that the table does not list are left out, while the rest of the operation stays.
    const known = Object.entries(op).filter(([name]) => name === 'op' || Object.hasOwn(fields, name))
    return [Object.fromEntries(known) as VaultOp]
  })
}

const KINDS: Record<string, string> = { organization: 'org', organisation: 'org', company: 'org' }

/**
 * "Company" becomes "org". An unlisted kind passes on in lower case: "Person" is then accepted as
 * "person", while "team" fails the check of an operation that takes a kind.
 */
function withKnownKind(op: Record<string, unknown> | null): Record<string, unknown> | null {
  if (typeof op?.kind !== 'string') return op
  const written = op.kind.toLowerCase()
  return { ...op, kind: ownValue(KINDS, written) ?? written }
}

/** Models write amounts as numbers and unknown fields as null. */
function tidied(value: unknown): unknown {
  // {"value":5000,"kind":null} becomes {"value":"5000"}: the amount passes as text, and the
  // optional kind counts as absent.
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, field]) => (field === null ? [] : [[name, tidied(field)]])),
  )
}
