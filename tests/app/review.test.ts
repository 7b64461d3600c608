/*
 * Drives the running application through the review page of a meeting and checks the result in the
 * page, on the clipboard and in the files of the meeting's folder. The tests share one application
 * and one signed-in user, so meetings, names in the vault and the recorded tone stay for the tests
 * that come later. A test usually saves a meeting through the bridge, opens it through the page's
 * store, then works with mouse and keyboard as a user would. Files are mostly polled, because they
 * may be written after the page has already changed.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { StoredLine } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { pressByHand } from '../support/hand.ts'
import { type App, launchApp } from '../support/launch.ts'
import { dataOf, editVault, signUp, withReplies } from '../support/seed.ts'

/**
 * These two exist only as globals of the application's page. They can be used inside functions
 * given to page.evaluate, which run there, but not in the test process itself.
 */
declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

/**
 * Set in beforeAll, so helpers may read it only while a test runs, not while the file is being
 * loaded.
 */
let app: App
beforeAll(async () => {
  app = await launchApp()
  await signUp(app.page, 'ada@example.com')
})
afterAll(() => app.discard())

/**
 * The misspelt "carier" stands in the second and the fourth line and is what the search for two
 * matches counts on. Speaker 1 has two lines, so naming that speaker can be checked on a line
 * other than the one pressed.
 */
const said: Array<[speaker: number, text: string]> = [
  [0, 'We agreed to move the launch to May.'],
  [1, 'Anna will write to the carier by Friday.'],
  [2, 'Good.'],
  [1, 'The carier has the old contract.'],
]

/**
 * Each line lasts half a second and follows the one before: the third (i = 2) runs from 1 to 1.5
 * seconds and the fourth ends at 2, which is the duration that saveMeeting states. The page
 * numbers its elements from 1, so line i is #rev-utt-(i + 1).
 */
const spokenLines = said.map(
  ([speaker_id, text], i): StoredLine => ({
    speaker_id,
    text,
    start: i * 0.5,
    end: i * 0.5 + 0.5,
    words: [],
  }),
)

/**
 * Saves a meeting by way of the bridge and returns its id and its folder, which the tests read
 * directly. The arguments travel as one array because page.evaluate hands over a single value. A
 * voiceHint belongs to Speaker 2, and a title counts as typed by the user unless "auto" is given.
 */
function saveMeeting(
  title: string,
  lines = spokenLines,
  voiceHint?: string[],
  titleSource: 'user' | 'auto' = 'user',
): Promise<{ id: string; folder: string }> {
  return app.page.evaluate(
    async ([title, lines, voiceHint, titleSource]) => {
      const answer = await pellwyn.files.generateMeetingId()
      const id = (answer.success && answer.data) || ''
      // Undefined until recordTone has run in this page; from then on each meeting saved here gets
      // the sound.
      const { tone } = globalThis as { tone?: Uint8Array }
      const saved = await pellwyn.files.saveMeeting(
        id,
        {
          meeting_id: id,
          title,
          title_source: titleSource,
          date: '2026-12-21T14:00:00.000Z',
          duration_seconds: 2,
          languages_detected: ['en'],
          speakers: [
            { id: 0, label: 'Me' },
            { id: 1, label: 'Speaker 2', voiceHint },
            { id: 2, label: 'Speaker 3' },
          ],
        },
        lines,
        tone,
      )
      // Throwing inside the page rejects the evaluate call, so a failed save ends the test here
      // with its own message and not later at some missing text.
      if (!saved.success) throw new Error(saved.error)
      return { id, folder: saved.data ?? '' }
    },
    [title, lines, voiceHint, titleSource] as const,
  )
}

