/*
 * Takes one account through contacts, memory and projects, and at the end hands the app to a
 * second account. beforeAll plants people and a meeting, and the tests then build on what earlier
 * ones left, so their order counts: the person created in the first test is erased near the end.
 * Data is planted through the seed helpers or the pellwyn bridge and checked on the page, with
 * jumpTo as the usual way from page to page. withReplies makes chosen bridge channels fail while
 * its callback runs, and the steps after it show the recovery.
 */
import type { Locator } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { pressByHand } from '../support/hand.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, editVault, saveMeeting, signUp, withReplies } from '../support/seed.ts'

declare const pellwyn: Pellwyn

/**
 * Used as a person's name. Anywhere that inserts names as HTML would turn it into an image
 * element, which the graph test looks for.
 */
const MARKUP = '<img src=x onerror=alert(1)>'
/**
 * as const keeps the literal values as types instead of widening them to boolean and string.
 */
const diskFull = { success: false, code: 'disk_full' } as const

let app: App
const pageErrors: Error[] = []
beforeAll(async () => {
  app = await launchApp()
  const { page } = app
  // Attached before the sign-up, so errors during it count too.
  page.on('pageerror', error => pageErrors.push(error))
  await signUp(page, 'ada@example.com')
  await editVault(
    page,
    ['Anna Berg', 'Ben Lee', 'Ben', 'Carla Diaz', MARKUP].map(name => ({
      op: 'upsertEntity',
      kind: 'person',
      name,
    })),
  )
  await saveMeeting(page, 'Harbour planning', 1, [
    ['Anna Berg', 'The crane arrives in May.'],
    ['Ben Lee', 'Good.'],
  ])
})
// Nothing empties this array, so one page error fails the later tests as well.
afterEach(() => expect(pageErrors).toEqual([]))
afterAll(() => app.discard())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const region = (name: string) => app.page.getByRole('region', { name, exact: true })
/**
 * Exact, because 'Harbour' would otherwise also match the heading 'Harbour planning'.
 */
const title = (name: string) => app.page.getByRole('heading', { level: 1, name, exact: true })

/**
 * Opens a page through the palette. option is the text expected on the selected entry, given
 * separately when the query is only a part of it, is spelled differently or leads to a create
 * entry.
 */
