/*
 * Runs DictationController, with a real DictationAccount behind it, through whole dictations while
 * the test plays the helper, the speech sockets, the backend, the microphone and the clipboard.
 * Each test gets a new rig: helper events and audio frames go in through the controller, and what
 * comes out is read from the recorded helper commands, the sockets' sent frames, the pill and the
 * account's stores. The ports read and write one mutable world object, so a test changes the
 * surroundings in the middle of a dictation by setting a field. Time is faked and moves only when
 * a test waits, so the order of key, wait, answer and check is part of each scenario. File work
 * runs in real time, which is why results that pass through the disk are polled for.
 */
import { EventEmitter } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WebSocket } from 'ws'
import type { DictationHelperCommand, FocusedContext } from '../../../common/dictation/helper-protocol.ts'
import { type BindingAction, bindingOf, changeBinding } from '../../../common/dictation/keys/bindings.ts'
import { normalizeDictationSettings } from '../../../common/dictation/settings.ts'
import type { InsertFailure } from '../../../common/dictation/types.ts'
import { openMemoryDb } from '../../memory/db/open.ts'
import { OfflineError, RouteError } from '../backend/dictation-api.ts'
import { DictationAccount } from '../dictation-account.ts'
import { transcribeAgain } from '../retry/transcribe-again.ts'
import { DictationController } from './controller.ts'
import type { ControllerPorts } from './ports.ts'

/**
 * Stands in for the speech connection: it records what is sent, and the rig or the test emits
 * 'open', 'message' and 'close' on it. Its close() emits nothing, so a test can still deliver a
 * message after the engine has closed it.
 */
class FakeSocket extends EventEmitter {
  readonly sent: Array<string | Buffer> = []
  send = (frame: string | Buffer) => this.sent.push(frame)
  close = () => {}

  /**
   * Text frames, such as the configuration and the finalize request, count as 0, so the sum can be
   * compared with the length of the speech: 32 bytes per millisecond, 64,000 for 2000 ms.
   */
  get audioBytes(): number {
    return this.sent.reduce((sum, frame) => sum + (typeof frame === 'string' ? 0 : frame.length), 0)
  }
}

/**
 * Even wait(0) has an effect: it runs the timers that are due and lets pending promise callbacks
 * go on, which the engine needs between two events.
 */
const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

