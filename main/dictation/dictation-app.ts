/*
 * Wires the helper process, pill window, controller, key pool, tray and current account together,
 * and routes events between them. Helper events either update the permission state here or go on
 * to the controller, which calls back through the ports given in the constructor. Settings changes
 * end in #applyEnabled, which starts or stops the helper and the pill to match. Opening an account
 * replaces the previous one, and broadcastState sends the main window a fresh status after such
 * changes.
 */
import { join } from 'node:path'
import { HOUR_MS } from '../../common/clock.ts'
import type { DictationHelperEvent, HelperPermissions } from '../../common/dictation/helper-protocol.ts'
import type { DictationHistoryEntry } from '../../common/dictation/history.ts'
import type { DictationSettings } from '../../common/dictation/settings.ts'
import type { DictationStatus } from '../../common/dictation/status.ts'
import { writeClipboardText } from '../../platform/clipboard.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { logError } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import { openSpeechSocket } from '../speech/speech-socket.ts'
import { onLanguageChange } from '../texts/main-text.ts'
import { DictationApi } from './backend/dictation-api.ts'
import { SttKeyPool } from './backend/key-pool.ts'
import { DictationController } from './controller/controller.ts'
import { DictationAccount } from './dictation-account.ts'
import { currentKeyLayout, type DictationSettingsStore } from './dictation-settings-store.ts'
import { statusAtRest } from './dictation-status.ts'
import type { DictationDeps } from './dictation-subsystem.ts'
import { DictationTray } from './dictation-tray.ts'
import { helperCommand, spawnHelper } from './helper/helper-program.ts'
import { HelperSupervisor } from './helper/supervisor.ts'
import { encodeDictationClip } from './history/clip-encoder.ts'
import { type HistoryCipher, loadHistoryCipher } from './history/history-cipher.ts'
import { AutoLearner } from './lexicon/auto-learner.ts'
import { linkMemory } from './memory-link.ts'
import { PillWindow } from './pill-window.ts'
import { transcribeAgain } from './retry/transcribe-again.ts'

const PURGE_EVERY_MS = HOUR_MS
const MODEL_POLL_MS = 600_000

/** Owns dictation's pieces and keeps them in step with the settings and the account. */
export class DictationApp {
  readonly api: DictationApi
  readonly helper: HelperSupervisor
  readonly controller: DictationController
  readonly pillWindow: PillWindow
  readonly learner = new AutoLearner()
  account: DictationAccount | null = null
  /** The set-up, or recording a key, needs the helper although dictation is off. */
  onboardingHold = false
  readonly #deps: DictationDeps
  readonly #store: DictationSettingsStore
  readonly #tray: DictationTray
  /**
   * Field initialisers run before the constructor body, when api isn't set yet. The arrow reads it
   * only when a key is minted.
   */
  readonly #keys = new SttKeyPool(() => this.api.mintKey())
  /**
   * Undefined until an account first asks for it. After that it holds the one shared promise,
   * which resolves to null if loading failed.
   */
  #cipher: Promise<HistoryCipher | null> | undefined
  #permissions: HelperPermissions | null = null
  #unboundModifier: number | null = null

