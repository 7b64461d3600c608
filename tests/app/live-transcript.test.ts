/*
 * Drives the running app through Playwright and checks the live transcript: naming speakers,
 * correcting lines, scrolling, copying and a meeting that ends by itself. Tests put lines straight
 * into the renderer's store with `hears`, act with keyboard and mouse on what is drawn, and read
 * the result back from the page or the store. One app window serves the tests in turn, so
 * `beforeEach` clears the meeting and sets a connected recording again. The window size is not
 * part of that reset, so a test that changes it has to put it back.
 */
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { Utterance } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { pressByHand } from '../support/hand.ts'
import { type App, launchApp } from '../support/launch.ts'
import { withReplies } from '../support/seed.ts'

/**
 * The store is a global of the page, so this name has a value only inside functions that are
 * handed to `page.evaluate`.
 */
declare const __meetingStore: typeof useMeetingStore

let app: App
beforeAll(async () => {
  app = await launchApp()
  // The size is fixed because tests press at plain coordinates such as 900, 600 and compare boxes
  // with the window's edges.
  await app.page.setViewportSize({ width: 1000, height: 700 })
})
afterAll(() => app.discard())

const line = (i: number, speaker_id: number, text = `Line ${i}.`): Utterance => ({
  id: `u${i}`,
  speaker_id,
  channel: speaker_id,
  text,
  start: i * 5,
  end: i * 5 + 4,
  language: 'en',
  confidence: 1,
  is_final: true,
  words: [],
})

/**
 * The lines travel as an argument because the function runs in the page and can't see variables of
 * the test. They are added in one go, with no pause between them for the page to draw.
 */
const hears = (...lines: Utterance[]) =>
  app.page.evaluate(lines => {
    for (const line of lines) __meetingStore.getState().addUtterance(line)
  }, lines)

/**
 * `from` is a position in the store's list, not a line number. The two agree when lines were added
 * in order from 0.
 */
const heard = (from: number) =>
  app.page.evaluate(
    from =>
      __meetingStore
        .getState()
        .utterances.slice(from)
        .map(({ text }) => text),
    from,
  )

/**
 * A line counts when its whole height lies within the window. One that isn't drawn gets a top of
 * -1 and so is out of sight, which lets callers poll for a line before it exists.
 */
const isInSight = (text: string) =>
  app.page.getByRole('region', { name: 'Transcript' }).evaluate((view, text) => {
    const line = [...view.querySelectorAll('[data-line]')].find(each => each.textContent === text)
    const { top, bottom } = line?.getBoundingClientRect() ?? { top: -1, bottom: -1 }
    return top >= 0 && bottom <= innerHeight
  }, text)

beforeEach(async () => {
  await app.page.evaluate(() => {
    __meetingStore.getState().resetMeeting()
    // The store is told directly that a recording runs, so the tests need neither a microphone nor
    // a speech service.
    __meetingStore.setState({ state: 'recording', currentView: 'meeting', isSttConnected: true })
  })
})

test('a speaker gets a name by keyboard; the Enter that ends a Japanese word saves nothing', async () => {
  const { page } = app
  await hears(line(0, 0), line(1, 1), line(2, 0))
  const chip = page.getByRole('button', { name: 'Speaker 2', exact: true })
  await chip.focus()
  await page.keyboard.press('Enter')
  const field = page.getByRole('combobox')
  await field.pressSequentially('たなか')
  // While an input method composes a word, browsers report its keys with code 229 and
  // `isComposing`. This Enter accepts the word and must leave the field open. `keyboard.press`
  // would send an ordinary Enter, so the event is made by hand.
  await field.dispatchEvent('keydown', { key: 'Enter', keyCode: 229, isComposing: true, bubbles: true })
  expect(await field.inputValue()).toBe('たなか')
  await page.keyboard.press('Enter')
  const named = page.getByRole('button', { name: 'たなか', exact: true })
  // Saving closes the field, and the focus must return to the chip under its new name, or keyboard
  // users would lose their place.
  await expect.poll(() => named.evaluate(chip => chip === document.activeElement)).toBe(true)

  // a name typed for somebody else isn't lost when the user goes on with something else
  await page.getByRole('button', { name: 'Speaker 1', exact: true }).first().click()
  await page.keyboard.type('me')
  await page.mouse.click(900, 600)
  await expect.poll(() => page.getByRole('button', { name: 'Me', exact: true }).count()).toBe(2)
  expect(await field.count()).toBe(0)

  // nor when the press that leaves the field leads to another page
  await page.getByRole('button', { name: 'たなか', exact: true }).click()
  await page.keyboard.type('田中')
  await page.evaluate(() => {
    ;(document.activeElement as HTMLElement).blur()
    // The view changes in the same call as the blur, so the name has to be saved even though the
    // transcript goes away at once.
    __meetingStore.getState().setCurrentView('home')
  })
  const speakers = () => page.evaluate(() => __meetingStore.getState().speakers.map(({ label }) => label))
  await expect.poll(speakers).toEqual(['Me', '田中'])
})

