/** Collects chunks of any size and gives them out again in the sizes that a format wants, without copying. */
export class ByteQueue {
  #chunks: Uint8Array[] = []
  #length = 0

  get length(): number {
    return this.#length
  }

  push(chunk: Uint8Array): void {
    if (chunk.length === 0) return
    this.#chunks.push(chunk)
    this.#length += chunk.length
  }

  /** Removes the first `count` bytes, which must be there, and returns them in pieces. */
  take(count: number): Uint8Array[] {
    const { pieces, used } = this.#first(count)
    const last = this.#chunks[used - 1]
    const rest = last?.subarray(pieces.at(-1)?.length)
    this.#chunks.splice(0, used, ...(rest?.length ? [rest] : []))
    this.#length -= count
    return pieces
  }

  /** A copy of the first `count` bytes, which stay in the queue. */
  peek(count: number): Buffer {
    return Buffer.concat(this.#first(count).pieces)
  }

  #first(count: number): { pieces: Uint8Array[]; used: number } {
    const pieces: Uint8Array[] = []
    for (let missing = count; missing > 0; ) {
      const piece = this.#chunks[pieces.length]?.subarray(0, missing)
      if (!piece) throw new Error('The queue holds fewer bytes than asked for.')
      pieces.push(piece)
      missing -= piece.length
    }
    return { pieces, used: pieces.length }
  }
}