/** From now on meetings have two seconds of sound in a file that, being recorded live, doesn't say so. */
function recordTone(): Promise<void> {
  // Records an oscillator in the page for about 2.2 seconds in real time and leaves the bytes in a
  // global of the page, where saveMeeting picks them up. They don't have to pass through the test
  // process.
  return app.page.evaluate(async () => {
    const context = new AudioContext()
    const sound = context.createMediaStreamDestination()
    const oscillator = context.createOscillator()
    oscillator.connect(sound)
    oscillator.start()
    const recorder = new MediaRecorder(sound.stream, { mimeType: 'audio/webm' })
    const parts: Blob[] = []
    recorder.ondataavailable = event => parts.push(event.data)
    // With a time slice of 200 ms the recorder hands out its data in pieces during the recording,
    // and ondataavailable collects them in order.
    recorder.start(200)
    await new Promise(resolve => setTimeout(resolve, 2200))
    // The listener has to be there before stop is called. The stop event follows the last piece of
    // data, so after it the parts are complete.
    const stopped = new Promise(resolve => recorder.addEventListener('stop', resolve))
    recorder.stop()
    await stopped
    Object.assign(globalThis, { tone: new Uint8Array(await new Blob(parts).arrayBuffer()) })
  })
}

/**
 * Opens the review directly through the store, without a way through the list of meetings.
 */
const open = (id: string) =>
  app.page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
/**
 * Waits until the text is visible somewhere. The filter matters because the page also holds text
 * that doesn't show, such as the transcript behind the summary; the match is on a part of the
 * text.
 */
const reads = (text: string) => app.page.getByText(text).filter({ visible: true }).first().waitFor()

test('a corrected line is in the files, and a refused one can be saved again', async () => {
  const { page } = app
  const { id, folder } = await saveMeeting('Launch')
  // The notes are made before the page is opened, since the end of this test replaces the misspelt
  // word in summary.md and notes.json as well.
  dataOf(await page.evaluate(id => pellwyn.notes.generate(id, { force: true }), id))
  await open(id)
  await button('Transcript').click()

  await button('Good.').click()
  await page.getByRole('textbox', { name: 'Transcript' }).fill('Very good.')
  // something in the background changed the meeting while the user types
  await page.evaluate(id => dispatchEvent(new CustomEvent('pellwyn:meeting-updated', { detail: { id } })), id)
  // The wait gives the page time to react to the event. If that reaction threw away the open text
  // field, Enter would save nothing and "Very good." would never appear as a line.
  await page.waitForTimeout(300)
  await page.keyboard.press('Enter')
  await button('Very good.').waitFor()
  // the keyboard goes on from there
  await expect.poll(() => page.locator(':focus').textContent()).toBe('Very good.')
  await expect
    .poll(() => readFileSync(join(folder, 'transcript.txt'), 'utf8'))
    .toContain('Speaker 3: Very good.')

  await button('Very good.').click()
  await page.getByRole('textbox', { name: 'Transcript' }).fill('Very good indeed.')
  await page.getByLabel('Said by').selectOption('Me')
  // The refusal holds for the Save inside the callback. The next Save comes after it and has to
  // succeed with the same text and the same speaker, neither of which is entered again.
  await withReplies(page, { 'files:correctTranscript': { success: false, code: 'disk_full' } }, async () => {
    await button('Save').click()
    await reads('Could not save the correction. The disk is full.')
  })
  // what was typed waits there for a second try
  await button('Save').click()
  // The element's text is time, speaker and words without anything between them. The third line
  // starts at 2 × 0.5 = 1 second, hence [00:01], and the label is now "Me" and no longer "Speaker
  // 3".
  await expect.poll(() => page.locator('#rev-utt-3').textContent()).toBe('[00:01]MeVery good indeed.')

  // Returns a function and not the text, so that expect.poll reads the file anew at each attempt.
  const written = (name: string) => () => readFileSync(join(folder, name), 'utf8')
  // The wrong word must be in both files first; otherwise its absence at the end would prove
  // nothing.
  for (const name of ['summary.md', 'notes.json']) await expect.poll(written(name)).toContain('carier')
  await button('Find and replace').click()
  await page.getByLabel('Find', { exact: true }).fill('carier')
  await page.getByLabel('Replace with').fill('carrier')
  // The second and the fourth line have the word once each. Waiting for the count makes sure that
  // the search is done before Enter replaces.
  await reads('2 matches')
  await page.keyboard.press('Enter')
  await reads('Replaced 2 in the transcript.')
  // Read once without polling: when the page reports the replacement, the transcript has to be on
  // the disk already. The summary and the notes below are given time to follow.
  expect(written('transcript.txt')()).toContain('The carrier has the old contract.')
  for (const name of ['summary.md', 'notes.json']) {
    await expect.poll(written(name)).toContain('carrier')
    // "carrier" with its double r doesn't contain "carier", so this check finds only places that
    // were left out.
    expect(written(name)()).not.toContain('carier')
  }
})

