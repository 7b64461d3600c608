/*
 * Drives the notes of a running app by keys, clipboard, pointer and input method, and compares the
 * stored markdown with what was entered. Text goes into the editable field, the app saves it by
 * itself, and the tests read it back through the bridge, polling because the save comes later. The
 * tests share one profile and run in order: notes, the signed-in account and the interface
 * language carry over from one to the next. Tests that quit put a new app in the shared variable,
 * which is why the helpers look it up on each call.
 */
import type { Locator } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { pressByHand } from '../support/hand.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, editVault, saveMeeting, signUp, withReplies } from '../support/seed.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

let app: App
let meetingId: string
const pageErrors: Error[] = []
beforeAll(async () => {
  app = await launchApp()
  app.page.on('pageerror', error => pageErrors.push(error))
  await signUp(app.page, 'ada@example.com')
  // The brackets in the second name are there to test escaping, since a mention is itself written
  // with brackets.
  await editVault(
    app.page,
    ['Anna Berg', 'Ben [Ops] Lee'].map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  meetingId = await saveMeeting(app.page, 'Harbour planning', 1, [['Anna Berg', 'The crane arrives in May.']])
  await press(button('Notes'))
})
// An error thrown in the page would otherwise pass unseen. This also carries part of the paste
// test, whose markup throws if it is run.
afterEach(() => expect(pageErrors).toEqual([]))
afterAll(() => app.discard())

const button = (name: string) => app.page.getByRole('button', { name, exact: true }).first()
const body = () => app.page.locator('[contenteditable=true]')
/**
 * Focuses the control and presses Enter, so the mouse pointer stays where it was.
 */
const press = (control: Locator) => control.press('Enter')
/**
 * A line break in the text is pressed as Enter, so it can choose from an open menu as well as
 * start a new line.
 */
const type = (text: string) => app.page.keyboard.type(text)
const poll = <Value>(read: () => Promise<Value>, interval = 50) =>
  expect.poll(read, { timeout: 30_000, interval })

/**
 * Waits for the focus, as keys typed sooner would go to the button. The name is a parameter
 * because later tests run in Japanese.
 */
async function newNote(name = 'New note'): Promise<void> {
  await press(button(name))
  await app.page.locator('[contenteditable=true]:focus').waitFor()
}

/**
 * Hands the field an event that carries HTML and no plain text, without touching the real
 * clipboard.
 */
const paste = (html: string) =>
  body().evaluate((field, html) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', html)
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }, html)

/** Newest first; none while the memory is opening. */
function stored() {
  return app.page.evaluate(async () => {
    const list = await pellwyn.memory.notesList()
    // The list supplies ids and each note is read by a call of its own. Promise.all keeps the
    // order of the list, on which callers that take the first note rely.
    const notes = await Promise.all(
      ((list.success && list.data) || []).map(({ id }) => pellwyn.memory.noteGet(id)),
    )
    // A note that could not be read becomes an empty array, which flatMap drops.
    return notes.flatMap(note => (note.success && note.data) || [])
  })
}
const texts = async () => (await stored()).map(({ markdown }) => markdown)

test('writes mentions, links and tasks by keyboard alone', async () => {
  const { page } = app
  await newNote()
  // the contacts were asked for before this
  await stored()
  await type(
    '/head\nCrane & quay\nWith 田中 and @ben\nat[[harb\nmail@ben\n/check\nCall @anna b\ndue:2020-01-31',
  )
  // Within a label only the closing bracket is escaped, as that is the one that would end it: 'Ben
  // [Ops\] Lee'.
  const markdown = `# Crane & quay

With 田中 and @[person:ben-ops-lee|Ben [Ops\\] Lee] at[[meeting:${meetingId}|Harbour planning]] mail@ben

- [ ] Call @[person:anna-berg|Anna Berg] due:2020-01-31`
  await poll(texts).toEqual([markdown])

  await press(page.getByRole('tab', { name: 'Tasks' }))
  await page.getByText('Overdue').waitFor()
  await page.getByRole('checkbox', { name: 'Call Anna Berg' }).press('Space')
  // The tick was made in the list of tasks but has to change the note's own text.
  await poll(texts).toEqual([markdown.replace('[ ]', '[x]')])
  await press(page.getByRole('tab', { name: 'Notes' }))
  await body().getByRole('checkbox', { checked: true }).waitFor()

  await press(page.getByRole('listitem').getByRole('button', { name: 'Crane & quay' }))
  // Every read also presses ArrowLeft, so the caret walks back through the text until it selects a
  // mention as a whole. Polling ends at that moment, before another press could move past it.
  await poll(async () => {
    await page.keyboard.press('ArrowLeft')
    return body().locator('.ProseMirror-selectednode').count()
  }, 20).toBe(1)
  // Enter on the selected mention opens the contact, whose list of notes leads back to this one.
  await page.keyboard.press('Enter')
  await press(page.getByRole('region', { name: 'Notes that mention this' }).getByRole('button'))
  await body().getByRole('heading', { name: 'Crane & quay' }).waitFor()
})

