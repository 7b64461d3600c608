/*
 * Plays sign-up, sign-in, password and key changes, sign-out and deletion in the real application,
 * together with the faults that can come between. The tests press what a user would press, reach
 * through the `pellwyn` bridge inside the window where no button serves, and use a separate
 * browser for letters and sign-in pages. goesWrong makes the services give a chosen answer for a
 * path. In the first test the order matters: each new password or recovery code replaces the one
 * before, on two computers with the same services.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { MainTexts } from '../../main/texts/main-text.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { newUser } from '../support/user.ts'

/**
 * These two exist only in the application's window. The declarations let functions for
 * page.evaluate compile; used directly in the test, the names would throw a ReferenceError.
 */
declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/** The user's own browser, beside the application. */
let browser: Browser
beforeAll(async () => {
  const args = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args })
})
afterAll(() => browser.close())

test('an account from its first to its last day, on a second computer in Japanese', async () => {
  const ann = await newUser('en')
  await ann.goesWrong({ path: '/api/keys/signup-mode', status: 200, body: '{"mode":"e2ee"}' })
  await ann.press('auth.noAccount')
  await ann.fillIn(' Ann@Example.org ', 'first password')
  await ann.page.keyboard.press('Enter')
  await ann.sees('e2ee.rcTitle')
  // The code can't be confirmed unseen: the button stays off until savesTheCode has done its part.
  expect(await ann.button('e2ee.rcConfirm').isDisabled()).toBe(true)
  const code = await ann.savesTheCode()
  await ann.isIn()

  await ann.press('common.settings')
  await ann.page.getByRole('radio', { name: 'Light' }).click()
  await ann.sees('settings.saved')
  // The theme must come from what was stored, not from the state of the window.
  await ann.startsAgain()
  await ann.isIn()
  expect(await ann.page.evaluate(() => document.documentElement.dataset.theme)).toBe('light')

  // on a second computer, with a forgotten password
  const away = await newUser('ja', ann.app.services)
  await away.type('auth.email', 'ann@example.org')
  await away.press('auth.forgotPassword')
  await away.sees('auth.resetSent')
  const [letter] = (await (await ann.app.control('letters')).json()) as [{ link: string }]
  const letterPage = await browser.newPage()
  await letterPage.goto(letter.link)
  // The page is in Japanese, so it is found by its one input and its status role rather than by
  // words.
  await letterPage.locator('input').fill('second password')
  await letterPage.keyboard.press('Enter')
  await letterPage.getByRole('status').waitFor()
  // The email typed for the reset is still in its field.
  await away.type('auth.password', 'second password')
  await away.press('auth.signIn')
  // The new password signs in but doesn't open the keys, which needs the recovery code. A wrong
  // one gives an alert and leaves the field ready for another try.
  await away.type('e2ee.rcEntryTitle', 'XXXX-XXXX')
  await away.press('e2ee.rcUnlock')
  await away.page.getByRole('alert').waitFor()
  // Typed in small letters, the code must still be accepted.
  await away.type('e2ee.rcEntryTitle', code.toLowerCase())
  await away.press('e2ee.rcUnlock')
  await away.isIn()

  await away.press('common.settings')
  await away.press('keyModes.zaTurnOff')
  await away.page.getByRole('dialog').getByRole('button').first().click()
  await away.sees('keyModes.zaOffDone')
  await away.press('keyModes.zaClose')
  await away.sees('keyModes.stdStatus')
  await away.press('keyModes.zaTurnOn')
  await away.press('keyModes.zaExplainContinue')
  // Turning the mode on again makes a new code; the old one must not come back.
  expect(await away.savesTheCode()).not.toBe(code)
  await away.sees('keyModes.zaDoneBody')
  await away.press('keyModes.zaClose')
  await away.sees('keyModes.zaStatusOn')

  // This password was replaced by the reset, so it has to be refused. The new password stays in
  // its field, and the second try corrects only the current one.
  await away.type('e2ee.currentPassword', 'first password')
  await away.type('e2ee.newPassword', 'third password')
  await away.press('e2ee.changePassword')
  await away.page.getByRole('alert').waitFor()
  await away.type('e2ee.currentPassword', 'second password')
  await away.press('e2ee.changePassword')
  await away.sees('e2ee.passwordChanged')
  // in the first ten seconds of a session its refusal isn't believed
  const isStillIn = async () => {
    // Makes the window talk to the services, so that it can learn that its session has ended. The
    // function runs inside the window and can't use variables of the test.
    await pellwyn.sync.pullNow()
    const state = await pellwyn.auth.getState()
    return state.success && state.data.signedIn
  }
  // Changing the password on one computer has to end the session on the other. Asking for up to 30
  // seconds outlasts the ten in which a refusal is ignored.
  await expect.poll(() => ann.page.evaluate(isStillIn), { timeout: 30_000 }).toBe(false)
  await ann.sees('auth.ended')
  await away.press('settings.signOut')
  await away.fillIn('ann@example.org', 'third password')
  await away.press('auth.signIn')
  await away.isIn()

  await away.press('common.settings')
  await away.press('accountDelete.open')
  expect(await away.button('accountDelete.confirm').isDisabled()).toBe(true)
  // The email has to be typed to unlock the button, but its capitals don't matter. The last
  // argument fills the address into the field's label.
  await away.type('accountDelete.typeEmail', 'ANN@example.org', { email: 'ann@example.org' })
  await away.press('accountDelete.confirm')
  await away.sees('accountDelete.done')
  // The password was right a moment ago, so a refusal now shows that the account is gone.
  await away.fillIn('ann@example.org', 'third password')
  await away.press('auth.signIn')
  await away.sees('auth.invalidCredentials')
})

