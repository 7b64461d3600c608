/*
 * Runs the dictation helper as a real process against an editor, terminals and a browser on a
 * virtual desktop. The tests send it commands and compare its answers and key events with what
 * arrived in the window, the file, the page or the clipboard. Desktop and helper are shared, so
 * clipboard, bindings and focus carry over from test to test, and the one that ends the helper has
 * to come last. States that come about with a delay are polled; answers that must be right at once
 * are checked directly.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { helperBindings } from '../../common/dictation/helper-protocol.ts'
import { defaultBindings } from '../../common/dictation/keys/bindings.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { pngDataUrl } from '../../platform/screen-capture/png.ts'
import { HelperProcess } from '../support/helper-process.ts'
import { until, VirtualDesktop } from '../support/virtual-desktop.ts'

let desktop: VirtualDesktop
let helper: HelperProcess
// The answer about permissions is not looked at. Waiting for it shows that the helper is up before
// a test relies on it.
beforeAll(async () => {
  desktop = await VirtualDesktop.start()
  helper = new HelperProcess(desktop)
  await helper.ask({ cmd: 'permissions' })
})
afterAll(() => desktop.close())

/** Returns when the editor has taken the text in. */
async function openEditor(text: string): Promise<void> {
  // Without a server the editor runs as a process of its own instead of handing the window to one
  // that is already open.
  await desktop.open('mousepad', '--disable-server')
  await desktop.run('xdotool', 'type', text)
  await expect.poll(() => helper.context()).toMatchObject({ before: text, secure: false, host: null })
}

