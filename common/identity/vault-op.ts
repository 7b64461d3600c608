import { isRecord } from '../values.ts'
import type { MergeSnapshot } from './merge/snapshot.ts'
import type { VaultEntity, VaultEntityKind, VaultProfile } from './vault-store.ts'

/** One change of the identity store. Entities are referred to by id, name, alias or "self". */
export type VaultOp =
  | {
      op: 'upsertEntity'
      kind: VaultEntityKind
      name: string
      aliases?: string[]
      attributes?: Record<string, unknown>
      meetingId?: string
      /** Neither an entity of another kind is meant, nor one that only had the name once. */
      exactly?: true
      /** Somebody new, whoever has the name already. */
      another?: true
    }
  | { op: 'setAttribute'; entity: string; key: string; value: string; kind?: VaultEntityKind }
  | {
      op: 'setFact'
      subject: string
      predicate: string
      object: string
      kind?: VaultEntityKind
      confidence?: number
    }
  | { op: 'addRelationship'; from: string; to: string; type: string }
  | { op: 'addNote'; entity: string; note: string }
  | { op: 'setNote'; entity: string; note: string }
  | { op: 'renameEntity'; entity: string; name: string }
  | { op: 'setAliases'; entity: string; aliases: string[] }
  | { op: 'deleteAttribute'; entity: string; key: string }
  | { op: 'deleteEntity'; entity: string }
  | { op: 'deleteFact'; factId: string }
  | { op: 'deleteRelationship'; relationshipId: string }
  | { op: 'mergeEntities'; into: string; from: string }
  | { op: 'unmergeEntities'; snapshot: MergeSnapshot }
  | { op: 'markNotSameAs'; entity: string; other: string }
  | { op: 'unmarkNotSameAs'; entity: string; other: string }
  | { op: 'setEntityArchived'; entity: string; archived: boolean }
  | { op: 'setMeetingExcludedFromVault'; meetingId: string; excluded: boolean }
  | { op: 'setMeetingAttendance'; meetingId: string; attendees: string[] }
  /** Null takes back what was said. An organisation can be kept out of a meeting by its id. */
  | { op: 'setPersonMeetingAttendance'; person: string; meetingId: string; attending: boolean | null }
  | { op: 'syncPutEntity'; entity: VaultEntity }
  | { op: 'syncRemoveEntity'; entity: string }
  | { op: 'syncPutProfile'; profile?: VaultProfile; excludedMeetingIds: string[] }
  | { op: 'setProfile'; profile: VaultProfile }

export type VaultOpOf<Name extends VaultOp['op']> = Extract<VaultOp, { op: Name }>

/** What only the sync may ask for, because it is stored unchecked. */
export const isSyncVaultOp = ({ op }: VaultOp): boolean => String(op).startsWith('sync')

export interface VaultOpContext {
  now: string
  /** Where the change comes from: "manual", "chat", "meeting", "voice-create", "sync". */
  source: string
  meetingId?: string
}

/** The operations that may be read from text. */
const VAULT_OP_NAMES: ReadonlySet<unknown> = new Set<VaultOp['op']>([
  'upsertEntity',
  'setAttribute',
  'setFact',
  'addRelationship',
  'addNote',
  'setNote',
  'renameEntity',
  'deleteAttribute',
  'deleteRelationship',
  'deleteEntity',
  'deleteFact',
  'setProfile',
  'mergeEntities',
  'unmergeEntities',
  'markNotSameAs',
  'unmarkNotSameAs',
  'setEntityArchived',
])

/** Takes `{op: name, …}` and `{name: {…}}`. Only the name is checked here, not the fields. */
export function normalizeVaultOp(value: unknown): VaultOp | null {
  if (!isRecord(value)) return null
  if (VAULT_OP_NAMES.has(value.op)) return value as VaultOp
  const [entry, ...others] = Object.entries(value)
  if (!entry || others.length > 0) return null
  const [name, fields] = entry
  return VAULT_OP_NAMES.has(name) && isRecord(fields) ? ({ ...fields, op: name } as VaultOp) : null
}
