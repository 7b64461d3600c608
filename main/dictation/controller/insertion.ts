/*
 * Delivers the final text according to the dictation's mode: a note goes to the inbox, dictated
 * text is pasted through the helper, and a command has the selection rewritten and then pastes the
 * result along the same path. The waits before typing are followed by a check of the run's signal,
 * so that a cancelled dictation types nothing. The result tells the session whether the text
 * arrived. A command that ends with a message on the pill also counts as 'ok'.
 */
import { termOccursIn } from '../../../common/dictation/learning/term-ranking.ts'
import { fitToFollowingText, sentenceGoesOn } from '../../../common/dictation/text/following-text.ts'
import {
  insertSeparator,
  isFinishedPaste,
  sanitizeForInsert,
} from '../../../common/dictation/text/insertion-point.ts'
import { cleanForInsert } from '../../../common/dictation/text/pipeline.ts'
import { cleanupLanguage } from '../../../common/dictation/text/tokens.ts'
import type { InsertResult } from '../../../common/dictation/types.ts'
import { normalizeProductName } from '../../../common/speech/product-name.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import type { HelperRequests } from '../helper/helper-requests.ts'
import type { ActiveDictation, Engine } from './active-dictation.ts'

const MAX_SELECTION_CHARS = 8000
const REWRITE_TIMEOUT_MS = 30_000
const MAX_TRIES = 3

/** Brings the final text to where the dictation's mode wants it. */
export async function insert(engine: Engine, active: ActiveDictation, text: string): Promise<InsertResult> {
  if (active.mode === 'command') return runCommand(engine, active, text)
  // A detached dictation no longer holds up those after it, so its text must not reach the field
  // any more.
  if (active.mode === 'dictate') return active.detached ? 'noField' : insertViaHelper(engine, active, text)
  // A failed save rejects here, so 'ok' means that the note is stored.
  active.note = active.account.inbox.saveNote(text)
  await active.note
  return 'ok'
}

async function insertViaHelper(engine: Engine, active: ActiveDictation, given: string) {
  const { ports } = engine
  const { field, run } = active
  const { lexicon } = active.account
  const context = active.cleanupContext()
  const { category, before, ownPaste } = context
  const text = sanitizeForInsert(normalizeProductName(given), category)
  const { bundleId, processName, appName, window } = field.context ?? {}
  // On Windows the program is known by its process name, or its app name if that is missing;
  // elsewhere by its bundle id.
  const target = (ports.keyLayout === 'win32' ? (processName ?? appName) : bundleId) ?? undefined
  const place = { target, window, since: run.current.keyUpAt ?? undefined }
  // A rewrite replaces the selection as it stands: no separator, no fitting to the neighbouring
  // text, and nothing remembered or learned from it.
  if (active.mode !== 'dictate') return paste(engine, active, text, place)

  const fitted = fitToFollowingText(text, active.spoken, context)
  // The separator is part of what is typed and of what learning compares, but not of what
  // `rememberPaste` stores.
  const inserted = insertSeparator(fitted, before, category, ownPaste) + fitted
  // The edit is told after the paste, and by then the account may be gone.
  const learn = (edited: string) => {
    if (!active.account.signal.aborted) ports.onObserved({ inserted, edited })
  }
  const learns = ports.keyLayout === 'darwin' && ports.settings().autoLearn
  const result = await paste(engine, active, inserted, place, learns ? learn : undefined)
  // An unverified paste may well have arrived, so it is remembered like a certain one.
  if (result === 'ok' || result === 'unverified') {
    field.rememberPaste(fitted, !sentenceGoesOn(text, context) && isFinishedPaste(text, active.spoken))
    const terms = lexicon.current.entries.map(entry => entry.to).filter(term => termOccursIn(text, term))
    if (terms.length > 0) lexicon.recordUse(terms, category)
  }
  return result
}

/** The next dictation may have begun with a key that is still down. */
async function paste(
  { requests, keyReleased }: Engine,
  { run }: ActiveDictation,
  ...insertion: Parameters<HelperRequests['insert']>
): Promise<InsertResult> {
  // The starting value only lets the loop begin. If the key is still held at the third try,
  // 'keyHeld' is what the caller gets.
  let result: InsertResult = 'keyHeld'
  for (let tries = 0; result === 'keyHeld' && tries < MAX_TRIES; tries++) {
    // This waits for the key of whichever dictation is active now, which may be a later one than
    // the one being pasted. It resolves at once when none is active.
    await keyReleased()
    run.signal.throwIfAborted()
    result = await requests.insert(...insertion)
  }
  return result
}

async function runCommand(
  engine: Engine,
  active: ActiveDictation,
  instruction: string,
): Promise<InsertResult> {
  const { ports, pill, requests } = engine
  const { run } = active
  // The selection was asked for when the command began, so this often has its answer already.
  let selected = await active.selection
  // a busy program tells late, and the instruction must not be typed over what is selected
  if (!selected?.unreadable && !selected?.text?.trim()) selected = await requests.readSelection()
  const selection = selected.text ?? ''
  // the user may have cancelled during any of the waits
  run.signal.throwIfAborted()
  // The session learns the text before the paste starts, so it is known even if the paste fails.
  const type = (written: string) => {
    run.signal.throwIfAborted()
    run.dispatch({ type: 'insertWritten', text: written })
    return insertViaHelper(engine, active, written)
  }

  if (selected.unreadable) {
    // Without this, the state shown for a finished insertion would replace the notice.
    active.keepPill = true
    pill.notice('selectionUnreadable')
    return 'ok'
  }

  if (!selection.trim()) {
    active.keepPill = true
    pill.notice('noSelection')
    // With nothing selected, the instruction itself is typed as ordinary dictation. The mode has
    // to change before the cleanup context is built and before `insertViaHelper` looks at it, or
    // the text would be pasted without a separator.
    active.mode = 'dictate'
    return type(cleanForInsert(instruction, active.cleanupContext()))
  }
  // The length counts UTF-16 units: 8000 still pass, 8001 don't. The selection stays untouched.
  if (selection.length > MAX_SELECTION_CHARS) {
    active.keepPill = true
    pill.notice('selectionTooLong')
    return 'ok'
  }
  const request = {
    instruction,
    selection,
    lang: cleanupLanguage(selection + instruction),
    appCategory: active.field.category(active.mode),
  }
  const signal = timeoutSignal(REWRITE_TIMEOUT_MS, run.signal)
  // A failure and an abort both become null here. The signal check that follows sorts out the
  // cancelled run, so that only a real failure or the time limit shows an error.
  const rewritten = await ports.api.command(request, signal).catch(() => null)
  run.signal.throwIfAborted()
  if (rewritten === null) {
    active.keepPill = true
    pill.error('failed')
    return 'ok'
  }
  // the line break at the end of a selected line must not be lost with it
  const replacement = /^\s*/.exec(selection)![0] + rewritten.trim() + /(?<!\s)\s*$/.exec(selection)![0]
  // by now the user may be writing elsewhere
  if ((await requests.readSelection()).text === selection) return type(replacement)
  // The selection is no longer the one that was rewritten, so nothing is typed, but the session
  // still gets the text to keep.
  run.dispatch({ type: 'insertWritten', text: rewritten })
  return 'noField'
}