test('deleting a note can be undone', async () => {
  // Acts on the note that the test before left open, the only one stored so far.
  await press(button('Delete note'))
  await poll(texts).toEqual([])
  await press(button('Undo'))
  await body().getByRole('heading', { name: 'Crane & quay' }).waitFor()
})

test('suggestions are applied when accepted', async () => {
  await newNote()
  await type('Anna Berg must order the crane.')
  await poll(() => button('Add suggestion: Anna Berg').count()).toBe(1)
  await press(button('Add suggestion: Anna Berg'))
  await body().getByRole('link', { name: '@Anna Berg' }).waitFor()
  // the choice is what is undone, not what was typed before
  await app.page.keyboard.press('Control+z')
  await poll(texts).toContain('Anna Berg must order the crane.')
})

test('undo reaches a note only while it shows and no other field is in use', async () => {
  const { page } = app
  await newNote()
  await type('Row home')
  const places = [
    page.getByRole('textbox', { name: 'Title' }),
    page.getByRole('searchbox'),
    page.getByRole('tab', { name: 'Tasks' }),
  ]
  // Each place takes the focus from the note, and Ctrl+Z there must leave 'Row home' alone. Back
  // in the note, a single undo removes all of it.
  for (const place of places) {
    await pressByHand(place)
    await page.keyboard.press('Control+z')
    expect(await body().textContent()).toBe('Row home')
  }
  await press(page.getByRole('tab', { name: 'Notes' }))
  await pressByHand(body())
  await page.keyboard.press('Control+z')
  await poll(() => body().textContent()).toBe('')
})

test('pasted markup runs nothing and forges no token', async () => {
  await newNote()
  // The image and the script would each throw if they ran. The first token's id holds ']]
  // [[note:b', which would close one link and start another, so just its text is kept. The second
  // is well formed and stays a mention, named by its label and not by its text 'x'.
  await paste(
    `<p><b>Safe</b><img src=x onerror="throw 1"><script>throw 2</script> <a href="javascript:alert(1)">link</a>
       <span data-note-token data-kind="note" data-id="a]] [[note:b">forged</span>
       <span data-note-token data-kind="mention" data-id="person:gone" data-label="Gone">x</span></p>`,
  )
  await poll(texts).toContain('**Safe** link forged @[person:gone|Gone]')
  // No contact has this id, so the mention is shown but cannot be opened.
  await body().getByRole('link', { name: '@Gone', disabled: true }).waitFor()
})

/**
 * Signs that markdown or HTML could take as markup, used here as plain text: stars, backticks,
 * tildes, angle brackets, double underscores and a leading dash, along with indentation, a tab and
 * an empty line.
 */
const TECHNICAL = `rm *.tmp *.log && ls *foo* \`date\` ~/bin:~/lib <from>
SELECT sum(*), a.* FROM \`t\` WHERE x ** 2 ** 3 <> 4;
if __name__ == "__main__":
    print(a*b*c)\tx
on:
    - main

Dear Ann,`

test.each<[string, (text: string) => Promise<unknown>]>([
  ['typed', type],
  [
    'pasted',
    async text => {
      await app.page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
      await app.page.evaluate(text => navigator.clipboard.writeText(text), text)
      await app.page.keyboard.press('Control+v')
    },
  ],
])('text that is %s keeps every sign and space', async (way, enter) => {
  // Reads one string per block. An empty block reports a lone line break, which is turned into an
  // empty string so that it can be filtered out.
  const shown = () =>
    body().evaluate(field =>
      // biome-ignore lint/performance/useDomNodeTextContent: only this has the line breaks
      [...field.children].map(line => (line as HTMLElement).innerText.replace(/^\n$/, '')),
    )
  const note = () => app.page.getByRole('listitem').getByRole('button', { name: `${way}: rm *.tmp` })
  await newNote()
  await enter(`${way}: ${TECHNICAL}`)
  // Leaves the note and opens it again from the list, so that the comparison is with what comes
  // back and not with the field as it was filled.
  await newNote()
  await press(note())
  // Empty blocks are dropped from what is shown, so the one empty line goes from the expected text
  // too.
  const words = `${way}: ${TECHNICAL}`.replace('\n\n', '\n')
  await poll(async () => (await shown()).filter(Boolean).join('\n')).toBe(words)
  expect(await body().locator('pre').count()).toBe(0)
})

