import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import { interpolate, type TextParams, type UiLanguage } from '../../common/text-lookup.ts'
import type { Fault } from '../../local-services/router.ts'
import { lookupText, type TextKey } from '../../renderer/texts/dictionary.ts'
import { type App, launchApp, root } from './launch.ts'

/** One person at one computer, who knows the application only by what its window says. */
export class User {
  /**
   * Replaced by `startsAgain`, so a test must read this, or `page`, afresh after a restart instead
   * of keeping an earlier value.
   */
  app: App
  readonly #t: (key: TextKey, params?: TextParams) => string
  readonly #env: Record<string, string>

  constructor(app: App, language: UiLanguage, env: Record<string, string>) {
    this.app = app
    this.#t = (key, params) => interpolate(lookupText(language, key, ['local', 'notMac']), params)
    this.#env = env
  }

  get page() {
    return this.app.page
  }

  press(key: TextKey, params?: TextParams): Promise<void> {
    return this.button(key, params).click()
  }

  button(key: TextKey, params?: TextParams): Locator {
    // Without `exact`, Playwright matches part of a name and ignores case, so one short label
    // could find several buttons.
    return this.page.getByRole('button', { name: this.#t(key, params), exact: true })
  }

  type(field: TextKey, text: string, params?: TextParams): Promise<void> {
    return this.#field(field, params).fill(text)
  }

  typed(field: TextKey): Promise<string> {
    return this.#field(field).inputValue()
  }

  #field(key: TextKey, params?: TextParams): Locator {
    return this.page.getByRole('textbox', { name: this.#t(key, params), exact: true })
  }

  sees(key: TextKey, params?: TextParams): Promise<void> {
    return this.reads(this.#t(key, params))
  }

  reads(text: string): Promise<void> {
    // `waitFor` rejects when a locator matches several elements, and the same text may well stand
    // in two places, hence `first`.
    return this.page.getByText(text, { exact: true }).first().waitFor()
  }

  async fillIn(email: string, password: string): Promise<void> {
    await this.type('auth.email', email)
    await this.type('auth.password', password)
  }

  /** The main interface, with nothing in front of it that asks for something. */
  async isIn(): Promise<void> {
    await this.button('common.settings').waitFor()
    // The button is awaited first, because an empty page has no dialog either and would pass this
    // check at once.
    await this.page.waitForFunction(() => !document.querySelector('[role=dialog]'))
  }

  async savesTheCode(): Promise<string> {
    // Read before the confirmation, so the result does not depend on the code staying on the
    // screen.
    const code = await this.page.locator('code').innerText()
    await this.press('e2ee.rcCopy')
    await this.page.getByRole('checkbox', { name: this.#t('e2ee.rcCheckbox') }).check()
    await this.press('e2ee.rcConfirm')
    return code
  }

  async startsAgain(): Promise<void> {
    // The old process has to end first, because the new one is launched on the same profile.
    await this.app.quit()
    this.app = await launchApp({ profile: this.app.profile, env: this.#env })
  }

  /** The address that the application opened last in the user's browser. */
  openedInBrowser(): string {
    const opened = this.#env.OPENED ?? ''
    return existsSync(opened) ? (readFileSync(opened, 'utf8').trim().split('\n').at(-1) ?? '') : ''
  }

  /** What the browser does with a link that leads back to the application. */
  async opensLink(link: string): Promise<void> {
    const env = { ...process.env, PELLWYN_USERDATA_DIR: this.app.profile }
    await once(
      spawn(process.execPath, [join(root, 'main', 'index.ts'), link], { env, stdio: 'ignore' }),
      'exit',
    )
  }

  async goesWrong(fault: Fault): Promise<void> {
    await this.app.control('faults', fault)
  }
}

/** A new computer; with `services` it uses the account services of another one. */
export async function newUser(language: UiLanguage, services?: string): Promise<User> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-user-'))
  const env: Record<string, string> = {
    OPENED: join(folder, 'opened'),
    PATH: `${folder}:${process.env.PATH}`,
  }
  // The single quotes leave `$1` and `$OPENED` for the shell to expand when the script runs. The
  // folder comes first in PATH, so this script is found before the system's own.
  writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\necho "$1" >> "$OPENED"\n')
  chmodSync(join(folder, 'xdg-open'), 0o755)
  if (services) {
    env.TAVRINE_HOSTS = join(folder, 'hosts.json')
    writeFileSync(env.TAVRINE_HOSTS, JSON.stringify(localServiceHosts(Number(new URL(services).port))))
  }
  const user = new User(await launchApp({ env }), language, env)
  // Registered before the first click, so a click that fails still cleans up. It reads `user.app`
  // at the end of the test and so discards the application of the latest start.
  onTestFinished(async () => {
    await user.app.discard()
    rmSync(folder, { recursive: true, force: true })
  })
  await user.page.getByText(language === 'ja' ? '日本語' : 'English', { exact: true }).click()
  return user
}
