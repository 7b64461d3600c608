/** The user is always this entity. */
export const SELF_ID = 'person:self'

export type VaultEntityKind = 'person' | 'org' | 'project' | 'tool'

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
  mergedFrom?: Array<{ id: string; name: string; at: string }>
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

/** What an account knows of people, organisations, projects and tools. */
export interface VaultStore {
  version: number
  entities: Record<string, VaultEntity>
  facts: Record<string, VaultFact>
  relationships: Record<string, VaultRelationship>
  audit: unknown[]
  updatedAt: string
  profile?: VaultProfile
  excludedMeetingIds?: string[]
}

export function emptyVaultStore(updatedAt = new Date(0).toISOString()): VaultStore {
  return { version: 2, entities: {}, facts: {}, relationships: {}, audit: [], updatedAt }
}
