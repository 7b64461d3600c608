import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { legacyPrimaryLanguages } from '../../common/languages.ts'
import { DEFAULT_MODELS } from '../../common/providers.ts'
import { SECRET_SLOTS, type SecretSlot, type Settings } from '../../common/settings.ts'
import { fieldsOf, isRecord, ownValue } from '../../common/values.ts'
import { changeJsonFile, readJsonFile } from '../basics/atomic-file.ts'
import { inBackground } from '../basics/in-background.ts'
import { readPrivateJson } from '../basics/private-file.ts'

/** Seals the user's service keys where the system has a key ring. */
interface SecretSealer {
  isAvailable: () => Promise<boolean>
  seal: (text: string) => Promise<string>
  open: (sealed: string) => Promise<string>
}

interface SettingsOptions {
  userData: string
  defaults: Record<string, unknown>
  sealer: SecretSealer
  buildKeys: Partial<Record<SecretSlot, string>>
}

/** Written by builds whose keys can't be opened any more: such a value counts as no key. */
const ENCRYPTED_KEY_PREFIX = 'encrypted:'
const SEALED_KEY_PREFIX = 'sealed:v1:'

/** A folder belongs to the account that chose it: on a shared computer, another one's meetings must not go there. */
const ACCOUNT_KEYS = ['defaultSavePath', 'obsidianVaultPath', 'obsidianLastSync']
/** Among the computer's settings: the accounts that shared the folders of an older build. */
const SHARED_BY = 'foldersSharedBy'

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

const settingsFile = (userData: string) => join(userData, 'pellwyn-settings.json')
const accountFile = (userData: string, userId: string | null) =>
  join(userData, `account-settings-${userId ?? 'anonymous'}.json`)

/** Older builds had one choice for everybody. A single account takes it over, else the next of them to sign in. */
async function handOver(userData: string, settings: Record<string, unknown>): Promise<void> {
  const shared = Object.entries(settings).filter(([key]) => ACCOUNT_KEYS.includes(key))
  if (!shared.length) return
  const names = await readdir(userData)
  const accounts = names.flatMap(name => /^memory-([\w-]+)\.sqlite$/.exec(name)?.[1] ?? [])
  const [only, another] = accounts
  if (!only) return
  if (another) {
    settings[SHARED_BY] ??= accounts
    // one of them may have chosen a folder again meanwhile
    const chosen = accounts.map(id => fieldsOf(readPrivateJson(accountFile(userData, id))))
    for (const [key, folder] of shared) if (chosen.some(own => own[key] === folder)) delete settings[key]
    return
  }
  const own = Object.fromEntries(shared)
  await changeJsonFile(accountFile(userData, only), isRecord, stored => ({ ...own, ...stored }))
  for (const [key] of shared) delete settings[key]
}

/**
 * The user's choices, in files that only the user can read: one for the computer, and one for each account. Reading is
 * immediate; a write is in effect at once and its promise tells whether it reached the disk. If it didn't, the old
 * value is back.
 */
export class SettingsStore {
  readonly #options: SettingsOptions
  /** Cached by stored value, so a key that was replaced meanwhile is never returned. */
  readonly #openedKeys = new Map<SecretSlot, { stored: unknown; key: string | null }>()
  #onKeyChange: () => Promise<void> = async () => {}
  readonly #file: string
  /** What each file holds. */
  readonly #values = new Map<string, Record<string, unknown>>()
  #userId: string | null = null

  private constructor(options: SettingsOptions, values: Record<string, unknown>) {
    this.#options = options
    this.#file = settingsFile(options.userData)
    this.#values.set(this.#file, values)
  }

  static async open(
    userData: string,
    savePath: string,
    sealer: SecretSealer,
    buildKeys: Partial<Record<SecretSlot, string>> = {},
    models = DEFAULT_MODELS,
  ): Promise<SettingsStore> {
    const stored = (await readJsonFile(settingsFile(userData), isRecord)) ?? {}
    const values = migrateSettings(stored)
    await handOver(userData, values)
    const defaults = { ...defaultSettings(savePath, models) }
    const store = new SettingsStore({ userData, defaults, sealer, buildKeys }, values)
    if (JSON.stringify(stored) !== JSON.stringify(values)) await store.#save(store.#file)
    return store
  }