test("a helper that was quicker than the desktop's bus reads fields all the same", async () => {
  const { env } = desktop
  const bus = env.DBUS_SESSION_BUS_ADDRESS!
  const late = join(desktop.folder, 'late-bus')
  // Nothing exists at this path yet, so this helper starts without a bus it can reach.
  env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${late}`
  const early = new HelperProcess(desktop)
  // Put back before the editor opens, because the editor needs the real bus. The early helper
  // keeps the address it was started with.
  env.DBUS_SESSION_BUS_ADDRESS = bus
  await openEditor('Dear Ada')
  expect(await early.context()).toMatchObject({ before: '' })
  // Now the same address leads to the real bus. The helper is not restarted, so it has to find its
  // way there by itself.
  symlinkSync(join(desktop.folder, 'bus'), late)
  await expect.poll(() => early.context()).toMatchObject({ before: 'Dear Ada' })
})

test.each(['ru,us', 'us,ru'])('the letter of a binding is found in any layout: %s', async layout => {
  await desktop.run('setxkbmap', '-layout', layout)
  // Keeps the actions of key presses and drops the other events, since flatMap removes empty
  // arrays.
  const pressed = () => helper.events.flatMap(event => (event.evt === 'keyDown' ? event.action : []))
  const stored = helperBindings(defaultBindings('darwin'))
  // P, and what that key was called while only the Russian letter was known
  for (const keyCode of [35, 256 + 33]) {
    const bindings = stored.map(each => (each.action === 'pauseRecording' ? { ...each, keyCode } : each))
    helper.send({ cmd: 'configure', bindings })
    // Configuring brings no answer of its own. The answer to a later question shows that the new
    // bindings have been taken in.
    await helper.ask({ cmd: 'permissions' })
    // The keys are pressed by number, so the press is the same in both layouts. The 33 is the one
    // in the list above, there with 256 added.
    await desktop.keys('key 37+64+33')
    await expect.poll(pressed).toEqual(['pauseRecording'])
  }
  // The layout belongs to the shared desktop, and the tests that follow type on it.
  await desktop.run('setxkbmap', '-layout', 'us')
})

test('a terminal gets the text but not the keys of a binding, and a large clipboard comes back', async () => {
  const file = join(desktop.folder, `typed-${Date.now()}`)
  // In raw mode the terminal passes on its bytes unedited, so the file holds exactly what arrived.
  // It is created after stty has run, which makes its existence the sign to begin.
  await desktop.open('xterm', '-u8', '-e', `stty raw -echo; cat > ${file}`)
  await expect.poll(() => existsSync(file)).toBe(true)
  // Ten characters 300,000 times over make 3,000,000 characters.
  const large = 'clipboard '.repeat(300_000)
  await desktop.copy(large)
  helper.send({ cmd: 'configure', bindings: helperBindings(defaultBindings('darwin')) })
  helper.send({ cmd: 'session', active: true })
  const context = await helper.ask({ cmd: 'context' })
  expect(context).toMatchObject({ bundleId: 'XTerm', processName: 'xterm' })
  // Kept for the end of the test, where another window has the same name. The check narrows the
  // type of the answer.
  const window = context.evt === 'context' ? context.window : undefined

  // by key code: for the name, xdotool would hold the left Ctrl too
  await desktop.keys('keydown 105 sleep 0.3 key space keyup 105 sleep 0.3 key Escape key a')
  const pressed = () => helper.events.flatMap(event => (event.evt === 'keyDown' ? event.action : []))
  // The held key with the space gives the first action and Escape the second. The letter that
  // follows belongs to no binding and shows up in the file instead.
  await expect.poll(pressed).toEqual(['handsFree', 'cancel'])

  // The terminal has the focus, so a text meant for the editor is refused and must not turn up in
  // the file.
  expect(await helper.ask({ cmd: 'insert', id: 1, text: 'lost', target: 'Mousepad' })).toMatchObject({
    reason: 'noField',
  })
  expect(await helper.ask({ cmd: 'insert', id: 2, text: 'ls 会議 🙂', target: 'XTerm' })).toMatchObject({
    result: 'pasted',
  })
  // The "a" was typed and the rest inserted. A space or an Escape in front would mean that a
  // binding's key had leaked through, and "lost" that the refused text had.
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('als 会議 🙂')
  // The clipboard is put back some time after the answer, hence the polling.
  await expect.poll(async () => (await desktop.clipboard()) === large).toBe(true)

  await desktop.open('xterm')
  // Both terminals are called XTerm, so the name fits and the window given along is what tells
  // them apart.
  const inAnotherWindow = await helper.ask({ cmd: 'insert', id: 8, text: 'lost', target: 'XTerm', window })
  expect(inAnotherWindow).toMatchObject({ reason: 'noField' })
})

test('a terminal of any name gets the dictated text and never what was selected, also after it hung', async () => {
  const file = join(desktop.folder, `typed-${Date.now()}`)
  // The echoed line is there to be selected. Were the selection pasted instead of the dictated
  // text, the file would show it.
  const script = `echo 'rm -rf important'; stty raw -echo; cat > ${file}`
  const window = await desktop.open('xterm', '-class', 'Shell', '-e', script)
  await expect.poll(() => existsSync(file)).toBe(true)
  // A triple click selects the whole line, and X makes a selection the primary one without any
  // copying.
  await desktop.keys(`mousemove --window ${window} 40 10 click --repeat 3 1`)
  // With nothing selected xclip fails. The empty string lets the polling go on.
  const selected = () => desktop.run('xclip', '-o', '-selection', 'primary').catch(() => '')
  await expect.poll(selected).toContain('important')

  await helper.context()
  const insert = { cmd: 'insert', text: 'ls ', target: 'Shell' } as const
  expect(await helper.ask({ ...insert, id: 10 })).toMatchObject({ result: 'pasted' })
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('ls ')
  // The user's selection has to survive the insertion too.
  await expect.poll(selected).toContain('important')
  // the window tells nothing, but nobody has moved the caret since
  expect(await helper.context()).toMatchObject({ before: 'ls ' })

  const pid = Number(await desktop.run('xdotool', 'getwindowpid', window))
  // A stopped process keeps its window but answers nothing, like a program that hangs.
  process.kill(pid, 'SIGSTOP')
  try {
    expect(await helper.ask({ ...insert, id: 11 })).toMatchObject({ reason: 'noField' })
  } finally {
    // Continues the terminal even when the expectation fails, or it would stay frozen on the
    // shared desktop.
    process.kill(pid, 'SIGCONT')
  }
  // The text of insertion 11 arrives once the terminal runs again, though the answer was noField:
  // one "ls " from before, one from then, and still nothing of the selection.
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('ls ls ')
  // After a caret move the remembered text no longer tells what stands before the caret, so the
  // helper reports nothing.
  await desktop.keys('key Left')
  expect(await helper.context()).toMatchObject({ before: '' })
})

test('a large picture on the clipboard is there again after a dictation', async () => {
  const picture = join(desktop.folder, 'picture.png')
  const side = 2600
  // Random bytes hardly compress: 2600 × 2600 × 4 is about 27 million bytes, and the check below
  // makes sure that more than 17 million are left in the file.
  const url = pngDataUrl(randomBytes(side * side * 4), side, side)
  // The slice still begins with the comma, which Node's base64 decoder skips.
  writeFileSync(picture, Buffer.from(url.slice(url.indexOf(',')), 'base64'))
  expect(statSync(picture).size).toBeGreaterThan(17e6)
  // The owner of an X clipboard has to stay alive to serve it. With -quiet xclip does so in the
  // foreground, so it is spawned and not awaited.
  desktop.spawn('xclip', '-quiet', '-selection', 'clipboard', '-t', 'image/png', '-i', picture)
  const copied = `xclip -o -selection clipboard -t image/png | cmp - ${picture} && echo same`
  // cmp fails on a difference, and the run with it; the empty string then stands for "not the
  // same".
  const isSame = () => desktop.run('sh', '-c', copied).catch(() => '')
  await expect.poll(isSame).toBe('same\n')
  await openEditor('Well, ')
  // refused for as long as the picture is not copied
  const inserted = await until(async () => {
    const answer = await helper.ask({ cmd: 'insert', id: 12, text: 'hello.' })
    return answer.evt === 'insertFailed' && answer.reason === 'clipboardBusy' ? null : answer
  })
  expect(inserted).toMatchObject({ result: 'pasted' })
  await expect.poll(() => helper.context()).toMatchObject({ before: 'Well, hello.' })
  await expect.poll(isSame).toBe('same\n')
})

test('an editor tells its text and selection, has the selection replaced, and shows a correction', async () => {
  await openEditor('Please ask nobody')
  // Selects the last word, "nobody", which the insertion then replaces.
  await desktop.keys('key ctrl+shift+Left')
  await expect.poll(() => helper.ask({ cmd: 'selection', id: 3 })).toMatchObject({ text: 'nobody' })
  expect(await helper.ask({ cmd: 'insert', id: 4, text: 'our friend Vernal' })).toMatchObject({
    result: 'pasted',
  })
  await expect.poll(() => helper.context()).toMatchObject({ before: 'Please ask our friend Vernal' })
  // Puts the caret before "Vernal", so the text is split there and nothing is selected.
  await desktop.keys('key ctrl+Left')
  const around = { before: 'Please ask our friend ', replaced: '', after: 'Vernal' }
  await expect.poll(() => helper.context()).toMatchObject(around)
  await desktop.keys('key End')

  // The id and the text are those of the insertion above, which ties the observation to it.
  helper.send({ cmd: 'observe', id: 4, text: 'our friend Vernal' })
  // Two steps back turn "Vernal" into "Vern", and the two letters make it "Vernel". The pause lets
  // the observation begin before the text changes.
  await desktop.keys('sleep 1.5 key BackSpace BackSpace e l')
  // Compares the whole list, so an extra report for a half-made correction would fail.
  await expect.poll(() => helper.events).toEqual([{ evt: 'observed', id: 4, text: 'our friend Vernel' }])
})

test("a browser tells its page's host, and a password field is neither read nor typed into", async () => {
  // The elements are cases to be read or refused: plain and secret fields, a terminal's text area,
  // rich text, a picture, a placeholder drawn by style, mixed lines, a mention and a frame.
  const html =
    '<input id="plain" value="Dear Ada"><input id="secret" type="password" value="hunter2"><textarea class="xterm-helper-textarea"></textarea><button>Go</button><div id="rich" contenteditable><p>Dear Anna,</p><p>the <b>report</b> is late</p></div><div id="drawn" contenteditable><p>See this: <img src="data:," width="9" height="9"></p></div><style>#empty::before { content: "Write here" }</style><div id="empty" contenteditable></div><div id="lines" contenteditable>We <b>meet</b> at noon<div>or later.</div></div><div id="mention" contenteditable><p><a href="#" contenteditable="false">@Anna Schmidt</a>, hi.</p></div><iframe src="http://editor.example/"></iframe>'
  const server = createServer((_, response) =>
    response.setHeader('Content-Type', 'text/html').end(html),
  ).listen(0, '127.0.0.1')
  // Port 0 lets the system choose, and the number is known once the server listens.
  await once(server, 'listening')
  // The browser needs a real window, because the helper reads it from the virtual desktop and not
  // through the driver.
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    headless: false,
    env: { ...process.env, ...desktop.env, ACCESSIBILITY_ENABLED: '1' },
  })
  try {
    const page = await browser.newPage()
    // a public editor inside a local page
    await page.route('http://editor.example/', route =>
      route.fulfill({ contentType: 'text/html', body: '<input value="Framed">' }),
    )
    await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/`)
    await page.click('#plain')
    await expect
      .poll(() => helper.context())
      .toMatchObject({ before: 'Dear Ada', host: null, hostRefused: true })
    expect(await helper.ask({ cmd: 'insert', id: 5, text: ', hello' })).toMatchObject({ result: 'pasted' })
    await expect.poll(() => page.inputValue('#plain')).toBe('Dear Ada, hello')

    // The emoji takes two UTF-16 units, so a selection counted in other units would come back cut
    // or too long.
    await page.fill('#plain', 'Sounds good 👍')
    await desktop.keys('key ctrl+a')
    await expect
      .poll(() => helper.ask({ cmd: 'selection', id: 14 }))
      .toMatchObject({ text: 'Sounds good 👍' })

    // the terminal of an editor that is made of web pages
    await page.click('textarea')
    const told = await helper.context()
    const target = told?.evt === 'context' ? (told.bundleId ?? '') : ''
    // The line break arrives as a space. In a terminal it would act as Enter and run the first
    // half.
    await helper.ask({ cmd: 'insert', id: 15, text: 'ls\n-l', target })
    await expect.poll(() => page.inputValue('textarea')).toBe('ls -l')

    await page.click('#secret')
    // The field does hold a value, so the empty text shows that it was withheld.
    await expect.poll(() => helper.context()).toMatchObject({ before: '', secure: true })
    expect(await helper.ask({ cmd: 'insert', id: 6, text: 'x' })).toMatchObject({ reason: 'secureField' })

    await page.frameLocator('iframe').locator('input').click()
    await expect.poll(() => helper.context()).toMatchObject({ before: 'Framed', hostRefused: true })

    await page.click('#rich')
    await desktop.keys('key ctrl+End')
    // Before the caret a new paragraph is told as one line break, while the selected text below
    // has two.
    const before = 'Dear Anna,\nthe report is late'
    await expect.poll(() => helper.context()).toMatchObject({ before })
    await desktop.keys('key ctrl+a')
    const text = 'Dear Anna,\n\nthe report is late'
    await expect.poll(() => helper.ask({ cmd: 'selection', id: 8 })).toMatchObject({ text })
    await helper.ask({ cmd: 'insert', id: 9, text: 'Sorry, Anna.' })
    await expect.poll(() => page.innerText('#rich')).toBe('Sorry, Anna.')

    await page.click('#empty')
    // The words in the empty box are drawn by its style and are no content, so they must not be
    // told as text after the caret.
    await expect.poll(() => helper.context()).not.toHaveProperty('after')
    await page.click('#lines')
    // Goes to the start, past "We", and then selects " meet". The bold part is a node of its own,
    // so the sentence has to be put together from several.
    await desktop.keys('key ctrl+Home ctrl+Right ctrl+shift+Right')
    // The text after the selection ends with its line: "or later." stands in the block below and
    // is left out.
    const middle = { before: 'We', replaced: ' meet', after: ' at noon' }
    await expect.poll(() => helper.context()).toMatchObject(middle)
    await desktop.keys('key End')
    await expect.poll(() => helper.context()).toMatchObject({ before: 'We meet at noon', after: '' })

    await page.click('#mention')
    await desktop.keys('key ctrl+End')
    // The mention cannot be edited but is part of the sentence, so it counts as text before the
    // caret.
    await expect.poll(() => helper.context()).toMatchObject({ before: '@Anna Schmidt, hi.', after: '' })

    await page.click('#drawn')
    await desktop.keys('key ctrl+a')
    // A picture cannot be given as text, so the selection is called unreadable rather than told
    // without it.
    await expect.poll(() => helper.ask({ cmd: 'selection', id: 10 })).toMatchObject({ unreadable: true })

    await page.click('button')
    await expect.poll(() => helper.context()).toMatchObject({ secure: false })
    // Not awaited yet, because the clipboard has to be read while the insertion is under way. That
    // reading must not pass for a paste: the button takes no text, so the answer is a failure.
    const answer = helper.ask({ cmd: 'insert', id: 7, text: 'x' })
    // as a clipboard manager does
    await expect.poll(() => desktop.clipboard()).toBe('x')
    expect(await answer).toMatchObject({ evt: 'insertFailed' })
  } finally {
    await browser.close()
    server.close()
  }
})

