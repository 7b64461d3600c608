import { idsOf } from '../../../common/identity/resolve-entity.ts'
import type { NoteCitation } from '../../../common/memory/search.ts'
import { estimateTokens, trimToTokens } from '../../../common/memory/token-budget.ts'
import { noteTextWithBoxes, withoutBoxes } from '../../../common/notes/note-text.ts'
import { ftsOrQuery, stemTokens } from '../../../common/search/full-text.ts'
import type { MemoryContext } from '../context/context.ts'
import { idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { NoteRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import type { AnswerNote } from '../prompts/evidence-blocks.ts'
import { getNoteRow } from '../rows/notes.ts'
import { contentTerms } from '../search/question/terms.ts'

const NOTES_LIMIT = 8
const NOTES_BUDGET = 6_000
const NOTE_TOKEN_CAP = 1_500

type Hit = { id: string; updated_at: string; score: number }
type Found = Pick<NoteRow, 'id' | 'title' | 'text' | 'updated_at'>

/** The user's notes that share words with the question or concern the people in it, keyed "N1", "N2", …. */
export function retrieveNotesForAnswer(
  { db, identity }: MemoryContext,
  query: string,
  entityIds: readonly string[],
): AnswerNote[] {
  const hits = [
    ...wordHits(db, query),
    ...entityIds.slice(0, 6).flatMap(id => entityHits(db, idsOf(identity.store, id))),
  ]
  const ranked = [...Map.groupBy(hits, ({ id }) => id).values()]
    .map(group => ({ ...group[0]!, score: group.reduce((sum, { score }) => sum + score, 0) }))
    .sort((a, b) => b.score - a.score || newestFirst(a.updated_at, b.updated_at))

  const notes: AnswerNote[] = []
  let budget = NOTES_BUDGET
  for (const { id } of ranked.slice(0, NOTES_LIMIT)) {
    const row = getNoteRow(db, id)!
    // a note that is only a title says nothing, but must not hide the ones after it
    const text = partFor(query, noteTextWithBoxes(row), Math.min(NOTE_TOKEN_CAP, budget))
    if (!text) continue
    budget -= estimateTokens(text)
    notes.push({
      key: `N${notes.length + 1}`,
      noteId: id,
      title: noteTitle(row),
      updatedAt: row.updated_at,
      text,
    })
  }
  return notes
}

/**
 * Of a long note its beginning, and where most of the question's words stand together further on, the first and the
 * last such place: some logs have the newest first, others last.
 */
function partFor(query: string, text: string, budget: number): string {
  const beginning = trimToTokens(text, budget)
  if (!beginning || beginning === text) return beginning
  // a dictated note is one line
  const pieces = text.split(/(?<=\n|[.!?]\s|[。！？])/)
  const textFrom = (from: number, to?: number) => pieces.slice(from, to).join('')
  const partAround = (found: number, room: number) => {
    // with a little before it, which may tell the day, or with as much as the end of the note leaves room for
    let from = found
    const fits = (to: number | undefined, most: number) => estimateTokens(textFrom(from - 1, to)) <= most
    while (from > 0 && (fits(found, room / 4) || fits(undefined, room))) from--
    return trimToTokens(textFrom(from).trimStart(), room)
  }
  // the words of earlier questions count only when the present one has none of the note's
  for (const asked of [query.split('\n').at(-1)!, query]) {
    const stems = new Set(stemTokens(contentTerms(asked).join(' ')))
    const shared = pieces.map(piece => new Set(stemTokens(piece).filter(stem => stems.has(stem))).size)
    const most = shared.reduce((a, b) => Math.max(a, b), 0)
    if (most === 0) continue
    const [first, last] = [shared.indexOf(most), shared.lastIndexOf(most)]
    if (textFrom(0, last + 1).length <= beginning.length) return beginning
    const halves = trimToTokens(text, budget / 2) + partAround(last, budget / 2)
    const places = halves.includes(pieces[first]!.trim()) ? [last] : [first, last]
    const room = budget / (places.length + 1)
    return [trimToTokens(text, room), ...places.map(found => partAround(found, room))].join('\n…\n')
  }
  return beginning
}

/** Removes the keys of notes that the model wasn't given, and lists the cited ones. */
export function citeNotes(
  answer: string,
  notes: readonly AnswerNote[],
): { text: string; noteCitations: NoteCitation[] } {
  const text = answer.replace(/(?<![ \t])[ \t]*\[(N\d{1,3})\]/g, (written, key) =>
    notes.some(note => note.key === key) ? written : '',
  )
  const noteCitations = notes
    .filter(({ key }) => text.includes(`[${key}]`))
    .map(({ key, noteId, title, text }) => ({ key, noteId, title, quote: withoutBoxes(text).slice(0, 300) }))
  return { text, noteCitations }
}

function noteTitle({ title, text }: NoteRow): string {
  return title?.trim() || text.trim().split('\n', 1)[0]!.trim().slice(0, 60) || 'Note'
}

function wordHits(db: MemoryDb, query: string): Hit[] {
  const terms = contentTerms(query).join(' ')
  const match = ftsOrQuery(terms)
  if (!match) return []
  const stems = new Set(stemTokens(terms))
  const shared = (text: string | null) => new Set(stemTokens(text).filter(stem => stems.has(stem))).size
  const inText = db.all<Found>(
    `SELECT n.id, n.title, n.text, n.updated_at FROM notes_fts f JOIN notes n ON n.rid = f.rowid
     WHERE notes_fts MATCH ? AND n.deleted_at IS NULL ORDER BY f.rank LIMIT 40`,
    match,
  )
  const titled = db.all<Omit<Found, 'text'>>(
    `SELECT id, title, updated_at FROM notes WHERE deleted_at IS NULL AND title <> '' ORDER BY updated_at DESC LIMIT 5000`,
  )
  return [
    ...inText.map((note, rank) => ({
      ...note,
      score: 3 - Math.min(2, 0.1 * rank) + shared(`${note.title ?? ''} ${note.text}`),
    })),
    ...titled.map(note => ({ ...note, score: 2 * shared(note.title) })).filter(({ score }) => score > 0),
  ]
}

function entityHits(db: MemoryDb, ids: string[]): Hit[] {
  return db.all<Hit>(
    `SELECT id, updated_at, 4 AS score FROM notes
     WHERE deleted_at IS NULL AND EXISTS (SELECT 1 FROM json_each(?)
       WHERE value = entity_id OR instr(markdown, '@[' || value || '|')) ORDER BY updated_at DESC LIMIT 10`,
    idList(ids),
  )
}
