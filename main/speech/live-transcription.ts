import { baseLanguage } from '../../common/languages.ts'
import type { Utterance } from '../../common/meeting.ts'
import type { AudioBatch } from '../../common/sound/pcm.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { LlmClient } from '../ai/llm-client.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import { CodedError } from '../basics/requests.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { mainText } from '../texts/main-text.ts'
import { BackupSttEngine } from './backup/backup-engine.ts'
import { handOverWhilePaused } from './backup/hand-over.ts'
import { fixChineseKana } from './kana-language.ts'
import { RealtimeSttClient, type RealtimeSttOptions } from './realtime-client.ts'
import type { LabelSession, SpeakerLabeler } from './speaker-labeler.ts'
import { defaultTranslationTarget, LiveLineTranslator } from './translation/line-translator.ts'

export interface LiveTranscriptionOptions extends Omit<RealtimeSttOptions, 'inPerson' | 'refusals'> {
  /** Where the user's own key goes; `url` takes the backend's keys. */
  ownKeyUrl: string
  settings: Pick<SettingsStore, 'getApiKey' | 'get' | 'set'>
  backend: Pick<BackendApi, 'proxyAvailable' | 'fetchSttToken' | 'fetchSttBackupAuth'>
  backupModel: string
  llm: Pick<LlmClient, 'complete'>
  speakerLabeler: SpeakerLabeler
}

/** What works on one meeting and ends with it. */
interface Engines {
  client: RealtimeSttClient
  backup: BackupSttEngine
  labels: LabelSession
  translator: LiveLineTranslator
}

/**
 * The live transcript of the running meeting: takes the page's sound and pushes lines and notices to it. Every
 * engine gets the audio in `sendAudio`; every line, whoever wrote it, passes `#deliver`.
 */
export class LiveTranscription {
  readonly #options: LiveTranscriptionOptions
  #engines: Engines | null = null
  #translationTarget = ''
  #inPerson = false
  /** A service that refused until the last meeting's end gets less patience at the start of the next. */
  #refusals = 0

  constructor(options: LiveTranscriptionOptions) {
    this.#options = options
  }

  get isConnected(): boolean {
    return this.#engines?.client.isConnected ?? false
  }

  get translationTarget(): string {
    return this.#translationTarget
  }

  /** Returns the target now in force, which is also remembered for the next meeting. */
  async setTranslationTarget(code: unknown): Promise<string> {
    const target = baseLanguage(code) || this.#translationTarget
    if (!target) return ''
    this.#translationTarget = target
    this.#engines?.translator.setTarget(target)
    await this.#options.settings.set('translationTargetLanguage', target)
    return target
  }

  async isAvailable(): Promise<boolean> {
    const { settings, backend } = this.#options
    return backend.proxyAvailable() || Boolean(await settings.getApiKey('sttApiKey'))
  }

  /** Takes effect with the next connection. */
  setInPerson(inPerson: boolean): void {
    this.#inPerson = inPerson
    console.log('[STT-RT] in-person mode:', inPerson)
  }

