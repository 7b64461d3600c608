import type { VaultManager } from '../identity/vault-manager.ts'
import type { MemoryDb } from '../memory/db/memory-db.ts'
import type { MemoryHost } from '../memory/memory-host.ts'
import type { MemoryService } from '../memory/service/memory-service.ts'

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
  /** Opens it if it isn't yet. */
  whenOpen: (userId: string) => Promise<OpenMemory | null>
  /** People, organisations and projects, those with the most meetings first. */
  knownNames: () => Promise<string[]>
}

export function linkMemory(host: MemoryHost, vault: VaultManager, onNoteCreated: () => void): MemoryLink {
  const ownedBy = (userId: string, memory: MemoryService | null): OpenMemory | null => {
    if (memory?.userId !== userId) return null
    return {
      db: memory.db,
      noteLocalChange: () => memory.onLocalChange(),
      async saveNote(text) {
        const { saveDictationNote } = await import('../memory/notes/notes.ts')
        const { id } = saveDictationNote(memory, text)
        memory.onLocalChange()
        onNoteCreated()
        return id
      },
    }
  }
  return {
    get: userId => ownedBy(userId, host.get()),
    whenOpen: async userId => ownedBy(userId, await host.whenOpen()),
    async knownNames() {
      const { entities } = await vault.getProjectedStore()
      return Object.values(entities)
        .filter(entity => ['person', 'org', 'project'].includes(entity.kind))
        .sort((a, b) => b.meetingIds.length - a.meetingIds.length)
        .map(entity => entity.name)
    },
  }
}
