/*
 * Drives the app's question and answer pages as a user would, mostly by clicking and typing in the
 * page, while app.control scripts model replies, service faults and speech from outside. One app
 * and one account are shared by all the tests, which run in order and build on what earlier ones
 * left behind: the saved meeting, chats, contacts, the open view. Helpers such as ask and
 * storedChat pair an action on the screen with a look at what was stored through the pellwyn
 * bridge. The last test changes the account, so it has to stay last.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, editVault, saveMeeting, signUp } from '../support/seed.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/**
 * Milliseconds, accepted alike by expect.poll, vi.waitUntil and the page's own waitFor. It
 * replaces their much shorter or different defaults where a step waits for an answer or for stored
 * data.
 */
const PATIENCE = { timeout: 30_000 }

let app: App
beforeAll(async () => {
  app = await launchApp()
  await app.page.setViewportSize({ width: 1200, height: 800 })
  await signUp(app.page, 'ada@example.com')
  await saveMeeting(app.page, 'Pricing', 3, [
    ['Ben Ito', 'The retainer is 4,000 euros a month.'],
    ['Ben Ito', 'I will send the contract by Friday.'],
  ])
  // Later answers cite this meeting, so no test may start before a search for a word from its
  // first line reports it as found.
  const search = () => app.page.evaluate(() => pellwyn.memory.search({ query: 'retainer' }))
  await vi.waitUntil(async () => dataOf(await search()).status === 'found', PATIENCE)
})
afterAll(() => app.discard())

/**
 * Scripts the reply to a request of the given form. With pieceMs the text arrives in pieces at
 * that pace, which gives a test time to act while the answer is still being written.
 */
const nextReply = (form: string, text: string, pieceMs?: number) =>
  app.control('model-replies', { for: form, text, pieceMs })
/**
 * The exact flag holds for names given as strings; for a regular expression it is ignored.
 * Clicking fails when several buttons match, so a match also shows that the name is unique at that
 * moment.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
/**
 * A string matches any part of an element's text. Taking the first match keeps a wait from failing
 * when the same words stand in several places, such as an answer and a list.
 */
const text = (shown: string | RegExp) => app.page.getByText(shown).first()
const composer = () => app.page.getByRole('textbox', { name: 'Ask your business anything…' })
const dialog = () => app.page.getByRole('dialog')
/**
 * Sets the view in the store directly instead of through the sidebar. The view is handed over as
 * an argument because the inner function runs in the page and can't see variables of the test.
 */
const go = (view: 'home' | 'vault') =>
  app.page.evaluate(view => __meetingStore.getState().setCurrentView(view), view)
/**
 * Lists the names of every entity in the vault, companies as well as people, so the merge test can
 * look for "Norvale Ltd" here too.
 */
const contacts = async () =>
  Object.values(dataOf(await app.page.evaluate(() => pellwyn.vault.get())).entities).map(({ name }) => name)

/**
 * Enter is pressed once Send can be used. A question that follows a running answer or a change of
 * chat therefore waits here, for up to 30 seconds, instead of being sent too early.
 */
async function ask(question: string) {
  await composer().fill(question)
  await expect.poll(() => button('Send').isEnabled(), PATIENCE).toBe(true)
  await composer().press('Enter')
}

/**
 * Reads the contents of a chat's messages in order from storage, not from the screen. A chat is
 * looked up by its title, which in these tests is its first question; with equal titles the first
 * in the list counts. Without a match the result is undefined, which the deletion test relies on.
 */
async function storedChat(title: string) {
  const id = dataOf(await app.page.evaluate(() => pellwyn.chats.list())).find(
    chat => chat.title === title,
  )?.id
  return (
    id &&
    dataOf(await app.page.evaluate(id => pellwyn.chats.get(id), id))?.messages.map(({ content }) => content)
  )
}

/** A microphone that hums, whatever the machine has. Returns the streams that get opened. */
function plugInMicrophone() {
  // The result is a handle to an array that stays in the page, so reading it later also shows
  // streams opened after this call.
  return app.page.evaluateHandle(() => {
    const opened: MediaStream[] = []
    // The replacement lasts until the page is reloaded, and each call of it opens a stream of its
    // own.
    navigator.mediaDevices.getUserMedia = async () => {
      const context = new AudioContext()
      // An oscillator wired to a stream destination gives a steady tone, so a recording has sound
      // in it without any device.
      const [tone, microphone] = [context.createOscillator(), context.createMediaStreamDestination()]
      tone.connect(microphone)
      tone.start()
      opened.push(microphone.stream)
      return microphone.stream
    }
    return opened
  })
}