  /** Waits for a meeting that is still ending. Also after a failure it goes on trying until `stop`. */
  async start(push: Push): Promise<void> {
    await this.stop()
    // another start may have waited here too; the last one counts
    this.abandon()
    const { settings, backend, backupModel, llm, speakerLabeler, ...options } = this.#options
    const client = new RealtimeSttClient({
      ...options,
      inPerson: () => this.#inPerson,
      refusals: this.#refusals,
    })
    const backup = new BackupSttEngine({
      model: backupModel,
      resolveAuth: () => backend.fetchSttBackupAuth(),
      languageHints: () => options.languageHints() ?? [],
    })
    const target = defaultTranslationTarget(
      settings.get('translationTargetLanguage'),
      settings.get('uiLanguage'),
    )
    const translator = new LiveLineTranslator(
      llm,
      target,
      update => push('stt:translation', update),
      code => push('stt:translationFailed', { code }),
    )
    const labels = speakerLabeler.start({
      line: line => this.#deliver(line, translator, push),
      state: state => push('stt:speakerEngine', { state }),
    })
    const engines = { client, backup, labels, translator }
    this.#engines = engines
    this.#translationTarget = target
    this.#passOnEvents(engines, push)
    push('stt:translationTarget', { target })

    const ownKey = await settings.getApiKey('sttApiKey')
    if (!ownKey && !backend.proxyAvailable()) throw new Error(mainText('errors.signInForTranscription'))
    // the backup's credentials come from the backend, which a user with a key of their own chose not to use
    if (!ownKey) handOverWhilePaused(client, backup, () => this.#inPerson)
    let lastOwnKey = ownKey
    // a key may be entered or corrected while the meeting runs
    const renewAccess = async () => {
      lastOwnKey = (await settings.getApiKey('sttApiKey')) ?? lastOwnKey
      return lastOwnKey
        ? { key: lastOwnKey, url: this.#options.ownKeyUrl }
        : { key: await backend.fetchSttToken(), url: this.#options.url }
    }
    if (ownKey) await client.connect(ownKey, { url: this.#options.ownKeyUrl, renewAccess })
    else await client.connect(await this.#fetchKey(), { renewAccess })
    console.log(`[Live] engine = cloud STT (${ownKey ? 'local key' : 'proxy temp key'})`)
  }

  /** The last words come as lines before this resolves; returns how many seconds after them have no text. */
  async stop(): Promise<number> {
    const engines = this.#engines
    if (!engines) return 0
    const [missingSec] = await Promise.all([engines.client.close(), engines.backup.stop()])
    await engines.labels.stop()
    await engines.translator.drain()
    if (engines === this.#engines) this.#forget()
    return missingSec
  }

  /** For a lost page and for quitting: drops the connection without waiting for anybody. */
  abandon(): void {
    this.#engines?.client.abandon()
    this.#engines?.backup.abandon()
    this.#engines?.labels.abandon()
    this.#forget()
  }

  prewarmSpeakers(reason: string): void {
    inBackground('speakers', 'prewarm failed', () => this.#options.speakerLabeler.prewarm(reason))
  }

  /** The computer slept. */
  resumeLiveTranscription(): void {
    this.#engines?.client.handlePowerResume()
  }

  sendAudio(batch: AudioBatch): void {
    if (!this.#engines) return
    const { client, backup } = this.#engines
    client.sendAudio(batch)
    backup.feed(batch)
    this.#options.speakerLabeler.feed(batch)
    if (backup.isStreaming) client.markHeardElsewhere()
  }

  #forget(): void {
    this.#refusals = this.#engines?.client.refusals ?? this.#refusals
    this.#engines?.translator.end()
    this.#engines = null
  }

  async #fetchKey(): Promise<string> {
    try {
      return await this.#options.backend.fetchSttToken()
    } catch (error) {
      // "fetch failed" helps nobody: the page has better words for a lost network
      throw error instanceof TypeError ? new CodedError('unreachable') : error
    }
  }

  #passOnEvents({ client, backup, labels }: Engines, push: Push): void {
    client.on('transcript', line => labels.push(line))
    backup.on('transcript', line => labels.push(line))
    backup.on('live', () => push('stt:resumed'))
    client.on('connected', () => push('stt:status', { connected: true }))
    client.on('disconnected', close => push('stt:status', { connected: false, ...close }))
    client.on('audio_dropped', () => push('stt:audio_dropped'))
    client.on('error', ({ message }) => push('stt:error', { message }))
    client.on('fatal', close => push('stt:fatal', close))
    client.on('resumed', () => {
      if (!backup.isLive) push('stt:resumed')
    })
  }

  #deliver(line: Utterance, translator: LiveLineTranslator, push: Push): void {
    const utterance = fixChineseKana(line)
    push('stt:transcript', { type: 'transcript', utterance })
    translator.push(utterance)
  }
}