test('each line that is pressed can be typed into at once, and what is copied has the correction', async () => {
  const { page } = app
  const { id, folder } = await saveMeeting('One after another')
  await open(id)
  await button('Transcript').click()
  // No Enter is pressed between the lines. Pressing the next line, or at last the copy button, has
  // to save the one before and must not swallow the first letters typed after it.
  for (const [, text] of said) {
    await pressByHand(button(text))
    await page.keyboard.press('End')
    await page.keyboard.type(' Yes!')
  }
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await pressByHand(button('Copy transcript to clipboard'))
  const corrected = said.map(([, text]) => `${text} Yes!`)
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // Cuts time and speaker from each copied line, up to the first colon with a space after it. The
  // colon within a time such as 00:01 has no space behind it and doesn't end the match.
  await expect.poll(async () => (await copied()).replace(/^.*?: /gm, '').split('\n')).toEqual(corrected)
  const stored = () => JSON.parse(readFileSync(join(folder, 'transcript.json'), 'utf8')).utterances
  await expect.poll(() => stored().map(({ text }: StoredLine) => text)).toEqual(corrected)
})

test('a voice that was recognised offers its present name', async () => {
  // The person keeps the id made from the first spelling, person:ana-schmid, while the name
  // changes. The meeting below carries the old name as its voice hint, so the page has to find the
  // person by it and offer the new one.
  await editVault(app.page, [
    { op: 'upsertEntity', kind: 'person', name: 'Ana Schmid' },
    { op: 'renameEntity', entity: 'person:ana-schmid', name: 'Anna Schmidt' },
  ])
  const { id } = await saveMeeting('Known voice', spokenLines, ['Ana Schmid'])
  await open(id)
  await button('Transcript').click()
  await button('Speaker 2').last().click()
  await expect.poll(() => app.page.getByRole('option').first().textContent()).toBe('Anna Schmidt')
  await button('Sounds like Anna Schmidt?').click()
  await button('Anna Schmidt').last().waitFor()
})

test('a correction goes into its own line when others came before it meanwhile', async () => {
  const { page } = app
  const { id, folder } = await saveMeeting('Moved')
  await open(id)
  await button('Transcript').click()
  await button('Good.').click()
  await page.getByRole('textbox', { name: 'Transcript' }).fill('Very good.')
  const more: StoredLine = { speaker_id: 0, text: 'Hello.', start: 0, end: 0.1 }
  // Puts a line in front while the text field is open, which moves "Good." from the third place to
  // the fourth. A correction saved by its old place would overwrite "Anna will write to the carier
  // by Friday.", now the third.
  await page.evaluate(
    async ([id, lines]) => {
      // The speakers are read back and passed on unchanged, since updateTranscript takes them
      // together with the lines.
      const meeting = await pellwyn.files.getMeetingData(id)
      if (meeting.success && meeting.data)
        await pellwyn.files.updateTranscript(id, lines, meeting.data.metadata.speakers)
      dispatchEvent(new CustomEvent('pellwyn:meeting-updated', { detail: { id } }))
    },
    [id, [more, ...spokenLines]] as [string, StoredLine[]],
  )
  // The page must have taken in the new order before Enter is pressed, or the test would not cover
  // the case.
  await button('Hello.').waitFor()
  await page.keyboard.press('Enter')
  const stored = () => {
    const { utterances } = JSON.parse(readFileSync(join(folder, 'transcript.json'), 'utf8'))
    return utterances.map(({ text }: StoredLine) => text)
  }
  await expect.poll(stored).toContain('Very good.')
  // Compares the whole list, so a correction in the wrong line and a lost "Hello." would both be
  // noticed.
  expect(stored()).toEqual(['Hello.', ...said.map(([, text]) => text.replace('Good', 'Very good'))])
})