  /**
   * The pieces refer to each other in a circle, so they reach one another through arrows that look
   * up the field when called. Passing this.controller directly to the pill window or the helper
   * would hand over undefined, because the controller is created last.
   */
  constructor(deps: DictationDeps, store: DictationSettingsStore) {
    this.#deps = deps
    this.#store = store
    this.#tray = new DictationTray(deps.resources, {
      isEnabled: () => this.settings().enabled,
      setEnabled: enabled => this.saveSettings({ enabled }),
      showMainWindow: deps.showMainWindow,
      openHistory: () => deps.showMainWindow().then(() => deps.sendToMainWindow('dictation:openHistory')),
      quit: () => deps.desktop.requestQuit(),
    })
    this.api = new DictationApi(deps)
    this.pillWindow = new PillWindow(deps.desktop, () => this.controller.finish())
    this.helper = new HelperSupervisor({
      spawn: () => spawnHelper(deps.resources),
      onEvent: event => this.#onHelperEvent(event),
      onStatus: status => {
        // The controller hears of the new status before the main window does.
        this.controller.onHelperStatus(status)
        this.broadcastState()
      },
    })
    this.controller = new DictationController({
      keyLayout: currentKeyLayout(),
      settings: this.settings,
      // Read afresh on each call, since signing in or out replaces the account while the
      // controller stays.
      account: () => this.account,
      isMeetingRecording: deps.isMeetingRecording,
      sendToHelper: command => this.helper.send(command),
      capture: {
        start: () => this.pillWindow.startCapture(this.settings().micDeviceId),
        stop: warmMs => this.pillWindow.stopCapture(warmMs),
      },
      api: this.api,
      // The model last reported by the server wins; the stored one serves until a status request
      // has brought one.
      remoteSttModel: () => this.api.remoteSttModel ?? store.sttModel,
      keys: this.#keys,
      openSocket: key => openSpeechSocket(deps.sttLiveWs(), key),
      encodeClip: encodeDictationClip,
      writeClipboard: writeClipboardText,
      onFinished: deps.onFinished,
      onPill: view => this.pillWindow.show(view),
      onSound: kind => this.settings().sounds && this.pillWindow.playSound(kind),
      onObserved: edit =>
        inBackground('dictation', 'a correction could not be learned', () => this.#learn(edit)),
      onPauseRecording: () => deps.sendToMainWindow('dictation:pauseToggle'),
    })
  }

  /**
   * An arrow property, so it can be handed over as a plain function and still reads the store's
   * current settings on each call.
   */
  readonly settings = (): DictationSettings => this.#store.settings

  start(): void {
    const { account, memory } = this.#deps
    // an account folder that can't be opened must not take the settings with it
    inBackground('dictation', 'the account could not be opened', () => this.openAccount(account()))
    memory.onOpen(() => this.account?.joinMemory())
    memory.onRemoteApplied(kinds => this.account?.onRemoteApplied(kinds))
    // Covers a memory that was already open before start ran. joinMemory waits for the history
    // itself, so it may be called this early.
    if (memory.get()) inBackground('dictation', 'joining the memory failed', () => this.account?.joinMemory())
    this.#applyEnabled()
    onLanguageChange(() => this.#renewPill())
    // unref keeps the timers from holding the process open. Both look up the account when they
    // fire, so they survive a change of user.
    setInterval(() => this.account?.purgeHistory(), PURGE_EVERY_MS).unref()
    setInterval(() => this.#askModel(), MODEL_POLL_MS).unref()
  }

  resume(): void {
    this.controller.closeWarmMicrophone()
    this.#askModel()
    this.account?.purgeHistory()
  }

  async quit(): Promise<void> {
    // The interrupt comes first, while the helper is still there to receive commands. Only the
    // usage flush is awaited.
    this.controller.interrupt()
    this.helper.stop()
    this.#tray.destroy()
    await this.account?.usage.flush()
  }

  /**
   * Without an account or an open history the counts are 0, so the window gets a complete status
   * before sign-in as well.
   */
  state(): DictationStatus {
    return {
      ...statusAtRest(this.settings(), this.#deps.resources),
      permissions: this.#permissions,
      helper: this.helper.status,
      historyCount: this.account?.history?.count() ?? 0,
      queued: this.account?.queue.queued ?? 0,
      unboundModifier: this.#unboundModifier,
    }
  }

  readonly broadcastState = (): void => this.#deps.sendToMainWindow('dictation:state', this.state())

  openAccount({ userId, signal }: AccountScope): void {
    // The signal identifies the account scope, not the user id: the same user with a new signal
    // gets a new account, while a repeated call with the same one changes nothing.
    if (this.account?.signal === signal) return
    // Cleared before the new account is built, because its constructor creates a folder and can
    // throw. A failure then leaves no account instead of the previous user's. The microphone and
    // the minted keys are let go for the same change.
    this.account = null
    this.controller.closeWarmMicrophone()
    this.#keys.clear()
    if (userId) {
      this.account = new DictationAccount(userId, signal, {
        folder: join(this.#deps.userData, 'dictation'),
        memory: linkMemory(this.#deps.memory, this.#deps.vault, this.#deps.onNoteCreated),
        api: this.api,
        settings: this.settings,
        encodeClip: encodeDictationClip,
        historyCipher: () => this.#historyCipher(),
        sendUsage: items => this.api.usage(items),
        // A queue can finish work while dictation is off; its notices are then not shown on the
        // pill.
        notice: kind => this.settings().enabled && this.controller.pill.notice(kind),
        onQueueChanged: this.broadcastState,
        onHistoryChanged: () => {
          this.#deps.sendToMainWindow('dictation:history:changed')
          this.broadcastState()
        },
      })
      if (this.settings().enabled) this.#keys.warm()
      this.#askModel()
    }
    this.broadcastState()
  }

  /**
   * Drops the pooled keys, and fetches new ones ahead of use only when someone is signed in and
   * dictation is on.
   */
  renewKeys(): void {
    this.#keys.clear()
    if (this.account && this.settings().enabled) this.#keys.warm()
  }

  async saveSettings(changes: Partial<DictationSettings>): Promise<DictationSettings> {
    // Read before the change, so that the comparisons below can limit the side effects to settings
    // that really differ.
    const before = this.settings()
    await this.#store.change(changes)
    const settings = this.settings()
    // Both settings feed one login item: with launchAtLogin true but enabled false, the item is
    // switched off, and enabling dictation later switches it on again.
    if (settings.enabled !== before.enabled || settings.launchAtLogin !== before.launchAtLogin) {
      inBackground('dictation', 'login item failed', () =>
        this.#deps.setLoginItem(settings.enabled && settings.launchAtLogin),
      )
    }
    // Runs on each save, even of an unrelated setting, so helper.start and pillWindow.prepare are
    // called again while already in use and must tolerate that.
    this.#applyEnabled()
    // A warm microphone was opened with the old device and the old warm time, so it is closed and
    // the next capture uses the new values.
    if (settings.micDeviceId !== before.micDeviceId || settings.warmSeconds !== before.warmSeconds)
      this.controller.closeWarmMicrophone()
    this.controller.configureHelper()
    if (settings.historyRetentionDays !== before.historyRetentionDays) this.account?.purgeHistory()
    this.broadcastState()
    return settings
  }

  async transcribeAgain(id: string): Promise<DictationHistoryEntry | null> {
    return this.account && transcribeAgain(this, this.account, id)
  }

  #applyEnabled(): void {
    // without a helper, a pill that says "Reconnecting" for ever would help nobody
    if (this.settings().enabled && this.#hasHelper()) {
      this.helper.start()
      this.pillWindow.prepare()
      if (this.account) this.#keys.warm()
    } else {
      // A running dictation is cancelled before the helper and the pill go away beneath it.
      this.controller.cancel()
      this.controller.closeWarmMicrophone()
      this.controller.pill.dismiss()
      // During the set-up, or while a key is recorded, the helper must outlive a save made with
      // dictation off.
      if (!this.onboardingHold) this.helper.stop()
      void this.pillWindow.close()
    }
    this.#tray.update()
  }

  /** The pill's page reads the language once, when it loads. */
  #renewPill(): void {
    // A dictation in progress keeps its window; closing it would also take away the page that
    // captures the audio.
    if (this.controller.running) return
    void this.pillWindow.close()
    this.#applyEnabled()
  }

  /** A failure leaves the stored model in force. */
  #askModel(): void {
    if (!this.account) return
    this.api
      .status()
      .then(() => this.#store.rememberModel(this.api.remoteSttModel))
      .catch(() => {})
  }

  #hasHelper(): boolean {
    return helperCommand(this.#deps.resources) !== null
  }

  #historyCipher(): Promise<HistoryCipher | null> {
    const { userData, secureStorage } = this.#deps
    // Storing the promise rather than its result lets accounts opened in quick succession share
    // one load. The catch sits inside the cached promise, so a failure is remembered as null and
    // callers never see a rejection.
    this.#cipher ??= loadHistoryCipher(join(userData, 'dictation', 'history.key'), secureStorage).catch(
      error => {
        logError('dictation', 'history key unavailable', error)
        return null
      },
    )
    return this.#cipher
  }

  /**
   * A recorded key is passed straight to the window and changes no state here. Permissions and the
   * unbound modifier are stored and then broadcast; the remaining events belong to the controller.
   */
  #onHelperEvent(event: DictationHelperEvent): void {
    if (event.evt === 'recorded') return this.#deps.sendToMainWindow('dictation:recorded', event.key)
    if (event.evt === 'permissions') {
      // Removes the event's tag so that only the permission fields end up in the status.
      const { evt: _, ...permissions } = event
      this.#permissions = permissions
    } else if (event.evt === 'unboundModifier') this.#unboundModifier = event.keyCode
    else return this.controller.onHelperEvent(event)
    this.broadcastState()
  }

  async #learn({ inserted, edited }: { inserted: string; edited: string }): Promise<void> {
    const learned = this.account && (await this.learner.observe(this.account.lexicon, inserted, edited))
    // The undoId travels with the notice and returns through the pill's undo request, which uses
    // it to take the learned word back.
    if (learned) this.controller.pill.notice('learned', { undoId: learned.undoId, detail: learned.to })
  }
}
