import { realpath } from 'node:fs/promises'
import type { Dialogs } from '../../platform/dialogs.ts'
import { SingleFlight } from '../basics/single-flight.ts'
import { mainText } from '../texts/main-text.ts'
import { MEDIA_EXTENSIONS } from './import-files.ts'

/** The one file outside the library that pages may have read: the user chose it in our own dialog. */
export class PickedFile {
  readonly #dialogs: Pick<Dialogs, 'chooseFile'>
  readonly #picks = new SingleFlight<string | null>()
  #realPath: string | null = null

  constructor(dialogs: Pick<Dialogs, 'chooseFile'>) {
    this.#dialogs = dialogs
  }

  /** While the dialog is open, another call gets the same result. */
  pick(): Promise<string | null> {
    return this.#picks.run('dialog', async () => {
      const chosen = await this.#dialogs.chooseFile(mainText('importDialog.title'), [
        { name: mainText('importDialog.mediaFilter'), extensions: MEDIA_EXTENSIONS },
        { name: mainText('importDialog.allFilter'), extensions: ['*'] },
      ])
      if (!chosen) return null
      this.#realPath = await realpath(chosen)
      return this.#realPath
    })
  }

  /** For a path whose links are resolved already. */
  isPickedImportFile(realPath: string): boolean {
    return realPath === this.#realPath
  }

  /** The picked file's real path, if that is where `path` leads. */
  async resolve(path: unknown): Promise<string | null> {
    const real = typeof path === 'string' ? await realpath(path).catch(() => null) : null
    return real === this.#realPath ? real : null
  }

  async release(path: string): Promise<void> {
    if (path === this.#realPath || (await this.resolve(path))) this.forget()
  }

  forget(): void {
    this.#realPath = null
  }
}
