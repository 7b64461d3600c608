// The dictation helper for Linux with X11: watches the hot keys in every application, reads the focused field and
// pastes into it. Commands come on standard input and events go to standard output, one JSON object a line.
import { createInterface } from 'node:readline'
import type { DictationHelperCommand, DictationHelperEvent } from '../../common/dictation/helper-protocol.ts'
import { sanitizeForInsert } from '../../common/dictation/text/insertion-point.ts'
import { messageOf } from '../../common/values.ts'
import { surviveFailedPrints } from '../../platform/printing.ts'
import { sharedConnection } from '../../platform/x11/connection.ts'
import { Accessibility } from './accessibility.ts'
import { type ActiveApp, activeApp } from './active-app.ts'
import { watchEdits } from './edit-watch.ts'
import { Keyboard } from './keyboard.ts'
import { Paster } from './paster.ts'

const emit = (event: DictationHelperEvent) => void process.stdout.write(`${JSON.stringify(event)}\n`)

const x = sharedConnection()
const keyboard = new Keyboard(x, emit)
const accessibility = new Accessibility()
const paster = new Paster(x, keyboard)
let insertion = new AbortController()
let observation = new AbortController()
/** What had the focus when the last dictation began. */
let origin: ActiveApp | undefined
let isLeaving = false

async function obey(command: DictationHelperCommand): Promise<void> {
  switch (command.cmd) {
    case 'configure':
      return keyboard.configure(command.bindings)
    case 'record':
      return keyboard.setRecording(command.on)
    case 'session':
      keyboard.setSessionActive(command.active)
      if (!command.active) return
      observation.abort()
      return paster.prepare()
    case 'permissions':
    case 'requestPermission':
      // X11 asks for none
      return emit({ evt: 'permissions', microphone: 'granted', inputMonitoring: true, accessibility: true })
    case 'context': {
      const app = activeApp(x)
      const { window, pid, ...names } = app
      origin = app
      const context = {
        evt: 'context',
        ...names,
        before: '',
        secure: false,
        focused: window !== 0,
        host: null,
      } as const
      emit({ ...context, fieldFollows: true })
      const field = await accessibility.focusedField(pid)
      const around = await field?.surroundings()
      // by now the next dictation may have begun elsewhere
      if (origin === app) emit({ ...context, secure: field?.secure ?? false, ...around })
      return
    }
    case 'selection': {
      const app = activeApp(x)
      const field = await accessibility.focusedField(app.pid)
      const lastSelected = () => paster.lastSelected(app)
      const { text, isWhole } = field
        ? await field.selection(lastSelected)
        : { text: await lastSelected(), isWhole: true }
      return emit({ evt: 'selection', id: command.id, text, ...(!isWhole && { unreadable: true }) })
    }
    case 'insert':
      insertion = new AbortController()
      return insert(command, insertion.signal)
    case 'cancelInsert':
      return insertion.abort()
    case 'observe': {
      observation = new AbortController()
      const { signal } = observation
      const field = await accessibility.focusedField(activeApp(x).pid)
      const text = field?.isReadable && (await watchEdits(field, command.text, signal))
      if (text) emit({ evt: 'observed', id: command.id, text })
      return
    }
    case 'quit':
      return leave()
  }
}

async function insert(
  { id, text, target }: { id: number; text: string; target?: string },
  signal: AbortSignal,
) {
  const result = await paster
    .paste(signal, async app => {
      // another window of the same program is another chat, or another shell
      const moved = app.bundleId !== target || (origin && origin.window !== app.window)
      if (target && moved) return 'noField'
      const field = await accessibility.focusedField(app.pid)
      if (field?.secure) return 'secureField'
      if (field && !field.editable) return { text, focus: 'noText' }
      // the terminal inside an editor runs a line like any other
      if (field?.isTerminal && target) return { text: sanitizeForInsert(text, 'terminal'), focus: 'unknown' }
      // a word processor drops the last line break of what it is given
      const whole = field?.isParagraph && text.endsWith('\n') ? `${text}\n` : text
      return { text: whole, focus: field && !field.isTerminal ? 'text' : 'unknown' }
    })
    .catch(() => 'appError' as const)
  emit(
    result === 'pasted' || result === 'unverified'
      ? { evt: 'inserted', id, result }
      : { evt: 'insertFailed', id, reason: result },
  )
}

/** The user's clipboard stays when dictation is turned off, or the application ends. */
async function leave(): Promise<void> {
  if (isLeaving) return
  isLeaving = true
  keyboard.close()
  await accessibility.close()
  await paster.holdClipboard()
  process.exit()
}

createInterface({ input: process.stdin })
  .on('line', line => obey(JSON.parse(line)).catch(error => console.error(messageOf(error))))
  .on('close', leave)
process.on('SIGTERM', leave)
surviveFailedPrints()
// Ctrl+C in a terminal reaches the application too, which then ends us
process.on('SIGINT', () => {})
emit({ evt: 'ready', version: 1 })
