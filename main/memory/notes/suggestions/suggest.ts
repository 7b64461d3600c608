/*
 * Runs one suggestion round for a note: it sends the note with a directory of people, projects and
 * meetings to the model, then stores the chips made from the answer. A hash of title and text,
 * kept per note, prevents a second request for the same content. Because the note can change while
 * the model works, it is read again before anything is stored. The keys made with the prompt are
 * kept back from the request and later turn the answer's references into records.
 */
import { namedDay } from '../../../../common/clock.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { hash64 } from '../../../../common/memory/hash64.ts'
import { noteVersion } from '../../../../common/notes/note-conflict.ts'
import type { MemoryContext } from '../../context/context.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { getMeta, setMeta } from '../../db/meta.ts'
import type { EntityRow } from '../../db/row-types.ts'
import { buildNoteSuggestionPrompt, type SuggestionDirectory } from '../../prompts/note-suggestion-prompt.ts'
import { rowAliases } from '../../rows/entities.ts'
import { getNoteRow } from '../../rows/notes.ts'
import { noteSuggestionChips } from './chips.ts'
import { parseNoteSuggestionReply } from './reply.ts'
import { decidedChips, replaceSuggestions } from './stored-chips.ts'

/** Asks the model for tidy-ups of a changed note; a text that was read before costs no request. */
export async function runNoteSuggestions(ctx: MemoryContext, noteId: string): Promise<void> {
  const { db } = ctx
  const row = getNoteRow(db, noteId)
  const sent = noteVersion(row)
  if (sent.deleted || ctx.settings.paused || !row?.text.trim()) return
  const marker = `note_suggested:${noteId}`
  const hash = hash64(`${sent.title ?? ''}\n${sent.markdown}`)
  // The marker is written only at the end, so a request that fails is made again on the next run.
  if (getMeta(db, marker) === hash) return

  const today = namedDay(new Date())
  const { keys, ...prompt } = buildNoteSuggestionPrompt({ note: sent, directory: directoryOf(db), today })
  const answer = await ctx.llm.complete({
    ...prompt,
    task: 'note_suggestions',
    ref: noteId,
    maxTokens: 1_200,
    effort: 'low',
    signal: ctx.signal,
  })

  const current = getNoteRow(db, noteId)
  const note = noteVersion(current)
  // A changed text makes the answer worthless, but a changed title does not: the chips are then
  // made against the current title.
  if (!current || note.deleted || note.markdown !== sent.markdown) return
  const reply = parseNoteSuggestionReply(answer.text)
  const known = { keys, note, store: ctx.identity.store, profileName: ctx.ownerDisplayName() }
  // An unreadable answer counts as no suggestions; it still expires the old ones and marks this
  // content as read.
  const chips = reply ? noteSuggestionChips({ ...known, reply, decided: decidedChips(db, noteId) }) : []
  // Chips and marker are saved together, so content is never marked as read without its
  // suggestions.
  db.tx(() => {
    replaceSuggestions(db, current, chips)
    setMeta(db, marker, hash)
  })
  ctx.emitChanged([current.entity_id])
}

function directoryOf(db: MemoryDb): SuggestionDirectory {
  // The user's own entity is left out, and the limits keep the most recently updated entries.
  const newest = (kind: string, limit: number) =>
    db
      .all<EntityRow>(
        'SELECT * FROM entity_index WHERE kind = ? AND NOT archived AND id <> ? ORDER BY updated_at DESC LIMIT ?',
        kind,
        SELF_ID,
        limit,
      )
      .map(row => ({ id: row.id, name: row.name, aliases: rowAliases(row) }))
  return {
    people: newest('person', 300),
    projects: newest('project', 60),
    meetings: db.all('SELECT id, title, date FROM meetings WHERE NOT excluded ORDER BY date DESC LIMIT 40'),
  }
}
