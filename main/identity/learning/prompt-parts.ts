/*
 * Fixed pieces of prompt text that tell a model how to write vault operations as JSON, and one
 * sentence built from the profile that says whose Vault it is.
 */
import type { VaultProfile } from '../../../common/identity/vault-store.ts'

export const EXTRACT_NOW = 'Extract the operations now.'

export const ARRAY_ONLY =
  'Return ONLY a JSON array of operations: no prose, no wrapper object, no markdown. Every object has an "op" field.'

export const NO_NESTING =
  'Do not nest the fields under the operation name: write {"op":"setFact",…}, never {"setFact":{…}}.'

export const SHAPES = {
  upsertEntity: '{"op":"upsertEntity","kind":"person"|"org","name":"…","attributes":{"role":"…"}}',
  setAttribute:
    '{"op":"setAttribute","entity":"person or organisation name","key":"…","value":"…","kind":"person"|"org"}',
  setFact: '{"op":"setFact","subject":"name","predicate":"…","object":"…"}',
  // `types` goes into the text unquoted, so the caller passes it with its quotes, as in
  // "works_at"|"client_of".
  addRelationship: (types: string) =>
    `{"op":"addRelationship","from":"person name","to":"organisation name","type":${types}}`,
  addNote: '{"op":"addNote","entity":"name","note":"…"}',
  setProfile: '{"op":"setProfile","profile":{"name":"…","role":"…","org":"…","about":"…"}}',
}

/** Null while the user has not said who they are. */
export function ownershipLine({ name, role, org }: VaultProfile = {}): string | null {
  // One of the three is enough: a profile with only the role CFO gives "The Vault belongs to the
  // user, CFO."
  if (!name && !role && !org) return null
  return `The Vault belongs to ${name || 'the user'}${role ? `, ${role}` : ''}${org ? ` at ${org}` : ''}.`
}
