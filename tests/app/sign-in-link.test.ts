/*
 * Follows a sign-in from the application to a browser and back, with nothing but xdg-open and the
 * files it reads in between. A temporary home folder holds a small script that acts as the
 * system's browser and only writes down the address it is given. A real browser then creates the
 * account at that address, and the link it is offered goes through xdg-open to the running
 * application.
 */
import { execFile } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { APP_URL_SCHEME } from '../../common/auth.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { launchApp, withDisplay } from '../support/launch.ts'

test('a sign-in in the browser comes back through xdg-open, without a desktop environment', async () => {
  // Everything that the test registers stays in here, and the settings of whoever runs it are left
  // alone.
  const home = mkdtempSync(join(tmpdir(), 'tavrine-home-'))
  const opened = join(home, 'opened')
  const applications = join(home, '.local', 'share', 'applications')
  mkdirSync(applications, { recursive: true })
  mkdirSync(join(home, '.config'))
  // the system's browser; the handler of our own links is the one that the application registers
  writeFileSync(join(home, 'browser'), `#!/bin/sh\necho "$1" > ${opened}\n`)
  // The desktop entry starts the script directly, so it has to be executable.
  chmodSync(join(home, 'browser'), 0o755)
  writeFileSync(
    join(applications, 'test-browser.desktop'),
    `[Desktop Entry]\nType=Application\nName=Browser\nExec=${join(home, 'browser')} %u\n`,
  )
  const defaults = join(home, '.config', 'mimeapps.list')
  // Only http has a handler at first. The one for the application's own scheme must be added to
  // this same file by the application, which is checked before the link is opened.
  writeFileSync(defaults, '[Default Applications]\nx-scheme-handler/http=test-browser.desktop\n')
  const screen = await withDisplay()
  const env = {
    HOME: home,
    DISPLAY: screen.display,
    XDG_CONFIG_HOME: '',
    XDG_DATA_HOME: '',
    XDG_CURRENT_DESKTOP: '',
    PELLWYN_USERDATA_DIR: '',
  }
  const app = await launchApp({ profile: join(home, '.config', 'Tavrine'), headless: false, env })
  // The application and the display end before the folder is removed, since a running program
  // could still write into it.
  onTestFinished(async () => {
    await app.discard()
    screen.close()
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  await app.page.getByText('English', { exact: true }).click()
  await app.page.getByRole('button', { name: 'Sign in with your browser' }).click()
  // the file is there before its line is
  const address = () => existsSync(opened) && readFileSync(opened, 'utf8').trim()
  await expect.poll(address).toMatch(/^http/)

  // Chromium refuses to start as root with its sandbox on; other users keep it.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  await page.goto(readFileSync(opened, 'utf8').trim())
  await page.getByLabel('Email').fill('ann@example.org')
  await page.getByLabel('Password').fill('a long password')
  await page.getByRole('button', { name: 'Create account' }).click()
  // The address is read and not clicked, so it is xdg-open and not this browser that has to find
  // the handler.
  const link = await page.getByRole('link', { name: 'Open Tavrine' }).getAttribute('href')
  // the application registers its links a moment after its start
  await expect.poll(() => readFileSync(defaults, 'utf8')).toContain(`x-scheme-handler/${APP_URL_SCHEME}=`)
  // Gets the same home folder as the application; with another one, xdg-open would read other
  // defaults. It isn't waited for: the Settings button in the application shows that the link has
  // arrived.
  execFile('xdg-open', [link ?? ''], { env: { ...process.env, ...env } })
  await app.page.getByRole('button', { name: 'Settings' }).first().waitFor()
})
