/** Keeps the k best of any number of entries; of equal scores the earlier stay. */
export class TopKHeap<Entry extends { score: number }> {
  readonly #k: number
  /** The weakest entry is at the root. */
  readonly #heap: Entry[] = []

  constructor(k: number) {
    this.#k = k
  }

  push(entry: Entry): void {
    if (this.#heap.length < this.#k) this.#siftUp(entry)
    else if (this.#k > 0 && entry.score > this.#heap[0]!.score) this.#replaceWeakest(entry)
  }

  sorted(): Entry[] {
    return [...this.#heap].sort((a, b) => b.score - a.score)
  }

  #siftUp(entry: Entry): void {
    const heap = this.#heap
    let at = heap.length
    for (; at > 0 && heap[(at - 1) >> 1]!.score > entry.score; at = (at - 1) >> 1)
      heap[at] = heap[(at - 1) >> 1]!
    heap[at] = entry
  }

  #replaceWeakest(entry: Entry): void {
    const heap = this.#heap
    let at = 0
    for (let child = 1; child < heap.length; child = 2 * at + 1) {
      if (child + 1 < heap.length && heap[child + 1]!.score < heap[child]!.score) child++
      if (heap[child]!.score >= entry.score) break
      heap[at] = heap[child]!
      at = child
    }
    heap[at] = entry
  }
}
