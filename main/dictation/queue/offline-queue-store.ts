/*
 * Keeps each waiting recording in its own clip file and describes them together in one index.json
 * beside them. Reading, adding and removing all run under a lock keyed by the folder, because each
 * of them may read the index and write it back. Loading starts from the clip files and mends the
 * index to match. Adding and removing change the clip before the index, so a stop between the two
 * leaves something that the next load puts right.
 */
import { mkdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AppCategory, DictationMode } from '../../../common/dictation/types.ts'
import { parseJson } from '../../../common/values.ts'
import { replaceFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { fileId, idsIn, readOrNull } from '../file-names.ts'

interface OfflineQueueEntry {
  id: string
  mode: DictationMode
  category: AppCategory
  at: number
  /** A cancelled dictation: its text only fills the history row. */
  dest?: 'history'
  /** Recovered from the spool. */
  reason?: 'interrupted'
}

export interface OfflineQueueItem extends OfflineQueueEntry {
  clip: Uint8Array
}

const PRIVATE = { mode: 0o600 }
/**
 * Shared by the whole module, so that two stores on the same folder take the same lock.
 */
const lock = new KeyedLock()

/** One account's clips that wait for transcription. The clips are what counts; the index only describes them. */
export class OfflineQueueStore {
  readonly #folder: string

  constructor(accountFolder: string) {
    this.#folder = join(accountFolder, 'offline-queue')
  }

  load(): Promise<OfflineQueueItem[]> {
    return lock.run(this.#folder, async () => {
      const index = this.#readIndex()
      const items: OfflineQueueItem[] = []
      for (const id of idsIn(this.#folder, '.clip')) {
        const clip = readOrNull(this.#clipFile(id))
        if (!clip) continue
        // Only a default: the spread of the index entry below overrides it, as it does mode and
        // category.
        const at = (await stat(this.#clipFile(id))).mtimeMs
        items.push({
          id,
          mode: 'dictate',
          category: 'docs',
          at,
          ...index.find(entry => entry.id === id),
          clip,
        })
      }
      items.sort((a, b) => a.at - b.at)
      // Clip ids are unique, so equal counts plus a match for each clip mean the same set. Three
      // clips with two entries cause a rewrite, and so does an entry whose clip is gone.
      const indexed =
        items.length === index.length && items.every(({ id }) => index.some(entry => entry.id === id))
      if (!indexed) await this.#writeIndex(items)
      return items
    })
  }

  put(item: OfflineQueueItem): Promise<void> {
    const id = fileId(item.id)
    return lock.run(this.#folder, async () => {
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      await replaceFile(this.#clipFile(id), item.clip, PRIVATE)
      await this.#writeIndex([...this.#readIndex().filter(entry => entry.id !== id), { ...item, id }])
    })
  }

  remove(id: string): Promise<void> {
    return lock.run(this.#folder, async () => {
      // A clip that is already gone is no error, and its entry still gets removed.
      await rm(this.#clipFile(id), { force: true })
      await this.#writeIndex(this.#readIndex().filter(entry => entry.id !== fileId(id)))
    })
  }

  #readIndex(): OfflineQueueEntry[] {
    const index = parseJson(String(readOrNull(join(this.#folder, 'index.json'))))
    return Array.isArray(index) ? index.filter(entry => typeof entry?.id === 'string') : []
  }

  #writeIndex(items: Array<OfflineQueueEntry & { clip?: Uint8Array }>): Promise<void> {
    const entries = items.map(({ clip: _, ...entry }) => entry)
    return replaceFile(join(this.#folder, 'index.json'), JSON.stringify(entries), PRIVATE)
  }

  #clipFile(id: string): string {
    return join(this.#folder, `${fileId(id)}.clip`)
  }
}
