/*
 * Holds the dictation settings in memory and in one JSON file in the user data folder. The file is
 * read once at opening; after that the getters answer from memory. Each change is merged into what
 * the file holds at that moment, and the memory copy is replaced once the write is done. The
 * model's name travels in the same record as the settings.
 */
import { join } from 'node:path'
import { type DictationSettings, normalizeDictationSettings } from '../../common/dictation/settings.ts'
import { keyLayoutOf } from '../../common/dictation/types.ts'
import { isRecord } from '../../common/values.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'

export const currentKeyLayout = () => keyLayoutOf(process.platform)

/** The same for every account of the installation. */
export class DictationSettingsStore {
  readonly #file: string
  #settings: DictationSettings
  #sttModel: string | undefined

  static async open(userData: string): Promise<DictationSettingsStore> {
    const file = join(userData, 'tavrine-dictation.json')
    // A read that rejects or gives null becomes an empty record, so it doesn't keep the store from
    // opening.
    return new DictationSettingsStore(file, (await readJsonFile(file, isRecord).catch(() => null)) ?? {})
  }

  private constructor(file: string, stored: Record<string, unknown>) {
    this.#file = file
    this.#settings = normalizeDictationSettings(stored.settings, currentKeyLayout())
    this.#sttModel = typeof stored.sttModel === 'string' ? stored.sttModel : undefined
  }

  get settings(): DictationSettings {
    return this.#settings
  }

  /** The model that the backend named last. */
  get sttModel(): string | null {
    return this.#sttModel ?? null
  }

  /** A failed write changes nothing. The file counts, which could perhaps not be read at the start. */
  async change(changes: Partial<DictationSettings>): Promise<void> {
    const layout = currentKeyLayout()
    let settings = this.#settings
    const changed = (stored: Record<string, unknown> | null) => {
      // The file's settings are the base where there is a record, else the memory copy is.
      const before = stored ? normalizeDictationSettings(stored.settings, layout) : settings
      settings = normalizeDictationSettings({ ...before, ...changes }, layout)
      // A model remembered in memory goes before the stored one, which is otherwise carried over.
      return { settings, sttModel: this.#sttModel ?? stored?.sttModel }
    }
    await changeJsonFile(this.#file, isRecord, changed, { backup: true })
    this.#settings = settings
  }

  async rememberModel(name: string | null): Promise<void> {
    if (!name || name === this.#sttModel) return
    this.#sttModel = name
    await this.change({})
  }
}