async function jumpTo(text: string, option = text): Promise<void> {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog').getByRole('combobox').fill(text)
  // Enter takes whatever is selected at that moment, so the expected entry must be selected first.
  // Waiting for the dialog to go keeps the next key or click off the palette.
  await page.getByRole('option', { selected: true }).filter({ hasText: option }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

test('the palette finds people and meetings, and creates somebody new', async () => {
  // The query uses full-width capitals, so the search has to ignore both letter width and case.
  await jumpTo('ＢＥＲＧ', 'Anna Berg')
  await title('Anna Berg').waitFor()
  await jumpTo('harbour', 'Harbour planning')
  await title('Harbour planning').waitFor()
  await jumpTo('Quinn Zhu', 'Create person “Quinn Zhu”')
  await title('Quinn Zhu').waitFor()
})

test('the graph joins people who spoke in the same meeting', async () => {
  const { page } = app
  // Asks the page for reduced motion. The last line takes the wish back, since later tests use the
  // same page.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await jumpTo('Open contacts')
  await button('Graph view').click()
  await page.getByRole('switch', { name: 'Meetings' }).click()
  await page.getByRole('searchbox', { name: 'Search graph' }).fill('be')
  await button('Open node list').click()
  // Only these two nodes may be left before the canvas is clicked, as the click relies on where
  // their link lies.
  await page.getByText('2 nodes').waitFor({ timeout: 15_000 })
  // their link crosses the middle
  const panel = region('One shared meeting')
  // Links on a canvas are not elements that can be located, so the click goes to its centre, where
  // Playwright aims by default. Hovering and clicking are repeated until the layout has put the
  // link there and the panel opens.
  await expect
    .poll(
      async () => {
        await page.locator('canvas').hover()
        await page.locator('canvas').click()
        return panel.count()
      },
      { timeout: 15_000, interval: 300 },
    )
    .toBe(1)
  await panel.getByRole('button', { name: 'Harbour planning' }).click()
  await title('Harbour planning').waitFor()
  await page.emulateMedia({ reducedMotion: null })
})

test('contacts are searched, and a name that is markup stays text in the graph', async () => {
  const { page } = app
  // Two projects with similar names join the people. The notice must still speak of one possible
  // duplicate, so this pair may not be counted.
  await editVault(
    page,
    ['Website', 'Website launch'].map(name => ({ op: 'upsertEntity', kind: 'project', name })),
  )
  await jumpTo('Open contacts')
  await page.getByText('One possible duplicate needs review.').waitFor()
  await page.getByRole('searchbox').fill('carla')
  await expect.poll(() => region('People').getByRole('button').count()).toBe(1)
  await page.getByRole('searchbox').fill('')

  await editVault(page, [{ op: 'addRelationship', from: MARKUP, to: 'Anna Berg', type: 'knows' }])
  await button('Graph view').click()
  await page.getByRole('searchbox', { name: 'Search graph' }).fill('onerror')
  await button('Open node list').click()
  // Exact, because '1 node' is also part of a text such as '11 nodes'.
  await page.getByText('1 node', { exact: true }).waitFor()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  // An image element has no text, so a tooltip that parsed the name as HTML would give an empty
  // string here instead of the whole name.
  await expect
    .poll(async () => {
      await page.locator('canvas').hover()
      return page.locator('.float-tooltip-kap').textContent()
    })
    .toBe(MARKUP)
  await page.locator('canvas').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open' }).click()
  await title(MARKUP).waitFor()
  expect(await page.locator('main img').count()).toBe(0)
})

test('a profile is corrected; a failed write keeps what was typed and says why', async () => {
  const { page } = app
  await jumpTo('Carla Diaz')
  await button('Edit details').click()
  await page.getByRole('textbox', { name: 'Role' }).fill('Pilot')
  // The save fails only inside this callback. The Enter after it is pressed without retyping or
  // clicking, so both the text and the focus must have survived the failure.
  await withReplies(page, { 'vault:applyEdit': diskFull }, async () => {
    await page.keyboard.press('Enter')
    await page.getByText('Could not save the change. The disk is full.').waitFor()
  })
  await page.keyboard.press('Enter')
  await button('Edit details').waitFor()
  // toEqual on the attributes allows no others beside the role.
  expect(
    dataOf(await page.evaluate(() => pellwyn.vault.get())).entities['person:carla-diaz']?.attributes,
  ).toEqual({ role: 'Pilot' })

  await region('Meeting timeline').getByRole('button', { name: 'Edit linked meetings' }).click()
  await page.getByRole('checkbox', { name: 'Harbour planning' }).click()
  await button('Open meeting').waitFor()

  await button('Add relationship').click()
  // A label typed by hand is stored with the type 'custom' and the words in label, and the
  // relation starts at person:self.
  await page.getByRole('combobox', { name: 'Label' }).fill('Mentor')
  await page.keyboard.press('Enter')
  await region('Relationships and roles').getByRole('button', { name: 'Mentor' }).waitFor()
  const carla = dataOf(await page.evaluate(() => pellwyn.memory.entity('person:carla-diaz')))
  expect(carla?.relations).toMatchObject([{ fromId: 'person:self', type: 'custom', label: 'Mentor' }])
})

test('a memory that fails to load is not shown as an empty one', async () => {
  const { page } = app
  // While loading fails, the page must offer a retry and no way to update the person, which would
  // suggest a memory that is merely empty. The retry after the callback meets the real reply.
  await withReplies(page, { 'memory:entity': diskFull }, async () => {
    await jumpTo('Ben Lee')
    await page.getByRole('alert').getByRole('button', { name: 'Try again' }).waitFor()
    expect(await button('Update person').count()).toBe(0)
  })
  await button('Try again').click()
  await region('Relationships and roles').waitFor()
})

test('a note becomes a proposal, which is accepted with other words', async () => {
  const { page } = app
  await jumpTo('Anna Berg')
  await page
    .getByRole('textbox', { name: 'Tell Tavrine about Anna Berg' })
    .fill('Anna Berg prefers calls in the morning.')
  await page.keyboard.press('Control+Enter')
  // The proposal is recognised by its Accept button, so Edit is pressed in that list item and not
  // in another.
  await page
    .getByRole('listitem')
    .filter({ has: button('Accept') })
    .getByRole('button', { name: 'Edit' })
    .click()
  await page.getByRole('textbox', { name: 'Correct the wording' }).fill('Prefers calls before ten.')
  // Saving the corrected words also accepts the proposal: no click on Accept follows, yet nothing
  // is left to decide.
  await button('Save').click()
  await page.getByText('All changes reviewed.').waitFor()
  await region('Facts and preferences').getByText('Prefers calls before ten.').waitFor()
})

test('a merge is taken back after a look at another page, where a half-written note waits', async () => {
  const { page } = app
  // A second, shorter name is what brings up the offer to merge.
  await editVault(page, [{ op: 'upsertEntity', kind: 'person', name: 'Carla' }])
  await jumpTo('Carla Diaz')
  await button('Merge Carla into this contact').click()
  await button('Merge Carla into this contact').waitFor({ state: 'detached' })
  const note = page.getByRole('textbox', { name: 'Tell Tavrine about Carla Diaz' })
  await note.fill('Met her at the')
  await jumpTo('Open Home')
  await jumpTo('Carla Diaz')
  // The draft is not saved by any button, so it has to outlive the visit to Home.
  expect(await note.inputValue()).toBe('Met her at the')
  await page.getByText('History of changes').click()
  const merge = page.getByText('Merged with Carla').last()
  // Goes up to the parent of the text, so that the Undo pressed belongs to this entry of the
  // history.
  await merge.locator('..').getByRole('button', { name: 'Undo' }).click()
  await button('Merge Carla into this contact').waitFor()
  await button('Keep separate').click()
  await button('Keep separate').waitFor({ state: 'detached' })
  // Clears the draft, because a later test needs this contact's field untouched.
  await note.fill('')
})

test('a double click deletes one fact, slower clicks one each, and all come back', async () => {
  const { page } = app
  const statements = ['Collects stamps.', 'Sails on Sundays.', 'Keeps bees.']
  for (const statement of statements)
    dataOf(
      await page.evaluate(
        statement =>
          pellwyn.memory.createItem({
            item: { kind: 'fact', epistemic: 'fact', subjectId: 'person:anna-berg', statement },
          }),
        statement,
      ),
    )
  await jumpTo('Anna Berg')
  const facts = region('Facts and preferences')
  const bins = facts.getByRole('button', { name: 'Delete', exact: true })
  await facts.getByText('Keeps bees.').waitFor()
  // The contact already has the fact accepted from the note, so the counts below are relative to
  // this number and not to the three facts added here.
  const before = await bins.count()
  // Raw input events let the test set the click count and the time itself, so a double click has
  // the same timing however slowly the test runs.
  const mouse = await page.context().newCDPSession(page)
  const start = Date.now()
  const click = async (control: Locator, clickCount: number, afterMs: number) => {
    // Measured again for each click, because the rows move up when one is deleted.
    const { x, y, width, height } = (await control.boundingBox())!
    const at = { x: x + width / 2, y: y + height / 2, button: 'left', clickCount } as const
    // The protocol counts in seconds: 200 ms after the start becomes start / 1000 + 0.2.
    const timestamp = (start + afterMs) / 1000
    await mouse.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at, timestamp })
    await mouse.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at, timestamp })
  }
  await click(bins.first(), 1, 0)
  await expect.poll(() => bins.count()).toBe(before - 1)
  // Three clicks at 0, 200 and 400 ms may remove two facts, not three, because a quick follow-up
  // belongs to the click before it. The one at 2000 ms stands alone and removes the third.
  await click(bins.first(), 2, 200)
  await click(bins.first(), 3, 400)
  await expect.poll(() => bins.count()).toBe(before - 2)
  await click(bins.first(), 1, 2000)
  await expect.poll(() => bins.count()).toBe(before - 3)

  // Undo follows the same rule: the clicks at 3000 and 3200 ms bring back one fact and the one at
  // 3400 ms another. That leaves one, which the keyboard restores.
  await click(button('Undo'), 1, 3000)
  await click(button('Undo'), 2, 3200)
  await expect.poll(() => bins.count()).toBe(before - 2)
  await click(button('Undo'), 3, 3400)
  await expect.poll(() => bins.count()).toBe(before - 1)
  await page.keyboard.press('Control+z')
  await expect.poll(() => bins.count()).toBe(before)
  for (const statement of statements) await facts.getByText(statement).waitFor()
})