test('copied lists have their signs, one line for each item, and come back as they were', async () => {
  const { page } = app
  const list = `- fruit
  - *apples*
    1. green
- bread

- [ ] call Ben
- [x] 見積もり`
  // The backslash keeps the star in 'a*b' a plain sign, so it has to survive the copy while the
  // stars around 'apples' do not.
  dataOf(await page.evaluate(markdown => pellwyn.memory.noteSave({ markdown }), `Copy\n\n${list}\n\n> a\\*b`))
  await press(page.getByRole('listitem').getByRole('button', { name: 'Copy' }))
  await body().getByText('bread').waitFor()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const copied = async (keys: string) => {
    await body().press(keys)
    return page.evaluate(() => navigator.clipboard.readText())
  }
  await page.keyboard.press('Control+a')
  // Plain text keeps bullets, numbers, boxes and indentation, but loses the emphasis and the empty
  // line between the two lists.
  const plain = list.replaceAll('*', '').replace('\n\n', '\n')
  expect(await copied('Control+x')).toBe(`Copy\n\n${plain}\n\na*b`)
  // The cut emptied the note. The emphasis and the quote come back although the plain text has
  // neither, so the paste has to use the richer form on the clipboard.
  await page.keyboard.press('Control+v')
  await poll(texts).toContain(`Copy\n\n${list}\n\n> a\\*b`)
  // A word selected inside an item is copied without the item's sign.
  for (const word of ['green', '見積もり']) {
    await body().getByText(word).last().click({ clickCount: 2 })
    expect(await copied('Control+c')).toBe(word)
  }
})

test('tasks copied from their list keep their boxes in a note', async () => {
  const { page } = app
  await press(page.getByRole('tab', { name: 'Tasks' }))
  // One of the two copied tasks is done, so it is not in the list until done ones are shown.
  await press(button('Show done'))
  await page.getByRole('region').getByText('見積もり').waitFor()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  await newNote()
  await page.keyboard.press('Control+v')
  // Tasks from other notes may stand between the two, so the pattern lets its dots cross line
  // breaks.
  await poll(texts).toContainEqual(expect.stringMatching(/☐ call Ben\n.*☑ 見積もり/s))

  // a box has no selection of its own
  await press(page.getByRole('tab', { name: 'Tasks' }))
  await page.getByRole('checkbox').last().focus()
  await page.keyboard.press('Control+a')
  const selected = () => page.evaluate(() => String(getSelection()))
  expect(await selected()).toContain('call Ben')
  // Changes the view through the store, with no key or click, so that the selection can be cleared
  // by nothing but the change of view.
  await page.evaluate(() => __meetingStore.getState().setCurrentView('vault-browser'))
  await page.getByRole('heading', { name: 'Contacts' }).waitFor()
  await poll(selected).toBe('')
  await press(button('Notes'))

  // a click leaves the keyboard beside the note
  await page.getByRole('listitem').getByRole('button', { name: /^Copy/ }).click()
  await body().getByText('bread').waitFor()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  // The focus is on the list's button, yet select all and copy have to take the open note, with
  // its boxes written as '- [ ]' and '- [x]'.
  expect(copied).toContain('- [ ] call Ben\n- [x] 見積もり\n\na*b')
})

