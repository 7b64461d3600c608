/*
 * Works through contacts, search, the graph and the naming of speakers with the keyboard, checking
 * where focus lands and what was stored. One app and one vault serve all tests, and two contacts
 * named Sam Cole make every choice by name ambiguous. A page's title tells that it has opened, and
 * the store's entity id tells which namesake it shows. The order matters: later tests add more Sam
 * Coles, and the ids expected at the end count them all.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, editVault, saveMeeting, signUp, withReplies } from '../support/seed.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/** Two people of one name; everything here is done with keys alone. */
const SAMS = ['person:sam-cole', 'person:sam-cole-2']

let app: App
beforeAll(async () => {
  app = await launchApp()
  await signUp(app.page, 'ada@example.com')
  // The flag another lets a name be entered twice, so the second Sam Cole gets an id of his own,
  // ending in -2, and isn't folded into the first.
  const person = { op: 'upsertEntity', kind: 'person', another: true } as const
  await editVault(
    app.page,
    ['Anna Berg', 'Sam Cole', 'Sam Cole'].map(name => ({ ...person, name })),
  )
  await saveMeeting(app.page, 'Harbour planning', 1, [
    ['Anna Berg', 'The crane arrives in May.'],
    ['Sam Cole', 'I will check the contract.'],
  ])
})
afterAll(() => app.discard())

const title = (name: string) => app.page.getByRole('heading', { level: 1, name, exact: true })
/**
 * Gives the label of the focused control, or else its text. With nothing focused the active
 * element is the body, whose text is the whole page, so that matches no control's name.
 */
const focused = () =>
  app.page.evaluate(() => {
    const { activeElement: element } = document
    return element?.getAttribute('aria-label') ?? element?.textContent?.trim() ?? ''
  })
/**
 * Namesakes share a title, so only the id can tell them apart.
 */
const shownPerson = () => app.page.evaluate(() => __meetingStore.getState().selectedEntityId)

/** As often as it takes to reach the control of that name, which may only just be opening. */
async function press(key: 'Tab' | 'Shift+Tab', name: string): Promise<void> {
  // Polling this has an effect on purpose: each try presses the key once more and then looks where
  // focus went. At least one press always happens, even if the wanted name already has focus.
  const reaches = async () => {
    await app.page.keyboard.press(key)
    return focused()
  }
  await expect.poll(reaches, { interval: 5 }).toBe(name)
}

async function openContacts(): Promise<void> {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('Open contacts')
  // Enter runs whichever option is selected, so it waits until the typed command is that option.
  await page.getByRole('option', { name: 'Open contacts', selected: true }).waitFor()
  await page.keyboard.press('Enter')
  await title('Contacts').waitFor()
}

