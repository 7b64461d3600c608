import { isRecord } from '../../common/values.ts'
import { type JsonOptions, readJsonFile, replaceJsonFile } from './atomic-file.ts'

/**
 * Entries by name, in memory and in a small file. One that can't be written holds until the application quits. While
 * the file can't be read it stays as it is, and what it has comes in as soon as it can.
 */
export class StoredEntries<Entry> {
  readonly #path: string
  readonly #parse: (stored: unknown) => Entry | null
  readonly #options: JsonOptions
  readonly #entries = new Map<string, Entry>()
  /** Before the file was read, which has something older of these. */
  readonly #changed = new Set<string>()
  #isRead = false

  /** `parse` answers null for what is no entry. */
  constructor(path: string, parse: (stored: unknown) => Entry | null, options?: JsonOptions) {
    this.#path = path
    this.#parse = parse
    this.#options = { mode: 0o600, compact: true, ...options }
  }

  /** Wait for it before every look at the entries: after a failure it tries again. */
  async read(): Promise<void> {
    if (!this.#isRead) this.#takeIn(await readJsonFile(this.#path, isRecord))
  }

  get(id: string): Entry | undefined {
    return this.#entries.get(id)
  }

  all(): Array<[id: string, Entry]> {
    return [...this.#entries]
  }

  /** Holds at once; `save` writes it. */
  set(id: string, entry: Entry | undefined): void {
    if (!this.#isRead) this.#changed.add(id)
    if (entry === undefined) this.#entries.delete(id)
    else this.#entries.set(id, entry)
  }

  /** Somebody may wait for it at every change, and the file may be long: it isn't read again each time. */
  async save(): Promise<void> {
    await this.read()
    await replaceJsonFile(this.#path, Object.fromEntries(this.#entries), this.#options)
  }

  #takeIn(stored: Record<string, unknown> | null): void {
    if (this.#isRead) return
    this.#isRead = true
    for (const [id, value] of Object.entries(stored ?? {})) {
      const entry = this.#changed.has(id) ? null : this.#parse(value)
      if (entry !== null) this.#entries.set(id, entry)
    }
  }
}
