import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { DictationHistoryEntry } from '../../common/dictation/history.ts'
import { type App, launchApp } from './launch.ts'
import { signUp } from './seed.ts'
import { until, VirtualDesktop } from './virtual-desktop.ts'
import { VirtualSound } from './virtual-sound.ts'

declare const pellwyn: Pellwyn

/** By key code: for the name, xdotool would hold the left Ctrl too. */
export const RIGHT_CTRL = '105'

/** The application in a real window, signed in, with a microphone and other programs beside it. */
export class DictatingApp {
  readonly desktop: VirtualDesktop
  readonly sound: VirtualSound
  app!: App

  private constructor(desktop: VirtualDesktop, sound: VirtualSound) {
    this.desktop = desktop
    this.sound = sound
  }

  static async start(env?: Record<string, string>): Promise<DictatingApp> {
    const started = new DictatingApp(await VirtualDesktop.start(), await VirtualSound.start())
    await started.launch(undefined, env)
    await signUp(started.app.page, 'ada@example.com')
    return started
  }

  async launch(profile?: string, given?: Record<string, string>): Promise<void> {
    const env = { ...this.desktop.env, ...this.sound.env, ...given }
    this.app = await launchApp({ profile, headless: false, env })
  }

  pill(): Promise<Page> {
    return until(() =>
      this.app.browser
        .contexts()[0]
        ?.pages()
        .find(page => page.url().endsWith('#/dictation-pill')),
    )
  }

  async ready(): Promise<void> {
    await (await this.pill()).waitForLoadState()
    await until(() =>
      this.app.page.evaluate(async () => {
        const state = await pellwyn.dictation.getState()
        return state.success && state.data?.helper === 'ready' && state.data.permissions
      }),
    )
  }

  /** Presses the keys and waits until the microphone is open. */
  async begin(keys = `key ${RIGHT_CTRL}`): Promise<void> {
    const opened = () => this.app.output.split('[Dictation] capture ').length
    const before = opened()
    // right after the last press, this one would count as half of a double press
    await sleep(400)
    await this.desktop.keys(keys)
    await until(() => opened() > before, `the microphone\n${this.app.output}`)
  }

  /** What the speech service will hear in the next dictation, whatever the sound holds. */
  async script(text: string): Promise<void> {
    await this.app.control('speech-scripts', [{ text, endMs: 100 }])
  }

  async history(): Promise<DictationHistoryEntry[]> {
    const list = await this.app.page.evaluate(() => pellwyn.dictation.history.list())
    return (list.success && list.data?.rows) || []
  }

  /** A terminal that writes what it is given into a file. */
  async openTerminal(): Promise<{ window: string; file: string; typed: () => string }> {
    const file = join(this.desktop.folder, crypto.randomUUID())
    const window = await this.desktop.open('xterm', '-u8', '-e', `stty raw; tee ${file}`)
    await until(() => existsSync(file))
    return { window, file, typed: () => readFileSync(file, 'utf8') }
  }

  async close(): Promise<void> {
    await this.app.discard()
    await this.sound.close()
    await this.desktop.close()
  }
}
