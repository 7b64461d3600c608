import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Desktop } from '../../platform/desktop.ts'
import { openOutside } from '../../platform/outside.ts'
import type { AppWindow } from '../../platform/window.ts'
import { logError } from '../basics/error-log.ts'
import type { Push } from '../basics/push.ts'
import { mainText } from '../texts/main-text.ts'
import { MAIN_WINDOW } from './open-desktop.ts'

const CAMERA_BUBBLE_SIZE = 200
const CAMERA_BUBBLE_MARGIN = 24
const FLOATING_BAR = { width: 240, height: 48, top: 8 }
const PAGE_LISTENS_MS = 300
const RECOVERY_DELAY_MS = 1500
/** A page that keeps dying at once would otherwise be loaded for ever. */
const MAX_QUICK_CRASHES = 3
const QUICK_CRASH_MS = 60_000

/** What a lost page leaves running in the main process; each piece is stopped before anything is recovered. */
interface CrashRecovery {
  activeRecordingId: () => string | null
  clearActiveRecordingId: () => void
  /** Live transcription, system audio, relay: whatever only the page could have ended. */
  stopCaptures: () => unknown
  recoverOrphanedPartials: () => Promise<unknown>
}

/** The three windows of the frame: the main one, the floating recording bar and the camera bubble. */
export class Windows {
  readonly #desktop: Desktop
  readonly #pageArguments: string[]
  readonly #recovery: CrashRecovery
  #main: AppWindow | null = null
  #floating: AppWindow | null = null
  #camera: AppWindow | null = null
  #cameraWanted = false
  #crashes: number[] = []
  /** A recording ended with its page, and nobody was told yet. */
  #isEndUntold = false

  constructor(desktop: Desktop, pageArguments: string[], recovery: CrashRecovery) {
    this.#desktop = desktop
    this.#pageArguments = pageArguments
    this.#recovery = recovery
  }

  get mainWindow(): AppWindow | null {
    return this.#main
  }

  /** Pushes an event to the main window's page; dropped while there is none. */
  sendToMainWindow: Push = (channel: string, payload?: unknown) => {
    this.#main?.send(channel, payload)
  }

  /** Brings the application forward, whatever state its window is in. */
  async showMainWindow(): Promise<void> {
    this.#main ??= this.#createMainWindow()
    await this.#main.show()
  }