test('the keyboard goes on from where a control vanished', async () => {
  const { page } = app
  for (const statement of ['Bring tea', 'Book a room', 'Call the port'])
    dataOf(
      await page.evaluate(
        statement =>
          pellwyn.memory.createItem({
            item: { kind: 'commitment', epistemic: 'fact', subjectId: 'person:carla-diaz', statement },
          }),
        statement,
      ),
    )
  await jumpTo('Carla Diaz')
  const promises = region('Commitments').getByRole('listitem')
  await promises.first().getByRole('button', { name: 'Mark done' }).focus()
  // Read before the key is pressed, because the second row moves up once the first is done.
  const second = await promises.nth(1).innerText()
  await page.keyboard.press('Enter')
  // The row must be gone before Tab is pressed. The focus then has to go on to the button of the
  // row that followed, not start again at the top of the page.
  await expect.poll(() => region('Commitments').getByRole('button', { name: 'Mark done' }).count()).toBe(2)
  await page.keyboard.press('Tab')
  const focused = page.locator('li:focus-within')
  expect([await focused.innerText(), await focused.locator(':focus').innerText()]).toEqual([
    second,
    'Mark done',
  ])
  // a field has nothing to undo before somebody types
  await page.getByRole('textbox', { name: 'Tell Tavrine about Carla Diaz' }).focus()
  // With nothing typed in the field, the shortcut reaches the last change of the memory, and the
  // finished commitment returns: two open ones become three.
  await page.keyboard.press('Control+z')
  await expect.poll(() => region('Commitments').getByRole('button', { name: 'Mark done' }).count()).toBe(3)
})

