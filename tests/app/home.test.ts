/*
 * Drives the home page of a running app: finding, opening, deleting and drawing meetings, and the
 * message shown when one can't start. One app is launched for all tests and seeded once with three
 * meetings through the bridge, so the tests share its library and depend on their order. Harbour
 * plan is deleted along the way, while Budget has to survive until the last test. Setup and state
 * checks run inside the page, and the rest works through roles and labels as a user would.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'

/**
 * These two exist only as globals in the page, so they may be used only inside callbacks given to
 * evaluate.
 */
declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

let app: App
/**
 * Without exact, a name matches as a substring: 'No. 3' would also find 'No. 30' and the click or
 * focus would fail as ambiguous.
 */
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const row = (title: string) => app.page.getByRole('listitem').filter({ hasText: title })
/** Waits for the page of a meeting, and goes back. */
const wasOpened = async (title: string) => {
  // Home has left the screen once its search field is gone; reading the store sooner could still
  // give the old view.
  await app.page.getByPlaceholder('Search', { exact: true }).waitFor({ state: 'detached' })
  const shown = await app.page.evaluate(() => {
    const { currentView, meetings, selectedMeetingId } = __meetingStore.getState()
    return [currentView, meetings.find(({ id }) => id === selectedMeetingId)?.title]
  })
  expect(shown).toEqual(['review', title])
  await button('Meetings').click()
}

beforeAll(async () => {
  app = await launchApp()
  await app.page.evaluate(async () => {
    // Every lookup here goes by an English label, so the language can't be left to the machine's
    // locale.
    await pellwyn.settings.set('uiLanguage', 'en')
    await pellwyn.auth.signUp('ada@example.com', 'a long password')
    for (const [title, person] of [
      ['Harbour plan', 'Anna Schmidt'],
      ['Hiring', 'Mika Sato'],
      ['Budget', 'Ben Lee'],
    ] as const) {
      const id = await pellwyn.files.generateMeetingId()
      const meeting_id = (id.success && id.data) || ''
      const speakers = [
        { id: 0, label: 'Me' },
        { id: 1, label: person },
      ]
      const date = new Date().toISOString()
      const facts = { meeting_id, title, date, duration_seconds: 65, languages_detected: ['en'], speakers }
      const line = { speaker_id: 1, text: 'Good morning.', start: 0, end: 2 }
      await pellwyn.files.saveMeeting(
        meeting_id,
        { ...facts, title_source: 'user' },
        [line],
        new Uint8Array(9),
      )
    }
  })
  // The meetings were saved through the bridge, so the page is loaded anew to start from the
  // filled library.
  await app.page.reload()
  await row('Budget').waitFor()
})
afterAll(() => app.discard())

test('a meeting is found by who took part, and opens', async () => {
  const { page } = app
  // 'mika' is in no title, only in the speaker label 'Mika Sato' of Hiring, and in another case.
  await page.getByRole('searchbox', { name: 'Search' }).fill('mika')
  await expect.poll(() => page.getByRole('list', { name: 'Results' }).getByRole('listitem').count()).toBe(1)
  await button('Hiring').focus()
  await page.keyboard.press('Enter')
  await wasOpened('Hiring')
  // anywhere on the row will do
  await row('Harbour plan').click()
  await wasOpened('Harbour plan')
})

test('a deleted meeting is gone; one that the library could not delete stays, and the user learns why', async () => {
  const { page } = app
  // Stops at the confirmation and doesn't wait for an outcome, because the two calls below expect
  // opposite ones.
  const remove = async (title: string) => {
    await row(title).getByRole('button', { name: 'Delete' }).click()
    await page.getByRole('dialog').getByText(`“${title}”`).waitFor()
    await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  }
  await remove('Harbour plan')
  await row('Harbour plan').waitFor({ state: 'detached' })

  const library = join(app.profile, 'Documents', 'Tavrine')
  // The meeting's folder is found by what its metadata says, as the test doesn't know the folder's
  // name.
  const metadata = readdirSync(library)
    .map(folder => join(library, folder, 'metadata.json'))
    .find(path => readFileSync(path, 'utf8').includes('Budget')) as string
  const kept = readFileSync(metadata)
  // what stands here now can't be removed like a file
  rmSync(metadata)
  mkdirSync(metadata)
  await remove('Budget')
  await page.getByRole('status').filter({ hasText: 'Could not delete this meeting.' }).waitFor()
  expect(await row('Budget').count()).toBe(1)
  // Puts the file back as it was: the next test reloads the page, and the last one waits for the
  // Budget row.
  rmSync(metadata, { recursive: true })
  writeFileSync(metadata, kept)
})

test('of thousands of meetings only those in sight are drawn, and the keyboard stays where it was', async () => {
  const { page } = app
  await page.evaluate(() => {
    const [meeting] = __meetingStore.getState().meetings
    const meetings = Array.from({ length: 3000 }, (_, i) => ({ ...meeting!, id: `m${i}`, title: `No. ${i}` }))
    // the library's own list may come at any time
    __meetingStore.setState({ meetings, setMeetings() {} })
  })
  // Focus is set before the scroll, so row 3 is far out of sight when Enter is pressed. That it
  // still opens 'No. 3' shows that the focused row outlives the scrolling.
  await button('No. 3').focus()
  await page.locator('main').evaluate(main => main.scrollTo(0, main.scrollHeight))
  await button('No. 2999').waitFor()
  expect(await page.getByRole('listitem').count()).toBeLessThan(80)
  await page.keyboard.press('Enter')
  await wasOpened('No. 3')
  // Drops the made-up list and the disabled setMeetings, which would otherwise reach the next
  // test.
  await page.reload()
})

test('why a meeting could not start is said once, with what was chosen for it still chosen', async () => {
  const { page } = app
  const fault = { path: '*', status: 503, body: 'out of order' }
  await app.control('faults', fault)
  await button('In person').click()
  await page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await page.getByRole('alert').filter({ hasText: 'could not reach the server' }).waitFor()
  expect(await button('In person').getAttribute('aria-pressed')).toBe('true')
  await button('Notes').click()
  await button('Meetings').click()
  // count() doesn't wait, so home has to be drawn first, or zero alerts would prove nothing.
  await row('Budget').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
})