const person = { score: 1, sharedMeetings: 0, coAttendeeOverlap: 0 }
/**
 * Both candidates have the same score and the reply says "ambiguous", so the app has to ask which
 * one is meant.
 */
const candidates = ['a', 'b'].map(id => ({ ...person, entityId: `person:${id}`, name: `Anna ${id}` }))
const whichAnna = { success: true, data: { status: 'ambiguous', candidates } } as const

test('who is named while speaking gets the name, though the words stand at somebody else’s until the sentence ends', async () => {
  const { page } = app
  const isStandIn = true
  // Shows a sentence that is still being spoken: not final, and one second long unless `given`
  // says otherwise. It shares its id with the final line that `ends` adds for the same i, perhaps
  // at another speaker.
  const begins = (i: number, speaker: number, given = {}) =>
    page.evaluate(line => __meetingStore.getState().updateInterimUtterance(line), {
      ...line(i, speaker, 'We will'),
      end: i * 5 + 1,
      is_final: false,
      isStandIn,
      ...given,
    })
  const ends = (i: number, speaker: number, given = {}) => hears({ ...line(i, speaker), isStandIn, ...given })
  // One name for each paragraph chip, from top to bottom, so a name that lands on the wrong voice
  // shows up as a changed or missing entry.
  const names = () => page.locator('[data-paragraph] [aria-haspopup=dialog]').allInnerTexts()
  const pressNewest = () => pressByHand(page.locator('[data-paragraph] [aria-haspopup=dialog]').last())
  await ends(0, 1)
  await pressNewest()
  await page.keyboard.type('Carla\n')
  await expect.poll(names).toEqual(['Carla'])

  // a typo is corrected while the sentence goes on, maybe with the next voice
  await begins(1, 1)
  await pressNewest()
  await page.keyboard.type('Emli\n')
  await expect.poll(names).toEqual(['Carla', 'Emli'])
  // The same sentence goes on: its end moves from 6 to 9.5, so the next press meets a line that
  // has grown since it was named.
  await begins(1, 1, { end: 9.5 })
  await pressNewest()
  await page.keyboard.type('Emil\n')
  await expect.poll(names).toEqual(['Carla', 'Emil'])
  await page.evaluate(() => __meetingStore.getState().setCurrentView('home'))
  // The sentence was named while it stood at speaker 1, who is Carla, and ends at speaker 2. Emil
  // must follow it there and Carla must keep her name, even though another view is shown when that
  // happens.
  await ends(1, 2)
  await page.evaluate(() => __meetingStore.getState().setCurrentView('meeting'))
  await expect.poll(names).toEqual(['Carla', 'Emil'])

  // the sentence ends while the name is typed, and began with a word of somebody else
  await begins(2, 2)
  await pressNewest()
  await page.keyboard.type('Bo')
  await ends(2, 2, { end: 10.5 })
  await ends(3, 3, { start: 10.5 })
  await page.keyboard.type('ris\n')
  await expect.poll(names).toEqual(['Carla', 'Emil', 'Boris'])

  await begins(4, 3)
  // The prepared reply holds while the callback runs, so the choice has to appear in there.
  // Linking can come afterwards.
  await withReplies(page, { 'memory:resolveSpeaker': whichAnna }, async () => {
    await pressNewest()
    await page.keyboard.type('Anna\n')
    await pressByHand(page.getByRole('radio', { name: 'Anna b' }))
  })
  await page.getByRole('button', { name: 'Link' }).click()
  await ends(4, 4)
  await expect.poll(names).toEqual(['Carla', 'Emil', 'Boris', 'Anna b'])

  // who only looks names nobody
  await begins(5, 4)
  await pressNewest()
  await ends(5, 5)
  // Nothing was typed, so Enter must not turn the shown label into a chosen name. The new voice,
  // id 5, keeps its plain "Speaker 6".
  await page.keyboard.press('Enter')
  await expect.poll(names).toEqual(['Carla', 'Emil', 'Boris', 'Anna b', 'Speaker 6'])
})

