/*
 * Keeps one window open ahead of use and steers it with messages. `prepare` creates it, `onReady`
 * marks its page as listening and sends the capture and view that were asked for meanwhile, and
 * `close` forgets everything but the last view. Handlers check that their window is still the
 * current one, since a late event may come from one already replaced.
 */
import { hiddenPillView, type PillView } from '../../common/dictation/pill-view.ts'
import type { DictationSound } from '../../common/dictation/types.ts'
import type { Desktop, Display } from '../../platform/desktop.ts'
import type { AppWindow, WindowOptions } from '../../platform/window.ts'
import { inBackground } from '../basics/in-background.ts'

const BOTTOM_MARGIN = 24

const pillWindowOptions = {
  width: 240,
  height: 64,
  hash: '/dictation-pill',
  focusable: false,
  outline: { radius: 24, inset: 8 },
} satisfies WindowOptions

/**
 * Centred at the bottom: a 1920 by 1040 area at 0, 0 gives x = (1920 - 240) / 2 = 840 and y = 1040
 * - 64 - 24 = 952. The area's own origin is added for displays that don't start at 0, 0.
 */
function pillBounds(area: Display['workArea']): { x: number; y: number } {
  const { width, height } = pillWindowOptions
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + area.height - height - BOTTOM_MARGIN),
  }
}

/** The pill's window, which is also dictation's microphone. What is asked before its page is ready waits. */
export class PillWindow {
  readonly #desktop: Desktop
  readonly #onLost: () => void
  #window: AppWindow | null = null
  #ready = false
  #view = hiddenPillView
  #shown = false
  #capture: { deviceId: string | null } | null = null

  constructor(desktop: Desktop, onLost: () => void) {
    this.#desktop = desktop
    this.#onLost = onLost
  }

  readonly isPill = (window: AppWindow): boolean => window === this.#window

  /** Opening a window takes longer than a user waits before speaking, so it stands ready, hidden. */
  prepare(): void {
    if (this.#window) return
    const window = this.#desktop.createWindow({ ...pillWindowOptions })
    this.#window = window
    // `close` clears the current window before it waits, so one window is reported lost at most
    // once, and a deliberate close isn't reported at all.
    const lost = () => {
      if (!this.isPill(window)) return
      void this.close()
      this.#onLost()
    }
    window.on('closed', lost)
    window.on('gone', reason => {
      console.warn(`[Dictation] pill renderer gone reason=${reason}`)
      // Read before `lost`, which resets both. A page that dies before it was ever ready isn't
      // reopened, which could otherwise repeat without end.
      const hadWorked = this.isPill(window) && this.#ready
      lost()
      // otherwise the next dictation would lose its first words to the opening window
      if (hadWorked) this.prepare()
    })
    window.on('console', ({ text }) => console.log(text))
    inBackground('dictation', 'the pill could not be opened', () =>
      window.preload().catch(error => {
        lost()
        throw error
      }),
    )
  }

  async close(): Promise<void> {
    const window = this.#window
    this.#window = null
    this.#ready = false
    this.#shown = false
    this.#capture = null
    await window?.close()
  }

  onReady(): void {
    this.#ready = true
    // Only a capture that is still wanted starts; one stopped before the page was ready has been
    // cleared.
    if (this.#capture) this.#send('dictation:captureStart', this.#capture)
    this.show(this.#view)
  }

  show(view: PillView): void {
    this.#view = view
    if (view.visible) this.prepare()
    const window = this.#window
    // The view is already kept, and `onReady` shows it later.
    if (!window || !this.#ready) return
    window.send('dictation:pill', view)
    if (view.visible === this.#shown) return
    // Set before the waits below, so a repeated view neither moves nor shows the window again, and
    // the last step can follow the newest wish. Hiding skips the placement.
    this.#shown = view.visible
    inBackground('dictation', 'the pill could not be shown', async () => {
      const display = view.visible && (await this.#desktop.displayAtPointer())
      const place = display && pillBounds(display.workArea)
      if (place) await window.setPosition(place.x, place.y)
      // by now it may be wanted the other way
      await (this.#shown ? window.show() : window.hide())
    })
  }

  startCapture(deviceId: string | null): void {
    // A running capture keeps its device; another one needs `stopCapture` first.
    if (this.#capture) return
    this.prepare()
    this.#capture = { deviceId }
    this.#send('dictation:captureStart', this.#capture)
  }

  stopCapture(warmMs: number): void {
    this.#capture = null
    this.#send('dictation:captureStop', { warmMs })
  }

  playSound(kind: DictationSound): void {
    this.#send('dictation:sound', kind)
  }

  /**
   * Messages for an unready page are dropped. The view and the capture are sent again from their
   * fields, but a sound is not.
   */
  #send(channel: string, payload?: unknown): void {
    if (this.#ready) this.#window?.send(channel, payload)
  }
}
