/*
 * Ranks notes for a typed query by how many of its words they hold, then by how rare those words
 * are, then by BM25. Bodies and titles go into two indexes, put together for each search from word
 * lists that are cached per parsed note. Words that no note has are first widened to those that
 * begin with them. An empty query finds nothing.
 */
import type { NoteSummary } from '../../../common/memory/notes.ts'
import { noteMarkdownToPlainText } from '../../../common/notes/note-text.ts'
import { type Bm25Index, bm25Rank, buildBm25Index } from '../../../common/search/bm25.ts'
import { tokenize } from '../../../common/search/tokenize.ts'
import type { MemoryContext } from '../context/context.ts'
import { timeSlices } from '../db/time-slices.ts'
import { STOP_WORDS } from '../rules/word-lists.ts'
import { liveNotes, noteSummary, type ParsedNote } from './parsed-notes.ts'

const TITLE_WEIGHT = 2
const MAX_COMPLETIONS = 24

type Document = Bm25Index['docs'][number]

/** Only a note that changed is split into words again. */
const documents = new WeakMap<ParsedNote, Document[]>()

export async function notesSearch(
  ctx: MemoryContext,
  { query, limit = 50 }: { query: string; limit?: number },
): Promise<NoteSummary[]> {
  const notes = await liveNotes(ctx)
  const pause = timeSlices(ctx.db, 8)
  const [body, title] = [emptyIndex(), emptyIndex()]
  for (const { parsed } of notes) {
    for (const [i, document] of documentsOf(parsed).entries()) add(i === 0 ? body : title, document)
    await pause()
  }
  const tokens = new Map(tokenize(query).map(token => [token, completions(token, [body, title])]))
  const words = [...tokens.values()].flat().join(' ')
  const scores = new Map(bm25Rank(body, words, body.n).map(({ id, score }) => [id, score]))
  // The limit is the index's own size, so no note is cut before the words are counted.
  for (const { id, score } of bm25Rank(title, words, title.n))
    scores.set(id, (scores.get(id) ?? 0) + TITLE_WEIGHT * score)
  const scoreOf = (id: string) => scores.get(id) ?? 0
  // how many of the words a note has counts most, then how rare they are: most have "the"
  for (const [token, forms] of tokens) {
    const holds = ({ tf }: Document) => forms.some(word => tf.has(word))
    const having = notes.filter(({ parsed }) => documentsOf(parsed).some(holds))
    // Among 100 notes, a word in 10 of them is worth 10,000 + 100 × ln 10, about 10,230, and one
    // in all of them 10,000, so two words beat a single rare one. Stop words earn only their
    // rarity. A word that nobody has divides by zero, but then the loop below has no note to add
    // to.
    const worth = 100 * Math.log(notes.length / having.length) + (STOP_WORDS.has(token) ? 0 : 10_000)
    for (const { row } of having) scores.set(row.id, scoreOf(row.id) + worth)
  }
  return notes
    .filter(({ row }) => scores.has(row.id))
    .sort(({ row: a }, { row: b }) => scoreOf(b.id) - scoreOf(a.id) || (a.id < b.id ? -1 : 1))
    .slice(0, limit)
    .map(noteSummary)
}

function documentsOf(note: ParsedNote): Document[] {
  // Texts are made only on a cache miss. The order, body then title, is what notesSearch goes by.
  const texts = () => [noteMarkdownToPlainText(note.shown), note.displayTitle]
  const found = documents.get(note) ?? buildBm25Index(texts().map(text => ({ id: note.id, text }))).docs
  documents.set(note, found)
  return found
}

function emptyIndex(): Bm25Index {
  return buildBm25Index([])
}

function add(index: Bm25Index, document: Document): void {
  index.n = index.docs.push(document)
  // A running mean, for which n must already count the new document: lengths 10 and 20 give 10,
  // then 10 + (20 - 10) / 2 = 15.
  index.avgLen += (document.len - index.avgLen) / index.n
  for (const word of document.tf.keys()) index.df.set(word, (index.df.get(word) ?? 0) + 1)
}

/** A word that no note has is taken as half typed. */
function completions(token: string, indexes: Bm25Index[]): string[] {
  // Known in either index, a word is searched as typed, without its longer forms.
  if (indexes.some(({ df }) => df.has(token))) return [token]
  const words = new Set<string>()
  for (const { df } of indexes) {
    for (const word of df.keys()) {
      if (word.startsWith(token) && words.add(word).size >= MAX_COMPLETIONS) break
    }
  }
  return [...words]
}
