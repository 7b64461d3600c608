import { type FileHandle, mkdir, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { writeWhole } from '../basics/atomic-file.ts'

/** What was written reaches the disk itself at least this often, so that a power cut costs no more. */
const FLUSH_MS = 5000

/**
 * A new file that grows while a meeting is recorded. Pieces are written in the order in which they came, also
 * while the file is still being opened or already closes. A piece that can't be written whole, because the disk
 * is full for a while, leaves no trace, and the next one follows the last that was.
 */
export class GrowingFile {
  readonly path: string
  readonly #file: Promise<FileHandle>
  readonly #failed: (error: unknown) => void
  #queue: Promise<void> = Promise.resolve()
  #size = 0
  #flushedAt = Date.now()

  constructor(path: string, failed: (error: unknown) => void) {
    this.path = path
    this.#failed = failed
    this.#file = mkdir(dirname(path), { recursive: true }).then(() => open(path, 'w'))
    this.#file.catch(() => {})
  }

  /** The bytes written so far. */
  get size(): number {
    return this.#size
  }

  /** Fails when the file can't be made. */
  async opened(): Promise<void> {
    await this.#file
  }

  write(piece: Uint8Array | string): Promise<void> {
    const bytes = typeof piece === 'string' ? Buffer.from(piece) : piece
    return this.#enqueue(async file => {
      try {
        await writeWhole(file, bytes, this.#size)
      } catch (error) {
        await file.truncate(this.#size).catch(() => {})
        throw error
      }
      this.#size += bytes.length
      if (Date.now() - this.#flushedAt < FLUSH_MS) return
      this.#flushedAt = Date.now()
      await file.datasync()
    })
  }

  /** Resolves when everything that came before is written. */
  written(): Promise<void> {
    return this.#queue
  }

  close(): Promise<void> {
    return this.#enqueue(async file => {
      await file.datasync().catch(() => {})
      await file.close()
    })
  }

  #enqueue(work: (file: FileHandle) => Promise<void>): Promise<void> {
    this.#queue = this.#queue.then(() => this.#file.then(work)).catch(this.#failed)
    return this.#queue
  }
}
