/** The memory's background jobs and their payloads. */
export interface JobPayloads {
  reconcile: Record<string, never>
  'retention-sweep': Record<string, never>
  'purge-meeting': { meetingId: string }
  index: { meetingId: string; force?: boolean; backfill?: boolean }
  extract: { meetingId: string; backfill?: boolean }
  embed: { meetingId: string }
  'embed-items': Record<string, never>
  'entity-summary': { entityId: string }
  'note-extract': { noteId: string }
  'note-suggest': { noteId: string }
}

export type JobKind = keyof JobPayloads
export type Job = { [Kind in JobKind]: { kind: Kind; payload: JobPayloads[Kind] } }[JobKind]

/** These call the language model or the embedding service. */
export const NETWORK_KINDS: ReadonlySet<JobKind> = new Set([
  'extract',
  'embed',
  'embed-items',
  'entity-summary',
  'note-extract',
  'note-suggest',
])
