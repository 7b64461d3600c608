import type { Utterance } from '../../common/meeting.ts'
import type { AudioBatch } from '../../common/pcm.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { Push } from '../basics/push.ts'
import { CodedError } from '../basics/requests.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { mainText } from '../texts/main-text.ts'
import { fixChineseKana } from './kana-language.ts'
import { RealtimeSttClient, type RealtimeSttOptions } from './realtime-client.ts'

export interface LiveTranscriptionOptions extends Omit<RealtimeSttOptions, 'inPerson' | 'refusals'> {
  /** Where the user's own key goes; `url` takes the backend's keys. */
  ownKeyUrl: string
  settings: Pick<SettingsStore, 'getApiKey'>
  backend: Pick<BackendApi, 'proxyAvailable' | 'fetchSttToken'>
}

/**
 * The live transcript of the running meeting: takes the page's sound and pushes lines and notices to it. Every
 * engine gets the audio in `sendAudio`; every line, whoever wrote it, passes `#deliver`.
 */
export class LiveTranscription {
  readonly #options: LiveTranscriptionOptions
  #client: RealtimeSttClient | null = null
  #inPerson = false
  /** A service that refused until the last meeting's end gets less patience at the start of the next. */
  #refusals = 0

  constructor(options: LiveTranscriptionOptions) {
    this.#options = options
  }

  get isConnected(): boolean {
    return this.#client?.isConnected ?? false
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
    const { settings, backend, ...options } = this.#options
    const client = new RealtimeSttClient({
      ...options,
      inPerson: () => this.#inPerson,
      refusals: this.#refusals,
    })
    this.#client = client
    this.#passOnEvents(client, push)
    push('stt:speakerEngine', { state: 'off' })

    const ownKey = await settings.getApiKey('sttApiKey')
    if (!ownKey && !backend.proxyAvailable()) throw new Error(mainText('errors.signInForTranscription'))
    if (ownKey) await client.connect(ownKey, { url: this.#options.ownKeyUrl })
    else await client.connect(await this.#fetchKey(), { renewKey: () => backend.fetchSttToken() })
    console.log(`[Live] engine = cloud STT (${ownKey ? 'local key' : 'proxy temp key'})`)
  }

  /** The last words come as lines before this resolves; returns how many seconds after them have no text. */
  async stop(): Promise<number> {
    const client = this.#client
    const missingSec = (await client?.close()) ?? 0
    if (client === this.#client) this.#forget()
    return missingSec
  }

  /** For a lost page and for quitting: drops the connection without waiting for anybody. */
  abandon(): void {
    this.#client?.abandon()
    this.#forget()
  }

  /** The computer slept. */
  resumeLiveTranscription(): void {
    this.#client?.handlePowerResume()
  }

  sendAudio(batch: AudioBatch): void {
    this.#client?.sendAudio(batch)
  }

  #forget(): void {
    this.#refusals = this.#client?.refusals ?? this.#refusals
    this.#client = null
  }

  async #fetchKey(): Promise<string> {
    try {
      return await this.#options.backend.fetchSttToken()
    } catch (error) {
      // "fetch failed" helps nobody: the page has better words for a lost network
      throw error instanceof TypeError ? new CodedError('unreachable') : error
    }
  }

  #passOnEvents(client: RealtimeSttClient, push: Push): void {
    client.on('transcript', line => this.#deliver(line, push))
    client.on('connected', () => push('stt:status', { connected: true }))
    client.on('disconnected', close => push('stt:status', { connected: false, ...close }))
    client.on('audio_dropped', () => push('stt:audio_dropped'))
    client.on('error', ({ message }) => push('stt:error', { message }))
    client.on('fatal', close => push('stt:fatal', close))
    client.on('resumed', () => push('stt:resumed'))
  }

  #deliver(line: Utterance, push: Push): void {
    push('stt:transcript', { type: 'transcript', utterance: fixChineseKana(line) })
  }
}