test('a search that is cleared leaves the page at the line that was found, which can be copied whole', async () => {
  const { page } = app
  const line = (i: number) => ({
    ...spokenLines[i % 3]!,
    text: i === 400 ? 'A zebra.' : `Line ${i}.`,
    start: i,
  })
  const { id } = await saveMeeting(
    'Long',
    Array.from({ length: 600 }, (_, i) => line(i)),
  )
  await open(id)
  await button('Transcript').click()
  await page.getByRole('searchbox', { name: 'Search transcript' }).fill('zebra')
  await page.locator('#rev-utt-401').waitFor()
  for (let i = 0; i < 5; i++) await page.keyboard.press('Backspace')
  await page.locator('#rev-utt-402').waitFor()
  // The found line has to lie more than 200 pixels below the upper edge of the window, so it
  // hasn't been scrolled out at the top.
  await expect
    .poll(() => page.locator('#rev-utt-401').evaluate(each => each.getBoundingClientRect().top))
    .toBeGreaterThan(200)

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate(() => {
    const [first, next] = [2, 403].map(n => document.getElementById(`rev-utt-${n}`)!)
    getSelection()!.setBaseAndExtent(first!, 0, next!, 0)
  })
  await page.keyboard.press('Control+c')
  // Reads the clipboard as plain text and as HTML and returns the lines of both, so each check
  // below runs over the two formats. In the HTML each line is expected to be one child of the
  // body.
  const copied = () =>
    page.evaluate(async () => {
      const [item] = await navigator.clipboard.read()
      const [plain, html] = await Promise.all(
        ['text/plain', 'text/html'].map(async type => (await item!.getType(type)).text()),
      )
      const page = new DOMParser().parseFromString(html!, 'text/html').body
      return [plain!.split('\n'), [...page.children].map(line => line.textContent)]
    })
  for (const lines of await copied()) {
    // those between them are not drawn
    expect(lines).toHaveLength(401)
    expect(lines.slice(-2)).toEqual(['[06:40] Speaker 2: A zebra.', '[06:41] Speaker 3: Line 401.'])
  }

  await page.evaluate(() => {
    const [from, to] = [401, 402].map(n => document.querySelector(`#rev-utt-${n} > :last-child`)!.firstChild!)
    getSelection()!.setBaseAndExtent(from!, 2, to!, 4)
  })
  await page.keyboard.press('Control+c')
  for (const lines of await copied())
    expect(lines).toEqual(['[06:40] Speaker 2: zebra.', '[06:41] Speaker 3: Line'])
  // Selecting all has to yield the 600 lines of the transcript, though only a part of them is
  // drawn.
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  for (const lines of await copied()) expect(lines).toHaveLength(600)
})

