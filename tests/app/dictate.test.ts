/*
 * Takes dictation through its whole life on a real desktop: set-up, insertion into other programs,
 * notes, a dying helper, a killed application and the end through the tray. The tests share one
 * application and run in order, since the first one turns dictation on for the rest. Most steps
 * follow one path: script or speak the words, begin, send the finishing key, then poll the newest
 * history row until the result stands there. Text that reaches a terminal, an editor or the
 * clipboard is checked there as well.
 */
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { DictatingApp, RIGHT_CTRL } from '../support/dictating-app.ts'

declare const pellwyn: Pellwyn

/**
 * A computer hears this voice well, though a busy one may get a word wrong. Where the text must be typed, the words
 * are scripted: a recognition that takes too long makes a note instead.
 */
const sentence = {
  from: 'microphone',
  voice: 'rms',
  text: 'We need more money for the new project.',
} as const
/**
 * Any one of these words is enough, because spoken sound, unlike a script, may be recognised with
 * mistakes.
 */
const words = /\b(need|money|project)\b/i
/** People don't wait for a machine that is too busy to listen: then they say it again. */
const inRealTime = { timeout: 120_000, retry: 2 }

let user: DictatingApp
beforeAll(async () => {
  user = await DictatingApp.start()
})
afterAll(() => user.close())

/**
 * The history has the newest row first. On an empty history this gives undefined, which a poll
 * simply tries again.
 */
const newest = async () => (await user.history())[0]