/** A task whose answer takes a few seconds to write. */
async function research(question: string) {
  // Delaying two chat requests by 1.5 seconds each keeps the task running long enough for its
  // progress bar to be seen and for a test to leave the chat or cancel.
  await app.control('faults', { path: '/api/llm/chat', delayMs: 1500, times: 2 })
  await app.page.getByTitle('Search all your past meetings for the next question').click()
  await ask(question)
  await app.page.getByRole('progressbar').waitFor()
}

test('a question from the home screen is answered, its citation opens the line, and the way back shows the chat', async () => {
  const { page } = app
  // S9 names no source, so it has to vanish from the answer while S1 becomes a link. The fifty
  // extra paragraphs make the answer much taller than the 800 pixel window, so the position after
  // coming back means something.
  await nextReply('homeAnswer', `It is 4,000 euros [S1] [S9].${'\n\nAnd so on.'.repeat(50)}`)
  await page.getByRole('main').getByRole('textbox').first().fill('What is the retainer?')
  await page.keyboard.press('Enter')
  await page.getByTestId('passage-cite-S1').waitFor()
  // Sending from the home screen must leave the cursor in the chat's composer, ready for the next
  // question.
  expect(await composer().evaluate(field => field === document.activeElement)).toBe(true)
  expect(await page.getByTestId('vault-answer').innerText()).not.toContain('S9')
  await page.getByTestId('passage-cite-S1').click()
  await page.locator('#rev-utt-1[class*=cited]').waitFor()
  await button('Back').click()
  await text('It is 4,000 euros').waitFor()
  // The position is read just once below, so any scrolling needs time to settle first.
  await page.waitForTimeout(300)
  // A citation scrolled out above the window has a negative y. One without a box gives undefined,
  // which fails this check as well.
  expect((await page.getByTestId('passage-cite-S1').boundingBox())?.y).toBeGreaterThan(0)
  // the sources are kept with the conversation
  await page.reload()
  await page.getByRole('searchbox').waitFor()
  await go('vault')
  await page.getByTestId('passage-cite-S1').click()
  await page.locator('#rev-utt-1[class*=cited]').waitFor()
  await button('Back').click()
})

test('an answer goes to the conversation where it was asked, or nowhere when that is deleted', async () => {
  await button('New chat').click()
  // The slow pace leaves the answer unfinished when a new chat is opened after its first word.
  await nextReply('homeAnswer', 'one two three four five six', 200)
  await ask('Count')
  await text(/^one/).waitFor()
  await button('New chat').click()
  // Only the full text passes, so an answer cut off by the switch to another chat would be
  // noticed. The count that follows shows that nothing of it landed in the new chat.
  await expect.poll(() => storedChat('Count'), PATIENCE).toEqual(['Count', 'one two three four five six'])
  expect(await app.page.getByTestId('vault-answer').count()).toBe(0)

  await button('History').click()
  await button('Count').click()
  await text('five six').waitFor()
  // Far longer than the next steps take, so the chat is deleted while its answer is still coming
  // in.
  await nextReply('homeAnswer', `seven ${'more '.repeat(500)}`, 100)
  await ask('Go on')
  await text(/^seven/).waitFor()
  await button('History').click()
  await dialog().getByRole('listitem').filter({ hasText: 'Count' }).getByTitle('Delete chat').click()
  await dialog().waitFor({ state: 'hidden' })
  // This question starts a fresh chat, with which the next test carries on. Its reply also gives
  // the deleted chat's answer time to turn up where it shouldn't.
  await ask('Dana Whitlock is the CFO at Norvale.')
  await text(/^Saved to contacts/).waitFor()
  expect(await storedChat('Count')).toBeFalsy()
})

