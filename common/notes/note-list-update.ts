/** Every save reloads the list, and thousands of rows in one response cost the page a frame while the user types. */
import { hash64 } from '../memory/hash64.ts'
import type { NoteSummary } from '../memory/notes.ts'

/** The list in its new order. A number is the position of an unchanged row in the list that the page has. */
export type NoteListUpdate = Array<NoteSummary | number>

/** More than the time: filing a note elsewhere is no edit, nor is another title of a meeting that it links. */
export function noteRowVersion(note: NoteSummary): string {
  const { id, updatedAt, chars, pinned, projectId, entityId, displayTitle, preview } = note
  return [id, updatedAt, chars, pinned, projectId, entityId, hash64(displayTitle + preview)].join()
}

export function noteListUpdate(notes: NoteSummary[], knownVersions: readonly string[]): NoteListUpdate {
  const positions = new Map(knownVersions.map((version, i) => [version, i]))
  return notes.map(note => positions.get(noteRowVersion(note)) ?? note)
}

export function applyNoteListUpdate(known: readonly NoteSummary[], update: NoteListUpdate): NoteSummary[] {
  return update.flatMap(row => (typeof row === 'number' ? (known[row] ?? []) : row))
}