test('Escape forgets a name that was typed', async () => {
  const { page } = app
  await hears(line(0, 0), line(1, 1))
  const chip = page.getByRole('button', { name: 'Speaker 2', exact: true })
  await chip.click()
  await page.keyboard.type('Berta')
  await page.keyboard.press('Escape')
  // Gives a save that was wrongly started time to arrive. The chip is then found by its old label,
  // which also proves that the name is unchanged.
  await page.waitForTimeout(200)
  expect(await chip.evaluate(each => each === document.activeElement)).toBe(true)
})

test('what opens at the newest lines is in sight, and so is "Stop" in a narrow window without a connection', async () => {
  const { page } = app
  // The last line repeats a sentence of 19 characters 30 times. Its editor is tall and opens at
  // the bottom edge, where its buttons are most easily pushed out of the window.
  await hears(
    ...Array.from({ length: 30 }, (_, i) => line(i, i % 2)),
    line(30, 1, 'The carrier waits. '.repeat(30)),
  )
  // Compares just the right and bottom edges, the ones that something opened at the newest line
  // could cross.
  const isWhole = async (name: string) => {
    const { x, y, width, height } = (await page.getByRole('button', { name, exact: true }).boundingBox())!
    const window = page.viewportSize()!
    return x + width <= window.width && y + height <= window.height
  }
  await page.locator('[data-line=u30]').press('Enter')
  await expect.poll(() => isWhole('Save')).toBe(true)
  await page.keyboard.press('Escape')

  const person = (entityId: string, name: string) => ({
    entityId,
    name,
    score: 1,
    sharedMeetings: 0,
    coAttendeeOverlap: 0,
  })
  // Three candidates make a longer list than the two shared ones, so "Link" lies further down.
  const candidates = [
    person('person:a', 'Anna Berg'),
    person('person:b', 'Anna Lang'),
    person('person:c', 'Anna Roth'),
  ]
  const whichAnna = { success: true, data: { status: 'ambiguous', candidates } } as const
  await withReplies(page, { 'memory:resolveSpeaker': whichAnna }, async () => {
    await page.getByRole('button', { name: 'Speaker 2', exact: true }).last().click()
    await page.keyboard.type('Anna')
    await page.keyboard.press('Enter')
    await expect.poll(() => isWhole('Link')).toBe(true)
  })

  await page.setViewportSize({ width: 800, height: 600 })
  await page.evaluate(() => __meetingStore.setState({ isSttConnected: false, translationTarget: 'de' }))
  await page.getByText('Reconnecting…').waitFor()
  expect(await isWhole('Stop')).toBe(true)
  await page.evaluate(() => __meetingStore.setState({ translationTarget: '' }))
  // Later tests count on the size from `beforeAll`, and `beforeEach` does not restore it.
  await page.setViewportSize({ width: 1000, height: 700 })
})

test('a name that is looked up for too long names nobody in the next meeting', async () => {
  const { page } = app
  await hears(line(0, 0))
  await page.evaluate(() => __meetingStore.getState().setMeetingId('ended'))
  await page.getByRole('button', { name: 'Speaker 1', exact: true }).click()
  await page.keyboard.type('Ada')
  // Enter starts the lookup and the reset follows in the same task, so no reply can come between
  // them. The 200 ms leave time for a late reply, which must not rename the "Speaker 1" that the
  // fresh meeting starts with.
  const speakers = await page.evaluate(async () => {
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    __meetingStore.getState().resetMeeting()
    await new Promise(resolve => setTimeout(resolve, 200))
    return __meetingStore.getState().speakers.map(({ label }) => label)
  })
  expect(speakers).toEqual(['Speaker 1'])
})