test('the browser signs in, and asks before it changes the account', async () => {
  const ann = await newUser('en')
  const approve = async (email: string) => {
    // The address reaches the browser some time after the button is pressed, hence the polling.
    await expect.poll(() => ann.openedInBrowser()).toContain('/app/desktop-link')
    const page = await browser.newPage()
    await page.goto(ann.openedInBrowser())
    await page.getByLabel('Email').fill(email)
    await page.getByLabel('Password').fill('a password')
    await page.getByRole('button', { name: 'Create account' }).click()
    return (await page.getByRole('link', { name: 'Open Tavrine' }).getAttribute('href')) ?? ''
  }
  await ann.press('auth.signInWithBrowser')
  await ann.sees('auth.handoffWaiting')
  const link = new URL(await approve('ann@example.org'))
  const tampered = new URL(link)
  tampered.searchParams.set('code', 'another')
  // A wrong code is refused, but it must not use up the hand-off: the untouched link has to work
  // right after it.
  await ann.opensLink(tampered.href)
  await ann.sees('auth.handoffExpired')
  await ann.opensLink(link.href)
  await ann.isIn()

  const shared = 'office@example.org'
  await ann.press('common.settings')
  // Started while ann is signed in, so the link brings a different account and the application has
  // to ask before it switches.
  await ann.page.evaluate(() => pellwyn.auth.handoffStart('en', 'signin'))
  await ann.opensLink(await approve(shared))
  await ann.sees('auth.handoffSwitchBody', { email: shared })
  await ann.press('auth.handoffSwitchYes', { email: shared })
  await ann.isIn()
  expect(await ann.page.evaluate(() => pellwyn.auth.getState())).toMatchObject({ data: { email: shared } })
  await ann.sees('home.emptyHistory')
})

test('every trouble at the sign-in has its own sentence, and what was typed stays', async () => {
  const ann = await newUser('ja')
  const messages = MainTexts.ja
  // Made over the bridge, since the form itself is what this test is about.
  await ann.page.evaluate(() => pellwyn.auth.signUp('taken@example.org', 'a password'))
  await ann.page.evaluate(() => pellwyn.auth.signOut())
  await ann.press('auth.forgotPassword')
  await ann.sees('auth.enterEmailFirst')

  // The space at the end belongs to the password; further down it must still be there, untrimmed.
  await ann.fillIn('taken@example.org', 'wrong ')
  await ann.press('auth.signIn')
  await ann.sees('auth.invalidCredentials')
  const path = '/backend/auth/v1/token'
  // A network's welcome page answers with status 200 but no token. It must count as the accounts
  // being unavailable, not as a wrong password. With `times: 1` the next try gets through to the
  // next fault.
  await ann.goesWrong({ path, status: 200, body: '<html>Welcome to our hotel', times: 1 })
  await ann.press('auth.signIn')
  // These sentences come from the main process, so they are compared as text and not by a key of
  // the window.
  await ann.reads(messages.auth.accountsUnavailable)
  // Here the connection breaks before any answer, which has a sentence of its own.
  await ann.goesWrong({ path, cutAfter: 0, times: 1 })
  await ann.press('auth.signIn')
  await ann.reads(messages.e2ee.unreachable)

  // Switching to the sign-up form keeps both fields, so the taken address is sent again without
  // typing.
  await ann.press('auth.noAccount')
  await ann.press('auth.createAccount')
  await ann.sees('auth.alreadyRegistered')
  expect(await ann.typed('auth.email')).toBe('taken@example.org')
  expect(await ann.typed('auth.password')).toBe('wrong ')
  await ann.type('auth.email', 'nobody')
  await ann.press('auth.createAccount')
  await ann.sees('auth.invalidEmail')
})

test('a setting that can’t be stored goes back and says so; a sign-out leaves a running recording', async () => {
  const ann = await newUser('en')
  await ann.page.evaluate(() => pellwyn.auth.signUp('ann@example.org', 'a password'))
  await ann.isIn()
  await ann.press('common.settings')
  const file = join(ann.app.profile, 'pellwyn-settings.json')
  rmSync(file)
  // A folder with something in it can't be written or replaced as a file, so storing fails even
  // for root.
  mkdirSync(join(file, 'in the way'), { recursive: true })
  await ann.page.getByRole('radio', { name: 'Light' }).click()
  await ann.sees('settings.notSaved')
  // The window may show the new theme for a moment before the failure puts it back, so this polls.
  await expect.poll(() => ann.page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark')
  await ann.page.getByRole('radio', { name: '日本語' }).click()
  await expect.poll(() => ann.page.evaluate(() => document.documentElement.lang)).toBe('en')
  rmSync(file, { recursive: true })

  // Sets the state of the store directly, so no sound or real recording is needed.
  const record = (state: 'recording' | 'idle') =>
    ann.page.evaluate(next => __meetingStore.setState({ state: next, currentView: 'meeting' }), state)
  await record('recording')
  await ann.page.evaluate(() => pellwyn.auth.signOut())
  // The answer isn't used; the extra call over the bridge gives the sign-out time to reach the
  // window before the checks.
  await ann.page.evaluate(() => pellwyn.e2ee.status())
  await ann.sees('meeting.listening')
  expect(await ann.page.getByRole('dialog').count()).toBe(0)
  // The sign-out was only held back: as soon as the recording ends, the sign-in page has to
  // appear.
  await record('idle')
  await ann.sees('auth.signInTitle')
})