test('a summary is copied with the signs of its lists, and without the colours of the window', async () => {
  const { page } = app
  const { id } = await saveMeeting('Copied')
  await open(id)
  await reads('Key Decisions')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  // Selects from the start of the heading to offset 1 of the element after it, that is, past its
  // first child. That gives the heading and one item of the list.
  await page.evaluate(() => {
    const summary = [...document.querySelectorAll('h2')].find(each => each.textContent === 'Key Decisions')!
    getSelection()!.setBaseAndExtent(summary, 0, summary.nextElementSibling!, 1)
  })
  await page.keyboard.press('Control+c')
  const [plain, html] = await page.evaluate(async () => {
    const [copied] = await navigator.clipboard.read()
    return Promise.all(['text/plain', 'text/html'].map(async type => (await copied!.getType(type)).text()))
  })
  expect(plain).toBe('Key Decisions\n- We agreed to move the launch to May')
  expect(html).toContain('<strong>We agreed to move the launch to May</strong>')
  // A browser likes to write computed styles into copied HTML; the word must not occur in it at
  // all, neither as an attribute nor as an element.
  expect(html).not.toContain('style')
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  const all = await page.evaluate(async () =>
    (await (await navigator.clipboard.read())[0]!.getType('text/html')).text(),
  )
  expect(all).toContain('Key Decisions')
  // nor do the ways to other pages belong to it
  expect(all).not.toContain('Import meeting')
  // the transcript is on the page, but doesn't show
  expect(all).not.toContain('old contract')

  // The second meeting is opened on the same page, after a selection of everything. Selecting all
  // again has to take what is shown now.
  const next = await saveMeeting('Roof repair')
  await open(next.id)
  await reads('Roof repair')
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toContain('Roof repair')
})

test('a check box of a summary is one in a note, too', async () => {
  const { page } = app
  const { id, folder } = await saveMeeting('Boxes')
  // Replaces the summary on the disk before the page is opened, so the page shows these boxes.
  writeFileSync(join(folder, 'summary.md'), '## Next\n\n- [ ] Anna writes\n- [x] Ben **paid**')
  await open(id)
  await reads('Anna writes')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('li')!.parentElement!))
  await page.keyboard.press('Control+c')
  // The plain text has no signs for bold. The ** expected in the note further down must therefore
  // come from another format on the clipboard.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('- [ ] Anna writes\n- [x] Ben paid')
  await page.getByTestId('sidebar-notes').click()
  await button('New note').first().click()
  // Without the focus in the new note, the paste would go nowhere or to another element.
  await page.locator('[contenteditable=true]:focus').waitFor()
  await page.keyboard.press('Control+v')
  const note = () =>
    page.evaluate(async () => {
      // Takes the first note of the list as the one just made. A failed answer yields a value that
      // doesn't match, so the poll simply tries again.
      const notes = await pellwyn.memory.notesList()
      const note = await pellwyn.memory.noteGet((notes.success && notes.data?.[0]?.id) || '')
      return note.success && note.data?.markdown
    })
  await expect.poll(note, { timeout: 10_000 }).toBe('- [ ] Anna writes\n- [x] Ben **paid**')
})

test('a named speaker is named in every line and in the list of meetings, next time by the first name', async () => {
  const { page } = app
  // In the first round the full name is typed. In the second "Anna" is enough, and the page still
  // has to show "Anna Schmidt", a name it knows by then.
  for (const typed of ['Anna Schmidt', 'Anna']) {
    const { id, folder } = await saveMeeting('Names')
    await open(id)
    // Waits for the first summary, so that the reply set next is there for the summary written
    // after the naming. It contains the typed name, which tells the rounds apart.
    await reads('TL;DR')
    await app.control('model-replies', { for: 'summary', text: `# Meeting Summary\n\nWith ${typed}.` })
    await button('Transcript').click()
    await page.locator('#rev-utt-2').getByRole('button', { name: 'Speaker 2' }).click()
    await page.getByRole('combobox', { name: 'Speaker name' }).fill(typed)
    await page.keyboard.press('Enter')
    await page.locator('#rev-utt-4').getByText('Anna Schmidt').waitFor()
    await button('Back').click()
    await reads('Anna Schmidt')
    // nobody is there any more to name the next speaker
    const summary = () => readFileSync(join(folder, 'summary.md'), 'utf8')
    await expect.poll(summary, { timeout: 10_000 }).toContain(`With ${typed}.`)
  }
})

