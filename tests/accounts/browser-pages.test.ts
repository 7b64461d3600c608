/*
 * Opens the account pages of the local services in a real Chromium and plays them against the
 * application's account services, without an application window. A test starts one backend and
 * then computers that share it but have user data of their own. Instead of opening a browser, a
 * computer notes the address in `opened`; the test visits it and hands the page's link back to
 * completeBrowserHandoff. startBackend has to run before startComputer, because it sets the ticket
 * folder that both sides use.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { Accounts } from '../../local-services/accounts/accounts.ts'
import { accountRoutes } from '../../local-services/accounts/routes.ts'
import { tableRoutes } from '../../local-services/database/tables.ts'
import { keyRoutes } from '../../local-services/keys/routes.ts'
import { Router } from '../../local-services/router.ts'
import { createAccountServices } from '../../main/accounts/account-services.ts'
import { serviceEndpoints } from '../../main/settings/service-endpoints.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'

// pages that stretch passwords take their time on a busy machine

let browser: Browser
beforeAll(async () => {
  // Chromium refuses to start as root while its sandbox is on.
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args })
})
afterAll(() => browser.close())

const temporary = () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-pages-'))
  // The hook belongs to the running test, so temporary() can be called only from inside one.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

let ticketFolder: string

async function startBackend(): Promise<string> {
  const accounts = new Accounts(temporary())
  ticketFolder = accounts.ticketFolder
  accounts.database.exec(
    'CREATE TABLE meetings (id TEXT, user_id TEXT, enc_key TEXT, deleted_at TEXT, date TEXT)',
  )
  const routes = [
    ...accountRoutes(accounts, true),
    ...keyRoutes(accounts),
    ...tableRoutes(accounts, 'meetings'),
  ]
  const router = new Router(routes, [])
  // Port 0 lets the system pick a free one, so the base address is known only after this call.
  const port = await router.listen(0)
  // Vitest runs these hooks in reverse order, so the router closes before the accounts folder made
  // above is deleted.
  onTestFinished(() => router.close())
  return `http://127.0.0.1:${port}`
}

/** The application's accounts on a computer of their own. */
function startComputer(webBase: string) {
  // `never` fits every parameter type, so the compiler won't tell when a field is missing here.
  const hosts = {
    webBase,
    backendUrl: `${webBase}/backend`,
    backendPublicKey: 'local',
    ticketFolder,
  } as never
  const opened: string[] = []
  const services = createAccountServices({
    userData: temporary(),
    secureStorage: { isAvailable: async () => false, seal: async text => text, open: async text => text },
    hosts,
    backendId: 'local',
    endpoints: serviceEndpoints(hosts),
    version: '1.3.72',
    locale: () => 'en-US',
    scheme: 'tavrine',
    openOutside: address => opened.push(address),
    analytics: { track: () => {} },
  })
  const { auth, keys } = services
  // Nothing else here tells the keys whose account is active. The promise isn't awaited, so a
  // failure in it doesn't reach the caller of signIn.
  auth.onChange(({ userId, email }) => void keys.setActiveUser(userId, email))
  return { ...services, opened }
}

async function openPage(address: string | undefined) {
  const page = await browser.newPage()
  onTestFinished(() => page.close())
  await page.goto(address ?? '')
  return page
}

/** The link by which the page leads back to the application. */
async function linkOf(page: Awaited<ReturnType<typeof openPage>>): Promise<string> {
  return (await page.getByRole('link', { name: 'Open Tavrine' }).getAttribute('href')) ?? ''
}

