import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { legacyPrimaryLanguages } from '../../common/languages.ts'
import { DEFAULT_MODELS } from '../../common/providers.ts'
import { SECRET_SLOTS, type SecretSlot, type Settings } from '../../common/settings.ts'
import { isRecord, ownValue } from '../../common/values.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'

/** Seals the user's service keys where the system has a key ring. */
interface SecretSealer {
  isAvailable: () => Promise<boolean>
  seal: (text: string) => Promise<string>
  open: (sealed: string) => Promise<string>
}

interface SettingsOptions {
  file: string
  defaults: Record<string, unknown>
  sealer: SecretSealer
  buildKeys: Partial<Record<SecretSlot, string>>
}

/** Written by builds whose keys can't be opened any more: such a value counts as no key. */
const ENCRYPTED_KEY_PREFIX = 'encrypted:'
const SEALED_KEY_PREFIX = 'sealed:v1:'

const renamedKeys = { openrouterApiKey: 'llmApiKey', sonioxApiKey: 'sttApiKey' }
const droppedKeys = ['liveEngine', 'transcriptVerification', 'reconciliationLlmModel']

export function defaultSettings(savePath: string, models = DEFAULT_MODELS): Settings {
  return {
    defaultMicrophoneId: 'default',
    audioFormat: 'mp3',
    summaryLanguage: 'auto',
    translationTargetLanguage: '',
    notesLanguage: 'auto',
    defaultLlmModel: models.modelSummary,
    chatLlmModel: models.modelChat,
    homeChatModel: models.modelHome,
    customSummaryPrompt: '',
    transcriptionMode: 'single',
    transcriptionLanguage: '',
    primaryLanguages: [],
    defaultSavePath: savePath,
    autoSave: true,
    screenRecordingQuality: '1080p',
    theme: 'dark',
    transcriptFontSize: 14,
    shareIncludeAudio: false,
    shareIncludeVideo: false,
    obsidianVaultPath: '',
    obsidianAutoSync: true,
    obsidianMinSeconds: 180,
  }
}

/** "Tavrine" in the documents folder; a folder of the product's earlier name goes on being used. */
export function defaultSaveFolder(documents: string): string {
  const folder = join(documents, 'Tavrine')
  const earlier = join(documents, 'Pellwyn')
  return !existsSync(folder) && existsSync(earlier) ? earlier : folder
}

/** What a settings file of any older build becomes when it is opened. */
function migrateSettings(stored: Record<string, unknown>): Record<string, unknown> {
  const settings = { ...stored }
  if (settings.homeChatModel === DEFAULT_MODELS.modelSummary)
    settings.homeChatModel = DEFAULT_MODELS.modelChat
  for (const [before, now] of Object.entries(renamedKeys)) {
    if (settings[before] && !settings[now]) settings[now] = settings[before]
    delete settings[before]
  }
  for (const key of droppedKeys) delete settings[key]
  if (settings.primaryLanguagesMigrated !== true) {
    const { transcriptionMode = 'single', transcriptionLanguage } = settings
    settings.primaryLanguages = legacyPrimaryLanguages(transcriptionMode, transcriptionLanguage)
    settings.primaryLanguagesMigrated = true
  }
  return settings
}

/**
 * The user's choices, in one file that only the user can read. Reading is immediate; a write is in effect at
 * once and its promise tells whether it reached the disk. If it didn't, the old value is back.
 */
export class SettingsStore {
  readonly #options: SettingsOptions
  /** Cached by stored value, so a key that was replaced meanwhile is never returned. */
  readonly #openedKeys = new Map<SecretSlot, { stored: unknown; key: string | null }>()
  #onKeyChange: () => Promise<void> = async () => {}
  #values: Record<string, unknown>

  private constructor(options: SettingsOptions, values: Record<string, unknown>) {
    this.#options = options
    this.#values = values
  }

