import type { MemoryDb } from '../memory/db/memory-db.ts'

/** An account's open memory, as far as dictation uses it. */
export interface OpenMemory {
  db: MemoryDb
  /** Returns the note's id. */
  saveNote: (text: string) => Promise<string>
  /** Tells record sync that there is something to send. */
  noteLocalChange: () => void
}

export interface MemoryLink {
  /** Null while it is closed, opening, or another user's. */
  get: (userId: string) => OpenMemory | null
  /** Waits for an opening in progress. */
  whenOpen: (userId: string) => Promise<OpenMemory | null>
  onRemoteApplied: (listener: (kinds: readonly string[]) => void) => void
  /** People, organisations and projects, those with the most meetings first. */
  knownNames: () => Promise<string[]>
}
