/*
 * Drains the waiting notes before saving a new one, and appends the new one to the file if
 * anything fails or no id comes back. Appends and drains share one lock per file path, even across
 * instances, so a drain can't overwrite a note that was just added.
 */
import { appendFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, parseJson } from '../../common/values.ts'
import { replaceFile } from '../basics/atomic-file.ts'
import { logError } from '../basics/error-log.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'
import { readOrNull } from './file-names.ts'
import type { OpenMemory } from './memory-link.ts'

const lock = new KeyedLock()

/** Saves spoken notes in the memory; while that is closed they wait in a file. */
export class NotesInbox {
  readonly #file: string
  readonly #whenOpen: () => Promise<Pick<OpenMemory, 'saveNote'> | null>

  constructor(accountFolder: string, whenOpen: () => Promise<Pick<OpenMemory, 'saveNote'> | null>) {
    this.#file = join(accountFolder, 'notes-inbox.jsonl')
    this.#whenOpen = whenOpen
  }

  /** Returns the note's id, or null when it has to wait. */
  async saveNote(text: string): Promise<string | null> {
    try {
      await this.drainInbox()
      const id = await (await this.#whenOpen())?.saveNote(text)
      if (id) return id
    } catch (error) {
      logError('dictation', 'note save failed', error)
    }
    const line = `${JSON.stringify({ text, at: Date.now() })}\n`
    await lock.run(this.#file, () => appendFile(this.#file, line, { mode: 0o600, flush: true }))
    return null
  }

  async drainInbox(): Promise<void> {
    const memory = await this.#whenOpen()
    if (!memory) return
    await lock.run(this.#file, async () => {
      const lines = readOrNull(this.#file)?.toString().split('\n')
      if (!lines) return
      try {
        // A line is dropped only after its note was saved; blank or unreadable ones are skipped.
        // If the second of three fails, the second and third are written back for the next drain.
        // The empty piece after the last newline stays in the list, so the rewritten file still
        // ends with a newline and the next append starts its own line.
        for (; lines.length > 0; lines.shift()) {
          const note = parseJson(lines[0]!)
          if (isRecord(note) && typeof note.text === 'string' && note.text.trim())
            await memory.saveNote(note.text)
        }
      } finally {
        if (lines.length > 0) await replaceFile(this.#file, lines.join('\n'), { mode: 0o600 })
        else await rm(this.#file)
      }
    })
  }
}
