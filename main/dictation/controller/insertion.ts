import { termOccursIn } from '../../../common/dictation/learning/term-ranking.ts'
import { insertSeparator, sanitizeForInsert } from '../../../common/dictation/text/insertion-point.ts'
import { cleanForInsert } from '../../../common/dictation/text/pipeline.ts'
import { cleanupLanguage } from '../../../common/dictation/text/tokens.ts'
import type { InsertResult } from '../../../common/dictation/types.ts'
import { normalizeProductName } from '../../../common/speech/product-name.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import type { ActiveDictation, Engine } from './active-dictation.ts'

const MAX_SELECTION_CHARS = 8000
const REWRITE_TIMEOUT_MS = 30_000

/** Brings the final text to where the dictation's mode wants it. */
export async function insert(engine: Engine, active: ActiveDictation, text: string): Promise<InsertResult> {
  if (active.mode === 'command') return runCommand(engine, active, text)
  if (active.mode === 'dictate') return active.detached ? 'noField' : insertViaHelper(engine, active, text)
  active.note = active.account.inbox.saveNote(text)
  await active.note
  return 'ok'
}

async function insertViaHelper(engine: Engine, active: ActiveDictation, given: string) {
  const { ports, field, requests } = engine
  const { lexicon } = active.account
  const { category, before, ownPaste } = active.cleanupContext(engine)
  const text = sanitizeForInsert(normalizeProductName(given), category)
  const { bundleId, processName, appName } = field.context ?? {}
  const target = (ports.keyLayout === 'win32' ? (processName ?? appName) : bundleId) ?? undefined
  if (active.mode !== 'dictate') return requests.insert(text, target)

  const inserted = insertSeparator(text, before, category, ownPaste) + text
  const learn = (edited: string) => {
    if (!active.account.signal.aborted) ports.onObserved({ inserted, edited })
  }
  const learns = ports.keyLayout === 'darwin' && ports.settings().autoLearn
  const result = await requests.insert(inserted, target, learns ? learn : undefined)
  if (result === 'ok' || result === 'unverified') {
    field.rememberPaste(text, active.spoken)
    const terms = lexicon.current.entries.map(entry => entry.to).filter(term => termOccursIn(text, term))
    if (terms.length > 0) lexicon.recordUse(terms, category)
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
  const { text, unreadable } = (await active.selection) ?? { text: null }
  const selection = text ?? ''
  // the user may have cancelled during any of the waits
  run.signal.throwIfAborted()
  const context = active.cleanupContext(engine)
  const type = (written: string) => {
    run.signal.throwIfAborted()
    run.dispatch({ type: 'insertWritten', text: written })
    return insertViaHelper(engine, active, written)
  }

  if (unreadable) {
    active.keepPill = true
    pill.notice('selectionUnreadable')
    return 'ok'
  }

  if (!selection.trim() || selection.length > MAX_SELECTION_CHARS) {
    active.keepPill = true
    pill.notice(selection.trim() ? 'selectionTooLong' : 'noSelection')
    return selection.trim() ? 'ok' : type(cleanForInsert(instruction, context))
  }
  // the user sees the spinner and can cancel; the rewrite has its own limit
  clearTimeout(active.detachTimer)
  const request = {
    instruction,
    selection,
    lang: cleanupLanguage(selection + instruction),
    appCategory: context.category,
  }
  const signal = timeoutSignal(REWRITE_TIMEOUT_MS, run.signal)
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
  run.dispatch({ type: 'insertWritten', text: rewritten })
  return 'noField'
}
