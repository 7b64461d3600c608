/** Keeps the k best of any number of entries; of equal scores the earlier stay. */
export class TopK<Entry extends { score: number }> {
  readonly #k: number
  #best: Entry[] = []
  /** What scores no more than this can't be among the best. */
  #floor = Number.NEGATIVE_INFINITY

  constructor(k: number) {
    this.#k = k
  }

  push(entry: Entry): void {
    if (entry.score <= this.#floor || this.#best.push(entry) < 2 * this.#k) return
    this.#best = this.sorted()
    this.#floor = this.#best.at(-1)?.score ?? Number.POSITIVE_INFINITY
  }

  sorted(): Entry[] {
    return this.#best.toSorted((a, b) => b.score - a.score).slice(0, this.#k)
  }
}