test('what another device adds to the open conversation shows, and outlasts the next question', async () => {
  const title = 'Dana Whitlock is the CFO at Norvale.'
  // Two messages, the question and its reply, mean that the chat left open by the previous test is
  // completely stored.
  await expect.poll(() => storedChat(title), PATIENCE).toHaveLength(2)
  const [newest] = dataOf(await app.page.evaluate(() => pellwyn.chats.list()))
  // The message is added to the stored copy behind the page's back, so the page still holds the
  // shorter conversation until it is told of a change.
  const stored = dataOf(await app.page.evaluate(id => pellwyn.chats.get(id), newest!.id))!
  stored.messages.push({ role: 'user', content: 'Asked elsewhere' })
  await app.page.evaluate(stored => pellwyn.chats.save(stored), stored)
  // a sync announces what it applied as a change of the memory
  await editVault(app.page, [{ op: 'upsertEntity', kind: 'org', name: 'Elsewhere' }])
  await text('Asked elsewhere').waitFor()
  await ask('Asked here')
  // Positions 0 and 1 hold the first question and its reply. Had the page saved its old copy,
  // "Asked here" would stand at position 2 and "Asked elsewhere" would be gone.
  await expect
    .poll(async () => (await storedChat(title))?.slice(2, 4), PATIENCE)
    .toEqual(['Asked elsewhere', 'Asked here'])
})

test('a question that fails goes back into its field, and no reply is made up for it', async () => {
  await button('New chat').click()
  await ask('Count again')
  await expect.poll(() => storedChat('Count again'), PATIENCE).toHaveLength(2)
  // One failing request is enough for one question, and the repeated question further down gets
  // through again.
  await app.control('faults', { path: '/api/llm/chat', status: 400, times: 1 })
  await ask('And again')
  await app.page.getByRole('alert').filter({ hasText: 'Something went wrong' }).waitFor()
  expect(await composer().inputValue()).toBe('And again')
  // Still the first question and its reply: neither the failed question nor an error text was
  // stored.
  expect(await storedChat('Count again')).toHaveLength(2)
  // Enter alone is enough because the question is back in the field. Two questions with two
  // replies then make four messages.
  await composer().press('Enter')
  await expect.poll(() => storedChat('Count again'), PATIENCE).toHaveLength(4)
  expect(await storedChat('Count again')).not.toContainEqual(expect.stringContaining('went wrong'))
  await button('New chat').click()
})

test('research that ends while its chat is closed is stored there and announced', async () => {
  await button('New chat').click()
  await research('And the retainer?')
  // Leaving for the home screen closes the chat while its task is still running, so the answer has
  // to be stored without the chat on screen.
  await go('home')
  await text('Agentic search finished').waitFor()
  await expect
    .poll(async () => (await storedChat('And the retainer?'))?.[1], PATIENCE)
    .toContain('4,000 euros')
  // Leads back to the chat of the finished task, where the next test asks its own question.
  await button('Open chat').click()
  await app.page.getByTestId('research-turn').getByText('4,000 euros').first().waitFor()
})

test('the drawer cancels, pins and deletes tasks', async () => {
  await research('When is the contract due?')
  await app.page.getByTestId('sidebar').getByText('Agentic search').click()
  await dialog().getByRole('button', { name: 'Cancel' }).click()
  await app.page.getByTestId('research-turn').getByText('Cancelled').waitFor()
  await button('Delete').click()
  // The cancelled task is gone, and the one article left is the finished research of the previous
  // test, whose details are opened next.
  await expect.poll(() => dialog().getByRole('article').count()).toBe(1)
  await dialog().getByRole('article').getByRole('button').click()
  await button('Details').click()
  await text('AI calls').waitFor()
  await button('Pin').click()
  await button('Unpin').waitFor()
  await app.page.keyboard.press('Escape')
  await dialog().waitFor({ state: 'hidden' })
})

test('people are mentioned and created from the composer, and added in the dialog', async () => {
  // "whit" matches inside "Dana Whitlock". With the menu open, Enter takes the suggestion instead
  // of sending the question, and a space is put after the name so that typing can go on.
  await composer().pressSequentially('Ask @whit')
  await composer().press('Enter')
  await composer().pressSequentially('and @Zoe')
  await app.page.getByRole('option', { name: 'Create “Zoe”' }).click()
  await text('Zoe was added').waitFor()
  expect(await composer().inputValue()).toBe('Ask @Dana Whitlock and @Zoe ')

  await button('Add a contact').click()
  // A text without a name adds nobody and leaves the dialog open, so the same field can be filled
  // again with a name.
  await dialog().getByRole('textbox').fill('Hm, nobody in particular.')
  await button('Add').click()
  await text('Found nothing to add').waitFor()
  await dialog().getByRole('textbox').fill('Mara Lind')
  await button('Add').click()
  await button('Add details').click()
  await app.page.getByRole('heading', { name: 'Mara Lind', exact: true }).first().waitFor()
  await button('Back').click()
})

