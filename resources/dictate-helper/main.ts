// The dictation helper for Linux with X11: watches the hot keys in every application, reads the focused field and
// pastes into it. Commands come on standard input and events go to standard output, one JSON object a line.
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  BEFORE_CARET_CHARS,
  type DictationHelperCommand,
  type DictationHelperEvent,
  type InsertPlace,
} from '../../common/dictation/helper-protocol.ts'
import { insertSeparator, sanitizeForInsert } from '../../common/dictation/text/insertion-point.ts'
import { messageOf } from '../../common/values.ts'
import { surviveFailedPrints } from '../../platform/printing.ts'
import { sharedConnection } from '../../platform/x11/connection.ts'
import { Accessibility } from './accessibility.ts'
import { type ActiveApp, activeApp, activeWindow } from './active-app.ts'
import { watchEdits } from './edit-watch.ts'
import type { Field } from './field.ts'
import { Keyboard } from './keyboard.ts'
import { Paster } from './paster.ts'

/** Somebody speaks meanwhile. */
const CONTEXT_SEARCH_MS = 1500
const CELL_OPENS_MS = 1000
const PASTE_SHOWS_MS = 250
/** A program may change what it is given, but hardly its last letters. */
const COMPARED_CHARS = 4

const emit = (event: DictationHelperEvent) => void process.stdout.write(`${JSON.stringify(event)}\n`)

const x = sharedConnection()
/** What we typed last into a window, until the user types or clicks there: then the caret may be elsewhere. */
const typed = new Map<number, { pid: number; text: string }>()
/** A window's id may have been that of another program's. */
const typedInto = ({ window, pid }: ActiveApp): string | undefined => {
  const last = typed.get(window)
  return last?.pid === pid ? last.text : undefined
}
const keyboard = new Keyboard(x, emit, () => typed.size > 0 && typed.delete(activeWindow(x)))
const accessibility = new Accessibility()
const paster = new Paster(x, keyboard)
let insertion = new AbortController()
let observation = new AbortController()
let isLeaving = false

async function obey(command: DictationHelperCommand): Promise<void> {
  switch (command.cmd) {
    case 'configure':
      return keyboard.configure(command.bindings)
    case 'record':
      return keyboard.setRecording(command.on)
    case 'session':
      keyboard.setSession(command.active, command.speaking ?? command.active)
      return command.active ? paster.prepare() : undefined
    case 'permissions':
    case 'requestPermission':
      // X11 asks for none
      return emit({ evt: 'permissions', microphone: 'granted', inputMonitoring: true, accessibility: true })
    case 'context': {
      const active = activeApp(x)
      const pasted = typedInto(active)
      const { pid, ...app } = active
      const context = {
        evt: 'context',
        id: command.id,
        ...app,
        before: '',
        secure: false,
        focused: app.window !== 0,
        host: null,
      } as const
      emit({ ...context, fieldFollows: true })
      const field = await accessibility.focusedField(pid, CONTEXT_SEARCH_MS)
      const around = field && (await surroundings(field, pasted))
      const isKnown = field?.isReadable || field?.isSheet || field?.secure
      const before = isKnown ? around?.before : pasted
      return emit({ ...context, secure: field?.secure ?? false, ...around, before: before ?? '' })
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

/** A busy program may not have taken in yet what we typed into it. */
async function surroundings(field: Field, pasted = ''): ReturnType<Field['surroundings']> {
  for (const until = Date.now() + PASTE_SHOWS_MS; ; await sleep(20)) {
    const around = await field.surroundings()
    if (!field.isReadable || around.before.endsWith(pasted.slice(-COMPARED_CHARS))) return around
    if (Date.now() > until) return { ...around, before: around.before || pasted }
  }
}

async function insert(
  { id, text, target, ...place }: { id: number; text: string } & InsertPlace,
  signal: AbortSignal,
) {
  let into: ActiveApp | undefined
  let inserted = text
  // the text is no correction of the last one
  observation.abort()
  // another window of the same program is another chat, or another shell
  const isHere = async (active: number) =>
    active === (place.window ?? active) && !(place.since && (await keyboard.caretMovedSince(place.since)))
  const result = await paster
    .paste(signal, isHere, async app => {
      into = app
      if ((target && app.bundleId !== target) || !(await isHere(app.window))) return 'noField'
      let field = await accessibility.focusedField(app.pid)
      if (field?.isSheet) {
        field = await openCell(app.pid)
        inserted = insertSeparator(text, (await field?.surroundings())?.before, 'docs') + text
      }
      if (field?.secure) return 'secureField'
      if (field?.isReadOnly) return 'noField'
      // the terminal inside an editor runs a line like any other
      if (field?.isTerminal && target)
        return { text: sanitizeForInsert(text, 'terminal'), isField: undefined }
      // a word processor drops the last line break of what it is given
      const whole = field?.isParagraph && text.endsWith('\n') ? `${inserted}\n` : inserted
      return { text: whole, isField: field?.isTerminal ? undefined : field?.editable }
    })
    .catch(() => 'appError' as const)
  if (into && (result === 'pasted' || result === 'unverified')) {
    const whole = (typedInto(into) ?? '') + inserted
    typed.set(into.window, { pid: into.pid, text: whole.slice(-BEFORE_CARET_CHARS) })
  }
  emit(
    result === 'pasted' || result === 'unverified'
      ? { evt: 'inserted', id, result }
      : { evt: 'insertFailed', id, reason: result },
  )
}

/** Pasting onto a closed cell would replace what it holds. */
async function openCell(pid: number): Promise<Field | null> {
  keyboard.openCell()
  for (const until = Date.now() + CELL_OPENS_MS; Date.now() < until; await sleep(10)) {
    const field = await accessibility.focusedField(pid)
    // the sheet's window may have the focus in between
    if (field?.isReadable) return field
  }
  return null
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
// one that closes doesn't end the application
process.on('SIGHUP', () => {})
emit({ evt: 'ready', version: 1 })
