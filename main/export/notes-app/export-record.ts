import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../basics/atomic-file.ts'

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

/**
 * What the export last wrote into one meeting note: that tells an outdated note from one that the user edited.
 * Only hashes are kept, outside the vault, in a file for each note, so that an export of thousands stays quick.
 */
export class ExportRecord {
  readonly #path: string

  constructor(userData: string, meetingId: string, noteName: string) {
    this.#path = join(userData, 'exported-notes', hashOf(`${meetingId}/${noteName}`))
  }

  /** False when the record is lost: the note then counts as edited. */
  async matches(text: string): Promise<boolean> {
    return (await readFile(this.#path, 'utf8').catch(() => null)) === hashOf(text)
  }

  async save(text: string): Promise<void> {
    if (!(await this.matches(text))) await replaceFile(this.#path, hashOf(text), { flush: false })
  }
}

/** The name of a meeting's latest note, by which it is found again once its automatic title has changed. */
export class NoteName {
  readonly #path: string

  constructor(userData: string, meetingId: string) {
    this.#path = join(userData, 'exported-notes', hashOf(meetingId))
  }

  read(): Promise<string | null> {
    return readFile(this.#path, 'utf8').catch(() => null)
  }

  async save(name: string): Promise<void> {
    if ((await this.read()) !== name) await replaceFile(this.#path, name, { flush: false })
  }
}