  static async open(
    userData: string,
    savePath: string,
    sealer: SecretSealer,
    buildKeys: Partial<Record<SecretSlot, string>> = {},
    models = DEFAULT_MODELS,
  ): Promise<SettingsStore> {
    const file = join(userData, 'pellwyn-settings.json')
    const stored = (await readJsonFile(file, isRecord)) ?? {}
    const values = migrateSettings(stored)
    const defaults = { ...defaultSettings(savePath, models) }
    const store = new SettingsStore({ file, defaults, sealer, buildKeys }, values)
    if (JSON.stringify(stored) !== JSON.stringify(values)) await store.#save()
    return store
  }

  get<Key extends keyof Settings>(key: Key): Settings[Key] {
    return this.read(key) as Settings[Key]
  }

  /** Any key, also one that this build doesn't know. */
  read(key: string): unknown {
    if (Object.hasOwn(this.#values, key)) return this.#values[key]
    return ownValue(this.#options.defaults, key)
  }

  async set<Key extends keyof Settings>(key: Key, value: Settings[Key]): Promise<void> {
    await this.write(key, value)
  }

  async write(key: string, value: unknown): Promise<void> {
    if (isSlot(key)) return this.setApiKey(key, typeof value === 'string' ? value : '')
    await this.#change(key, value)
  }

  /** Everything but the user's service keys. */
  getAll(): Settings {
    const all = { ...this.#options.defaults, ...this.#values }
    for (const slot of SECRET_SLOTS) delete all[slot]
    return all as unknown as Settings
  }

  async setApiKey(slot: SecretSlot, value: string): Promise<void> {
    const sealed = value && (await this.#options.sealer.isAvailable())
    await this.#change(
      slot,
      sealed ? SEALED_KEY_PREFIX + (await this.#options.sealer.seal(value)) : value || undefined,
    )
    // the backup is the file as it was before, with the earlier key
    await rm(`${this.#options.file}.bak`, { force: true })
    await this.#onKeyChange()
  }

  /** A new key is saved once this has resolved, so that it counts everywhere from then on. */
  onApiKeyChange(listener: () => Promise<void>): void {
    this.#onKeyChange = listener
  }

  async getApiKey(slot: SecretSlot): Promise<string | null> {
    if (this.#options.buildKeys[slot]) return this.#options.buildKeys[slot]
    const stored = this.#values[slot]
    const known = this.#openedKeys.get(slot)
    if (known && known.stored === stored) return known.key
    const key = await this.#openKey(stored)
    this.#openedKeys.set(slot, { stored, key })
    return key
  }

  hasApiKey(slot: SecretSlot): boolean {
    return Boolean(this.#options.buildKeys[slot] || this.#values[slot])
  }

  async #openKey(stored: unknown): Promise<string | null> {
    if (typeof stored !== 'string' || !stored || stored.startsWith(ENCRYPTED_KEY_PREFIX)) return null
    if (!stored.startsWith(SEALED_KEY_PREFIX)) return stored
    try {
      return await this.#options.sealer.open(stored.slice(SEALED_KEY_PREFIX.length))
    } catch {
      console.warn('[Settings] a service key was sealed on another system and has to be entered again')
      return null
    }
  }

  async #change(key: string, value: unknown): Promise<void> {
    const before = ownValue(this.#values, key)
    this.#values = withValue(this.#values, key, value)
    try {
      await this.#save()
    } catch (error) {
      if (ownValue(this.#values, key) === value) this.#values = withValue(this.#values, key, before)
      throw error
    }
  }

  async #save(): Promise<void> {
    await changeJsonFile(this.#options.file, isRecord, () => this.#values, { backup: true })
  }
}

function withValue(values: Record<string, unknown>, key: string, value: unknown): Record<string, unknown> {
  const { [key]: _before, ...others } = values
  return value === undefined ? others : { ...values, [key]: value }
}

export function isSlot(key: unknown): key is SecretSlot {
  return (SECRET_SLOTS as readonly unknown[]).includes(key)
}