test('an account made in the browser opens the same key on every computer, however it is signed in to', async () => {
  const webBase = await startBackend()
  const first = startComputer(webBase)
  first.handoff.startBrowserHandoff({ intent: 'signup' })
  const page = await openPage(first.opened[0])
  const submit = async (button: string) => {
    await page.getByLabel('Email').fill('ann@example.org')
    await page.getByLabel('Password').fill('correct horse')
    await page.getByRole('button', { name: button }).click()
  }
  // There is no account yet, so this must be refused. The same page then has to accept the
  // sign-up.
  await submit('Sign in')
  await page.getByText('That email and password do not match.').waitFor()
  await submit('Create account')
  await first.handoff.completeBrowserHandoff(await linkOf(page))
  expect(first.auth.getState().email).toBe('ann@example.org')
  expect(first.keys.isUnlocked()).toBe(true)

  // This computer has a user data folder of its own, so an equal master key must have come by way
  // of the backend and the password.
  const second = startComputer(webBase)
  await second.auth.signIn('ann@example.org', 'correct horse')
  expect(second.keys.getMasterKey()).toEqual(first.keys.getMasterKey())
})

test('Google opens only accounts of its own, and only with a ticket of the application', async () => {
  const webBase = await startBackend()
  // Made with a password, so Google must not open it further down, even though the email is the
  // same.
  await startComputer(webBase).auth.signUp('ann@example.org', 'correct horse')
  const withGoogle = async (email: string) => {
    const computer = startComputer(webBase)
    computer.handoff.startBrowserHandoff()
    const page = await openPage(computer.opened[0])
    await page.getByRole('button', { name: 'Google' }).click()
    await page.waitForURL(/authorize/)
    // Kept before the form is sent, because the page moves on and the address is tried again at
    // the end.
    const address = page.url()
    await page.getByLabel('Email').fill(email)
    await page.getByRole('button', { name: 'Continue' }).click()
    return { ...computer, page, address }
  }
  await (await withGoogle('ann@example.org')).page.getByText('signs in another way').waitFor()

  const [first, second] = [await withGoogle('bo@example.org'), startComputer(webBase)]
  await first.handoff.completeBrowserHandoff(await linkOf(first.page))
  // Each call starts a new computer, so the second sign-in as bo has to find the key that the
  // first one left.
  const again = await withGoogle('bo@example.org')
  await again.handoff.completeBrowserHandoff(await linkOf(again.page))
  expect(again.keys.getMasterKey()).toEqual(first.keys.getMasterKey())

  const body = new URLSearchParams({ email: 'bo@example.org' })
  // This computer has started no hand-off, so its address carries no ticket.
  const withoutTicket = second.oauth.startGoogleOAuth()
  // One address has already served a sign-in, one has no ticket, and one names a path outside the
  // ticket folder. With `manual`, a redirect would show as its own status instead of being
  // followed.
  for (const address of [first.address, withoutTicket, `${withoutTicket}&ticket=../accounts.db`]) {
    expect((await fetch(address, { method: 'POST', body, redirect: 'manual' })).status).toBe(403)
  }
})

test('the link for a forgotten password sets a new one, once', async () => {
  const webBase = await startBackend()
  const { auth, keys } = startComputer(webBase)
  await auth.signUp('ann@example.org', 'forgotten')
  // Compared at the end: a reset changes the password but has to keep the key, or what it encrypts
  // would be lost.
  const masterKey = keys.getMasterKey()
  auth.signOut()
  // The language given here decides that of the page, so the labels below are Japanese.
  await auth.resetPassword('ann@example.org', 'ja')
  const [letter] = await (await fetch(`${webBase}/control/letters`)).json()
  // The same link is opened twice: the first time the password is saved, the second time the page
  // calls the link incomplete or worse, though the form still shows.
  for (const sentence of ['新しいパスワードを保存しました', 'このリンクは不完全か']) {
    const page = await openPage(letter.link)
    await page.getByLabel('新しいパスワード').fill('remembered')
    await page.getByRole('button', { name: 'パスワードを保存' }).click()
    await page.getByText(sentence).waitFor()
  }
  await expect(auth.signIn('ann@example.org', 'forgotten')).rejects.toThrow('Invalid login credentials')
  const computer = startComputer(webBase)
  await computer.auth.signIn('ann@example.org', 'remembered')
  expect(computer.keys.getMasterKey()).toEqual(masterKey)
})
