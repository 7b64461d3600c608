import type { VaultOp } from './vault-op.ts'

/** The user is always this entity. */
export const SELF_ID = 'person:self'

export type VaultEntityKind = 'person' | 'org' | 'project' | 'tool'

export interface FormerIdentity {
  id: string
  name: string
  at: string
}

/** Somebody or something the user deals with. */
export interface VaultEntity {
  /** The kind, ":" and a short form of the first name; renaming never changes it. */
  id: string
  kind: VaultEntityKind
  name: string
  aliases: string[]
  attributes: Record<string, unknown>
  attributeSources?: Record<string, string>
  notes: string
  meetingIds: string[]
  attendedMeetingIds?: string[]
  notAttendedMeetingIds?: string[]
  /** The user only: names that certainly mean the user. */
  confirmedSelfAliases?: string[]
  mergedFrom?: FormerIdentity[]
  notSameAs?: string[]
  archived?: true
  createdAt: string
  updatedAt: string
}

export interface VaultFact {
  id: string
  subjectId: string
  predicate: string
  object: string
  source: string
  sourceMeetingId?: string
  confidence: number
  updatedAt: string
}

export interface VaultRelationship {
  id: string
  fromId: string
  toId: string
  type: string
  source: string
  updatedAt: string
}

export interface VaultProfile {
  name?: string
  role?: string
  org?: string
  about?: string
}

export interface VaultAuditEntry {
  at: string
  source: string
  summary: string
  op: VaultOp | { op: 'syncPutEntity'; entity: Pick<VaultEntity, 'id' | 'kind' | 'name'> }
  /** What the operation replaced; for a merge its `MergeSnapshot`. */
  prev?: unknown
}

/** What an account knows of people, organisations, projects and tools. */
export interface VaultStore {
  version: number
  entities: Record<string, VaultEntity>
  facts: Record<string, VaultFact>
  relationships: Record<string, VaultRelationship>
  /** Oldest first; an entry is never changed once it is written. */
  audit: VaultAuditEntry[]
  updatedAt: string
  profile?: VaultProfile
  excludedMeetingIds?: string[]
}

export function emptyVaultStore(updatedAt = new Date(0).toISOString()): VaultStore {
  return { version: 2, entities: {}, facts: {}, relationships: {}, audit: [], updatedAt }
}

/** Nobody has been recorded yet, and of the user at most a name, which may be a guess from their e-mail address. */
export function isNewUser({ profile, entities }: VaultStore): boolean {
  return (
    !profile?.role &&
    !profile?.org &&
    !profile?.about &&
    Object.values(entities).every(({ id, archived }) => id === SELF_ID || archived)
  )
}