test('tasks keep their places under the pointer, and are sorted once it leaves', async () => {
  const { page } = app
  const save = async (markdown: string, id?: string) =>
    dataOf(await page.evaluate(note => pellwyn.memory.noteSave(note), { markdown, id }))
  // Saved first and so listed second, because the tasks of the newest note lead.
  const { id } = await save('- [ ] Oars\n- [ ] Sails\n- [ ] Ropes')
  await save('- [ ] Maps\n- [ ] Flags')
  await press(page.getByRole('tab', { name: 'Tasks' }))
  // Earlier tests left tasks of their own, so the list is narrowed to the names used here.
  const tasks = () =>
    page.locator('label', { hasText: /^(Oars|Sails|Ropes|Nets|Maps|Flags)$/ }).allTextContents()
  await poll(tasks).toEqual(['Maps', 'Flags', 'Oars', 'Sails', 'Ropes'])
  await pressByHand(page.getByRole('checkbox', { name: 'Oars' }))
  await poll(texts).toContain('- [x] Oars\n- [ ] Sails\n- [ ] Ropes')
  // Renames the last task from outside. This makes the note the newest, which would move it to the
  // top, but the places must hold: 'Nets' appears where 'Ropes' was and the ticked 'Oars' stays.
  await save('- [x] Oars\n- [ ] Sails\n- [ ] Nets', id)
  await page.getByRole('checkbox', { name: 'Nets' }).waitFor()
  expect(await tasks()).toEqual(['Maps', 'Flags', 'Oars', 'Sails', 'Nets'])
  // Takes the pointer off the list. Now the changed note comes first and the finished 'Oars' goes.
  await page.mouse.move(0, 0)
  await poll(tasks).toEqual(['Sails', 'Nets', 'Maps', 'Flags'])
})

test('a click into a link sets the caret, and with Ctrl it opens', async () => {
  const { page } = app
  await newNote()
  await paste('<a href="https://example.com/">exmple</a>')
  // Replaces the page's send so that requests to open a link are recorded and go no further, while
  // other messages pass through. The handle refers to the live array, so reading it later shows
  // addresses added since.
  const opened = await page.evaluateHandle(() => {
    const addresses: string[] = []
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function (data) {
      const { t, url } = JSON.parse(String(data))
      if (t === 'link') addresses.push(url)
      else send.call(this, data)
    }
    return addresses
  })
  // The double click selects the misspelt word, and typing replaces it inside the link. The
  // address must stay, and nothing may have been opened.
  await body().getByRole('link').dblclick()
  await type('example')
  expect(await opened.jsonValue()).toEqual([])
  await poll(texts).toContain('[example](https://example.com/)')
  await body()
    .getByRole('link')
    .click({ modifiers: ['Control'] })
  expect(await opened.jsonValue()).toEqual(['https://example.com/'])
})

test('pasted code is a block of its own, and lines within other text', async () => {
  const { page } = app
  const code = 'def f(a, b):\n    return a*b\n\ny = 1'
  // Puts code on the clipboard as both plain text and HTML, with a div for each line, a br for the
  // empty one and the white space marked as preformatted.
  const pasteCode = () =>
    page.evaluate(async code => {
      const lines = code.split('\n').map(line => (line ? `<div><span>${line}</span></div>` : '<br>'))
      const html = `<meta charset="utf-8"><div style="white-space: pre;">${lines.join('')}</div>`
      const types = Object.entries({ 'text/plain': code, 'text/html': html })
      const blobs = types.map(([type, text]) => [type, new Blob([text], { type })])
      await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
    }, code)
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await pasteCode()
  await newNote()
  await page.keyboard.press('Control+v')
  await poll(texts).toContain(`\`\`\`\n${code}\n\`\`\``)
  await newNote()
  await type('Words')
  // Moves the caret before the 's', so the code lands inside 'Words' and the result starts with
  // 'Word' and ends with 's'.
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Control+v')
  // Within text there is no code block. A line break is written as two spaces at the line's end,
  // the four spaces of indentation as &nbsp;, the star gets a backslash, and the empty line starts
  // a new paragraph.
  await poll(texts).toContain('Worddef f(a, b):  \n&nbsp;&nbsp;&nbsp;&nbsp;return a\\*b\n\ny = 1s')
})

test('three dashes and Enter draw a line, and more dashes stay', async () => {
  await newNote()
  // Enter after exactly three dashes draws the line. Five dashes, or three with text behind them,
  // stay text and are escaped so that they do not turn into a line when read again.
  await type('---\n-----\n--- a/file')
  await poll(texts).toContain('---\n\n\\-----\n\n\\--- a/file')
})