test('a suggestion that opens under a resting mouse is not chosen by it', async () => {
  const { page } = app
  await hears(line(0, 0), line(1, 1))
  const chip = page.getByRole('button', { name: 'Speaker 2', exact: true })
  const suggestion = page.getByRole('option', { name: 'Me', exact: true })
  await chip.press('Enter')
  // Leaves the pointer where the suggestion will open again. The second time the option appears
  // under a mouse that has not moved.
  await suggestion.hover()
  await page.keyboard.press('Escape')
  await chip.press('Enter')
  await suggestion.waitFor()
  await page.waitForTimeout(300)
  // Nothing was typed or picked, so Enter has to close the list without a change. If the resting
  // pointer had chosen "Me", the chip "Speaker 2" would be gone.
  await page.keyboard.press('Enter')
  await suggestion.waitFor({ state: 'detached' })
  expect(await chip.count()).toBe(1)
})

test('a correction survives what is said meanwhile, even in the middle of its paragraph', async () => {
  const { page } = app
  // Each line starts when the one before ends, so lines of one speaker join into a paragraph.
  const close = (i: number, text: string, speaker = 1) => ({
    ...line(i, speaker, text),
    start: i,
    end: i + 1,
  })
  await hears(close(1, 'First.'), close(2, 'The carier wants two years.'), close(3, 'Third.'))
  await page.getByRole('button', { name: 'The carier' }).click()
  const field = page.getByRole('textbox')
  await field.fill('The carrier wants')
  await hears(
    { ...close(4, 'Really?', 0), start: 1.5 },
    close(5, 'Yes.'),
    close(2, 'The carier wants two years'),
  )
  // Typing goes on without a new click, so the field must have kept its focus, caret and text
  // through the redrawing.
  await page.keyboard.type(' three years.')
  await page.getByRole('combobox').selectOption({ label: 'New speaker' })
  await field.press('Enter')

  const corrected = page.getByRole('button', { name: 'The carrier wants three years.' })
  expect(await corrected.evaluate(line => line === document.activeElement)).toBe(true)
  const stored = await page.evaluate(() => __meetingStore.getState().utterances.find(({ id }) => id === 'u2'))
  // The speaker added by hand gets id 1000, far from the low ids of the heard voices. Both marks
  // are set because text and speaker were changed.
  expect(stored).toMatchObject({ speaker_id: 1000, textEdited: true, speakerEdited: true })

  // who only looks changes nothing, not even a text that was heard better meanwhile
  await page.getByRole('button', { name: 'Third.' }).press('Enter')
  await hears(close(3, 'Third, then.'))
  // The field was opened on "Third." and not touched. Writing its content back would undo the
  // better text that came in meanwhile.
  await field.press('Enter')
  await page.getByRole('button', { name: 'Third, then.' }).waitFor()
})

