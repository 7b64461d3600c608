/*
 * Leads one user through a working day in the real application and then looks for all of it on a
 * second computer. `office` records, accepts, asks, writes and shares; `home` joins the same
 * services with the same account, so it can show only what came through them. The steps build on
 * each other: the recorded meeting supplies the person, the proposal, the quote and the shared
 * transcript that later steps look for. The constants tie what is entered to what is found.
 */
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ScriptedWords } from '../../local-services/speech/scripted-words.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { newUser, type User } from '../support/user.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

const EMAIL = 'ada.lindqvist@example.com'
const PASSWORD = 'a long password'
const PARTNER = 'Anna Berg'
const CHAT_QUESTION = 'When does the depot open?'
const MEMORY_QUESTION = 'How much is the monthly rate?'
const NOTE = 'Book the tour of the depot'
/**
 * Spoken in TALK and sought again as proposal, quote, transcript and answer. Some steps look for
 * the pieces "The monthly rate is" and "4,200 euros", so a new wording must keep those or change
 * them too.
 */
const RATE = 'The monthly rate is 4,200 euros for all three routes.'
/** The first notes are due after so long, and 70 words. */
const FIRST_NOTES_MS = 45_000

/** They talk fast: a line a second. */
const TALK: ScriptedWords[] = [
  { speaker: '1', text: 'Let us talk about the contract with Norvale.' },
  { speaker: '2', text: 'Gladly. I am the operations director at Norvale.' },
  { speaker: '1', text: 'What would it cost us to move all our parcels to you?' },
  { speaker: '2', text: RATE },
  { speaker: '1', text: 'We agreed to sign for eighteen months, starting in March.' },
  { speaker: '2', text: 'Our new depot opens in April, so the first weeks go through Basel.' },
  { speaker: '1', text: 'That is early enough for the spring catalogue.' },
  { speaker: '2', text: 'I will send the draft contract by Friday.' },
].map((line, i) => ({ ...line, startMs: i * 1000, endMs: (i + 1) * 1000 }))

/**
 * The exact match keeps 'Me' from also finding 'Meetings'. Playwright ignores `exact` for a
 * regular expression, so those anchor themselves with ^.
 */