  /** For an event that the page must hear, also when its window has to open first. */
  async showLoadedMainWindow(): Promise<void> {
    const wasOpen = this.#main?.isOpen
    await this.showMainWindow()
    if (!wasOpen && this.#main) await once(this.#main, 'loaded')
    await sleep(PAGE_LISTENS_MS)
  }

  async hideMainWindow(): Promise<void> {
    await this.#main?.hide()
  }

  #createMainWindow(): AppWindow {
    const window = this.#desktop.createWindow({ ...MAIN_WINDOW, pageArguments: this.#pageArguments })
    let loaded = false
    // the page asked to reload itself; a load that we ordered after a crash was dealt with already
    let reloading = false
    let telling: NodeJS.Timeout | undefined
    window.on('console', ({ level, text }) => {
      const tag = { error: '[Renderer ERROR]', warning: '[Renderer WARN]', info: '[Renderer]' }[level]
      console.log(`${tag} ${text}`)
    })
    window.on('loaded', () => {
      if (loaded && !reloading) this.#recoverFromPageCrash('window reloaded')
      loaded = true
      reloading = false
      clearTimeout(telling)
      // a toast replaces the last one, and what the recovery says of a full disk comes again
      telling = setTimeout(() => this.#tellOfEnd(), RECOVERY_DELAY_MS + PAGE_LISTENS_MS)
    })
    window.on('gone', reason => {
      clearTimeout(telling)
      this.#recoverFromPageCrash(`process-gone (${reason})`)
      reloading = true
      if (this.#mayLoadAgain())
        window.reload().catch(error => logError('recovery', 'the window did not come back', error))
      else console.error('[Recovery] the window keeps crashing and stays closed until it is opened again')
    })
    window.on('linkRefused', openOutside)
    window.on('unresponsive', () => logError('recovery', 'renderer unresponsive'))
    window.on('responsive', () => console.log('[Recovery] renderer responsive again'))
    window.on('focus', () => void this.#floating?.hide())
    window.on('blur', () => window.send('window:blur'))
    window.on('closed', () => {
      this.#main = null
      void this.#floating?.close()
      void this.hideCamera()
      // on macOS and with dictation the application goes on, and nobody else would end the recording
      if (this.#recovery.activeRecordingId()) this.#recoverFromPageCrash('window closed')
      // nor try again to save an earlier one
      else this.#recoverSoon()
    })
    return window
  }

  #mayLoadAgain(): boolean {
    const now = Date.now()
    this.#crashes = [...this.#crashes.filter(at => now - at < QUICK_CRASH_MS), now]
    return this.#crashes.length <= MAX_QUICK_CRASHES
  }

  #recoverFromPageCrash(reason: string): void {
    const recordingId = this.#recovery.activeRecordingId()
    this.#recovery.clearActiveRecordingId()
    // whoever closed the window knows
    if (recordingId && this.#main) this.#isEndUntold = true
    void this.hideCamera()
    logError(
      'recovery',
      `renderer ${reason} — running crash recovery (was recording=${recordingId ?? 'none'})`,
    )
    Promise.resolve()
      .then(() => this.#recovery.stopCaptures())
      .catch(error => console.warn('[Recovery] a capture did not stop:', error))
    this.#recoverSoon()
  }

  #recoverSoon(): void {
    setTimeout(() => {
      this.#recovery
        .recoverOrphanedPartials()
        .catch(error => console.warn('[Recovery] crash recovery failed:', error))
    }, RECOVERY_DELAY_MS)
  }

  #tellOfEnd(): void {
    if (!this.#isEndUntold) return
    this.#isEndUntold = false
    this.sendToMainWindow('error:critical', { source: '', message: mainText('recovery.recordingEnded') })
  }

  /** Made at the start and opened by nobody yet; it hides when the main window has the focus. */
  async createFloatingWindow(): Promise<void> {
    const display = (await this.#desktop.displays()).find(each => each.primary)
    const { x = 0, width = FLOATING_BAR.width } = display?.workArea ?? {}
    const window = this.#desktop.createWindow({
      width: FLOATING_BAR.width,
      height: FLOATING_BAR.height,
      x: Math.round(x + (width - FLOATING_BAR.width) / 2),
      y: FLOATING_BAR.top,
      hash: '/floating',
      floats: true,
    })
    window.on('closed', () => {
      this.#floating = null
    })
    this.#floating = window
  }

  /** Shows the camera bubble at the lower right of that display, else of the primary one. */
  async showCamera(displayId?: string): Promise<void> {
    this.#cameraWanted = true
    const displays = await this.#desktop.displays()
    if (!this.#cameraWanted) return
    const display =
      displays.find(each => each.id === String(displayId)) ?? displays.find(each => each.primary)
    const area = display?.workArea ?? { x: 0, y: 0, width: 1200, height: 800 }
    const x = Math.round(area.x + area.width - CAMERA_BUBBLE_SIZE - CAMERA_BUBBLE_MARGIN)
    const y = Math.round(area.y + area.height - CAMERA_BUBBLE_SIZE - CAMERA_BUBBLE_MARGIN)
    if (this.#camera) return this.#camera.setPosition(x, y)
    const window = this.#desktop.createWindow({
      width: CAMERA_BUBBLE_SIZE,
      height: CAMERA_BUBBLE_SIZE,
      x,
      y,
      hash: '/camera',
      focusable: false,
      outline: { radius: CAMERA_BUBBLE_SIZE / 2 },
    })
    this.#camera = window
    window.on('closed', () => {
      if (this.#camera === window) this.#camera = null
    })
    await window.show().catch(error => {
      // hidden again while it was opening
      if (this.#camera === window) throw error
    })
  }

  async hideCamera(): Promise<void> {
    this.#cameraWanted = false
    const window = this.#camera
    this.#camera = null
    await window?.close()
  }
}