test('promises keep their places under the pointer, though only the nearest are shown', async () => {
  const { page } = app
  // Creates them one after another, waiting for each, so that they are stored in the order given.
  const promise = (...statements: string[]) =>
    page.evaluate(async statements => {
      const promised = { kind: 'commitment', epistemic: 'fact', subjectId: 'person:ben-lee' } as const
      for (const statement of statements)
        await pellwyn.memory.createItem({ item: { ...promised, statement } })
    }, statements)
  await promise(...Array.from({ length: 32 }, (_, i) => `Paint boat ${i}`))
  await jumpTo('Ben Lee')
  const promises = region('Commitments').getByText(/^Paint boat \d+$/)
  await expect.poll(() => promises.count()).toBe(30)
  const before = await promises.allTextContents()
  // Marks the third row, the one that before[2] holds, with the pointer left over the list.
  await pressByHand(region('Commitments').getByRole('button', { name: 'Mark done' }).nth(2))
  await region('Commitments').getByText('Done', { exact: true }).waitFor()
  await promise('Paint boat 32')
  await region('Commitments').getByText('Paint boat 32').waitFor()
  // While the pointer rests there, the finished row keeps its place and the new one may only come
  // after the first 30.
  expect((await promises.allTextContents()).slice(0, 30)).toEqual(before)
  // Moving the pointer away lets the list settle. Of 33 created and one done, 32 are open, of
  // which 30 are shown.
  await page.mouse.move(0, 0)
  await expect.poll(() => promises.count()).toBe(30)
  expect(await promises.allTextContents()).not.toContain(before[2])
})

