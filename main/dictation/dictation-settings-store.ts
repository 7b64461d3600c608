import { join } from 'node:path'
import { type DictationSettings, normalizeDictationSettings } from '../../common/dictation/settings.ts'
import { keyLayoutOf } from '../../common/dictation/types.ts'
import { isRecord } from '../../common/values.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'
import { KeyedLock } from '../basics/keyed-lock.ts'

export const currentKeyLayout = () => keyLayoutOf(process.platform)

/** The same for every account of the installation. */
export class DictationSettingsStore {
  readonly #file: string
  readonly #lock = new KeyedLock()
  #settings: DictationSettings
  #sttModel: string | undefined

  static async open(userData: string): Promise<DictationSettingsStore> {
    const file = join(userData, 'tavrine-dictation.json')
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

  /** A failed write changes nothing. */
  change(changes: Partial<DictationSettings>): Promise<void> {
    return this.#lock.run(this.#file, async () => {
      const settings = normalizeDictationSettings({ ...this.#settings, ...changes }, currentKeyLayout())
      const values = { settings, sttModel: this.#sttModel }
      await changeJsonFile<object>(this.#file, isRecord, () => values, { backup: true })
      this.#settings = settings
    })
  }

  async rememberModel(name: string | null): Promise<void> {
    if (!name || name === this.#sttModel) return
    this.#sttModel = name
    await this.change({})
  }
}