const button = ({ page }: User, name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The same text may stand in several places, some of them hidden, so the first visible one counts.
 */
const reads = ({ page }: User, text: string | RegExp) =>
  page.getByText(text).filter({ visible: true }).first().waitFor()
const goTo = ({ page }: User, name: string) =>
  page.getByTestId('sidebar').getByRole('button', { name, exact: true }).click()

test('a day of meetings, memory and notes is all there on a second computer', async () => {
  const sound = await VirtualSound.start()
  onTestFinished(() => sound.close())
  // Has to come before newUser, because a process gets its environment when it starts.
  for (const [name, value] of Object.entries(sound.env)) vi.stubEnv(name, value)

  const office = await newUser('en')
  const pageErrors: Error[] = []
  // Errors are gathered from both windows and judged at the end, so they don't cut the day short.
  office.page.on('pageerror', error => pageErrors.push(error))
  await signUp(office)
  await recordMeeting(office)
  await acceptProposal(office)
  await askMemory(office)
  await writeNote(office)
  await openAsGuest(await shareMeeting(office))

  // Passing on the services of the office puts both computers on the same backend.
  const home = await newUser('en', office.app.services)
  home.page.on('pageerror', error => pageErrors.push(error))
  // what misses the first sync comes with the next, half a minute later
  home.page.setDefaultTimeout(90_000)
  await home.fillIn(EMAIL, PASSWORD)
  await home.press('auth.signIn')
  await home.isIn()
  await findEverything(home)
  expect(pageErrors).toEqual([])
}, 300_000)

async function signUp(user: User) {
  await user.page.setViewportSize({ width: 1200, height: 800 })
  await user.press('auth.noAccount')
  await user.fillIn(EMAIL, PASSWORD)
  await user.page.keyboard.press('Enter')
  await user.isIn()
}

async function recordMeeting(user: User) {
  const { page } = user
  const header = page.getByRole('banner')
  await user.app.control('speech-scripts', TALK)
  // Has to come before the meeting starts: only timers set after this can be moved by fastForward.
  await page.clock.install()
  await button(user, 'In person').click()
  await page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  // Once named, this speaker is shown as 'Me' and not by the typed name, unlike the second one.
  await nameSpeaker(user, 'Speaker 1', 'Ada Lindqvist')
  await button(user, 'Me').first().waitFor()
  await nameSpeaker(user, 'Speaker 2', PARTNER)
  await button(user, PARTNER).first().waitFor()

  // The last line of TALK must be in before the notes fall due: the first seven lines have 69
  // words, one too few, and the eighth brings them to 77.
  await page.getByText('by Friday.').waitFor()
  await page.getByRole('textbox', { name: 'Ask anything…' }).fill(CHAT_QUESTION)
  await page.keyboard.press('Enter')
  await page.getByTestId('chat-answer').getByText('opens in April').waitFor()

  // Skips the wait for the first notes instead of sitting through 45 seconds.
  await page.clock.fastForward(FIRST_NOTES_MS)
  await header.getByText('Notes', { exact: true }).click()
  await page.getByText('Key decisions').waitFor()
  await header.getByRole('button', { name: 'Stop' }).click()
  await reads(user, 'TL;DR')
}

async function nameSpeaker(user: User, label: string, name: string) {
  await button(user, label).first().click()
  await user.page.getByRole('combobox', { name: 'Speaker name' }).fill(name)
  await user.page.keyboard.press('Enter')
}

async function acceptProposal(user: User) {
  await goTo(user, 'Meetings')
  await button(user, /^Updates from Contract with Norvale/).click()
  // The meeting may propose several changes; only the one about the rate is accepted.
  const change = user.page.getByRole('listitem').filter({ hasText: 'The monthly rate is' })
  await change.getByRole('button', { name: 'Accept' }).click()
  await knowsTheRate(user)
}

/** Only what was accepted stands among the facts of a person's page. */
function knowsTheRate({ page }: User) {
  return page
    .getByRole('region', { name: 'Facts and preferences' })
    .getByText('4,200 euros')
    .first()
    .waitFor()
}

async function askMemory(user: User) {
  const { page } = user
  await goTo(user, 'Meetings')
  await user.type('memory.hub.askPlaceholder', MEMORY_QUESTION)
  await page.keyboard.press('Enter')
  // Looks for the whole sentence, so the answer has to quote the transcript word for word.
  const quote = page.getByTestId('vault-answer').getByRole('listitem').filter({ hasText: RATE })
  await quote
    .getByTestId(/^passage-cite-/)
    .first()
    .click()
  // The citation must lead to the spoken line itself, which is then marked as cited.
  await page.locator('[id^=rev-utt-][class*=cited]').waitFor()
}

async function writeNote(user: User) {
  const { page } = user
  await goTo(user, 'Notes')
  await button(user, 'New note').first().click()
  // keyboard.type writes to whatever has the focus, so without this wait the first letters could
  // be lost.
  await page.locator('[contenteditable=true]:focus').waitFor()
  await page.keyboard.type(`${NOTE}\nAsk @anna`)
  await page.getByRole('option', { name: PARTNER }).click()
  // This mention is what lists the note on the partner's page, where findEverything opens it.
  await page.getByRole('link', { name: `@${PARTNER}` }).waitFor()
}

async function openMeeting(user: User) {
  await goTo(user, 'Meetings')
  await user.page
    .getByRole('main')
    .getByRole('button', { name: /^Contract with Norvale/ })
    .click()
}

async function shareMeeting(user: User): Promise<string> {
  await openMeeting(user)
  await button(user, 'Share').click()
  // Ticked before the link is copied, so that the share includes the sound.
  await user.page.getByLabel('Include audio recording').check()
  await button(user, 'Copy link').click()
  await reads(user, 'Link works now.')
  const link = await user.page.getByTestId('share-link').innerText()
  // Closes the dialog, which would otherwise lie over the window.
  await user.page.keyboard.press('Escape')
  return link
}

async function openAsGuest(link: string) {
  // A browser of its own has no session of the account, so the link alone must be enough.
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  await page.goto(link)
  await page.locator('#transcript').getByText(RATE).waitFor()
  expect(await page.locator('#transcript').innerText()).toContain(PARTNER)
}

async function findEverything(user: User) {
  const { page } = user
  await openMeeting(user)
  await button(user, 'Summary').click()
  await reads(user, 'TL;DR')
  await page.getByRole('article').getByRole('button', { name: 'Notes' }).click()
  await user.reads('Key decisions')
  await button(user, 'Recordings').click()
  // The eight lines end at (7 + 1) * 1000 = 8000 ms, so a complete recording is longer than 8
  // seconds. Until the metadata is loaded the duration is NaN, which isn't greater than 8, so the
  // wait goes on.
  await page.waitForFunction(() => (document.querySelector('audio')?.duration ?? 0) > 8)
  await button(user, /^Ask about this meeting/).click()
  await reads(user, CHAT_QUESTION)

  await goTo(user, 'Contacts')
  await page.getByRole('region', { name: 'People' }).getByRole('button', { name: PARTNER }).click()
  await knowsTheRate(user)
  await page
    .getByRole('region', { name: 'Notes that mention this' })
    .getByRole('button', { name: NOTE })
    .click()
  await page.locator('[contenteditable=true]').getByText(NOTE).waitFor()

  await goTo(user, 'Chat')
  await button(user, 'History').click()
  // The question was asked on the Meetings page of the other computer, yet has to be in the
  // history of the chat here.
  await button(user, MEMORY_QUESTION).click()
  await page.getByTestId('vault-answer').getByText(RATE).waitFor()
}