test('keys for lists make lists, and never leave the text', async () => {
  const { page } = app
  // Hides the outer helper of the same name: this one sends keys to whatever has the focus.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await newNote()
  await type('- fruit\n')
  // An item can be just one level below the one above it, so the second and third Tab change
  // nothing, and must not move the focus away either.
  await press('Tab', 'Tab', 'Tab')
  await type('apples and pears\n[ ] call Ben')
  await poll(texts).toContain('- fruit\n  - apples and pears\n\n  - [ ] call Ben')
  // More presses than there are levels, to show that the surplus ones leave the caret in the text.
  await press('Shift+Tab', 'Shift+Tab', 'Shift+Tab', 'Shift+Tab')
  await type(' at noon')
  await poll(texts).toContainEqual(expect.stringContaining('call Ben at noon'))
  // Escape releases Tab from indenting, so the next one leaves the field. Without this the
  // keyboard could not get out.
  await press('Escape', 'Tab')
  expect(await page.locator('[contenteditable=true]:focus').count()).toBe(0)
})

test("keys pressed on a task's box tick it and go on, and write nothing", async () => {
  await newNote()
  await type('[] Buy\nsell')
  const boxes = body().getByRole('checkbox')
  // Taken together, the keys tick both boxes and end on the second. Enter and Delete are among
  // them because in text they would split or remove something, and here both tasks must keep their
  // words.
  for (const key of ['Escape', 'Tab', 'Enter', 'Space', 'Tab', 'Delete', 'Space']) {
    await app.page.keyboard.press(key)
    // a tick takes until then
    await app.page.evaluate(() => new Promise(requestAnimationFrame))
  }
  expect(await boxes.nth(1).evaluate(box => box === document.activeElement)).toBe(true)
  await poll(texts).toContain('- [x] Buy\n- [x] sell')
})

test("words typed after a press beside a task's box, which ticks it too, are kept", async () => {
  await newNote()
  await type('[] Buy\nsell')
  const label = await body().locator('label').first().boundingBox()
  if (!label) throw new Error('The task has no box.')
  // Clicks one pixel inside the label's right edge, at half its height, which is beside the box
  // and still ticks it. The caret lands before 'Buy'.
  await app.page.mouse.click(label.x + label.width - 1, label.y + label.height / 2)
  // nobody types within the frame that this takes
  await app.page.locator('[contenteditable=true]:focus').waitFor()
  await type('Oars to ')
  await poll(texts).toContain('- [x] Oars to Buy\n- [ ] sell')
})

test('a pasted table keeps its rows and cells apart, and a visit to the tasks keeps what can be undone', async () => {
  const { page } = app
  await newNote()
  await paste(
    `<table><tr><th>Item</th><th><p>Price</p></th></tr><tr><td>Crane</td><td><b>500</b></td></tr></table>`,
  )
  // The table becomes text: cells are parted by a bar, and rows by a line break, written as two
  // spaces at the line's end.
  const table = 'Item | Price  \nCrane | **500**'
  await poll(texts).toContain(table)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  await poll(texts).not.toContain(table)
  await press(page.getByRole('tab', { name: 'Tasks' }))
  await press(page.getByRole('tab', { name: 'Notes' }))
  // The tab still has the focus, and undo reaches a note only from inside it.
  await body().focus()
  await page.keyboard.press('Control+z')
  await poll(texts).toContain(table)
})

test('changes from elsewhere show at once, and cost no typed text', async () => {
  const { page } = app
  await newNote()
  await type('Mine')
  await poll(texts).toContain('Mine')
  // The newest note comes first, and the poll above has made sure that this one is stored.
  const id = (await stored())[0]?.id
  const saveElsewhere = (markdown: string) =>
    page.evaluate(note => pellwyn.memory.noteSave(note), { id, markdown })
  await page.keyboard.press('Home')
  await saveElsewhere('Mine and theirs')
  await body().getByText('Mine and theirs').waitFor()
  await type('Not ')
  await poll(texts).toContain('Not Mine and theirs')
  // The first undo takes back 'Not ' and the second 'Mine'. The words from elsewhere remain, and
  // their leading space is written as &nbsp; so that it is not lost.
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+z')
  await poll(texts).toContain('&nbsp;and theirs')
  await saveElsewhere('Theirs')
  await body().getByText('Theirs', { exact: true }).waitFor()
  await page.keyboard.press('End')
  // While saving fails, the typed words exist in the page alone. The note then changes elsewhere,
  // and neither version may overwrite the other: both have to end up stored.
  await withReplies(page, { 'memory:noteSave': { success: false, error: 'not-ready' } }, async () => {
    await type(' and mine')
    await page.getByText('Saving failed.').waitFor()
    await newNote()
  })
  await saveElsewhere('Theirs again')
  await poll(texts).toEqual(expect.arrayContaining(['Theirs and mine', 'Theirs again']))
})

