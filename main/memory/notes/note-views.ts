/*
 * Answers the pages that list notes, show one, or gather tasks and backlinks. Lists and tasks go
 * through all live notes, while backlinks let the database pick likely rows and then check their
 * parsed links. Contacts that were merged are followed through the identity store, so links to a
 * former id still lead somewhere.
 */
import { idsOf } from '../../../common/identity/resolve-entity.ts'
import type { NoteDetail, NoteFilter, NoteSummary, NoteTask } from '../../../common/memory/notes.ts'
import { holdersOfFormerIds } from '../contacts/follow-identity.ts'
import type { MemoryContext } from '../context/context.ts'
import { idList } from '../db/id-list.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { NoteRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { entityNoteView } from '../rows/notes.ts'
import { hasTombstone } from '../rows/tombstones.ts'
import { type LiveNote, liveNote, liveNoteRow, liveNotes, noteSummary } from './parsed-notes.ts'
import { pendingChips } from './suggestions/stored-chips.ts'

export async function notesList(ctx: MemoryContext, filter: NoteFilter = {}): Promise<NoteSummary[]> {
  const { projectId, pinnedOnly, entityId, limit = 5_000 } = filter
  return (await liveNotes(ctx))
    .filter(({ row }) => projectId === undefined || row.project_id === projectId)
    .filter(({ row }) => (!pinnedOnly || row.pinned) && (!entityId || row.entity_id === entityId))
    .slice(0, Math.min(Math.max(limit, 1), 20_000))
    .map(noteSummary)
}

export function noteGet(ctx: MemoryContext, id: string): NoteDetail {
  const { db } = ctx
  const note = liveNote(ctx, liveNoteRow(db, id))
  const { proposalId, proposalStatus } = entityNoteView(db, note.row)
  const holders = holdersOfFormerIds(ctx.identity.store)
  return {
    ...noteSummary(note),
    markdown: note.parsed.markdown,
    deletedMeetingIds: note.parsed.links.meetingIds.filter(id => hasTombstone(db, 'meeting', id)),
    mergedEntityIds: note.parsed.links.entityIds.flatMap(id => {
      // Pairs of the id in the text and the id that holds it now; ids that were never merged are
      // left out.
      const into = holders.get(id)
      return into ? [[id, into]] : []
    }),
    backlinks: notesNaming(
      ctx,
      [id],
      ({ row, parsed }) => row.id !== id && parsed.links.noteIds.includes(id),
    ),
    proposalId,
    proposalStatus,
    suggestions: pendingChips(db, id),
  }
}

/** Records when notes were first used. */
export function notesMigration(ctx: MemoryContext): void {
  const { db } = ctx
  // Later runs keep the first date.
  if (!getMeta(db, 'notes_feature_since')) setMeta(db, 'notes_feature_since', nowIso())
}

export function notesBacklinks(
  ctx: MemoryContext,
  { meetingId, entityId }: { meetingId?: string; entityId?: string } = {},
): NoteSummary[] {
  // With both ids given, the meeting wins.
  if (meetingId)
    return notesNaming(ctx, [meetingId], note => note.parsed.links.meetingIds.includes(meetingId))
  if (!entityId) return []
  const ids = idsOf(ctx.identity.store, entityId)
  return notesNaming(ctx, ids, ({ row, parsed }) =>
    [row.entity_id, row.project_id, ...parsed.links.entityIds].some(id => id && ids.includes(id)),
  )
}

export async function notesTasks(ctx: MemoryContext): Promise<NoteTask[]> {
  const tasks = (await liveNotes(ctx)).flatMap(({ row, parsed }) =>
    parsed.tasks
      .filter(task => task.text || task.due)
      .map(task => ({
        ...task,
        noteId: row.id,
        noteTitle: parsed.displayTitle,
        noteUpdatedAt: row.updated_at,
      })),
  )
  const order = (a: string, b: string) => Number(a > b) - Number(a < b)
  // Open tasks first, then those of the note changed last. The id keeps notes of the same moment
  // apart, and the stable sort leaves a note's tasks in their written order.
  return tasks.sort(
    (a, b) =>
      Number(a.done) - Number(b.done) || order(b.noteUpdatedAt, a.noteUpdatedAt) || order(a.noteId, b.noteId),
  )
}

/** The database narrows the notes down to those that hold an id anywhere, so only a few are parsed. */
function notesNaming(
  ctx: MemoryContext,
  ids: string[],
  isLinked: (note: LiveNote) => boolean,
): NoteSummary[] {
  // The search must never be narrower than isLinked, or links get lost. It may be wider: instr
  // finds "n1" inside "n12" or in plain words, and isLinked then drops such a note.
  return ctx.db
    .all<NoteRow>(
      `SELECT * FROM notes WHERE deleted_at IS NULL
       AND EXISTS (SELECT 1 FROM json_each(?) WHERE instr(COALESCE(markdown, text), value)
         OR value IN (entity_id, project_id)) ORDER BY updated_at DESC, id`,
      idList(ids),
    )
    .map(row => liveNote(ctx, row))
    .filter(isLinked)
    .map(noteSummary)
}