test('a name that was typed is kept by whoever leaves the page at once', async () => {
  const { page } = app
  const { id, folder } = await saveMeeting('Left')
  await open(id)
  await button('Transcript').click()
  await page.locator('#rev-utt-2').getByRole('button', { name: 'Speaker 2' }).click()
  // Typed without Enter: pressing Back is the only thing that ends the entry, and the name must
  // reach the file all the same.
  await page.keyboard.type('Berta')
  await button('Back').click()
  await expect.poll(() => readFileSync(join(folder, 'transcript.txt'), 'utf8')).toContain('Berta: Anna will')
})

test('the sound has its length and starts where a citation points', async () => {
  const { page } = app
  await recordTone()
  const { id } = await saveMeeting('Sound')
  await page.evaluate(
    id => __meetingStore.getState().openReviewAt({ meetingId: id, utteranceId: null, startSec: 1.4 }, 'home'),
    id,
  )
  await page.locator('#rev-utt-4').getByText('old contract').waitFor()
  await button('Recordings').click()
  const player = page.locator('audio')
  const state = () => player.evaluate((sound: HTMLAudioElement) => [sound.duration, sound.currentTime])
  // With precision 0, closeTo allows a difference below 0.5, so a length between 1.7 and 2.7
  // seconds passes. An unknown length, which a browser reports as Infinity, doesn't. The position
  // must be exactly the 1.4 of the citation.
  await expect.poll(state).toEqual([expect.closeTo(2.2, 0), 1.4])
  await button('Play').click()
  await expect.poll(async () => (await state())[1]).toBeGreaterThan(1.5)
})

test('who only looks at the title while the automatic one is written gets that one', async () => {
  const { page } = app
  const { id } = await saveMeeting('Provisional', spokenLines, undefined, 'auto')
  // Held before the meeting is opened, because opening it starts the summary that also brings the
  // automatic title.
  await app.control('model-replies', { for: 'summary', held: true })
  await open(id)
  await button('Rename meeting').click()
  // Leaves the title field without having typed. If that counted as a title given by the user, the
  // automatic one could no longer replace "Provisional" and the poll below would fail.
  await button('Export minutes').click()
  await page.getByRole('dialog').getByText('Generating summary...').waitFor()
  await page.keyboard.press('Escape')
  // Opens the field a second time so that the new title arrives while it is open. Enter must then
  // not write the old title back.
  await button('Rename meeting').click()
  await app.control('model-replies/release', {})
  const title = () =>
    page.evaluate(async id => {
      const meeting = await pellwyn.files.getMeetingData(id)
      return meeting.success && meeting.data?.metadata.title
    }, id)
  await expect.poll(title).not.toBe('Provisional')
  const written = await title()
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: String(written) }).waitFor()
  expect(await title()).toBe(written)
})

test('a summary that is written while the user reads another meeting belongs to its own', async () => {
  const { page } = app
  // The two meetings are saved one after the other. "Silent" has no lines, so there is nothing to
  // summarise and its page keeps saying so.
  const [spoken, silent] = [await saveMeeting('Spoken'), await saveMeeting('Silent', [])]
  await app.control('model-replies', { for: 'summary', held: true })
  await open(spoken.id)
  await reads('Generating summary...')
  await open(silent.id)
  await reads('No summary available yet.')
  const summary = () => readFileSync(join(spoken.folder, 'summary.md'), 'utf8')
  // While the reply is held the file has a placeholder, which shows that the writing has begun but
  // isn't finished.
  expect(summary()).toContain('_Generating summary..._')
  await app.control('model-replies/release', {})
  await expect.poll(summary).toContain('TL;DR')
  // There is no event to wait for when nothing should happen. The pause gives the finished summary
  // time to turn up on the wrong page.
  await page.waitForTimeout(300)
  await reads('No summary available yet.')
  await open(spoken.id)
  await reads('TL;DR')
})
