/*
 * Turns stored note rows into what lists and the editor need: links, tasks, a title and a preview,
 * with meetings and contacts under their present names. liveNotes reads the rows and passes them
 * through liveNote, which parses a note only when its content or a linked name has changed. The
 * parsed notes are cached per memory under the note's id, and liveNotes also clears out those
 * whose rows are gone or deleted.
 */
import type { NoteSource, NoteSummary } from '../../../common/memory/notes.ts'
import { extractNoteLinks, type NoteLinks } from '../../../common/notes/note-links.ts'
import { type InlinePart, parseNoteDocument, serializeNoteLine } from '../../../common/notes/note-markup.ts'
import { parseTaskLines } from '../../../common/notes/note-tasks.ts'
import { noteDisplayTitle, notePreview } from '../../../common/notes/note-text.ts'
import { type MemoryContext, perMemory } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { NoteRow } from '../db/row-types.ts'
import { timeSlices } from '../db/time-slices.ts'
import { getEntityRow } from '../rows/entities.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { getNoteRow } from '../rows/notes.ts'

const SOURCES: readonly NoteSource[] = ['typed', 'dictation', 'voice', 'meeting', 'memory']

export type ParsedNote = ReturnType<typeof parse>

export interface LiveNote {
  row: NoteRow
  parsed: ParsedNote
}

const cacheOf = perMemory(() => new Map<string, ParsedNote>())

/**
 * Returns undefined for a value outside the list, so the caller picks the fallback: 'typed' for a
 * new note, 'memory' for a stored one.
 */
export function knownSource(source: unknown): NoteSource | undefined {
  return SOURCES.find(known => known === source)
}

export function markdownOf(row: NoteRow): string {
  // Only null falls back to the text; an empty Markdown string is kept as the note's content.
  return row.markdown ?? row.text
}

export function liveNoteRow(db: MemoryDb, id: string): NoteRow {
  const row = getNoteRow(db, id)
  if (!row || row.deleted_at) throw new Error('note-not-found')
  return row
}

/** The cache compares content, not times: an edit from another device may be older than the newest one here. */
export function liveNote(ctx: MemoryContext, row: NoteRow): LiveNote {
  const cache = cacheOf(ctx)
  let parsed = cache.get(row.id)
  const isSame = parsed && parsed.title === row.title && parsed.markdown === markdownOf(row)
  // The names are looked up last, and only when title and Markdown still match. They need their
  // own check because renaming a meeting or contact changes what is shown without touching the
  // note's row.
  if (!parsed || !isSame || parsed.names !== presentNames(ctx.db, parsed.links)) {
    parsed = parse(ctx.db, row.id, row.title, markdownOf(row))
    cache.set(row.id, parsed)
  }
  return { row, parsed }
}

/** Pinned first, then the newest. */
export async function liveNotes(ctx: MemoryContext): Promise<LiveNote[]> {
  const rows = ctx.db.all<NoteRow>(
    'SELECT * FROM notes WHERE deleted_at IS NULL ORDER BY pinned DESC, updated_at DESC, rid DESC',
  )
  const ids = new Set(rows.map(({ id }) => id))
  // A Map allows deleting the current key while its keys are being walked.
  for (const id of cacheOf(ctx).keys()) if (!ids.has(id)) cacheOf(ctx).delete(id)
  const pause = timeSlices(ctx.db, 8)
  const notes: LiveNote[] = []
  for (const row of rows) {
    notes.push(liveNote(ctx, row))
    // Other work may run during this wait. The rows were read before the loop, so an edit made
    // meanwhile shows up only in the next call.
    await pause()
  }
  return notes
}

export function noteSummary({ row, parsed }: LiveNote): NoteSummary {
  // The length counts the stored Markdown, while title, preview and tasks come from the text with
  // present names. A rename can therefore change the preview but not chars.
  return {
    id: row.id,
    title: row.title,
    displayTitle: parsed.displayTitle,
    preview: parsed.preview,
    projectId: row.project_id,
    entityId: row.entity_id,
    pinned: Boolean(row.pinned),
    source: knownSource(row.source) ?? 'memory',
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    chars: parsed.markdown.length,
    openTasks: parsed.tasks.filter(task => !task.done).length,
  }
}

function parse(db: MemoryDb, id: string, title: string | null, markdown: string) {
  // Links are taken from the stored Markdown, as they supply the ids by which the present names
  // are found.
  const links = extractNoteLinks(markdown)
  const shown = withPresentNames(db, { markdown, links })
  return {
    id,
    title,
    markdown,
    /** With present names, as the editor shows it. */
    shown,
    names: presentNames(db, links),
    displayTitle: noteDisplayTitle({ title, markdown: shown }),
    preview: notePreview({ title, markdown: shown }),
    links,
    tasks: parseTaskLines(shown),
  }
}

/** Tells whether a note has to be read anew. */
function presentNames(db: MemoryDb, { meetingIds, entityIds }: NoteLinks): string {
  // A row that isn't found adds an empty line, so a meeting that disappears alters the result just
  // as a rename does. With the meeting "Kickoff" and the contact "Lisbon Office" the result is
  // "Kickoff\nLisbon Office".
  const titles = meetingIds.map(id => getMeetingRow(db, id)?.title)
  return [...titles, ...entityIds.map(id => getEntityRow(db, id)?.name)].join('\n')
}

/** A link keeps the title, and a mention the name, of the time when it was written. */
function withPresentNames(
  db: MemoryDb,
  { markdown, links: { meetingIds, entityIds } }: { markdown: string; links: NoteLinks },
): string {
  // Without links the Markdown is returned untouched, which saves a parse and spares it the trip
  // through the serializer.
  if (meetingIds.length + entityIds.length === 0) return markdown
  const present = (part: InlinePart): InlinePart => {
    if (part.t === 'link' && part.kind === 'meeting')
      return { ...part, label: getMeetingRow(db, part.id)?.title || part.label }
    // A missing row or an empty name leaves the label that was written, so a mention doesn't lose
    // its wording.
    if (part.t === 'mention') return { ...part, label: getEntityRow(db, part.id)?.name || part.label }
    return part
  }
  const { lines } = parseNoteDocument(markdown)
  return lines.map(line => serializeNoteLine({ ...line, inline: line.inline.map(present) })).join('\n')
}
