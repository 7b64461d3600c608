/*
 * Checks that the dictionary's file and its table stay in step, and that learned words reach the
 * table. `lexiconOf` uses each term as its own id, so a test can delete a row by its word.
 * `storedTerms` reads the table and not the store, so it shows what really arrived there.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { normalizeLexicon } from '../../../common/dictation/lexicon.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import { openMemoryDb } from '../../memory/db/open.ts'
import { AutoLearner } from './auto-learner.ts'
import { loadStoredLexicon, storeLexicon } from './lexicon-rows.ts'
import { LexiconStore } from './lexicon-store.ts'

let folder: string
let db: MemoryDb
let store: LexiconStore
/**
 * A second call on the same folder acts as the next start: it reads the saved file but hasn't
 * merged the stored words yet.
 */
const openStore = () =>
  new LexiconStore(
    folder,
    () => ({ db, saveNote: async () => '', noteLocalChange: () => {} }),
    async () => [],
  )
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'lexicon-'))
  db = openMemoryDb(join(folder, 'memory.sqlite'))
  store = openStore()
})
afterEach(() => {
  db.close()
  rmSync(folder, { recursive: true })
})
const lexiconOf = (...terms: string[]) => normalizeLexicon({ entries: terms.map(to => ({ id: to, to })) })
const storedTerms = () => loadStoredLexicon(db).entries.map(entry => entry.to)

test('a word saved before the stored ones were read deletes none of them; afterwards a removal counts', async () => {
  storeLexicon(db, lexiconOf('Ada', 'Bob'))
  // The first save merges, so 'Ada' and 'Bob' stay. The second one replaces the table's content,
  // and 'Bob', missing from it, is deleted.
  await store.save(lexiconOf('Cy'))
  expect(storedTerms()).toEqual(['Ada', 'Bob', 'Cy'])
  await store.save(lexiconOf('Ada', 'Cy'))
  expect(storedTerms()).toEqual(['Ada', 'Cy'])
})

test("a word that another device deleted before the dictionary's file was read stays deleted", async () => {
  await store.save(lexiconOf('Ada', 'Bob'))
  // The word is still in the file, but its id is remembered as stored, so `adopt` takes the
  // missing row for a deletion.
  db.run("DELETE FROM dictionary_entries WHERE id = 'Bob'")
  const nextRun = openStore()
  await nextRun.adopt()
  expect([storedTerms(), nextRun.current.entries.length]).toEqual([['Ada'], 1])
})

test("readings and snippets survive the table, and another client's replacement becomes a variant", () => {
  const lexicon = normalizeLexicon({
    entries: [{ id: 'a', to: 'Tanaka', reading: ['田中'], starred: true, createdAt: 5 }],
    snippets: [{ id: 's', trigger: 'my address', text: 'one\ntwo' }],
  })
  expect([storeLexicon(db, lexicon), storeLexicon(db, lexicon)]).toEqual([2, 0])
  expect(loadStoredLexicon(db)).toEqual(lexicon)
  // The unreadable 'x' as creation time must not keep the row from loading.
  db.run(
    "INSERT INTO dictionary_entries (id, kind, phrase, replacement, created_at, updated_at) VALUES ('r', 'replacement', 'tan acre', 'tanaka', 'x', 'x')",
  )
  expect(loadStoredLexicon(db).entries).toMatchObject([{ to: 'Tanaka', from: ['tan acre'] }])
})

test('a corrected name is learned, and undone', async () => {
  const learner = new AutoLearner()
  const learned = await learner.observe(store, 'Ask vernal about it', 'Ask Varnel about it')
  expect(loadStoredLexicon(db).entries).toMatchObject([
    { to: 'Varnel', from: ['vernal'], source: 'user_edits' },
  ])
  // The entry existed only for this correction, so it goes with its variant.
  await learner.undo(store, learned?.undoId ?? '')
  expect(storedTerms()).toEqual([])
})