test('whoever was removed from Contacts is found again by name, and restored', async () => {
  const { page } = app
  await jumpTo('Anna Berg')
  await button('Remove or delete').click()
  await page.getByRole('radio', { name: /Delete what Tavrine learned/ }).check()
  // it is disabled, and takes no focus, until the dialog knows what would go
  await button('Continue').click({ trial: true })
  // The key presses that follow go to whatever has the focus.
  await button('Continue').focus()
  // held down
  for (let i = 0; i < 5; i++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  // Five presses without a release act as one key held down. The first may move the dialog on, but
  // the repeats must not confirm the deletion, so the warning still has to be waiting.
  await page.getByText('This cannot be undone.').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Back' }).click()
  await page.getByRole('radio', { name: /Remove from Contacts/ }).check()
  await button('Continue').click()
  await button('Remove from Contacts').click()
  await button('Done').click()

  await jumpTo('Open contacts')
  await page.getByRole('searchbox').fill('anna')
  await button('Anna Berg').click()
  await button('Restore contact').waitFor()
  await button('Back').click()
  // Going back must keep the search as it was left.
  expect(await page.getByRole('searchbox').inputValue()).toBe('anna')
  // For a removed contact the palette offers only to create the name. Choosing that leads to the
  // old contact with its restore button and not to a second person.
  await jumpTo('Anna Berg', 'Create person “Anna Berg”')
  await button('Restore contact').click()
  await button('Restore contact').waitFor({ state: 'detached' })
  await button('Back').click()
  await jumpTo('Anna Berg')
})

test('a commitment of a project shows at home until it is done', async () => {
  const { page } = app
  await button('Projects').click()
  await button('New project').click()
  // Typed without looking for a field, so a new project has to put the focus in its name.
  await page.keyboard.type('Harbour')
  await page.keyboard.press('Enter')
  await title('Harbour').waitFor()
  // The owner and counterparty decide the wording 'owes you' on the home page. The due date lies
  // in the past, so the commitment is overdue on whatever day the test runs.
  const item = {
    kind: 'commitment',
    epistemic: 'fact',
    subjectId: 'person:anna-berg',
    ownerId: 'person:anna-berg',
    counterpartyId: 'person:self',
    statement: 'Send the crane contract',
    contextProjectId: 'project:harbour',
    dueDate: '2020-01-01',
  } as const
  dataOf(await page.evaluate(item => pellwyn.memory.createItem({ item }), item))

  // The meeting is put in the same project, so that the commitment opened from Home can list it
  // under Meetings.
  await jumpTo('Harbour planning')
  await button('Add to project').click()
  await page.getByRole('menuitemradio', { name: 'Harbour' }).click()
  await button('Project: Harbour').waitFor()

  await jumpTo('Open Home')
  await page.getByRole('button', { name: /Send the crane contract.*Overdue.*Anna Berg owes you/ }).click()
  await region('Meetings').getByText('Harbour planning').waitFor()
  await button('Mark done').click()
  await button('Mark done').waitFor({ state: 'detached' })
  await button('Back').click()
  // Home must be drawn first. On the page being left, the missing button would prove nothing.
  await region('Memory').waitFor()
  await page.getByRole('button', { name: /^Send the crane contract/ }).waitFor({ state: 'detached' })
})

test('a page follows a merge, survives hiding its contact, and is left after the erasure', async () => {
  const { page } = app
  await jumpTo('Ben')
  // Merges through the bridge while the page of the absorbed person is open, so the page itself
  // has to move to the one that remains.
  dataOf(await page.evaluate(() => pellwyn.memory.merge({ intoId: 'person:ben-lee', fromId: 'person:ben' })))
  await title('Ben Lee').waitFor()

  await button('Remove or delete').click()
  // No choice is made first, so the option selected from the start is the removal that can be
  // undone.
  await button('Continue').click()
  await button('Remove from Contacts').click()
  await button('Restore contact').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Undo' }).click()
  await button('Restore contact').waitFor({ state: 'detached' })

  await button('Remove or delete').click()
  await page.getByRole('radio', { name: /Delete permanently/ }).check()
  await button('Continue').click()
  // The permanent choice has one step more than the removal above, and after it the name must be
  // typed.
  await button('Continue').click()
  expect(await button('Delete permanently').isDisabled()).toBe(true)
  // Extra spaces and other capitals are accepted for the name. Until something is typed the button
  // stays disabled.
  await page.keyboard.type(' ben  LEE')
  await button('Delete permanently').click()
  await region('Memory').waitFor()

  await jumpTo('Quinn Zhu')
  await title('Quinn Zhu').waitFor()
  // Erased through the bridge while the page is open, so the page has to notice by itself. The
  // person comes from the first test.
  dataOf(
    await page.evaluate(() =>
      pellwyn.memory.deleteEntity({
        entityId: 'person:quinn-zhu',
        scope: 'permanent',
        confirmName: 'Quinn Zhu',
      }),
    ),
  )
  await page.getByText('Person not found.').waitFor()
})

test('a memory setting that was not saved goes back', async () => {
  const { page } = app
  const pause = page.getByRole('switch', { name: 'Pause memory' })
  await jumpTo('Open Settings')
  const refused = { success: false, code: 'folder_refused' } as const
  // The switch may move at once, but after the refusal it must return to what is stored.
  await withReplies(page, { 'memory:setSettings': refused }, async () => {
    await pause.click()
    await page.getByText('The folder can’t be written to.').waitFor()
    await expect.poll(() => pause.isChecked()).toBe(false)
  })
  // where the memory can't tell what it stored, nothing is shown; a summary written just now may hide it first
  await withReplies(page, { 'memory:setSettings': refused, 'memory:getSettings': refused }, async () => {
    // Presses whatever switch is there right now and does nothing when there is none, where
    // click() would wait for one to appear.
    await pause.evaluateAll(switches => switches.forEach(one => void (one as HTMLElement).click()))
    await pause.waitFor({ state: 'detached' })
  })
  // Leaving and coming back loads the settings afresh, now that the real replies are back.
  await jumpTo('Open contacts')
  await jumpTo('Open Settings')
  expect(await pause.isChecked()).toBe(false)
  await pause.click()
  await expect
    .poll(async () => dataOf(await page.evaluate(() => pellwyn.memory.getSettings())).paused)
    .toBe(true)
})

test("a contact's page says what a summary says as soon as that is written", async () => {
  const { page } = app
  await editVault(page, [{ op: 'upsertEntity', kind: 'person', name: 'Mia Quay' }])
  await saveMeeting(page, 'Dredging', 1, [['Mia Quay', 'The channel is closed.']])
  // The hold must be in place before the meeting is opened, or the summary could be finished
  // before its progress text is seen.
  await app.control('model-replies', { for: 'summary', held: true })
  const isWriting = page.getByText('Generating summary...')
  await jumpTo('Dredging')
  await isWriting.waitFor()
  await jumpTo('Mia Quay')
  await page.getByRole('heading', { name: 'Mia Quay' }).first().waitFor()
  // The contact's page must show that the summary is still being written, so that the text after
  // the release appears on a page already open.
  await isWriting.waitFor()
  await app.control('model-replies/release', {})
  await page.getByText('The channel is closed.').waitFor()
})

test('the next account sees nothing of this one, even when its own data fails to load', async () => {
  const { page } = app
  await page.evaluate(() => pellwyn.auth.signOut())
  // The new account's first load fails, which is when data left from the old account would still
  // be on show.
  await withReplies(page, { 'vault:get': diskFull }, async () => {
    await signUp(page, 'grace@example.com')
    expect(await page.locator('main').innerText()).not.toMatch(/Anna|Harbour/)
    await button('Contacts').click()
    await page.getByText('Could not load contacts. Try again.').waitFor()
  })
  // Only now does the load succeed, and the list it brings must not contain the other account's
  // people.
  await button('Try again').click()
  await title('Contacts').waitFor()
  expect(await button('Anna Berg').count()).toBe(0)
})