test('the set-up names a key that a PC has, records another, and turns dictation on', async () => {
  const { page } = user.app
  await page.getByRole('button', { name: 'Dictation', exact: true }).click()
  await page.getByRole('button', { name: 'Set up dictation' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Start' }).click()
  await expect
    .poll(() => page.evaluate(() => pellwyn.dictation.getState()))
    .toMatchObject({ data: { helper: 'ready' } })
  await dialog.getByRole('button', { name: 'Right Ctrl' }).click()
  await dialog.getByText('Esc keeps the old key').waitFor()
  await page.evaluate(() => pellwyn.dictation.getState())
  await user.desktop.keys('sleep 0.2 key alt+F9')
  await dialog.getByRole('button', { name: 'Alt + F9' }).waitFor()
  await dialog.getByRole('button', { name: 'Reset' }).click()
  const state = await page.evaluate(() => pellwyn.dictation.getState())
  // Recording a key and resetting it must not turn dictation on; that takes the button pressed
  // next.
  expect(state).toMatchObject({ data: { settings: { enabled: false, launchAtLogin: false } } })
  for (const name of ['Turn on dictation', 'Next', 'Done']) await dialog.getByRole('button', { name }).click()
  await page.getByTestId('dictation-steps').getByText('Right Ctrl').first().waitFor()
  await user.ready()
})

test('turning dictation on keeps a setting that is still being saved', async () => {
  const turnedOn = await user.app.page.evaluate(() => {
    // Deliberately not awaited: enable has to run while this save is under way, and its answer
    // must hold both changes.
    void pellwyn.dictation.setSettings({ historyRetentionDays: 90 })
    return pellwyn.dictation.enable(true)
  })
  expect(turnedOn).toMatchObject({ data: { enabled: true, historyRetentionDays: 90 } })
})

test(
  "a key press puts the words into another program's field, and the clipboard is as before",
  inRealTime,
  async () => {
    const { desktop } = user
    // A retry runs the body again, so a new name keeps it from meeting the text of the failed try.
    const file = join(desktop.folder, `${crypto.randomUUID()}.txt`)
    writeFileSync(file, '')
    const editor = await desktop.open('mousepad', '--disable-server', file)
    await desktop.copy('what was copied')

    await user.script('We need more money for the new project.')
    await user.begin()
    // Starting a dictation must leave the focus in the editor, or the words would have no field to
    // go to.
    expect(await desktop.focused()).toBe(editor)
    await desktop.keys(`sleep 0.3 key ${RIGHT_CTRL}`)
    await expect
      .poll(newest)
      .toMatchObject({ outcome: 'inserted', text: 'We need more money for the new project.' })

    await desktop.keys('sleep 0.3 key ctrl+s')
    const { text } = (await newest()) ?? {}
    await expect.poll(() => readFileSync(file, 'utf8')).toBe(text)
    // Polled, because the old clipboard may come back a little after the text was inserted.
    await expect.poll(() => desktop.clipboard()).toBe('what was copied')
    await user.app.page
      .getByRole('article')
      .getByText(text ?? '')
      .first()
      .waitFor()
  },
)

test('what is said while the key is still down is part of the dictation', inRealTime, async () => {
  await user.openTerminal()
  await user.script('from the start')
  await user.begin(`keydown ${RIGHT_CTRL}`)
  // The key stays down for 2 s, and a second press ends the dictation 0.3 s after the release. If
  // listening began only at the release, there would be about 0.3 s of speech, far below the 1.2 s
  // asked for next.
  await user.desktop.keys(`sleep 2 keyup ${RIGHT_CTRL} sleep 0.3 key ${RIGHT_CTRL}`)
  await expect.poll(newest).toMatchObject({ text: 'from the start' })
  expect((await newest())?.speechSec).toBeGreaterThan(1.2)
})

test(
  'the microphone stays ready after a dictation, deaf, until the user wants it closed',
  inRealTime,
  async () => {
    await user.openTerminal()
    await user.script('Hello.')
    await user.begin()
    await user.desktop.keys(`sleep 0.5 key ${RIGHT_CTRL}`)
    await expect.poll(newest).toMatchObject({ raw: 'Hello.' })
    // Spoken between two dictations, while the microphone is still open. Nothing of it may turn up
    // in the next one, which therefore has to end as "empty".
    await user.sound.say(sentence)
    await user.begin()
    await user.desktop.keys(`sleep 0.5 key ${RIGHT_CTRL}`)
    await expect.poll(newest).toMatchObject({ outcome: 'empty' })
    expect(await user.sound.isMicrophoneOpen()).toBe(true)
    // Zero has to close the microphone, and the 30 that follows must not open it again.
    for (const warmSeconds of [0, 30])
      await user.app.page.evaluate(changes => pellwyn.dictation.setSettings(changes), { warmSeconds })
    await expect.poll(() => user.sound.isMicrophoneOpen()).toBe(false)
  },
)

test("the pill's button finishes without taking the focus", inRealTime, async () => {
  const terminal = await user.openTerminal()
  await user.script('list the files.')
  await user.begin()
  await (await user.pill()).getByRole('button', { name: 'Finish' }).waitFor()
  // A click of the real pointer, since one made through the page could not show whether the window
  // takes the focus. The position must fall on the button.
  await user.desktop.keys('sleep 0.5 mousemove 895 944 click 1')
  // The script ends with a full stop, but in a terminal the words arrive without it.
  await expect.poll(terminal.typed).toBe('list the files')
  expect(await user.desktop.focused()).toBe(terminal.window)
})

test('selecting words with the keys of a quick note leaves no trace', inRealTime, async () => {
  await user.openTerminal()
  const before = await newest()
  // The same two keys, held alone, make a note. Left pressed between them turns the whole into a
  // selection, even after 1.2 s.
  const shortcut = `keydown ${RIGHT_CTRL} keydown Shift_L sleep 1.2 key Left keyup Shift_L keyup ${RIGHT_CTRL}`
  await user.begin(shortcut)
  await user.desktop.keys(shortcut)
  // That nothing appears cannot be polled for, so a row that should not come gets a second to show
  // itself.
  await user.desktop.keys('sleep 1')
  expect(await newest()).toEqual(before)
  const connections = await user.app.control('speech-connections')
  // The shortcut was pressed twice, so the last two connections are its own. They may have been
  // opened, but no sound may have gone through them.
  const lastTwo = ((await connections.json()) as Array<{ audioBytes: number }>).slice(-2)
  expect(lastTwo).toMatchObject([{ audioBytes: 0 }, { audioBytes: 0 }])
})

test(
  'when the focus has moved to another program, the text goes to the notes and the clipboard',
  inRealTime,
  async () => {
    const terminal = await user.openTerminal()
    await user.desktop.open('mousepad', '--disable-server')
    await user.script('Send the report to Anna.')
    await user.begin()
    // The dictation began with the editor in front and finishes with the terminal in front, so the
    // text belongs to neither.
    await user.desktop.focus(terminal.window)
    await user.desktop.keys(`sleep 0.3 key ${RIGHT_CTRL}`)
    await expect
      .poll(newest)
      .toMatchObject({ outcome: 'savedToNotes', failure: 'noField', noteId: expect.any(String) })
    expect(await user.desktop.clipboard()).toBe('Send the report to Anna.')
    expect(terminal.typed()).toBe('')
  },
)

test(
  "the application's own practice box takes a dictation, and two held keys make a note",
  inRealTime,
  async () => {
    const { page } = user.app
    // With -F the title must match exactly, so another window that merely contains the name is not
    // raised.
    await user.desktop.run('wmctrl', '-F', '-a', 'Tavrine')
    const box = page.getByRole('textbox', { name: 'Try it here' })
    await box.click()
    await user.script('This is a test.')
    await user.begin()
    await user.desktop.keys(`sleep 0.5 key ${RIGHT_CTRL}`)
    await expect.poll(() => box.inputValue()).toContain('This is a test.')
    await user.script('Are you free tomorrow?')
    await user.begin()
    await user.desktop.keys(`sleep 0.5 key ${RIGHT_CTRL}`)
    // The second dictation finds the first in the box and puts a space between them.
    await expect.poll(() => box.inputValue()).toContain('This is a test. Are you free tomorrow?')

    await user.script('Buy some milk today.')
    await user.begin(`keydown ${RIGHT_CTRL} keydown Shift_L`)
    await user.desktop.keys(`sleep 0.8 keyup Shift_L keyup ${RIGHT_CTRL}`)
    await expect
      .poll(newest)
      .toMatchObject({ mode: 'note', text: 'Buy some milk today.', noteId: expect.any(String) })
  },
)

test(
  'when the helper dies in the middle, what was said is kept, and it is started again',
  inRealTime,
  async () => {
    await user.script('Keep these words.')
    await user.begin()
    await user.desktop.keys('sleep 0.5')
    const children = await user.desktop.run('ps', '-o', 'pid,args', '--ppid', String(user.app.process.pid))
    // A line such as "4321 /path/dictate-helper" gives 4321. Without a match the number is NaN, at
    // which process.kill throws, so no other process is hit.
    process.kill(Number(/(\d+) .*dictate-helper/.exec(children)?.[1]), 'SIGKILL')
    // No finishing key was sent: the death of the helper alone has to end the dictation and keep
    // its words.
    await expect.poll(newest).toMatchObject({ text: 'Keep these words.' })
    await user.ready()
  },
)

test('the user is heard after the sound server was restarted', inRealTime, async () => {
  await user.sound.restart()
  await user.begin()
  // Real sound this time, because a script would not show that the microphone works again.
  await user.sound.say(sentence)
  await user.desktop.keys(`key ${RIGHT_CTRL}`)
  await expect.poll(newest, { timeout: 60_000 }).toMatchObject({ text: expect.stringMatching(words) })
})

test('a dictation that the application is killed in comes back as a note', inRealTime, async () => {
  await user.begin()
  await user.sound.say(sentence)
  await user.desktop.keys('sleep 1.2')
  const { process: running, profile } = user.app
  running.kill('SIGKILL')
  // The next start uses the same profile, so the old process must be gone and its browser
  // connection closed first. Both events come later than this line, so neither is missed.
  await Promise.all([
    once(running, 'exit'),
    new Promise(resolve => user.app.browser.once('disconnected', resolve)),
  ])
  await user.launch(profile)
  await expect
    .poll(newest, { timeout: 60_000 })
    .toMatchObject({ outcome: 'savedToNotes', failure: 'interrupted', text: expect.stringMatching(words) })
})

test('with the window closed it goes on dictating, and the tray ends it', inRealTime, async () => {
  const { desktop, app } = user
  await user.ready()
  await desktop.run('wmctrl', '-F', '-c', 'Tavrine')
  const terminal = await user.openTerminal()
  await user.script('still here')
  await user.begin()
  await desktop.keys(`sleep 0.5 key ${RIGHT_CTRL}`)
  await expect.poll(terminal.typed).toBe('still here')

  // Many programs on the bus don't know the method and answer with an error. An empty string lets
  // the search pass over them.
  const call = (name: string, path: string, method: string, ...args: string[]) =>
    desktop
      .run('dbus-send', '--session', '--print-reply', `--dest=${name}`, path, method, ...args)
      .catch(() => '')
  const menu = (name: string, method: string, ...args: string[]) =>
    call(name, '/MenuBar', `com.canonical.dbusmenu.${method}`, ...args)
  const names =
    (await call('org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ListNames')).match(/:1\.\d+/g) ?? []
  // The tray icon is found by the text of its menu, asked of every connection at once. If none
  // fits, the index is -1, the name becomes empty and the check below fails.
  const layouts = await Promise.all(
    names.map(name => menu(name, 'GetLayout', 'int32:0', 'int32:-1', 'array:string:')),
  )
  const tray = names[layouts.findIndex(layout => /Dictation.*toggle-state.*Quit Tavrine/s.test(layout))] ?? ''
  expect(
    await call(
      tray,
      '/StatusNotifierItem',
      'org.freedesktop.DBus.Properties.GetAll',
      'string:org.kde.StatusNotifierItem',
    ),
  ).toMatch(/IconPixmap.*int32 44/s)
  // Listening starts before the click, so even a very quick exit is seen.
  const ended = once(app.process, 'exit')
  // The click goes to the menu item with the id 6; if the menu is numbered differently, this line
  // has to follow.
  await menu(tray, 'Event', 'int32:6', 'string:clicked', 'variant:int32:0', 'uint32:0')
  expect(await ended).toEqual([0, null])
})
