/*
 * Shows a tray menu for dictation on Linux. The first update that finds dictation enabled creates
 * the tray, and later updates set the whole menu anew, as does a change of language. The tray's
 * module is imported asynchronously, so an update before it is there sets no menu; creation makes
 * up for that with an update of its own.
 */
import { join } from 'node:path'
import { PRODUCT_NAME } from '../../common/product.ts'
import type { Tray } from '../../platform/tray.ts'
import { inBackground } from '../basics/in-background.ts'
import { mainText, onLanguageChange } from '../texts/main-text.ts'

interface TrayActions {
  isEnabled: () => boolean
  setEnabled: (on: boolean) => unknown
  showMainWindow: () => unknown
  openHistory: () => unknown
  quit: () => void
}

/** Appears when dictation is first turned on and stays until the application ends. */
export class DictationTray {
  readonly #resources: string
  readonly #actions: TrayActions
  #tray: Tray | null = null
  /**
   * Set as soon as creation begins, so updates during the import don't make a second tray. It
   * stays set after destroy, so a later update doesn't make a new one.
   */
  #wanted = false

  constructor(resources: string, actions: TrayActions) {
    this.#resources = resources
    this.#actions = actions
  }

  update(): void {
    const { isEnabled, setEnabled, showMainWindow, openHistory, quit } = this.#actions
    if (!this.#wanted && isEnabled() && process.platform === 'linux') this.#create()
    const run = (action: () => unknown) => () => inBackground('dictation', 'tray failed', action)
    this.#tray?.setMenu([
      { label: mainText('tray.dictation'), checked: isEnabled(), click: run(() => setEnabled(!isEnabled())) },
      'separator',
      { label: mainText('tray.open'), click: run(showMainWindow) },
      { label: mainText('tray.history'), click: run(openHistory) },
      'separator',
      { label: mainText('tray.quit'), click: quit },
    ])
  }

  destroy(): void {
    this.#tray?.destroy()
    this.#tray = null
  }

  #create(): void {
    this.#wanted = true
    inBackground('dictation', 'tray failed', async () => {
      const { Tray } = await import('../../platform/tray.ts')
      this.#tray = new Tray(PRODUCT_NAME, join(this.#resources, 'icon.png'))
      onLanguageChange(() => this.update())
      this.update()
    })
  }
}