test('Japanese: a name that was converted opens the menu', async () => {
  const { page } = app
  await editVault(page, [{ op: 'upsertEntity', kind: 'person', name: '田中 美咲' }])
  await composer().fill('')
  const keys = await page.context().newCDPSession(page)
  // The composition is six characters long, so 6 puts the caret at its end, behind a full-width at
  // sign.
  await keys.send('Input.imeSetComposition', { text: '明日＠たなか', selectionStart: 6, selectionEnd: 6 })
  // while the user chooses how a word is written, the caret stands before it
  await keys.send('Input.imeSetComposition', { text: '明日＠田中', selectionStart: 0, selectionEnd: 0 })
  // Ends the composition by inserting the chosen writing. The menu has to find the mention now,
  // although the caret last stood at 0, before the sign.
  await keys.send('Input.insertText', { text: '明日＠田中' })
  await page.getByRole('option', { name: '田中 美咲', selected: true }).waitFor()
  await composer().press('Enter')
  // The full-width sign and the part typed after it are replaced by a plain "@", the contact's
  // full name and a space; the words before stay.
  expect(await composer().inputValue()).toBe('明日@田中 美咲 ')
  // Clears the field so that the mention doesn't leak into later tests.
  await composer().fill('')
})

test('speech is added to the text of the add dialog, and closing it releases the microphone', async () => {
  const streams = await plugInMicrophone()
  await button('Add a contact').click()
  await dialog().getByRole('textbox').fill('Meet ')
  const speak = async () => {
    await button('Start voice input').click()
    await text('Listening…').waitFor()
    // a clip under 0.4 s is refused
    await app.page.waitForTimeout(700)
    await button('Stop voice input').click()
  }
  // An empty script means that the clip is heard but yields no words.
  await app.control('speech-scripts?engine=file', [])
  await speak()
  await text('Could not prepare the text.').waitFor()
  // what held no words is spoken anew; what the service refused is kept
  await app.control('faults', { path: '/api/diarize/soniox', status: 503 })
  await speak()
  await button('Try again').waitFor(PATIENCE)
  // Lifting the refusal lets the kept clip go through on the next attempt, without a new
  // recording.
  await app.control('faults', undefined, 'DELETE')
  await app.control('speech-scripts?engine=file', [{ text: 'Ines Kahl' }])
  await button('Try again').click()
  await expect.poll(() => dialog().getByRole('textbox').inputValue(), PATIENCE).toBe('Meet Ines Kahl')

  await button('Start voice input').click()
  await text('Listening…').waitFor()
  await app.page.keyboard.press('Escape')
  // Three streams were opened: two by speak and one by the recording that Escape cuts off. "Try
  // again" opened none, and each of the three must have ended.
  await expect
    .poll(() => streams.evaluate(opened => opened.map(({ active }) => active)))
    .toEqual([false, false, false])
})

