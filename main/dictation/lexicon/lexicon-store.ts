/*
 * Loads the dictionary and the term use from JSON files, then answers from its fields and writes
 * changes back. The first contact with an open memory goes through `adopt`, which merges both
 * sides; from then on `save` makes the table follow the dictionary and `reload` makes the
 * dictionary follow the table. Hints and the term pool also draw on known names, which are cached.
 */
import { join } from 'node:path'
import {
  buildTermPool,
  hintTerms,
  normalizeTermUse,
  recordTermUse,
  type TermPoolEntry,
  type TermUseMap,
} from '../../../common/dictation/learning/term-ranking.ts'
import { type Lexicon, normalizeLexicon } from '../../../common/dictation/lexicon.ts'
import type { AppCategory } from '../../../common/dictation/types.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { changeJsonFile } from '../../basics/atomic-file.ts'
import { inBackground } from '../../basics/in-background.ts'
import { readOrNull } from '../file-names.ts'
import type { OpenMemory } from '../memory-link.ts'
import {
  adoptLexicon,
  loadStoredLexicon,
  rememberStoredIds,
  storeLexicon,
  withLocalUse,
} from './lexicon-rows.ts'

const MAX_NAMES = 60
const NAMES_FRESH_MS = 600_000

/** One account's dictionary: in a file of its own, and in the memory database once that is open. */
export class LexiconStore {
  readonly #folder: string
  readonly #memory: () => OpenMemory | null
  readonly #knownNames: () => Promise<string[]>
  #lexicon: Lexicon
  #use: TermUseMap
  #people: string[] = []
  #peopleAt = 0
  /** Until the stored words were merged in, storing ours would delete them on every device. */
  #adopted = false

  constructor(folder: string, memory: () => OpenMemory | null, knownNames: () => Promise<string[]>) {
    this.#folder = folder
    this.#memory = memory
    this.#knownNames = knownNames
    // For a file that gives null, `String` makes 'null', which parses as JSON, so the normalisers
    // decide what an absent file means.
    const read = (name: string) => parseJson(String(readOrNull(join(folder, name))))
    this.#lexicon = normalizeLexicon(read('lexicon.json'))
    this.#use = normalizeTermUse(read('term-use.json'))
  }

  get current(): Lexicon {
    return this.#lexicon
  }

  hints(): string[] {
    return hintTerms(this.#lexicon, this.refreshPeople())
  }

  pool(): TermPoolEntry[] {
    return buildTermPool(this.#lexicon, this.refreshPeople(), this.#use)
  }

  /** Returns the names known so far; newer ones arrive in the background. */
  refreshPeople(): string[] {
    // The time starts at 0, so the first call fetches. It is set before the fetch, so calls made
    // meanwhile don't start another, and after a failure the old names serve for another ten
    // minutes.
    if (Date.now() - this.#peopleAt >= NAMES_FRESH_MS) {
      this.#peopleAt = Date.now()
      inBackground('dictation', 'names could not be read', async () => {
        this.#people = (await this.#knownNames()).filter(Boolean).slice(0, MAX_NAMES)
      })
    }
    return this.#people
  }

  recordUse(terms: string[], category: AppCategory): void {
    this.#use = recordTermUse(this.#use, terms, category, Date.now())
    inBackground('dictation', 'term use write failed', () => this.#write('term-use.json', this.#use))
  }

  /**
   * The field changes before the first wait, so `current` has the new words at once. The result is
   * read after the write and may hold more than was given, such as stored words that adopting
   * merged in.
   */
  async save(given: unknown): Promise<Lexicon> {
    this.#lexicon = normalizeLexicon(given)
    const memory = this.#memory()
    // before any wait, so that words from another device can't arrive in between
    inBackground('dictation', 'lexicon store failed', () => {
      if (!this.#adopted) return this.adopt()
      if (memory && storeLexicon(memory.db, this.#lexicon) > 0) memory.noteLocalChange()
    })
    await this.#write('lexicon.json', this.#lexicon)
    return this.#lexicon
  }

  async adopt(): Promise<void> {
    const memory = this.#memory()
    if (!memory) return
    this.#lexicon = adoptLexicon(memory.db, this.#lexicon)
    // Set only after the merge succeeded. While the memory is closed this isn't reached, so the
    // next save or reload tries again.
    this.#adopted = true
    memory.noteLocalChange()
    await this.#write('lexicon.json', this.#lexicon)
  }

  /** After words from another device were applied. */
  async reload(): Promise<void> {
    const memory = this.#memory()
    // Before the merge the table may lack local words, and simply taking it over would lose them.
    if (!memory || !this.#adopted) return this.adopt()
    // Remembers the arrived ids too, so that a later deletion of one is recognised at the next
    // start.
    rememberStoredIds(memory.db)
    this.#lexicon = withLocalUse(loadStoredLexicon(memory.db), this.#lexicon)
    await this.#write('lexicon.json', this.#lexicon)
  }

  #write(name: string, value: object): Promise<object> {
    return changeJsonFile<object>(join(this.#folder, name), isRecord, () => value, { compact: true })
  }
}
