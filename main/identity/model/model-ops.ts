import { normalizeVaultOp, type VaultOp } from '../../../common/identity/vault-op.ts'
import { parseLlmList } from '../../../common/language-model/model-json.ts'
import { isRecord, ownValue } from '../../../common/values.ts'

type Check = (value: unknown) => boolean

const text: Check = value => typeof value === 'string' && value.trim() !== ''
const kind: Check = value => ['person', 'org', 'project', 'tool'].includes(value as string)
const texts: Check = value => Array.isArray(value) && value.every(text)
const textRecord: Check = value =>
  isRecord(value) && Object.values(value).every(field => typeof field === 'string')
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
  setProfile: { profile: textRecord },
}

export const VAULT_OPS_EXAMPLE = [
  '```vault-ops',
  '[{"op":"upsertEntity","kind":"person","name":"Dana Whitlock"},{"op":"setAttribute","entity":"Dana Whitlock","key":"role","value":"CEO"}]',
  '```',
].join('\n')

export const VAULT_OPS_RULE =
  'Allowed ops: upsertEntity {kind,name,aliases?,attributes?}, setAttribute {entity,key,value,kind?}, setFact {subject,predicate,object}, addRelationship {from,to,type}, addNote {entity,note}, setProfile {profile:{name?,role?,org?,about?}}. Use names for entity references, and "self" for the user. What the user says about themself goes into setProfile, never into a person of their name, with their company as an organisation. Create new people and organisations with upsertEntity in the same block.'

export const ONBOARDING_RULE =
  "The user's contacts are still empty. When the user describes their world, organise it: setProfile for the user, an upsertEntity (with the role) for each person, an upsertEntity for each company, and addRelationship from people to their organisations. Keep to the people and organisations of the user's own world."

/** The well-formed operations of a reply that should be a JSON array; it may stand in a fence or in prose. */
export function parseOpsArray(reply: string): VaultOp[] {
  return modelOpsOf(parseLlmList(reply))
}

/** Parts a home answer into what is shown and the operations of its "vault-ops" block. */
export function splitVaultOps(answer: string): { display: string; ops: VaultOp[] } {
  const block = /```vault-ops([\s\S]*?)```/i.exec(answer)
  if (!block) return { display: answer.trim(), ops: [] }
  return { display: answer.replace(block[0], '').trim(), ops: modelOpsOf(parseLlmList(block[1])) }
}

function modelOpsOf(list: unknown[]): VaultOp[] {
  return list.flatMap(entry => {
    const op = normalizeVaultOp(tidied(entry)) as Record<string, unknown> | null
    const fields = op && ownValue(MODEL_VAULT_OPS, op.op as string)
    if (!fields || !Object.entries(fields).every(([name, check]) => check(op[name]))) return []
    const known = Object.entries(op).filter(([name]) => name === 'op' || Object.hasOwn(fields, name))
    return [Object.fromEntries(known) as VaultOp]
  })
}

/** Models write amounts as numbers and unknown fields as null. */
function tidied(value: unknown): unknown {
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, field]) => (field === null ? [] : [[name, tidied(field)]])),
  )
}