test('a contact opens once, the keyboard goes on in the page, and comes back to the same namesake', async () => {
  const { page } = app
  await openContacts()
  await press('Tab', 'Sam Cole')
  // The same name again moves on to the second Sam Cole, since press() leaves the current control
  // first.
  await press('Tab', 'Sam Cole')
  // held down
  for (let i = 0; i < 5; i++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await title('Sam Cole').waitFor()
  const second = await shownPerson()
  // Either id will do, because the order of the namesakes in the list isn't fixed here; the check
  // after the way back is what counts.
  expect(SAMS).toContain(second)
  await page.keyboard.press('Tab')
  expect(await focused()).toBe('Back')
  // Repeated keydowns on Back must go back one step only and stop at Contacts.
  for (let i = 0; i < 5; i++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await title('Contacts').waitFor()
  await expect.poll(focused).toBe('Sam Cole')
  // Focus on 'Sam Cole' could be either of the two, so he is opened again and his id compared.
  await page.keyboard.press('Enter')
  await title('Sam Cole').waitFor()
  expect(await shownPerson()).toBe(second)
})

test("the browser's keys for Find and Back do the same here, on any layout and beside an open panel", async () => {
  const { page } = app
  await openContacts()
  await page.getByTestId('sidebar-research').click()
  await page.getByRole('dialog', { name: 'Agentic search' }).waitFor()
  // The key is a Cyrillic letter while the code names the physical F key, so the shortcut must go
  // by position and not by letter. It bubbles so that listeners further up hear it from the
  // focused element.
  const find = { key: 'а', code: 'KeyF', ctrlKey: true, bubbles: true }
  await page.evaluate(init => document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', init)), find)
  expect(await focused()).toBe('Search')
  await press('Tab', 'Anna Berg')
  await page.keyboard.press('Enter')
  await title('Anna Berg').waitFor()
  await page.keyboard.press('Alt+ArrowLeft')
  await title('Contacts').waitFor()
  await page.getByRole('button', { name: 'Close Agentic search' }).click()
})

test('the way back saves the title that is being typed', async () => {
  const { page } = app
  const id = await saveMeeting(page, 'Quay', 1, [])
  await page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
  await press('Tab', 'Rename meeting')
  await page.keyboard.press('Enter')
  // The stored title must be 'Old quay' and not 'QuayOld quay', so typing has to replace the old
  // one.
  await page.keyboard.type('Old quay')
  await page.keyboard.press('Alt+ArrowLeft')
  // Asks the library and not the store, since only that shows the title was saved.
  const stored = async () => dataOf(await page.evaluate(id => pellwyn.files.getMeetingData(id), id))
  await expect.poll(async () => (await stored())?.metadata.title).toBe('Old quay')
})

test('a page that opens by itself leaves what is marked to who is typing', async () => {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('Open it')
  // Marks the last word, 'it', in the open palette; the page change that follows must leave both
  // focus and marking alone.
  await page.keyboard.press('Control+Shift+ArrowLeft')
  await page.evaluate(() => __meetingStore.getState().setCurrentView('notes'))
  await title('Notes').waitFor()
  expect(await page.evaluate(() => String(getSelection()))).toBe('it')
  // Closes the palette, which would otherwise be open when the next test begins.
  await page.keyboard.press('Escape')
})

test('adding a contact ends where it began', async () => {
  const { page } = app
  await openContacts()
  await press('Tab', 'Add')
  await page.keyboard.press('Enter')
  // Keys typed before the dialog's field has focus would go elsewhere.
  await page.locator('[role=dialog] :is(input, textarea):focus').waitFor()
  await page.keyboard.type('Anna Berg')
  await press('Tab', 'Add')
  await page.keyboard.press('Enter')
  await page.getByText('Anna Berg is already in Contacts.').waitFor()
  await page.keyboard.press('Escape')
  // The dialog has an Add button as well, but it is closed now, so this is the one on the page
  // that opened it.
  await expect.poll(focused).toBe('Add')
  await title('Contacts').waitFor()
})

test('the graph is searched, enlarged and left by a node, and is there again after the way back', async () => {
  const { page } = app
  await openContacts()
  await press('Tab', 'Graph view')
  await page.keyboard.press('Enter')
  await press('Tab', 'Zoom in')
  await page.keyboard.press('Enter')
  await press('Tab', 'Open node list')
  await page.keyboard.press('Enter')
  await page.keyboard.type('anna')
  await page.getByRole('option', { name: /^Anna Berg, Person/ }).waitFor()
  await page.keyboard.press('Enter')
  await title('Anna Berg').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  // The way back leads to the graph from which the node was opened, not to the plain list of
  // contacts.
  await page.getByRole('region', { name: 'Knowledge graph' }).waitFor()
})

test('an open question shows who may be meant now, and says when somebody is gone', async () => {
  const { page } = app
  await page.evaluate(() => __meetingStore.getState().openPerson('person:sam-cole', 'vault-browser'))
  const question = page.getByRole('region', { name: 'Which Sam Cole?' })
  await question.waitFor()
  const others = question.getByRole('button', { name: /^Sam Cole/ })
  expect(await others.count()).toBe(2)
  const attributes = { role: 'pilot' }
  // Added while the question is open, so the new choice must appear without reopening it. This
  // third Sam Cole takes the id ending in -3.
  await editVault(page, [{ op: 'upsertEntity', kind: 'person', name: 'Sam Cole', another: true, attributes }])
  await press('Tab', 'Sam Cole · pilot')
  await page.keyboard.press('Enter')
  // The refusal is staged only while this callback runs. Accept keeps focus, so the Enter after it
  // repeats the decision with the app's own handler.
  await withReplies(page, { 'memory:decideProposal': { success: false, code: 'contact_gone' } }, async () => {
    await press('Tab', 'Accept')
    await page.keyboard.press('Enter')
    await question.getByText('no longer in Contacts').waitFor()
  })
  await page.keyboard.press('Enter')
  await question.getByText('Accepted').waitFor()
})

test('a speaker who is none of the namesakes is somebody new, during the meeting and after it', async () => {
  const { page } = app
  await page.evaluate(() => {
    __meetingStore.getState().resetMeeting()
    // A running meeting is only set up in the store, so no sound or speech service is needed.
    __meetingStore.setState({
      state: 'recording',
      currentView: 'meeting',
      isSttConnected: true,
      meetingId: 'now',
    })
    __meetingStore.getState().addUtterance({
      id: 'u',
      speaker_id: 1,
      channel: 1,
      text: 'Good morning.',
      start: 0,
      end: 2,
      language: 'en',
      confidence: 1,
      is_final: true,
      words: [],
    })
  })
  const isNobodyKnown = async () => {
    await page.getByText('Which Sam Cole?').waitFor()
    await press('Tab', 'Someone new named Sam Cole')
    await page.keyboard.press('Enter')
  }
  // Speaker ids count from 0 and the labels from 1, so the utterance of speaker 1 is shown under
  // this name.
  await press('Tab', 'Speaker 2')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Sam Cole')
  await page.keyboard.press('Enter')
  await isNobodyKnown()
  const linked = () =>
    page.evaluate(() => __meetingStore.getState().speakers.find(({ id }) => id === 1)?.entityId)
  // The plain id, -2 and -3 are taken by the setup and the test before, so somebody new becomes
  // -4. Linking to a namesake would give one of those.
  await expect.poll(linked).toBe('person:sam-cole-4')
  // Ends the pretended recording, so that the second half starts from home with a stored meeting.
  await page.evaluate(() => {
    __meetingStore.getState().resetMeeting()
    __meetingStore.getState().setCurrentView('home')
  })

  const id = await saveMeeting(page, 'Roof', 1, [['Speaker 2', 'The roof leaks.']])
  await page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
  await press('Tab', 'Transcript')
  await page.keyboard.press('Enter')
  await press('Tab', 'Speaker 2')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Sam Cole')
  await page.keyboard.press('Enter')
  await isNobodyKnown()
  const stored = async () =>
    dataOf(await page.evaluate(id => pellwyn.files.getMeetingData(id), id))?.metadata.speakers.map(
      ({ entityId }) => entityId,
    )
  // The same answer after the meeting makes yet another person, -5, and doesn't reuse -4. The
  // first speaker was never named and stays without a link.
  await expect.poll(stored).toEqual([undefined, 'person:sam-cole-5'])
})