test('what the user copied outlives the helper, which then leaves the desktop as it was', async () => {
  // Asks the accessibility bus for its IsEnabled property, which tells whether support is switched
  // on for the whole desktop.
  const isAccessible = () =>
    desktop.run(
      'dbus-send',
      '--print-reply=literal',
      '--dest=org.a11y.Bus',
      '/org/a11y/bus',
      'org.freedesktop.DBus.Properties.Get',
      'string:org.a11y.Status',
      'string:IsEnabled',
    )
  await openEditor('Well, ')
  await desktop.copy('copied before')
  expect(await helper.ask({ cmd: 'insert', id: 13, text: 'Hello.' })).toMatchObject({ result: 'pasted' })
  await expect.poll(() => desktop.clipboard()).toBe('copied before')
  // Shows that support is on while the helper runs, or the later "false" would prove nothing.
  expect(await isAccessible()).toContain('true')

  helper.send({ cmd: 'quit' })
  // The signal follows the command at once, so the helper has to tidy up although it is told twice
  // to end.
  helper.process.kill()
  await expect.poll(isAccessible).toContain('false')
  // An X clipboard lives in the process that owns it. The helper put this text back, so it has to
  // go on serving it after it was told to quit.
  expect(await desktop.clipboard()).toBe('copied before')
  // The listener is set before the next copy, since that copy takes the clipboard over and lets
  // the helper exit, perhaps before the copy returns.
  const ended = once(helper.process, 'exit')
  await desktop.copy('copied later')
  await ended
})