test('a name is chosen from its list while people talk, and lines are corrected one after the other', async () => {
  const { page } = app
  await hears(...Array.from({ length: 20 }, (_, i) => line(i, i % 3)))
  // Adds 20 lines at 50 ms each, about a second of talk. The promise ends with the last line, so a
  // caller can type while it runs and wait for it afterwards.
  const talk = (from: number) =>
    page.evaluate(
      async lines => {
        for (const line of lines) {
          __meetingStore.getState().addUtterance(line)
          await new Promise(resolve => setTimeout(resolve, 50))
        }
      },
      Array.from({ length: 20 }, (_, i) => line(from + i, i % 3)),
    )
  const people = ['Boris Klein', 'Bodo Lang', 'Boris Klein']
  await page.evaluate(voiceHint => {
    const { speakers, setSpeakers } = __meetingStore.getState()
    setSpeakers(speakers.map(speaker => ({ ...speaker, voiceHint })))
  }, people)
  // Round i begins with 20 * (i + 1) lines: 19, 39 and 59 are the newest in turn. The chip is
  // "Speaker 2" at first and bears the last chosen name after that, hence the pattern. The third
  // round goes back to the first name.
  for (const [i, name] of people.entries()) {
    await expect.poll(() => isInSight(`Line ${20 * i + 19}.`)).toBe(true)
    await page.waitForTimeout(300)
    await pressByHand(page.getByRole('button', { name: /^(Speaker 2|Bo.+)$/ }).last())
    const talking = talk(20 * i + 20)
    await page.keyboard.type('Bo', { delay: 50 })
    await pressByHand(page.getByRole('option', { name }))
    await page.getByRole('button', { name }).last().waitFor()
    // The next round numbers its lines from where this one stops, so the talk has to be over
    // first.
    await talking
  }

  // in one paragraph, which is drawn anew when a line leaves or joins it
  await hears(...[80, 81, 82].map(i => ({ ...line(i, 1), start: 320 + i, end: 321 + i })))
  await hears(...[83, 84, 85, 86].map(i => line(i, i % 3)))
  await expect.poll(() => isInSight('Line 86.')).toBe(true)
  await page.waitForTimeout(300)
  for (const i of [80, 81, 82, 81]) {
    await pressByHand(page.locator(`[data-line=u${i}]`))
    await page.keyboard.press('End')
    await page.keyboard.type('!')
  }
  await page.keyboard.press('Enter')
  await expect.poll(() => heard(80)).toEqual(expect.arrayContaining(['Line 80.!', 'Line 81.!!', 'Line 82.!']))
})

test('a half-typed correction outlives a look into another window, and the end of the program', async () => {
  const { page } = app
  await hears(line(0, 0, 'We met.'), line(1, 1))
  const field = page.getByRole('textbox', { name: 'Transcript' })
  // the window loses the keyboard, and the field stays the active one in it
  const lookAway = () => field.dispatchEvent('focusout')
  // Opened by Enter, the field has its caret at the end, so what is typed is appended to "We met."
  await page.locator('[data-line=u0]').press('Enter')
  await page.keyboard.type(' At the har')
  await lookAway()
  // Time for a delayed close to happen, if leaving the field had wrongly started one.
  await page.waitForTimeout(100)
  await field.dispatchEvent('focusin')
  await page.keyboard.type('bour.')
  await lookAway()
  // Looking away twice has stored nothing yet. The text is written when the page's visibility
  // changes, the last event that can be relied on before a window goes away.
  expect(await heard(0)).toEqual(['We met.', 'Line 1.'])
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  expect(await heard(0)).toEqual(['We met. At the harbour.', 'Line 1.'])

  // a text that nobody changed holds up no transcript
  await page.locator('[data-line=u1]').press('Enter')
  await lookAway()
  await field.waitFor({ state: 'detached' })
})

test('a misheard word is double-clicked and typed over, though its line moves away under the pointer', async () => {
  const { page } = app
  // The samples cover a word between spaces, a word in Japanese, which has none, and a long last
  // line that fills the paragraph.
  const said = ['We met.', 'The carier waits.', '担当は来週までに確認します。', 'That is all. '.repeat(20)]
  await hears(...said.map((text, i) => ({ ...line(i, 1, text), start: i, end: i + 1 })))
  // Measures the word with a range in the line's first text node and aims two pixels inside its
  // right edge. This finds the word wherever the text wraps.
  const typeOver = async (i: number, word: string, typed: string) => {
    const { x, y } = await page.locator(`[data-line=u${i}]`).evaluate(({ firstChild }, word) => {
      const range = new Range()
      const start = firstChild!.textContent!.indexOf(word)
      range.setStart(firstChild!, start)
      range.setEnd(firstChild!, start + word.length)
      const { right, top } = range.getBoundingClientRect()
      return { x: right - 2, y: top + 5 }
    }, word)
    // Each press is held for 40 ms, so the line can turn into a field between the two clicks. The
    // second click must still select the word, so that typing replaces it.
    await page.mouse.dblclick(x, y, { delay: 40 })
    await page.keyboard.type(typed)
  }
  await typeOver(1, 'carier', 'carrier')
  await typeOver(2, '来週', '今週')
  await page.keyboard.press('Enter')
  await expect
    .poll(() => heard(0))
    .toEqual(['We met.', 'The carrier waits.', '担当は今週までに確認します。', said[3]])
})

