import { type FileHandle, mkdir, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { writeWhole } from '../../basics/atomic-file.ts'

/** What was written reaches the disk itself at least this often, so that a power cut costs no more. */
const FLUSH_MS = 5000

/**
 * A new file that grows while a meeting is recorded. Pieces are written in the order in which they came, also
 * while the file is still being opened or already closes. What can't be written whole, because the disk is full for
 * a while, waits for the next piece.
 */
export class GrowingFile {
  readonly path: string
  readonly #failed: (error: unknown) => void
  #file: Promise<FileHandle> | null = null
  #queue: Promise<void> = Promise.resolve()
  readonly #waiting: Uint8Array[] = []
  #size = 0
  #flushedAt = performance.now()

  constructor(path: string, failed: (error: unknown) => void) {
    this.path = path
    this.#failed = failed
    this.#open().catch(() => {})
  }

  /** The bytes written so far. */
  get size(): number {
    return this.#size
  }

  /** Fails when the file can't be made yet. */
  async opened(): Promise<void> {
    await this.#open()
  }

  write(piece: Uint8Array | string): Promise<void> {
    this.#waiting.push(typeof piece === 'string' ? Buffer.from(piece) : piece)
    return this.#enqueue(async file => {
      await this.#writeWaiting(file)
      if (performance.now() - this.#flushedAt < FLUSH_MS) return
      this.#flushedAt = performance.now()
      await file.datasync()
    })
  }

  /** Resolves when everything that came before is written. */
  written(): Promise<void> {
    return this.#queue
  }

  close(): Promise<void> {
    return this.#enqueue(async file => {
      try {
        await this.#writeWaiting(file)
        await file.datasync()
      } finally {
        await file.close()
      }
    })
  }

  #open(): Promise<FileHandle> {
    if (this.#file) return this.#file
    const file = mkdir(dirname(this.path), { recursive: true }).then(() => open(this.path, 'w'))
    this.#file = file
    file.catch(() => {
      this.#file = null
    })
    return file
  }

  async #writeWaiting(file: FileHandle): Promise<void> {
    for (let [bytes] = this.#waiting; bytes; [bytes] = this.#waiting) {
      try {
        await writeWhole(file, bytes, this.#size)
      } catch (error) {
        await file.truncate(this.#size).catch(() => {})
        throw error
      }
      this.#size += bytes.length
      this.#waiting.shift()
    }
  }

  #enqueue(work: (file: FileHandle) => Promise<void>): Promise<void> {
    this.#queue = this.#queue.then(() => this.#open().then(work)).catch(this.#failed)
    return this.#queue
  }
}