test('the caret stays where it was between changes on both of its sides', async () => {
  await newNote()
  await type('Mine')
  await poll(texts).toContain('Mine')
  const id = (await stored())[0]?.id
  // Adds a paragraph before the caret and words after it in a single change. The caret must still
  // follow 'Mine', so ' too' goes there and not to the end.
  const markdown = 'So:\n\nMine **and** theirs'
  await app.page.evaluate(note => pellwyn.memory.noteSave(note), { id, markdown })
  await body().getByText('theirs').waitFor()
  await type(' too')
  await poll(texts).toContain('So:\n\nMine too **and** theirs')
})

test('who closes a dialog types on where the caret was', async () => {
  const { page } = app
  await newNote()
  await type('[] Crane\nquay')
  // Puts the caret at the start of 'quay', a place that differs from where a newly focused note
  // might put it.
  await page.keyboard.press('Home')
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog').locator('input:focus').waitFor()
  await page.keyboard.press('Escape')
  await type('Old ')
  await poll(texts).toContain('- [ ] Crane\n- [ ] Old quay')
})

test('a note that is too long stays within reach', async () => {
  const tooLong = app.page.getByText('This note is too long to save.')
  await newNote()
  // Inserted at once, not key by key: ten characters 90,001 times, which makes 900,010.
  await app.page.keyboard.insertText('long text '.repeat(90_001))
  await tooLong.waitFor()
  await newNote()
  await tooLong.waitFor({ state: 'detached' })
  // Pressed from the empty note, the button brings back the long one with its warning, and it can
  // then be shortened and saved.
  await newNote()
  await tooLong.waitFor()
  await app.page.keyboard.press('Control+a')
  await type('Short')
  await poll(texts).toContain('Short')
})

test('drafts stay with their account', async () => {
  const { page } = app
  await newNote()
  await withReplies(page, { 'memory:noteSave': { success: false, error: 'not-ready' } }, async () => {
    await type('For Ada only')
    dataOf(await page.evaluate(() => pellwyn.auth.signOut()))
    // Waits for the editor to go while saving still fails, so the draft cannot be stored before
    // the sign-out is complete.
    await body().waitFor({ state: 'detached' })
  })
  await signUp(page, 'bob@example.com')
  await press(button('Notes'))
  await newNote()
  await type('Of Bob')
  // An exact match: Ada's unsaved words must not appear among Bob's notes.
  await poll(texts).toEqual(['Of Bob'])
  dataOf(await page.evaluate(() => pellwyn.auth.signOut()))
  dataOf(await page.evaluate(() => pellwyn.auth.signIn('ada@example.com', 'a long password')))
  // Nothing is typed after signing in again, so the draft has to be stored by itself.
  await poll(texts).toContain('For Ada only')
})

test('quitting right after a key loses nothing', async () => {
  await press(button('Notes'))
  await newNote()
  await type('Last words')
  // There is deliberately no poll before this, as the last words may not be saved yet and quitting
  // has to see to it.
  await app.quit()
  // The same profile brings back the same data and account. The new app replaces the old one for
  // the helpers and for the final clean-up.
  app = await launchApp({ profile: app.profile })
  await poll(texts).toContain('Last words')
})

test('quitting right after a key in a very long list loses nothing', async () => {
  // 4000 items make each save handle a long text, which is a harder case for quitting than a few
  // words.
  const markdown = `${'- Order the **concrete** today\n'.repeat(4000)}- End`
  dataOf(await app.page.evaluate(markdown => pellwyn.memory.noteSave({ markdown }), markdown))
  await press(button('Notes'))
  await press(app.page.getByRole('listitem').getByRole('button', { name: 'Order the concrete' }))
  await app.page.locator('[contenteditable=true]:focus').waitFor()
  await type(' of it all')
  await app.quit()
  app = await launchApp({ profile: app.profile })
  // '- End of it all' is exactly 15 characters, so the end of the text is compared and not all of
  // its 4001 lines.
  await poll(async () => (await texts())[0]?.slice(-15)).toBe('- End of it all')
})