test('a removal and a merge can be undone, but only from their own notice', async () => {
  const names = ['Rita', 'Rita Stone', 'Omar', 'Omar Hart']
  await editVault(
    app.page,
    names.map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  await editVault(
    app.page,
    ['Norvale', 'Norvale Ltd'].map(name => ({ op: 'upsertEntity', kind: 'org', name })),
  )
  // Zoe and Mara Lind were added by an earlier test. Unticking one of the two proposals leaves
  // "Remove 1" as the button's name.
  await nextReply('contactRemovals', JSON.stringify({ remove: ['Zoe', 'Mara Lind'] }))
  await button('Clean up').click()
  await app.page.getByRole('checkbox', { name: 'Mara Lind' }).uncheck()
  await button('Remove 1').click()
  await text('Cleaned up 1').waitFor()
  expect(await contacts()).not.toContain('Zoe')
  await button('Undo').click()
  await text('Restored contacts').waitFor()
  expect(await contacts()).toContain('Zoe')

  const pair = (name: string) => dialog().getByRole('region', { name })
  // The first click acts on the pair's own region, the second on the region that asks for
  // confirmation. The defaults merge Rita Stone into Rita, which this test does twice.
  const merge = async (name = 'Rita Stone', into = 'Rita', kind = 'people') => {
    await pair(name)
      .getByRole('button', { name: `Merge ${kind}` })
      .click()
    await pair(`Merge these ${kind}?`)
      .getByRole('button', { name: `Merge ${kind}` })
      .click()
    await text(`Combined ${name} with ${into}.`).waitFor()
    expect(await contacts()).not.toContain(name)
  }
  await merge('Norvale Ltd', 'Norvale', 'entries')
  await merge()
  // Two merges came before, yet the click needs exactly one "Undo". It takes back the latest
  // merge, which is why the Rita pair can be merged again below.
  await button('Undo').click()
  await text('The merge was undone.').waitFor()
  await pair('Omar Hart').getByRole('button', { name: 'Not a duplicate' }).click()
  await pair('Omar Hart').waitFor({ state: 'hidden' })
  await merge()
  await button('Cancel').click()
  await composer().fill('@Yuki')
  await app.page.getByRole('option', { name: 'Create' }).click()
  await text('Yuki was added').waitFor()
  // A merge went just before, but the notice on the screen is about Yuki, and it must not offer to
  // undo something else.
  expect(await button('Undo').count()).toBe(0)
})

test('a running meeting shows what is known of a speaker once they are named', async () => {
  const { page } = app
  await go('home')
  await plugInMicrophone()
  await app.control('speech-scripts', [{ text: 'About the retainer and the contract.', speaker: '2' }])
  await page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await text('About the retainer').waitFor()
  await page.getByRole('banner').getByText('Context').click()
  // As long as the speaker has no name there is nothing to show. Naming them Ben Ito, who spoke in
  // "Pricing", is what brings that meeting into the context.
  await text('Link a speaker to a contact').waitFor()
  await page.getByRole('banner').getByText('Transcript').click()
  await button(/^Speaker \d/)
    .first()
    .click()
  await page.getByRole('combobox', { name: 'Speaker name' }).fill('Ben Ito')
  await page.keyboard.press('Enter')
  await page.getByRole('banner').getByText('Context').click()
  await page.getByRole('region', { name: 'Ben Ito' }).getByRole('button', { name: 'Show more' }).click()
  await text(/^Pricing · /).waitFor()

  await page.getByTitle('Search all your past meetings for the next question').click()
  await page.getByRole('textbox').fill('What is the retainer?')
  await page.keyboard.press('Enter')
  await page.getByRole('banner').getByRole('button', { name: 'Agentic search' }).click()
  await dialog().getByTestId('passage-cite-S1').first().click()
  await page.getByRole('dialog', { name: /^From Pricing/ }).waitFor()
  // The citation is shown in a dialog over the running meeting, without a button that would lead
  // away from it.
  expect(await button('Open').count()).toBe(0)
  await page.keyboard.press('Escape')
  // Ends the meeting, so that the last test doesn't start with one running.
  await page.getByRole('banner').getByRole('button', { name: 'Stop' }).click()
  await button('Back').waitFor()
})

test('an answer that is under way when the account changes never reaches the next one', async () => {
  await go('vault')
  await button('New chat').click()
  // Long and slow enough to be still under way while one account signs out and the other signs up.
  await nextReply('homeAnswer', `secret ${'more '.repeat(500)}`, 100)
  await ask('Something private')
  await text(/^secret/).waitFor()
  await app.page.evaluate(() => pellwyn.auth.signOut())
  await app.page.evaluate(() => pellwyn.auth.signUp('bea@example.com', 'a long password'))
  // A new account may land on either of two pages, so whichever field appears first will do.
  await composer().or(app.page.getByRole('searchbox')).first().waitFor()
  await go('vault')
  await ask('Mine')
  await expect.poll(() => storedChat('Mine'), PATIENCE).toHaveLength(2)
  // The one chat is "Mine": neither the earlier account's chat nor the rest of its answer was
  // stored here.
  expect(dataOf(await app.page.evaluate(() => pellwyn.chats.list()))).toHaveLength(1)
})
