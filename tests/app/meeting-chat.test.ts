/*
 * Checks the chat about saved and running meetings, along with notes, translations and the search
 * in earlier meetings. A test usually saves its own meeting through the bridge, prepares the
 * language model's replies with `app.control`, asks through the visible field, and compares the
 * page with the JSON files in the meeting's folder. One app and one account serve the whole run,
 * and so do its settings and the view that is left open: the last test starts with "Back" from the
 * meeting before it. The virtual sound starts first because the app is launched with its
 * environment.
 */
import { mkdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { ChatMessage, StoredLine } from '../../common/meeting.ts'
import type { useMeetingStore } from '../../renderer/store/meeting-store.ts'
import { pressByHand } from '../support/hand.ts'
import { type App, launchApp } from '../support/launch.ts'
import { signUp } from '../support/seed.ts'
import { VirtualSound } from '../support/virtual-sound.ts'

declare const pellwyn: Pellwyn
declare const __meetingStore: typeof useMeetingStore

let sound: VirtualSound
let app: App
beforeAll(async () => {
  sound = await VirtualSound.start()
  app = await launchApp({ env: sound.env })
  await app.page.setViewportSize({ width: 1200, height: 800 })
  await signUp(app.page, 'ada@example.com')
})
// Closes in the reverse order of the start, so the sound outlives the app that uses it.
afterAll(async () => {
  await app.discard()
  await sound.close()
})

const said = [
  'We agreed to move the launch to May.',
  'I will write to the carrier by Friday.',
  'Who pays for the second warehouse?',
]

/**
 * Lines start every 20 seconds and speakers take turns, so the second line is Anna's at 00:20. The
 * resolved folder lets tests read and change the files directly.
 */
function saveMeeting(title: string, texts = said, language = 'en'): Promise<{ id: string; folder: string }> {
  const lines = texts.map(
    (text, i): StoredLine => ({ speaker_id: i % 2, text, start: i * 20, end: i * 20 + 19, language }),
  )
  return app.page.evaluate(
    async ([title, lines]) => {
      const id = crypto.randomUUID()
      const speakers = ['Me', 'Anna'].map((label, id) => ({ id, label }))
      const about = { title, date: '2026-12-21T14:00:00.000Z', duration_seconds: 60, languages_detected: [] }
      const saved = await pellwyn.files.saveMeeting(
        id,
        { ...about, meeting_id: id, title_source: 'user', speakers },
        lines,
      )
      // A failed save comes back as a value, so it is thrown here, before a test goes on without a
      // folder.
      if (!saved.success) throw new Error(saved.error)
      return { id, folder: saved.data }
    },
    [title, lines] as const,
  )
}

/**
 * Prepares a reply for the meeting chat: its text, its status, how it finishes or the pace of its
 * pieces. It has to be called before the question is sent.
 */
const nextAnswer = (reply: object) => app.control('model-replies', { for: 'meeting-chat', ...reply })
const open = (id: string) =>
  app.page.evaluate(id => __meetingStore.getState().openMeetingReview(id, 'home'), id)
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
/**
 * Waits for text that can be seen and fails on timeout, so a bare call already is an assertion.
 * Hidden copies of the same text don't count.
 */
const reads = (text: string | RegExp, timeout?: number) =>
  app.page.getByText(text).filter({ visible: true }).first().waitFor({ timeout })
const field = () => app.page.getByRole('textbox', { name: 'Ask anything…' })
/**
 * Reads the disk anew on each call and throws when the file is absent. `expect.poll` tries again
 * after such an error, so a file that is still to be written can be polled.
 */
const stored = (folder: string, name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'))
const storedChat = (folder: string) =>
  stored(folder, 'chat.json').messages.map(({ content }: ChatMessage) => content)

async function ask(question: string) {
  await field().fill(question)
  await field().press('Enter')
}

async function openChat(id: string) {
  await open(id)
  await button(/^Ask about this meeting/).click()
}

test('an answer cites its line, shows markup as text, and is there again later', async () => {
  const { id, folder } = await saveMeeting('Launch')
  await openChat(id)
  // The tag would change the page's title if it were treated as markup. The meeting has three
  // lines, so [2] has a line to point at and [12] has none.
  const text = '今日 <img src=x onerror="document.title=1"> by Friday [2] or never [12]'
  await nextAnswer({ text })
  await ask('Who writes to the carrier?')
  await reads('<img src=x')
  await app.page.getByTitle('Transcript line 12').click()
  await button('Expand chat').click()
  // The title of a citation that matches quotes time, speaker and words, whereas 12 had just its
  // number. Citations count from one: [2] is the line at index 1.
  await app.page.getByTitle('[00:20] Anna: I will write').click()
  await app.page.locator('#rev-utt-2[class*=cited]').waitFor()
  // the chat no longer covers the line
  await button('Expand chat').waitFor()
  await expect.poll(() => storedChat(folder)).toEqual(['Who writes to the carrier?', text])

  await nextAnswer({ status: 429 })
  await ask('And then?')
  await reads('Too many requests right now.')
  // A refused question returns to the field, so that Enter alone can send it again, as the next
  // steps do.
  expect(await field().inputValue()).toBe('And then?')
  // A long HTML page stands in the error reply. The user must get the plain sentence instead.
  await nextAnswer({ status: 403, text: `<html>${'Forbidden '.repeat(700)}</html>` })
  await field().press('Enter')
  await reads('The language model service refused the request.')
  await nextAnswer({ text: 'Half an', finish: 'length' })
  await field().press('Enter')
  await reads('(The answer reached its length limit and ends here.)')

  await nextAnswer({ text: `Well ${'then '.repeat(500)}`, pieceMs: 50 })
  await ask('And then?')
  await reads('Well then')
  await button('Stop').click()
  // The first four messages are the first question with its answer and "And then?" with "Half an".
  // The attempts that ended in 429 and 403 have left nothing in the file. The full reply would
  // have over 2500 characters, so the limit in the pattern proves that stopping cut it short.
  await expect
    .poll(() => storedChat(folder).slice(4))
    .toEqual(['And then?', expect.stringMatching(/^Well then.{0,999}$/)])
  await button('Back').click()
  await openChat(id)
  await reads('by Friday')
})

test('a screen reader says each whole answer in sight, but none that is old or was stopped', async () => {
  const { page } = app
  // Replaces the page's `ariaNotify` with one that collects the texts. The handle stays with the
  // array in the page, so each `jsonValue` reads what has been said by then.
  const said = await page.evaluateHandle(() => {
    const said: string[] = []
    Object.assign(document, { ariaNotify: (text: string) => said.push(text) })
    return said
  })
  const { id, folder } = await saveMeeting('Spoken')
  await openChat(id)
  await nextAnswer({ text: 'In **May** [1], says Anna.\n\n- Not *before* [2-3]', pieceMs: 20 })
  await ask('When?')
  // One message for the whole answer, although it came in pieces, and without stars, list dashes
  // or citations.
  await expect.poll(() => said.jsonValue()).toEqual(['In May, says Anna.\n\nNot before'])
  await nextAnswer({ text: `Well ${'then '.repeat(500)}`, pieceMs: 50 })
  await ask('And then?')
  await reads('Well then')
  await button('Stop').click()
  await button('Send').waitFor()

  await nextAnswer({ text: 'Nobody hears this.', pieceMs: 100 })
  await ask('Who pays?')
  await button('Back').click()
  // Waits until the answer is stored before the chat opens again. Otherwise it could still be
  // running and would rightly be spoken once in sight.
  await expect.poll(() => storedChat(folder)).toContain('Nobody hears this.')
  await openChat(id)
  await reads('Nobody hears this.')

  await page.evaluate(() => __meetingStore.getState().setCurrentView('vault'))
  await app.control('model-replies', { for: 'homeAnswer', text: 'Anna `pays`.' })
  await page.getByRole('textbox', { name: 'Ask your business anything…' }).fill('Who pays?')
  await page.keyboard.press('Enter')
  // Only the first message is cut off, so the stopped answer and the one that nobody saw would
  // show up here. The answer in the other view is spoken by the same rule.
  await expect.poll(async () => (await said.jsonValue()).slice(1)).toEqual(['Anna pays.'])
})

test('who presses a button beside the field goes on typing in it', async () => {
  const { keyboard } = app.page
  const { id, folder } = await saveMeeting('Typing')
  await openChat(id)
  const search = app.page.getByTitle('Search all your past meetings for the next question')
  await pressByHand(search)
  await keyboard.type('Who pays')
  expect(await search.getAttribute('aria-pressed')).toBe('true')
  // The second press switches the search off again, so the question below goes to the ordinary
  // chat.
  await pressByHand(search)
  await keyboard.type(' for it?')

  const text = `Well ${'then '.repeat(500)}`
  await nextAnswer({ text, pieceMs: 50 })
  // A double click must send one question, and its second press must not stop the answer that has
  // just begun.
  await button('Send').dblclick({ delay: 40 })
  await keyboard.type('And by when')
  await reads('Well then')
  await pressByHand(button('Stop'))
  await keyboard.type(', Anna?')
  await button('Send').waitFor()
  // What is typed during an answer is a draft for the next question. Neither the running answer
  // nor stopping it may clear it.
  expect(await field().inputValue()).toBe('And by when, Anna?')

  await nextAnswer({ text: 'In May.' })
  // Goes from the field to "Send" by keyboard. After sending, the focus must be back in the field,
  // since "Thanks" is typed without a click.
  for (const key of ['Tab', 'Tab', 'Enter']) await keyboard.press(key)
  await expect
    .poll(() => storedChat(folder))
    .toEqual(['Who pays for it?', expect.stringMatching(/^Well then/), 'And by when, Anna?', 'In May.'])
  await keyboard.type('Thanks')
  expect(await field().inputValue()).toBe('Thanks')
})

test('an answer goes to the meeting where it was asked, whatever is shown by then', async () => {
  const [first, second] = [await saveMeeting('First'), await saveMeeting('Second')]
  await openChat(first.id)
  // Six words at 200 ms a piece leave time to open the second meeting while the answer is still
  // running.
  await nextAnswer({ text: 'one two three four five six', pieceMs: 200 })
  await ask('Count')
  await reads('one')
  await openChat(second.id)
  await expect.poll(() => storedChat(first.folder)).toEqual(['Count', 'one two three four five six'])
  await reads('Ask anything about this meeting.')
  // Not even an empty chat may be created for the second meeting, so reading it has to fail for
  // want of the file.
  expect(() => storedChat(second.folder)).toThrow('ENOENT')
})

test('a chat that can not be read stays as it is, and what was asked meanwhile is added below', async () => {
  const { id, folder } = await saveMeeting('Locked')
  await openChat(id)
  await nextAnswer({ text: 'The carrier.' })
  await ask('Who is late?')
  await expect.poll(() => storedChat(folder)).toEqual(['Who is late?', 'The carrier.'])
  await button('Back').click()

  const chat = join(folder, 'chat.json')
  renameSync(chat, `${chat}.away`)
  // A folder in the place of the file makes both reading and writing fail, while the real chat
  // waits beside it.
  mkdirSync(chat)
  // The reload drops the chat that the page still holds, so opening it has to read the disk.
  await app.page.reload()
  await app.page.getByRole('searchbox').waitFor()
  await openChat(id)
  await nextAnswer({ text: 'In June.' })
  await ask('When?')
  await reads('In June.')
  await reads(/^Could not save the change/)
  // `rmdirSync` removes only an empty folder, so this step would also fail if something had been
  // written into it.
  rmdirSync(chat)
  renameSync(`${chat}.away`, chat)
  await nextAnswer({ text: 'Anna.' })
  await ask('Who said so?')
  // The next save joins three parts in order: the two messages on disk, the two that could not be
  // saved, and the two new ones.
  await expect
    .poll(() => storedChat(folder))
    .toEqual(['Who is late?', 'The carrier.', 'When?', 'In June.', 'Who said so?', 'Anna.'])
})

test('a saved meeting gets notes and translations, and a reply in the wrong form leaves them', async () => {
  const { id, folder } = await saveMeeting('Notes', said, 'de')
  await open(id)
  await app.page.getByRole('article').getByRole('button', { name: 'Notes' }).click()
  await button('Generate notes').click()
  await reads('Key decisions')
  // the notes are in the meeting's own language
  expect(await button('German').getAttribute('aria-pressed')).toBe('true')
  await button('English').click()
  await reads('(English) We agreed to move')

  const { sections } = stored(folder, 'notes.json')
  // Neither reply can become notes: "Sure!" is not JSON, and "{}" has no sections. The stored
  // sections must survive both.
  for (const text of ['Sure!', '{}']) await app.control('model-replies', { for: 'final-notes', text })
  await button('Regenerate').click()
  await reads('Notes could not be generated. The language model service gave no complete answer.')
  expect(stored(folder, 'notes.json').sections).toEqual(sections)

  await button('[2]').click()
  await app.page.locator('#rev-utt-2[class*=cited]').waitFor()
  await button('Translate').click()
  await reads('(English) Who pays')
  expect(stored(folder, 'transcript.json').utterances[2]).toMatchObject({
    text: said[2],
    translation: `(English) ${said[2]}`,
  })

  // a line that is corrected while the translation shows is translated anew
  await button('Find and replace').click()
  await app.page.getByLabel('Find', { exact: true }).fill('second')
  await app.page.getByLabel('Replace with').fill('third')
  await button('Replace all').click()
  // The old translation said "second", so "third" shows that the line was translated again after
  // the replacement.
  await reads('(English) Who pays for the third warehouse?')
})

test('an English meeting is translated only for somebody who wants another language', async () => {
  const { id, folder } = await saveMeeting('English')
  const translate = async () => {
    await open(id)
    await button('Transcript').click()
    await button('Translate').click()
  }
  const translations = () =>
    stored(folder, 'transcript.json').utterances.map(({ translation }: StoredLine) => translation)
  await translate()
  // With no other language chosen, English lines get their own text as translation.
  await expect.poll(translations).toEqual(said)
  await button('Back').click()

  await app.page.evaluate(() => pellwyn.settings.set('translationTargetLanguage', 'ja'))
  await translate()
  await reads('(Japanese) We agreed to move')
  // The setting belongs to the app and not to the meeting, so it is emptied again for the tests
  // that follow.
  await app.page.evaluate(() => pellwyn.settings.set('translationTargetLanguage', ''))
  await button('Back').click()
})

test('a question about earlier meetings is looked up, and can be handed to research', async () => {
  const { page } = app
  await saveMeeting('Harbour', ['The harbour rent is nine thousand euros a month.', ...said])
  const { id, folder } = await saveMeeting('Later')
  const indexed = () =>
    page.evaluate(async () => JSON.stringify(await pellwyn.memory.search({ query: 'harbour rent' })))
  // A saved meeting may not be searchable at once. Asking before the index has it would find
  // nothing to cite.
  await expect.poll(indexed).toContain('nine thousand')
  await openChat(id)
  await ask('What did we first discuss about the harbour rent?')
  await reads('From your past meetings')
  expect(await page.getByRole('complementary', { name: 'Chat' }).innerText()).not.toContain('<<')
  await page.getByTestId('passage-cite-H1').click()
  await page
    .getByRole('dialog', { name: /^From Harbour/ })
    .getByText('nine thousand')
    .waitFor()
  await page.keyboard.press('Escape')

  await button('Run agentic search').click()
  await page.getByTestId('research-turn').getByText('nine thousand').first().waitFor()
  await page.getByTitle('Search all your past meetings for the next question').click()
  await ask('How much is the harbour rent?')
  // Names each stored message by what it holds: the state of its research if it has one, else
  // "lookup", else its role.
  const kinds = () =>
    stored(folder, 'chat.json').messages.map(
      ({ role, lookup, research }: ChatMessage) => research?.status ?? (lookup ? 'lookup' : role),
    )
  // The first question leaves an ordinary answer and a lookup. The offered search adds a finished
  // research without another question, and the question asked with the search switched on is
  // answered by research alone.
  await expect.poll(kinds).toEqual(['user', 'assistant', 'lookup', 'done', 'user', 'done'])

  // the offer is for now
  await ask('What did we first discuss about the harbour rent?')
  await button('Run agentic search').waitFor()
  await button('Back').click()
  await openChat(id)
  await reads('From your past meetings')
  expect(await button('Run agentic search').count()).toBe(0)

  // an old answer's sources are stored with it
  await page.reload()
  await page.getByRole('searchbox').waitFor()
  await openChat(id)
  // The question was asked twice, so more than one answer can have a passage H1.
  await page.getByTestId('passage-cite-H1').first().click()
  await page.getByRole('dialog', { name: /^From Harbour/ }).waitFor()
  await page.keyboard.press('Escape')
})

test('in a running meeting the backup takes over, lines are translated, and the chat follows the window', async () => {
  const { page } = app
  await button('Back').click()
  // Prepares what the speech service will hear. The backup gets a script of its own, so its words
  // on the page prove which of the two was listening.
  await app.control('speech-scripts', [
    { text: 'Wir verschieben den Start auf Mai.', language: 'de' },
    { text: 'Gut.', speaker: '2' },
    { text: 'Das Lager wird dann erst im Juni gebraucht.' },
    { text: 'Die Spedition hat schon zugesagt und wartet auf den Vertrag.', speaker: '2' },
  ])
  await app.control('speech-scripts?engine=backup', [
    { text: 'The backup hears the carrier call.', startMs: 500 },
  ])
  await page.getByRole('main').getByRole('button', { name: 'New meeting' }).click()
  await reads('Gut.')
  await button('Translate').click()
  await reads('(English) Wir verschieben')
  // suggestions wait for something to go on
  await page
    .getByRole('region', { name: 'What you could say' })
    .getByTitle(/^Can you say more/)
    .waitFor()

  await app.control('speech-faults', { close: { code: 1011 } })
  // Code 1011 is the WebSocket close code for a server that met an unexpected error. With `now`
  // the fault is asked for at once, not left for later.
  await app.control('speech-faults', { close: { code: 1011 }, now: true })
  // Switching to the other engine takes a while, hence the longer limit.
  await reads('The backup hears the carrier call.', 30_000)

  await ask('What about the carrier?')
  await page.getByTestId('chat-answer').getByTitle('carrier call').click()
  await page.locator('[data-cited]', { hasText: 'carrier call' }).waitFor()
  await page.setViewportSize({ width: 800, height: 600 })
  // In the smaller window the chat is folded into a button. Opening it must show the same
  // conversation.
  await button(/^Ask anything/).click()
  await reads('What about the carrier?')

  await page.getByRole('banner').getByRole('button', { name: 'Stop' }).click()
  // The two messages are the question and its answer from the running meeting, which the saved
  // meeting has taken over.
  await button(/^Ask about this meeting\s*Messages: 2$/).waitFor({ timeout: 20_000 })
})
