import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../basics/atomic-file.ts'

export const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

/**
 * A word that the export remembers of a meeting or of one of its notes, outside the vault and in a file of its own, so
 * that an export of thousands stays quick.
 */
export class ExportRecord {
  readonly #path: string

  constructor(userData: string, subject: string) {
    this.#path = join(userData, 'exported-notes', hashOf(subject))
  }

  read(): Promise<string | null> {
    return readFile(this.#path, 'utf8').catch(() => null)
  }

  async save(text: string): Promise<void> {
    if ((await this.read()) !== text) await replaceFile(this.#path, text, { flush: false })
  }
}
