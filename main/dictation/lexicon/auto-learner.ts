/*
 * Compares the inserted text with the user's edited one, saves what the tally passes on, and keeps
 * an undo for each saved correction under a random id. The tally and the undos live in this object
 * while the store comes with each call, so an undo needs the same learner and the same store.
 */
import { randomUUID } from 'node:crypto'
import { CorrectionTally, learnCorrections } from '../../../common/dictation/learning/learn-corrections.ts'
import { mergeLexiconEntry, removeLexiconVariant, termKey } from '../../../common/dictation/lexicon.ts'
import type { LexiconStore } from './lexicon-store.ts'

type Store = Pick<LexiconStore, 'current' | 'save'>

/** Makes dictionary entries of the user's corrections, and takes them back. */
export class AutoLearner {
  readonly #tally = new CorrectionTally()
  readonly #undos = new Map<string, { entryId: string; variant: string }>()

  /** Returns the last word that was learned, for the pill. */
  async observe(
    store: Store,
    inserted: string,
    edited: string,
  ): Promise<{ undoId: string; to: string } | undefined> {
    let learned: { undoId: string; to: string } | undefined
    for (const { from, to } of this.#tally.take(learnCorrections(inserted, edited))) {
      const saved = await store.save(
        mergeLexiconEntry(store.current, {
          id: randomUUID(),
          to,
          from: [from],
          source: 'user_edits',
          starred: false,
          createdAt: Date.now(),
        }),
      )
      // Merging may have added the variant to an existing entry, so the id made above can't be
      // relied on; the term finds the entry that was really kept.
      const entry = saved.entries.find(each => termKey(each.to) === termKey(to))
      if (!entry) continue
      learned = { undoId: randomUUID(), to: entry.to }
      this.#undos.set(learned.undoId, { entryId: entry.id, variant: from })
    }
    return learned
  }

  async undo(store: Store, undoId: string): Promise<void> {
    const known = this.#undos.get(undoId)
    // Forgotten before saving, so a repeated or unknown id changes nothing.
    this.#undos.delete(undoId)
    if (known) await store.save(removeLexiconVariant(store.current, known.entryId, known.variant))
  }
}