test('"Which Anna?" stands still while the next speaker has a name and people talk', async () => {
  const { page } = app
  await hears(...Array.from({ length: 20 }, (_, i) => line(i, i % 3)))
  await expect.poll(() => isInSight('Line 19.')).toBe(true)
  await page.waitForTimeout(300)
  await withReplies(page, { 'memory:resolveSpeaker': whichAnna }, async () => {
    await page.getByRole('button', { name: 'Speaker 2', exact: true }).last().click()
    await page.keyboard.type('Anna')
    // Pressing the next chip leaves Anna's field, which starts the lookup. The question then opens
    // while Speaker 3's field has the focus, and "Bo" must still land in that field.
    await pressByHand(page.getByRole('button', { name: 'Speaker 3', exact: true }).last())
    await page.getByRole('button', { name: 'Link' }).waitFor()
  })
  await page.keyboard.type('Bo')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Bo', exact: true }).first().waitFor()
  const anna = page.getByRole('radio', { name: 'Anna b' })
  const before = await anna.boundingBox()
  await hears(...Array.from({ length: 10 }, (_, i) => line(20 + i, i % 3)))
  await page.waitForTimeout(300)
  // The box must be the same to the pixel after ten more lines, or the radio button could slip
  // away under the pointer.
  expect(await anna.boundingBox()).toEqual(before)
  await pressByHand(anna)
  await page.getByRole('button', { name: 'Link' }).click()
  // Once the question is answered, the transcript follows the newest line again.
  await expect.poll(() => isInSight('Line 29.')).toBe(true)
})

test('a press that trembles is a press, and who marks a word to copy it opens nothing', async () => {
  const { page } = app
  // Presses ten pixels below the target's top, moves `by` pixels sideways and lets go.
  const drag = async (target: Locator, from: number, by: number) => {
    const { x, y } = (await target.boundingBox())!
    await page.mouse.move(x + from, y + 10)
    await page.mouse.down()
    await page.mouse.move(x + from + by, y + 10)
    await page.mouse.up()
  }
  await hears(line(0, 0, 'The carrier waits.'))
  const said = page.locator('[data-line=u0]')
  await drag(said, 30, 50)
  expect(await page.evaluate(() => String(getSelection()).length)).toBeGreaterThan(3)
  // Fifty pixels mark text, and the line is still a line rather than a field. Eight pixels,
  // further down, count as a press and open the field.
  expect(await said.count()).toBe(1)
  await page.mouse.click(900, 600)
  await drag(said, 30, 8)
  await page.getByRole('textbox', { name: 'Transcript' }).press('Escape')

  await page.evaluate(() => __meetingStore.getState().setCurrentView('settings'))
  const language = page.getByRole('group', { name: 'Main languages' }).locator('label').first()
  await language.scrollIntoViewIfNeeded()
  const box = language.getByRole('checkbox')
  // Each trembling press must switch the box exactly once: on, off, on, off. This needs a language
  // that starts unchecked, and leaves it as it was.
  for (const [i, from] of [30, 33, 36, 39].entries()) {
    await drag(language, from, 7)
    await expect.poll(() => box.isChecked()).toBe(i % 2 === 0)
  }
})