  followAccount(userId: string | null): void {
    this.#userId = userId
    const shared = this.#valuesIn(this.#file)
    const accounts = shared[SHARED_BY]
    if (!userId || (Array.isArray(accounts) && !accounts.includes(userId))) return
    if (ACCOUNT_KEYS.some(key => Object.hasOwn(shared, key)))
      inBackground('settings', 'the folders of an older build were not taken over', () =>
        this.#takeOver(shared, accountFile(this.#options.userData, userId)),
      )
  }

  /** In effect at once: the services that follow the account next ask for its folders. */
  async #takeOver(shared: Record<string, unknown>, own: string): Promise<void> {
    const entries = Object.entries(shared)
    const isOwn = ([key]: [string, unknown]) => ACCOUNT_KEYS.includes(key)
    this.#values.set(own, { ...Object.fromEntries(entries.filter(isOwn)), ...this.#valuesIn(own) })
    const others = entries.filter(entry => !isOwn(entry) && entry[0] !== SHARED_BY)
    this.#values.set(this.#file, Object.fromEntries(others))
    await this.#save(own)
    await this.#save(this.#file)
  }

  /** `userId` is for what an account began that has signed out since. */
  get<Key extends keyof Settings>(key: Key, userId = this.#userId): Settings[Key] {
    return this.read(key, userId) as Settings[Key]
  }

  /** Any key, also one that this build doesn't know. */
  read(key: string, userId = this.#userId): unknown {
    const values = this.#valuesIn(this.#fileOf(key, userId))
    return Object.hasOwn(values, key) ? values[key] : ownValue(this.#options.defaults, key)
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
    const all = { ...this.#options.defaults, ...this.#valuesIn(this.#file) }
    for (const key of ACCOUNT_KEYS) all[key] = this.read(key)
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
    await rm(`${this.#file}.bak`, { force: true })
    await this.#onKeyChange()
  }

  /** A new key is saved once this has resolved, so that it counts everywhere from then on. */
  onApiKeyChange(listener: () => Promise<void>): void {
    this.#onKeyChange = listener
  }

  async getApiKey(slot: SecretSlot): Promise<string | null> {
    if (this.#options.buildKeys[slot]) return this.#options.buildKeys[slot]
    const stored = this.#valuesIn(this.#file)[slot]
    const known = this.#openedKeys.get(slot)
    if (known && known.stored === stored) return known.key
    const key = await this.#openKey(stored)
    this.#openedKeys.set(slot, { stored, key })
    return key
  }

  hasApiKey(slot: SecretSlot): boolean {
    return Boolean(this.#options.buildKeys[slot] || this.#valuesIn(this.#file)[slot])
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

  #fileOf(key: string, userId = this.#userId): string {
    return ACCOUNT_KEYS.includes(key) ? accountFile(this.#options.userData, userId) : this.#file
  }

  #valuesIn(file: string): Record<string, unknown> {
    const values = this.#values.get(file) ?? fieldsOf(readPrivateJson(file))
    this.#values.set(file, values)
    return values
  }

  async #change(key: string, value: unknown): Promise<void> {
    const file = this.#fileOf(key)
    const before = ownValue(this.#valuesIn(file), key)
    const put = (value: unknown) => this.#values.set(file, withValue(this.#valuesIn(file), key, value))
    put(value)
    try {
      await this.#save(file)
    } catch (error) {
      if (ownValue(this.#valuesIn(file), key) === value) put(before)
      throw error
    }
  }

  async #save(file: string): Promise<void> {
    await changeJsonFile(file, isRecord, () => this.#valuesIn(file), { backup: true })
  }
}

function withValue(values: Record<string, unknown>, key: string, value: unknown): Record<string, unknown> {
  const { [key]: _before, ...others } = values
  return value === undefined ? others : { ...values, [key]: value }
}

export function isSlot(key: unknown): key is SecretSlot {
  return (SECRET_SLOTS as readonly unknown[]).includes(key)
}