test('Japanese: the Enter or Escape that ends a composition does nothing else', async () => {
  const { page } = app
  // The language is applied by the reload and stays for the tests after this one, which is why
  // they use Japanese names for buttons and tabs.
  await page.evaluate(() => pellwyn.settings.set('uiLanguage', 'ja'))
  await page.reload()
  await press(button('メモ'))
  await newNote('新しいメモ')
  await type('/')
  // Playwright's keyboard cannot hold a composition open, so these steps speak the browser's own
  // protocol.
  const keys = await page.context().newCDPSession(page)
  await keys.send('Input.imeSetComposition', { text: 'チェック', selectionStart: 4, selectionEnd: 4 })
  await page.getByRole('option', { name: 'チェックリスト', selected: true }).waitFor()
  // Browsers report key code 229 for a key that the input method handles. This Enter confirms the
  // composed word and must not choose the menu's option, so the field still reads '/チェック'. The
  // Enter typed after it does choose.
  await keys.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await keys.send('Input.insertText', { text: 'チェック' })
  expect(await body().textContent()).toBe('/チェック')
  await type('\n見積もりを送る')
  await poll(texts).toContain('- [ ] 見積もりを送る')

  await keys.send('Input.imeSetComposition', { text: 'かい', selectionStart: 2, selectionEnd: 2 })
  // An Escape meant for the input method must not release Tab. If it did, the Tab below would
  // leave the note and '。' would be lost.
  await keys.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape', windowsVirtualKeyCode: 229 })
  await keys.send('Input.imeSetComposition', { text: '', selectionStart: 0, selectionEnd: 0 })
  await page.keyboard.press('Tab')
  await type('。')
  await poll(texts).toContain('- [ ] 見積もりを送る。')
})

test('Japanese: full-width signs open the menus, and stay signs where nobody chooses', async () => {
  const { page } = app
  await editVault(page, [{ op: 'upsertEntity', kind: 'person', name: '田中 美咲' }])
  const keys = await page.context().newCDPSession(page)
  // Composes a text and commits it in one go, as an input method does, with the caret at its end.
  const compose = async (text: string) => {
    await keys.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
    await keys.send('Input.insertText', { text })
  }
  const option = (name: string, selected = true) => page.getByRole('option', { name, selected }).waitFor()
  await newNote('新しいメモ')
  await compose('明日のMTG：＠田中')
  await option('田中 美咲')
  await type('\n')
  // The doubled corner bracket opens the menu for links as '[[' does. Once 'へ' is added Enter
  // chooses nothing, and the signs stay as they were typed.
  await compose('と「「港')
  await page.getByRole('listbox').waitFor()
  await compose('へ')
  await type('\n')
  await compose('・引用')
  // After '・' the option is offered but not selected, so Enter is a line break. With ArrowDown,
  // further below, the same kind of menu is used on purpose. A '・' inside a name opens none.
  await option('引用', false)
  await type('\n')
  await compose('ジョン・スミス')
  expect(await page.getByRole('listbox').count()).toBe(0)
  await type('\n')
  await compose('・チェック')
  await page.keyboard.press('ArrowDown')
  await type('\n')
  await compose('見積もり')
  // The second Enter, on an empty task, ends the list, so the heading that follows is not part of
  // it.
  await type('\n\n')
  await compose('／見出し')
  await type('\n')
  await compose('次回')
  // The contact's id is left open, since the test does not fix what is made of a Japanese name.
  await poll(texts).toContainEqual(
    expect.stringMatching(
      /^明日のMTG：@\[person:[^|]+\|田中 美咲\]と「「港へ\n\n・引用\n\nジョン・スミス\n\n- \[ \] 見積もり\n\n# 次回$/,
    ),
  )
})

test('a task is overdue from the day after, as this computer counts days', async () => {
  const { page } = app
  const zone = await page.context().newCDPSession(page)
  await zone.send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Tokyo' })
  // in Tokyo it is the second already
  await page.clock.setFixedTime('2030-03-01T20:00:00Z')
  await newNote('新しいメモ')
  await type('/check\nFirst due:2030-03-01\nSecond due:2030-03-02')
  await poll(texts).toContain('- [ ] First due:2030-03-01\n- [ ] Second due:2030-03-02')
  await press(page.getByRole('tab', { name: 'タスク' }))
  const facts = (task: string) =>
    page.getByText(task, { exact: true }).locator('xpath=../following-sibling::*')
  // It is five in the morning of 2 March in Tokyo. The first task was due the day before and is
  // overdue; the second is due today and shows its date. In UTC it would still be the first, and
  // neither would be late.
  await facts('First').getByText('期限切れ').waitFor()
  expect(await facts('Second').textContent()).toContain('3月2日')
})
