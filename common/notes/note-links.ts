/*
 * Collects the ids that a note's links and mentions point to, from Markdown or from parts already
 * parsed.
 */
import { type InlinePart, parseNoteDocument } from './note-markup.ts'

/** Each list is without repeats, in order of first appearance. */
export interface NoteLinks {
  meetingIds: string[]
  noteIds: string[]
  entityIds: string[]
}

export function extractNoteLinks(markdown: string): NoteLinks {
  return linksOf(parseNoteDocument(markdown).lines.flatMap(line => line.inline))
}

export function linksOf(parts: readonly InlinePart[]): NoteLinks {
  // The keys "meeting" and "note" equal the kinds of a link, so part.kind picks the set; a new
  // kind needs a key here.
  const ids = { meeting: new Set<string>(), note: new Set<string>(), entity: new Set<string>() }
  for (const part of parts) {
    if (part.t === 'link') ids[part.kind].add(part.id)
    else if (part.t === 'mention') ids.entity.add(part.id)
  }
  return { meetingIds: [...ids.meeting], noteIds: [...ids.note], entityIds: [...ids.entity] }
}