/** The engine with its real stores, between a helper, a speech service and a backend that the test plays. */
async function createRig() {
  // The account's spool lies in this folder as real files; spooled() below lists them.
  const folder = mkdtempSync(join(tmpdir(), 'dictation-'))
  const db = openMemoryDb(join(folder, 'memory.sqlite'))
  // The engine gets this very object through settings(), so a test that assigns to rig.settings
  // changes what the controller reads next.
  const settings = { ...normalizeDictationSettings({}, 'darwin'), enabled: true }
  const scope = new AbortController()
  // The ports look at these values when they are called, not when the rig is made. The clipboard,
  // microphone and warmMs go the other way: ports write them and tests read them.
  const world = {
    online: true,
    meeting: false,
    memoryOpen: true,
    clipboard: '',
    microphone: false,
    warmMs: 0,
    field: {} as Partial<FocusedContext>,
  }
  const notes: string[] = []
  const commands: DictationHelperCommand[] = []
  const sockets: FakeSocket[] = []
  // By default clean never settles, so a dictation that asks the model runs into the time limit
  // unless the test gives an answer. The rewrite by command takes 10 s, so tests must wait that
  // long or replace it.
  const api = {
    clean: vi.fn<ControllerPorts['api']['clean']>(() => new Promise(() => {})),
    command: vi.fn<ControllerPorts['api']['command']>(
      () => new Promise(resolve => setTimeout(resolve, 10_000, 'Rewritten')),
    ),
    transcribe: vi.fn<ControllerPorts['api']['transcribe']>(async () => {
      // The network is judged at the moment of the call; going online later doesn't rescue a call
      // that has already failed.
      if (world.online) return { text: 'um, send it to Mary', languages: ['en'] }
      throw new OfflineError()
    }),
    warm: () => {},
  }
  const shared = { api, settings: () => settings, encodeClip: async (pcm: Uint8Array) => pcm }
  // While memoryOpen is false the account gets null instead of a memory. push returns the new
  // length, so the first note saved has the id 'note-1'.
  const memory = () =>
    world.memoryOpen
      ? { db, saveNote: async (text: string) => `note-${notes.push(text)}`, noteLocalChange: () => {} }
      : null
  const account = new DictationAccount('ada', scope.signal, {
    ...shared,
    folder,
    memory: { get: memory, whenOpen: async () => memory(), knownNames: async () => [] },
    historyCipher: async () => null,
    sendUsage: async () => {},
    notice: () => {},
    onQueueChanged: () => {},
    onHistoryChanged: () => {},
  })
  // The controller is made only after the account has opened its stores, so no test starts with
  // them half open.
  await account.opened
  const controller = new DictationController({
    ...shared,
    keyLayout: 'darwin',
    // Aborting the scope is the rig's sign-out: the account sees its signal abort, and from then
    // on the controller finds no account.
    account: () => (scope.signal.aborted ? null : account),
    isMeetingRecording: () => world.meeting,
    // push returns the new length, which is at least 1, so each command is reported as delivered.
    // A silent helper is played by not answering.
    sendToHelper: command => commands.push(command) > 0,
    capture: {
      // Starting and stopping only sets flags; no frames come from here. Sound arrives solely when
      // a test calls speak or onFrame.
      start: () => Object.assign(world, { microphone: true }),
      stop: warmMs => Object.assign(world, { microphone: false, warmMs }),
    },
    remoteSttModel: () => null,
    keys: { take: async () => 'key', warm: () => {} },
    openSocket: () => {
      const socket = new FakeSocket()
      sockets.push(socket)
      // The event waits for a microtask so that the caller can attach its listeners to the
      // returned socket first; emitted at once, it would be lost. Code 1006 is the WebSocket
      // standard's abnormal closure.
      queueMicrotask(() => (world.online ? socket.emit('open') : socket.emit('close', 1006)))
      return socket as unknown as WebSocket
    },
    writeClipboard: text => Object.assign(world, { clipboard: text }),
    onFinished: () => {},
    onPill: () => {},
    onSound: () => {},
    onObserved: () => {},
    onPauseRecording: () => {},
  })

  // The action defaults to 'hold', so a bare key('keyDown') is a press of the main dictation key,
  // stamped with the faked time.
  const key = (evt: 'keyDown' | 'keyUp', action: BindingAction = 'hold') =>
    controller.onHelperEvent({ evt, action, t: Date.now() })
  const inserts = () => commands.filter(command => command.cmd === 'insert')
  // The time passes first and then the sound of that whole span arrives as one frame: speak(2000)
  // gives 64,000 bytes. The level 0.1 counts as speech, though the bytes are zeros.
  const speak = async (ms: number) => {
    await wait(ms)
    controller.onFrame(Buffer.alloc(ms * 32), 0.1)
  }
  /** Answers the last question for the field. */
  const tellField = () =>
    controller.onHelperEvent({
      evt: 'context',
      bundleId: 'Editor',
      appName: 'Editor',
      processName: null,
      before: '',
      secure: false,
      focused: true,
      host: null,
      ...world.field,
    })
  // Presses the key, answers the question for the field and speaks. A toggle key is released
  // before the speech, so the dictation goes on hands-free; a key with the hold style stays down
  // until the test releases it. The field is kept in world, so that a later tellField repeats it
  // unless the test changes it.
  const begin = async (action: BindingAction = 'hold', field: Partial<FocusedContext> = {}, ms = 2000) => {
    key('keyDown', action)
    world.field = field
    tellField()
    if (bindingOf(settings.bindings, action)?.style === 'toggle') key('keyUp', action)
    await speak(ms)
  }
  // Ends the dictation and delivers its final words. The release ends a held key and finish() ends
  // a hands-free dictation, so one helper serves both styles. The field is told again before the
  // words arrive, as the text is fitted to what stands there at the end.
  const hear = async (text: string, language = 'en') => {
    key('keyUp')
    controller.finish()
    await wait()
    tellField()
    // The '<fin>' token follows the last word and marks the end of the recognised text.
    const tokens = [{ text, is_final: true, language }, { text: '<fin>' }]
    // The newest socket gets the words. A test with two dictations in progress must emit on
    // rig.sockets itself if it means the earlier one.
    sockets.at(-1)?.emit('message', JSON.stringify({ tokens }))
    await wait()
  }
  // Replies to the latest insert command: pasted without a reason, failed with one. Until this is
  // called the insertion stays open, which several tests use to hold a dictation in its last step.
  const answer = async (reason?: InsertFailure) => {
    const id = inserts().at(-1)?.id ?? 0
    controller.onHelperEvent(
      reason ? { evt: 'insertFailed', id, reason } : { evt: 'inserted', id, result: 'pasted' },
    )
    await wait()
  }
  /** Answers every question for the selection that is still open. */
  const select = async (text: string | null, unreadable?: boolean) => {
    // The list of commands isn't shortened, so a later call goes through the earlier ids again and
    // sends them the new text too.
    for (const command of commands)
      if (command.cmd === 'selection')
        controller.onHelperEvent({ evt: 'selection', id: command.id, text, unreadable })
    await wait()
  }
  // The order matters: the abort tells the account to stop before its database closes and its
  // folder goes. The retries are for files that the system still holds for a moment.
  const close = () => {
    scope.abort()
    db.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
  return {
    ...{
      controller,
      account,
      settings,
      scope,
      world,
      notes,
      commands,
      sockets,
      api,
      key,
      speak,
      begin,
      hear,
      tellField,
      answer,
      select,
      close,
    },
    // Lists the texts that the helper was asked to insert, whether or not the insertion was
    // answered or succeeded. A second attempt therefore shows up as a second entry.
    typed: () => inserts().map(command => command.text),
    // The tests count on the newest row being the first; it is undefined when the history is
    // empty.
    row: () => account.history?.all()[0],
    spooled: () => readdirSync(join(folder, 'ada', 'live')),
  }
}

let rig: Awaited<ReturnType<typeof createRig>>
beforeEach(async () => {
  // Only these three are faked. Microtasks, setImmediate and the file system stay real, otherwise
  // the account's disk work could not finish while a test waits.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  rig = await createRig()
})
afterEach(() => {
  rig.close()
  vi.useRealTimers()
})
/**
 * For results that depend on real file work, where a fixed wait wouldn't do. With fake timers on,
 * waitFor also advances them by the interval at each check, so the engine's own timers go on too.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000, interval: 10 })

test('a tap reaches nobody; a double press is hands-free; a held key ends with its release', async () => {
  // Without this the key is a toggle, and begin would release it at once.
  rig.settings.bindings = changeBinding(rig.settings.bindings, 'hold', { style: 'hold' })
  await rig.begin('hold', {}, 299)
  rig.key('keyUp')
  // A press of 299 ms with no second press in the next 351 ms counts as a tap: the socket was
  // opened, but nothing was sent on it and no row was written.
  await wait(351)
  expect([rig.controller.running, rig.sockets[0]?.sent, rig.row()]).toEqual([false, [], undefined])

  await rig.begin('hold', {}, 100)
  rig.key('keyUp')
  rig.key('keyDown')
  rig.key('keyUp')
  await wait()
  expect(rig.controller.pill.view.phase).toBe('handsFree')
  // The 100 ms of the first press belong to the dictation that the second press turned hands-free:
  // 100 × 32 = 3200 bytes.
  expect(rig.sockets[1]?.audioBytes).toBe(3200)
  rig.controller.cancel()

  await rig.begin('hold', {}, 400)
  rig.key('keyUp')
  await wait()
  // After 400 ms the press is no tap, so the release ends the dictation and the service is asked
  // to finalize.
  expect(rig.sockets[2]?.sent.at(-1)).toBe('{"type":"finalize"}')
})

test('hands-free ends with its own keys, also where the first of them ends it', async () => {
  rig.settings.bindings = changeBinding(rig.settings.bindings, 'hold', { style: 'hold' })
  const phases: string[] = []
  // The hold key goes down before the hands-free one, as when one shortcut contains the other.
  // Pass one turns the held dictation hands-free; in pass two the hold key already ends it, and
  // the hands-free key right after must not begin another; pass three begins anew.
  for (let press = 0; press < 3; press++) {
    rig.key('keyDown')
    await wait(500)
    rig.key('keyDown', 'handsFree')
    rig.key('keyUp', 'handsFree')
    rig.key('keyUp')
    await wait(500)
    phases.push(rig.controller.pill.view.phase)
  }
  expect(phases).toEqual(['handsFree', 'working', 'handsFree'])

  // once it turns out to be the first key of another shortcut, its own release isn't told
  rig.key('keyDown')
  rig.key('keyDown', 'quickNote')
  rig.key('keyUp', 'quickNote')
  await wait(5000)
  // The hold key still counts as down for the helper's events, since no keyUp came for it, and
  // that must not block the next dictation.
  rig.key('keyDown', 'handsFree')
  expect(rig.controller.pill.view.phase).toBe('handsFree')
})

test('sound captured up to 100 ms after the release still counts, however late it arrives', async () => {
  await rig.begin('hold', {}, 0)
  rig.controller.onFrame(Buffer.alloc(640), 0.1, Date.now())
  rig.key('keyDown')
  const released = Date.now()
  await wait(500)
  // Both frames arrive 500 ms after the release, and the third argument tells when they were
  // captured. The one from 50 ms after it is taken, the one from 150 ms is dropped.
  for (const after of [50, 150]) rig.controller.onFrame(Buffer.alloc(640), 0.1, released + after)
  // Two frames of 640 bytes count, the one before the release and the one 50 ms after it. The
  // other 6400 bytes are 200 ms of audio that no frame of this test brought.
  expect(rig.sockets[0]?.audioBytes).toBe(2 * 640 + 6400)
})

test('a second chat message gets the period that the first was typed without', async () => {
  await rig.begin('hold', { appName: 'Slack' })
  await rig.hear('Sounds good.')
  await rig.answer()
  // The field now ends with the first message without its period, so the next text has to bring '.
  // ' along and begin with a capital.
  await rig.begin('hold', { appName: 'Slack', before: 'Sounds good' })
  await rig.hear('see you at noon')
  await rig.answer()
  expect(rig.typed()).toEqual(['Sounds good', '. See you at noon'])
  expect(rig.spooled()).toEqual([])
})

test('a text in the middle of a sentence leaves it open for the next one', async () => {
  const after = ', then in Pisa.'
  rig.api.clean.mockResolvedValueOnce('Bologna.')
  await rig.begin('hold', { before: 'I am in ', replaced: 'Rome', after })
  await rig.hear('Bologna.')
  await rig.answer()
  await rig.begin('hold', { before: 'I am in Bologna', after })
  await rig.hear('And the south.')
  await rig.answer()
  // The text behind the caret goes on with ', then in Pisa.', so both texts lose their period. The
  // second also gets a leading space and a small letter, because 'I am in Bologna' stands before
  // it.
  expect(rig.typed()).toEqual(['Bologna', ' and the south'])
})

test('no line break reaches a terminal, which would run the line', async () => {
  await rig.begin('command', { appName: 'xterm', bundleId: 'xterm' }, 1000)
  await rig.select('ls')
  rig.api.command.mockResolvedValueOnce('rm -rf build\n\u001b[A')
  await rig.hear('delete the build')
  // A rewrite needs the selection twice: once to have something to rewrite and once more to see
  // that it is still the same before it is typed over.
  await rig.select('ls')
  // The line break and the escape character leave a single space between them; the printable '[A'
  // that followed the escape stays as text.
  expect(rig.typed()).toEqual(['rm -rf build [A'])
})

test.each([
  [{ before: 'Dear Ada,' }, true],
  [{ before: 'Dear Ada,', secure: true }, false],
  [{ before: 'Dear Ada,', hostRefused: true }, false],
  [{ before: 'Dear Ada, my pin is 1234' }, false],
])('the field %o is told to the services: %s', async (field, told) => {
  await rig.begin('hold', field)
  await rig.hear('so basically we are done')
  // The first thing sent on a socket is the configuration, which is where the text around the
  // caret would be told to the speech service.
  expect(String(rig.sockets[0]?.sent[0]).includes('Dear Ada')).toBe(told)
  // Searches the arguments of all calls to the model, so the field's text is found wherever in the
  // request it might stand.
  expect(JSON.stringify(rig.api.clean.mock.calls).includes('Dear Ada')).toBe(told)
})

test('a word that sounds like an English filler stays in its own language', async () => {
  await rig.begin()
  await rig.hear('Er kommt um acht.', 'de')
  await rig.answer()
  expect(rig.row()).toMatchObject({ text: 'Er kommt um acht.' })
})

test('a model that is too slow gives way to the local text', async () => {
  await rig.begin()
  await rig.hear('um so basically we are done')
  // The rig's clean never settles, so passing 1200 ms is what makes the engine go on with the
  // local text, which here lost its 'um' and gained a capital and a period.
  await wait(1201)
  await rig.answer()
  expect(rig.row()).toMatchObject({
    text: 'So basically we are done.',
    llmUsed: false,
    cleanOutcome: 'timeout',
  })
})

test('a broken socket is replaced by one that gets all the audio, and that one by the route', async () => {
  await rig.begin()
  rig.sockets[0]?.emit('message', '{"error_code":503}')
  await wait()
  // The replacement gets the recording from its beginning: 2000 ms at 32 bytes each make 64,000.
  expect(rig.sockets[1]?.audioBytes).toBe(64_000)
  rig.controller.finish()
  // The second socket is open but never answers. After 6 s the route's text is used instead, which
  // is the rig's 'um, send it to Mary' without the filler.
  await wait(6001)
  expect(rig.typed()).toEqual(['Send it to Mary.'])
})

test('a speech service that refuses the key is named at once, and the recording is kept', async () => {
  rig.world.online = false
  rig.api.transcribe.mockRejectedValueOnce(new RouteError('route', 402))
  await rig.begin()
  // The second socket is the one that replaces the first, so both have to be refused before the
  // sockets are given up.
  for (const socket of [0, 1]) {
    rig.sockets[socket]?.emit('message', '{"error_code":402}')
    await wait()
  }
  rig.controller.finish()
  await wait(2000)
  await eventually(() => expect(rig.account.queue.queued).toBe(1))
  // The notice names the refusal although the network is down as well: the route's first answer
  // was the 402, and that counts as the reason.
  expect(rig.controller.pill.view.notice).toBe('queuedRefused')
})

test('speech while offline becomes a note, also behind a clip that the backend refuses', async () => {
  // With the time 0 this clip is older than the dictation's, so it is the first to be uploaded
  // once the network is back.
  await rig.account.queue.enqueue({
    id: 'bad',
    clip: new Uint8Array(1),
    mode: 'dictate',
    category: 'docs',
    at: 0,
  })
  rig.world.online = false
  await rig.begin()
  rig.controller.finish()
  await wait(31_000)
  // Once the wait for the network is over the audio has moved from the spool to the queue, next to
  // the bad clip, and the row says 'failed' for the time being.
  await eventually(() => expect([rig.account.queue.queued, rig.spooled()]).toEqual([2, []]))
  expect(rig.row()?.outcome).toBe('failed')

  rig.world.online = true
  rig.api.transcribe.mockRejectedValueOnce(new RouteError('route', 413))
  await wait(10_000)
  // The clip that is left is the refused one. The dictation behind it went through, as its row has
  // a note, and nothing was typed so long after the speech.
  await eventually(() => expect(rig.account.queue.queued).toBe(1))
  expect(rig.row()).toMatchObject({ outcome: 'savedToNotes', noteId: 'note-1' })
  expect([rig.notes, rig.typed()]).toEqual([['Send it to Mary.'], []])
})

test('while the last dictation waits for the network unseen, Escape leaves it alone and the key starts the next', async () => {
  rig.world.online = false
  await rig.begin()
  rig.controller.finish()
  await wait(9000)
  // After 9 s the first dictation is no longer shown, so this Escape has nothing to cancel; its
  // words must still become a note in the end.
  rig.key('keyDown', 'cancel')
  await rig.begin()
  expect([rig.controller.pill.view.phase, rig.world.microphone]).toEqual(['handsFree', true])
  await wait(22_000)
  await eventually(() => expect(rig.account.queue.queued).toBe(1))
  rig.world.online = true
  await rig.account.queue.drainQueue()
  expect(rig.notes).toEqual(['Send it to Mary.'])
})

/** The first is heard and being written; the second is being spoken. */
async function speakTwo(): Promise<void> {
  // The model's answer takes 1000 ms, within its limit. The second dictation begins 500 ms into
  // that, so the first text goes out halfway through the second one's 1000 ms of speech. On return
  // one insertion is open and the second dictation is still listening.
  rig.api.clean.mockImplementation(() => new Promise(resolve => setTimeout(resolve, 1000, 'We are done.')))
  await rig.begin()
  await rig.hear('so basically we are done')
  await wait(500)
  await rig.begin('hold', {}, 1000)
}

test('the next words are spoken while the last are written, and continue them', async () => {
  await speakTwo()
  expect([rig.controller.pill.view.phase, rig.typed()]).toEqual(['handsFree', ['We are done.']])
  rig.key('keyDown')
  await wait()
  rig.sockets[1]?.emit('message', '{"tokens":[{"text":"See you at noon.","is_final":true},{"text":"<fin>"}]}')
  await wait(1000)
  // The second text is ready but held back: until the first insertion is answered nobody knows
  // what will stand before the caret.
  expect(rig.typed()).toHaveLength(1)
  rig.world.field = { before: 'We are done.' }
  await rig.answer()
  // After the insertion the field has to be told again; from 'We are done.' before the caret comes
  // the leading space of the second text.
  rig.tellField()
  await wait()
  expect(rig.typed()).toEqual(['We are done.', ' See you at noon.'])
  await rig.answer()
  expect([rig.controller.running, rig.world.microphone, rig.spooled()]).toEqual([false, false, []])
})

test('a field that gets the focus only while somebody speaks is typed into', async () => {
  // The dictation begins with no focused field. The one told at the end, window 5 of 'Editor', is
  // where the insertion has to go.
  await rig.begin('hold', { window: 0, focused: false, bundleId: null })
  rig.world.field = { window: 5 }
  await rig.hear('see you at noon')
  expect(rig.commands.at(-1)).toMatchObject({ cmd: 'insert', window: 5, target: 'Editor' })
})

test('a second press right after the one that ended it begins nothing', async () => {
  await rig.begin()
  // The first press ends the dictation and the second, 300 ms later, is ignored. 100 ms after that
  // a press begins a new one, so the ignored press doesn't prolong the pause.
  for (const pause of [300, 100]) {
    rig.key('keyDown')
    rig.key('keyUp')
    expect(rig.sockets).toHaveLength(1)
    await wait(pause)
  }
  rig.key('keyDown')
  await wait()
  expect(rig.sockets).toHaveLength(2)
})

test.each(['spoken', 'written'])(
  'what became of the first is told after the second, which is being %s',
  async what => {
    await speakTwo()
    // Pressing the key again ends the second dictation, so it is being written when the first
    // one's failure arrives.
    if (what === 'written') rig.key('keyDown')
    await rig.answer('noField')
    expect(rig.notes).toEqual(['We are done.'])
    await rig.hear('see you at noon')
    expect(rig.controller.pill.view.phase).toBe('working')
    await rig.answer()
    // The notice about the first was held back while the second was in progress, and the second
    // one's success doesn't replace it.
    expect(rig.controller.pill.view.notice).toBe('savedToNotes')
    await wait(3500)
    expect(rig.controller.pill.view.visible).toBe(false)
  },
)

test('Escape cancels only what is being spoken', async () => {
  await speakTwo()
  rig.key('keyDown', 'cancel')
  expect(rig.controller.pill.view.phase).toBe('working')
  await rig.answer()
  // The outcomes are sorted because the test doesn't fix the order in which the two rows are
  // written.
  await eventually(() =>
    expect(
      rig.account.history
        ?.all()
        .map(row => row.outcome)
        .sort(),
    ).toEqual(['cancelled', 'inserted']),
  )
})

test('a first that waits for the network holds nothing up', async () => {
  rig.world.online = false
  await rig.begin()
  rig.controller.finish()
  await wait(500)
  rig.world.online = true
  // Only the sockets work again. The route still fails for the first dictation, so it goes on
  // waiting while the second is heard through its own socket.
  rig.api.transcribe.mockRejectedValue(new OfflineError())
  await rig.begin('hold', {}, 9000)
  expect(rig.controller.pill.view.phase).toBe('handsFree')
  await rig.hear('see you at noon')
  await rig.answer()
  expect([rig.typed(), rig.controller.pill.view.notice]).toEqual([['See you at noon.'], 'queuedOffline'])
  await wait(25_000)
  await eventually(() => expect(rig.account.queue.queued).toBe(1))
})

test('while the key of the next dictation is held, the text waits for its release', async () => {
  rig.settings.bindings = changeBinding(rig.settings.bindings, 'hold', { style: 'hold' })
  await rig.begin()
  await rig.hear('see you at noon')
  await wait(500)
  await rig.begin('hold', {}, 500)
  // The helper refuses to type while a key is down. The same text is sent again after the release,
  // however long that takes; the second dictation got no words, so the second entry is that retry.
  await rig.answer('keyHeld')
  await wait(20_000)
  expect(rig.typed()).toHaveLength(1)
  rig.key('keyUp')
  await wait()
  expect(rig.typed()).toHaveLength(2)
})

test('both are recovered when the application ends between them', async () => {
  await speakTwo()
  rig.controller.interrupt()
  // Checked without any wait: when the application ends there may be no time left, so both
  // recordings must already lie in the spool.
  expect(rig.account.spool.orphans()).toHaveLength(2)
})

test('nothing is typed after the pill\'s Cancel, also while it says "Offline"', async () => {
  rig.world.online = false
  await rig.begin()
  rig.controller.finish()
  await wait(100)
  expect(rig.controller.pill.view.error).toBe('offline')
  rig.controller.cancelFromPill()
  rig.world.online = true
  // Unlike Escape during the speech, the pill's Cancel at this point saves the words: once the
  // network is back they become a note.
  await eventually(() => expect(rig.notes).toEqual(['Send it to Mary.']))
  expect(rig.typed()).toEqual([])
})

test('a shortcut that begins like a held key does not cancel a hands-free dictation', async () => {
  await rig.begin()
  rig.key('keyDown', 'quickNote')
  // The cancel is meant for the quick note's press, which turned out to be another shortcut, and
  // not for the dictation that was already going on.
  rig.controller.onHelperEvent({ evt: 'cancel', reason: 'otherKey' })
  rig.key('keyUp', 'quickNote')
  expect(rig.controller.pill.view.phase).toBe('handsFree')
})

test("what is said before the key's release belongs to the dictation; after a shortcut it is dropped", async () => {
  const armed = (on: boolean) => rig.controller.onHelperEvent({ evt: 'armed', on })
  armed(true)
  await rig.speak(100)
  armed(false)
  // Armed opens the microphone before it is certain that a dictation is wanted. Without a press it
  // closes again, and no connection was opened for the 100 ms heard.
  expect([rig.world.microphone, rig.sockets]).toEqual([false, []])

  armed(true)
  await rig.speak(200)
  rig.key('keyDown')
  rig.key('keyUp')
  armed(false)
  await wait(400)
  // The 200 ms spoken before the press are part of the dictation, 6400 bytes, and disarming after
  // the press leaves the microphone on.
  expect([rig.world.microphone, rig.sockets[0]?.audioBytes]).toEqual([true, 6400])
  rig.controller.cancel()

  rig.world.meeting = true
  armed(true)
  expect(rig.world.microphone).toBe(false)
})

test('a dictation keeps the microphone ready, and a shortcut neither does nor changes that', async () => {
  const shortcuts = [
    () => {
      for (const on of [true, false]) rig.controller.onHelperEvent({ evt: 'armed', on })
    },
    () => {
      rig.key('keyDown', 'quickNote')
      rig.controller.onHelperEvent({ evt: 'cancel', reason: 'otherKey' })
    },
  ]
  const warmAfter = (work: () => unknown) => {
    // The value -1 is one that the engine doesn't pass, so a piece of work that fails to stop the
    // microphone shows up as -1 rather than as the previous result.
    rig.world.warmMs = -1
    work()
    return rig.world.warmMs
  }
  expect(shortcuts.map(warmAfter)).toEqual([0, 0])
  await rig.begin()
  expect(warmAfter(() => rig.controller.finish())).toBe(30_000)
  await wait(10_000)
  // a frame that was still on its way
  const late = () => rig.controller.onFrame(Buffer.alloc(640))
  // Of the 30,000 ms granted at the end of the dictation 10,000 have passed. Shortcuts and the
  // late frame stop the microphone with the 20,000 that are left; they neither renew the time nor
  // cut it.
  expect([...shortcuts, late].map(warmAfter)).toEqual([20_000, 20_000, 20_000])
  rig.controller.closeWarmMicrophone()
  expect([late, ...shortcuts].map(warmAfter)).toEqual([0, 0, 0])

  await rig.begin()
  rig.controller.closeWarmMicrophone()
  // Closing the warm microphone must not interrupt a dictation that is using it. It takes effect
  // at the end, where finish() then leaves 0 ms.
  expect(rig.world.microphone).toBe(true)
  expect([() => rig.controller.finish(), ...shortcuts].map(warmAfter)).toEqual([0, 0, 0])
})

test.each(['quickNote', 'hold'] as const)('a shortcut that begins like %s leaves no trace', async action => {
  // begin isn't used here, because it would release a toggle key and so settle that the press was
  // meant as a dictation. With the key down, 1500 ms of sound are held back from the socket until
  // the cancel discards them.
  rig.key('keyDown', action)
  await rig.speak(1500)
  rig.controller.onHelperEvent({ evt: 'cancel', reason: 'otherKey' })
  rig.key('keyUp', action)
  await wait(2000)
  const { running, pill } = rig.controller
  expect([running, pill.view.visible, rig.world.microphone]).toEqual([false, false, false])
  expect([rig.sockets[0]?.sent, rig.row(), rig.notes, rig.spooled()]).toEqual([[], undefined, [], []])
})

test('the configuration waits until the helper has told about the field', async () => {
  rig.key('keyDown')
  rig.key('keyUp')
  const names = { bundleId: 'Editor', appName: 'Editor', processName: null, focused: true, host: null }
  const context = { evt: 'context', ...names, secure: false } as const
  // With fieldFollows this is only a preliminary answer: the empty text before the caret must not
  // go into the configuration. The audio spoken meanwhile has to wait as well, since the
  // configuration is sent first.
  rig.controller.onHelperEvent({ ...context, before: '', fieldFollows: true })
  await rig.speak(200)
  rig.controller.onHelperEvent({ ...context, before: 'Dear Ada,' })
  await wait()
  expect(String(rig.sockets[0]?.sent[0])).toContain('Dear Ada,')
})

test('the audio stays for the next start when its note could not be written', async () => {
  vi.spyOn(rig.account.inbox, 'saveNote').mockRejectedValue(new Error('disk full'))
  await rig.begin('quickNote')
  await rig.hear('buy some milk today')
  // The spool's copy may go only when the words are stored elsewhere. Here the whole 2000 ms
  // remain, 64,000 bytes.
  await eventually(() => expect(rig.account.spool.orphans()[0]?.pcm.length).toBe(64_000))
})

test('a cancelled recording whose row was deleted is never uploaded', async () => {
  rig.world.online = false
  await rig.begin()
  rig.key('keyDown', 'cancel')
  await eventually(() => expect(rig.account.queue.queued).toBe(1))
  await rig.account.queue.drainQueue()
  rig.account.history?.clear()
  // Forgets the calls made so far but keeps the behaviour, so the check below sees only what
  // happens after the row was deleted. An upload that failed offline would be recorded too.
  rig.api.transcribe.mockClear()
  await rig.account.queue.drainQueue()
  expect([rig.account.queue.queued, rig.api.transcribe.mock.calls]).toEqual([0, []])
})

test('a cancelled dictation is not typed and makes no note, but its words reach the history', async () => {
  await rig.begin()
  rig.key('keyDown', 'cancel')
  // These words come after the cancel and are ignored; the history gets the route's transcription
  // of the recording instead.
  await rig.hear('too late')
  await eventually(() => expect(rig.row()).toMatchObject({ outcome: 'cancelled', text: 'Send it to Mary.' }))
  await rig.account.queue.drainQueue()
  expect([rig.notes, rig.typed()]).toEqual([[], []])
})

test('words that are known stay when their recording is transcribed later and nothing is heard', async () => {
  rig.settings.saveAudio = true
  rig.api.transcribe.mockResolvedValue({ text: '', languages: [] })
  await rig.begin()
  await rig.hear('send it to Mary')
  await rig.answer()
  await eventually(() => expect(rig.row()?.hasAudio).toBe(true))
  const written = rig.row()
  const ports = { api: rig.api, settings: () => rig.settings }
  expect(await transcribeAgain(ports, rig.account, written?.id ?? '')).toBeNull()
  expect(rig.row()).toEqual(written)

  await rig.begin()
  const tokens = [{ text: 'never mind', is_final: true }]
  rig.sockets.at(-1)?.emit('message', JSON.stringify({ tokens }))
  // The words arrived without '<fin>' before the cancel. The later transcription hears nothing, so
  // retranscribedAt is set while the raw text stays.
  rig.key('keyDown', 'cancel')
  const known = { outcome: 'cancelled', raw: 'never mind', retranscribedAt: expect.any(Number) }
  await eventually(() => expect(rig.row()).toMatchObject(known))
})

// The steps are functions because the table is built when the tests are collected, before
// beforeEach has made a rig.
test.each([
  ['the helper dies', () => rig.controller.onHelperStatus('restarting'), 'appError'],
  ['the helper is silent', () => wait(3001), 'timeout'],
])('when %s, the text goes to the notes and the clipboard', async (_, fail, failure) => {
  await rig.begin()
  await rig.hear('send it to Mary')
  await fail()
  await eventually(() =>
    expect(rig.row()).toMatchObject({ outcome: 'savedToNotes', failure, noteId: 'note-1' }),
  )
  expect(rig.world.clipboard).toBe('Send it to Mary.')
  // After a timeout the helper might still carry out the insertion, so it is called off before the
  // text goes elsewhere. A helper that restarts gets no such command.
  expect(rig.commands.some(({ cmd }) => cmd === 'cancelInsert')).toBe(failure === 'timeout')
})

test.each([
  ['503', () => rig.api.transcribe.mockRejectedValue(new RouteError('route', 503)), 'textLater'],
  ['no network', () => Object.assign(rig.world, { online: false }), 'queuedOffline'],
])('after 8 s with %s the pill tells where the text will be', async (_, fail, notice) => {
  fail()
  await rig.begin()
  for (const socket of [0, 1]) {
    // Both the first socket and its replacement are closed, which leaves the route as the only way
    // to the text.
    rig.sockets[socket]?.emit('close', 1006)
    await wait()
  }
  rig.controller.finish()
  // The pill speaks after 8 s, before the attempts are over. A 503 and a missing network lead to
  // the same queue but to different notices.
  await wait(8001)
  expect(rig.controller.pill.view.notice).toBe(notice)
  await wait(31_000)
  await eventually(() => expect(rig.account.queue.queued).toBe(1))
})

test('a text that comes late leaves the clipboard alone', async () => {
  rig.api.transcribe.mockImplementation(
    () => new Promise(resolve => setTimeout(resolve, 9000, { text: 'send it to Mary', languages: [] })),
  )
  await rig.begin()
  rig.controller.finish()
  await wait(16_000)
  await eventually(() => expect(rig.notes).toEqual(['Send it to Mary.']))
  // The text took 9 s. By then the user may have copied something else, so it is saved as a note
  // and nothing more.
  expect(rig.world.clipboard).toBe('')
})

test.each([
  ['known from the start', true],
  ['found at the insertion', false],
])('words for a password field, %s, reach only the clipboard', async (_, secure) => {
  // Saving audio is switched on to show that a password field overrides the setting.
  rig.settings.saveAudio = true
  await rig.begin('hold', { secure })
  if (secure) expect(rig.spooled()).toEqual([])
  await rig.hear('correct horse')
  await rig.answer('secureField')
  await wait(1000)
  expect([rig.controller.pill.view.notice, rig.world.clipboard]).toEqual(['copiedOnly', 'Correct horse'])
  // In the second case a spool file could exist until the helper reported the field; it has to be
  // gone too, along with the row, the note and the queued clip.
  expect([rig.notes, rig.row(), rig.spooled(), rig.account.queue.queued]).toEqual([[], undefined, [], 0])
})

test('words for a password field are not kept for later while offline', async () => {
  rig.world.online = false
  await rig.begin('hold', { secure: true })
  rig.controller.finish()
  await wait(31_000)
  // An ordinary dictation would be queued after this wait. This one ends and is dropped, because
  // keeping it would mean storing what may be a password.
  expect([rig.controller.running, rig.row(), rig.spooled(), rig.account.queue.queued]).toEqual([
    false,
    undefined,
    [],
    0,
  ])
})

test('"Copied" is true', async () => {
  await rig.begin()
  await rig.hear('send it to Mary')
  await rig.answer('notInserted')
  expect([rig.controller.pill.view.notice, rig.world.clipboard]).toEqual(['notInserted', 'Send it to Mary.'])
})

test('a slow rewrite is still typed, and saved in place of the instruction when that fails', async () => {
  await rig.begin('command', {}, 1000)
  await rig.select('some text\n')
  await rig.hear('make it shorter')
  await wait(10_000)
  await rig.select('some text\n')
  await rig.answer('noField')
  // The selection ended with a line break, so the rewrite gets one as well: 'Rewritten' becomes
  // 'Rewritten\n'. The note holds the rewrite, not the spoken 'make it shorter'.
  await eventually(() => expect([rig.typed(), rig.notes]).toEqual([['Rewritten\n'], ['Rewritten\n']]))
})

test('a selection that a busy program tells only when asked again is rewritten', async () => {
  await rig.begin('command', {}, 1000)
  await rig.select(null)
  await rig.hear('make it shorter')
  await rig.select('some text')
  // The first answer had no text, so the selection was asked for again after the speech. Nothing
  // is typed yet because the rewrite takes 10 s.
  expect([rig.typed(), rig.api.command.mock.lastCall?.[0].selection]).toEqual([[], 'some text'])
})

test.each([
  ['a selection that is unreadable', (text: string | null) => rig.select(text, true), []],
  ['a helper that does not tell', () => wait(1500), []],
  ['another selection by the time of the rewrite', (text: string | null) => rig.select(text), ['Rewritten']],
])('%s is not typed over', async (_, answer, notes) => {
  await rig.begin('command', {}, 1000)
  await answer('some text')
  await rig.hear('make it shorter')
  await wait(10_000)
  await answer('other text')
  await eventually(() => expect(rig.row()).toBeDefined())
  // In the first two cases there is no text to rewrite and nothing is noted. In the third the
  // rewrite exists, but 'other text' is selected now, so it goes to the notes.
  expect([rig.typed(), rig.notes]).toEqual([[], notes])
})

test('what the user copied stays when it could not be saved', async () => {
  await rig.begin()
  await rig.hear('send it to Mary')
  await rig.answer('clipboardBusy')
  // The clipboard still has the rig's initial empty text, which stands for what the user had
  // copied; the notice must not claim a copy.
  expect([rig.controller.pill.view.notice, rig.world.clipboard, rig.notes]).toEqual([
    'savedNotCopied',
    '',
    ['Send it to Mary.'],
  ])
})

test.each(['cancel', 'cancelFromPill'] as const)('no rewrite is typed after %s', async cancel => {
  await rig.begin('command', {}, 1000)
  await rig.select('some text')
  await rig.hear('make it shorter')
  rig.controller[cancel]()
  // Long enough for the 10 s rewrite to arrive after the cancel, when it must be thrown away.
  await wait(20_000)
  expect([rig.typed(), rig.notes, rig.row()?.outcome]).toEqual([[], [], 'cancelled'])
})

test('a quick note waits for the memory and arrives when it opens', async () => {
  rig.world.memoryOpen = false
  await rig.begin('quickNote')
  await rig.hear('buy some milk today')
  // The pill reports the note as saved while the memory is still closed: the account keeps it and
  // passes it on in joinMemory.
  await eventually(() => expect(rig.controller.pill.view.notice).toBe('noteSaved'))
  rig.world.memoryOpen = true
  await rig.account.joinMemory()
  await eventually(() => expect(rig.notes).toEqual(['Buy some milk today.']))
  await rig.account.lexicon.adopt()
})

test('a change of account types nothing and leaves the audio for the one who spoke', async () => {
  await rig.begin()
  // Signing out comes before the words arrive, so they must not reach a field or the notes. The
  // 64,000 bytes stay in the spool of the account that was signed in at the beginning.
  rig.scope.abort()
  await rig.hear('send it to Mary')
  expect([rig.typed(), rig.notes, rig.account.spool.orphans()[0]?.pcm.length]).toEqual([[], [], 64_000])
  rig.key('keyDown')
  expect(rig.controller.pill.view.error).toBe('signedOut')
})

test('no dictation begins while a meeting records, and one ends after a minute of silence', async () => {
  rig.world.meeting = true
  rig.key('keyDown')
  expect([rig.controller.running, rig.controller.pill.view.error]).toEqual([false, 'meetingRecording'])
  rig.world.meeting = false
  await rig.begin()
  await wait(61_000)
  // The level 0.001 counts as silence, against the 0.1 of speak. More than a minute has passed
  // since the last speech, so the hands-free dictation ends by itself and its words are processed.
  rig.controller.onFrame(Buffer.alloc(640), 0.001)
  expect(rig.controller.pill.view.phase).toBe('working')
})