test('the newest line stays in sight until the user scrolls up, and again from the end on', async () => {
  const { page } = app
  const lines = Array.from({ length: 400 }, (_, i) => line(i, i % 3))
  await hears(...lines.slice(0, 300))
  const transcript = page.getByRole('region', { name: 'Transcript' })
  await expect.poll(() => isInSight('Line 299.')).toBe(true)
  await hears(...lines.slice(300, 310))
  await expect.poll(() => isInSight('Line 309.')).toBe(true)

  await page.mouse.move(500, 400)
  await page.mouse.wheel(0, -600)
  const jump = page.getByRole('button', { name: 'Jump to latest' })
  await jump.waitFor()
  // The position is kept so that ten new lines can be shown not to move a reader who has scrolled
  // up.
  const seen = await transcript.evaluate(view => view.scrollTop)
  await hears(...lines.slice(310, 320))
  await page.waitForTimeout(300)
  // A precision of -1 allows a difference of less than five pixels.
  expect(await transcript.evaluate(view => view.scrollTop)).toBeCloseTo(seen, -1)

  await jump.click()
  await expect.poll(() => isInSight('Line 319.')).toBe(true)
  // Eighty lines arrive at once, far more than fit the window. Following must hold through such a
  // jump and must not bring the button back.
  await hears(...lines.slice(320))
  await expect.poll(() => isInSight('Line 399.')).toBe(true)
  expect(await jump.count()).toBe(0)
})

test('of a long meeting only what is near is drawn, and what somebody works with', async () => {
  const { page } = app
  const drawn = () => page.locator('[data-line]').count()
  await hears(...Array.from({ length: 600 }, (_, i) => line(i, i % 3)))
  await expect.poll(() => isInSight('Line 599.')).toBe(true)
  // Of 600 lines fewer than 150 may be in the page, so tests and code can't expect an older line
  // to have an element.
  expect(await drawn()).toBeLessThan(150)

  await page.evaluate(() => __meetingStore.getState().setHighlightUtteranceId('u50'))
  await expect.poll(() => isInSight('Line 50.')).toBe(true)
  const cited = page.getByRole('button', { name: 'Line 50.', exact: true })
  await cited.focus()
  const jump = page.getByRole('button', { name: 'Jump to latest' })
  await jump.dispatchEvent('click')
  await expect.poll(() => isInSight('Line 599.')).toBe(true)
  // the arrow keys go on where they were
  const goUp = () => page.keyboard.press('ArrowUp').then(() => isInSight('Line 21.'))
  await expect.poll(goUp, { interval: 10 }).toBe(true)

  await page.getByRole('button', { name: 'Speaker 1', exact: true }).nth(5).click()
  await page.keyboard.type('Ada')
  // Scrolls to the end while a name is half typed far above. The field must stay in the page, or
  // Enter would have nothing to save.
  await jump.dispatchEvent('click')
  await expect.poll(() => isInSight('Line 599.')).toBe(true)
  await page.waitForTimeout(200)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Ada', exact: true }).first().waitFor()

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const copied = async () => {
    await page.keyboard.press('Control+a')
    await page.keyboard.press('Control+c')
    return (await page.evaluate(() => navigator.clipboard.readText())).split('\n')
  }
  // Copying yields one row for each line, including those that are not drawn, so it can't rest on
  // the browser's own selection.
  expect(await copied()).toHaveLength(600)
  await hears(line(600, 0))
  await expect.poll(() => isInSight('Line 600.')).toBe(true)
  expect(await copied()).toHaveLength(601)
})

test('a meeting that everybody has left ends by itself, unless somebody says that it goes on', async () => {
  const { page } = app
  // Sets the meeting's clock instead of waiting for real minutes.
  const passes = (seconds: number) =>
    page.evaluate(seconds => __meetingStore.getState().setElapsedSeconds(seconds), seconds)
  // At 790 seconds 110 are left, so a silent meeting ends at 900.
  const warning = page.getByText('Nothing has been said for a while. This meeting ends in 01:50.')
  await passes(790)
  await warning.waitFor()
  await page.getByRole('button', { name: 'Keep recording' }).click()
  // "Keep recording" starts the count anew at 790, so the same 01:50 remains at 1580.
  await passes(1580)
  await warning.waitFor()
  // The line's own times are 0 to 4, yet the warning goes: what counts is the clock when it was
  // heard, 1580. The meeting therefore ends 900 seconds later, at 2480.
  await hears(line(0, 0))
  await passes(1581)
  await warning.waitFor({ state: 'detached' })
  await passes(2480)
  await expect.poll(() => page.evaluate(() => __meetingStore.getState().state)).toBe('idle')
})
