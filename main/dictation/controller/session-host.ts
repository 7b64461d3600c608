/*
 * Builds the set of functions through which one dictation's state machine reaches the microphone,
 * the speech and cleanup services, the helper, the clipboard and the pill. The functions share the
 * ActiveDictation: what one writes there, such as the spoken text or the reason of a failure,
 * others read later. So `cleanup` has to run before `needsLlm`, `clean` and `insert`, which rely
 * on the spoken text it stores. The longer steps stand as separate functions below and obey the
 * run's signal.
 */
import { SHORTCUT_MS } from '../../../common/dictation/keys/key-capture.ts'
import { rankSttTerms } from '../../../common/dictation/learning/term-ranking.ts'
import { matchSnippet } from '../../../common/dictation/text/dictionary.ts'
import {
  buildCleanRequest,
  finishModelAnswer,
  needsLlmCleanup,
} from '../../../common/dictation/text/model-cleanup.ts'
import { cleanForInsert, verbatimCleanup } from '../../../common/dictation/text/pipeline.ts'
import type { DictationOutcomeRecord } from '../../../common/dictation/types.ts'
import { normalizeProductName } from '../../../common/speech/product-name.ts'
import { sleep } from '../../../common/timers.ts'
import { speechRefusal } from '../../accounts/speech-refusal.ts'
import { inBackground } from '../../basics/in-background.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import { CleanRejectedError, OfflineError, RouteError, type Transcript } from '../backend/dictation-api.ts'
import type { DictationState, SessionNotice } from '../session/session-state.ts'
import { categorySettingPhrase, pickSttModel, type SttOptions } from '../session/stt-config.ts'
import type { ActiveDictation, Engine } from './active-dictation.ts'
import { insert } from './insertion.ts'

/**
 * Added to the budget that the session gives: with a budget of 1500 ms the request is aborted
 * after 1600 ms.
 */
const CLEAN_GRACE_MS = 100
/**
 * Counted from the start of the fallback, and looked at only after a failed try. A request that is
 * under way at that moment may go on to its own limit.
 */
const FALLBACK_WAIT_MS = 30_000
const FALLBACK_RETRY_MS = 2000
/** A long clip takes its time, but a request that hangs would block the dictation key for good. */
const FALLBACK_REQUEST_MS = 120_000

export type SessionHost = ReturnType<typeof sessionHost>

/** Connects one dictation's state machine to the services. */
export function sessionHost(
  engine: Engine,
  active: ActiveDictation,
  onState: (state: DictationState) => void,
) {
  const { ports, pill } = engine
  const { lexicon } = active.account
  // Built anew at each use, since the field may be told again and the mode may change while the
  // dictation runs.
  const context = () => active.cleanupContext()
  const abortInsert = () => void ports.sendToHelper({ cmd: 'cancelInsert' })
  return {
    getKey: () => ports.keys.take(),
    openSocket: ports.openSocket,
    /** Resolves when speech may leave the computer, and the configuration can tell about the focused field. */
    readyToSend: () =>
      Promise.all([Promise.race([active.keyReleased.promise, sleep(SHORTCUT_MS)]), active.fieldTold]),
    /** Resolves when the text may be written. */
    awaitTurn: async () => active.turn,
    startCapture: ports.capture.start,
    // An ignored press closes the microphone without any warm time. The controller's wrapper
    // around this port keeps it open while another dictation still records.
    stopCapture: () =>
      ports.capture.stop(active.run.current.outcome === 'ignored' ? 0 : ports.settings().warmSeconds * 1000),
    onState,

    sttOptions(): SttOptions {
      const { field } = active
      const { sttModel, languageHints } = ports.settings()
      const category = field.category(active.mode)
      // cut to its length, it may begin with half a character
      const text = field.sendBefore(active.mode)?.toWellFormed()
      // The category is sent even when no text before the caret may be. A command, or a dictation
      // whose field was never told, sends no context at all.
      const general = [{ key: 'setting', value: categorySettingPhrase[category] }]
      return {
        model: pickSttModel(sttModel, ports.remoteSttModel()),
        languageHints,
        terms: rankSttTerms(lexicon.pool(), { category, field: text }),
        context: field.context && active.mode !== 'command' ? { general, text } : undefined,
      }
    },
    /** `languages` are those recognised in it, if the service tells. */
    cleanup(spoken: string, languages: readonly string[]): string {
      // The untouched words are kept, because the model request, the snippet match and the fitting
      // at insertion start from them and not from the cleaned text.
      active.spoken = spoken
      active.languages = languages
      // An instruction is for the rewrite and not for the page, so it passes unchanged.
      if (active.mode === 'command') return spoken
      return normalizeProductName(
        (ports.settings().verbatim ? verbatimCleanup : cleanForInsert)(spoken, context()),
      )
    },
    needsLlm(text: string): boolean {
      // These texts stay as they are: an instruction, a secret, verbatim dictation, and words that
      // stand for a snippet. The snippet is looked for in the spoken words, since cleanup may
      // already have replaced them.
      const exact =
        active.mode === 'command' ||
        active.isSecret ||
        ports.settings().verbatim ||
        matchSnippet(active.spoken, lexicon.current.snippets)
      return !exact && needsLlmCleanup(text, context())
    },
    clean: (budgetMs: number) => cleanAndPolish(engine, active, budgetMs),
    transcribeAsync: (pcm: Buffer) => transcribeWithWait(engine, active, pcm),

    insert: (text: string) => insert(engine, active, text),
    abortInsert,
    saveToNotes(text: string, reason: string) {
      // it must not be typed as well, later and wherever the caret is by then
      if (reason === 'timeout') abortInsert()
      // `onNotice` reads this to choose its wording, so it has to be set before the notice comes.
      active.failure = reason
      // much later the user may have copied something else
      if (reason !== 'clipboardBusy' && !active.detached) copy(engine, text)
      // A secret gets no further than the clipboard; no note of it is stored.
      if (active.isSecret) return
      // The promise stays on the dictation, and the save runs on without holding up the session.
      active.note = active.account.inbox.saveNote(text)
      inBackground('dictation', 'note save failed', () => active.note)
    },
    keepAudio(pcm: Buffer) {
      active.kept = pcm
    },
    onRecord(record: DictationOutcomeRecord) {
      active.record = record
      // the pill tells the user to paste it
      if (record.outcome === 'notInserted') copy(engine, record.text ?? '')
    },
    onNotice(kind: SessionNotice) {
      // A refusal is told even for a detached dictation, so this check has to stand before the one
      // that silences those.
      if (kind === 'offline' && active.isRefused && !active.isSecret) return pill.notice('queuedRefused')
      if (active.detached || (active.isSecret && kind === 'offline')) return
      // No note was stored for a secret, so the pill must not speak of one.
      if (kind === 'savedToNotes' && active.isSecret) pill.notice('copiedOnly')
      else if (kind === 'savedToNotes' && active.failure === 'clipboardBusy') pill.notice('savedNotCopied')
      else if (kind === 'offline') pill.notice('queuedOffline')
      else pill.notice(kind)
    },
    onSocketIssue: (attempt: number, issue: string) =>
      console.log(`[Dictation] socket attempt=${attempt} ${issue}`),
  }
}

function copy({ ports }: Engine, text: string): void {
  inBackground('dictation', 'clipboard write failed', () => ports.writeClipboard(text))
}

async function cleanAndPolish(engine: Engine, active: ActiveDictation, budgetMs: number): Promise<string> {
  const { ports } = engine
  // The same context serves the request and the finishing of its answer, even if the field is told
  // again in between.
  const context = active.cleanupContext()
  const hints = active.account.lexicon.hints()
  const request = buildCleanRequest(active.spoken, context, hints, active.field.sendBefore(active.mode))
  const signal = timeoutSignal(budgetMs + CLEAN_GRACE_MS, active.run.signal)
  // until an answer says otherwise
  active.cleanResult = 'timeout'
  // The cause is noted and the error passed on, so the caller decides what to use instead. An
  // aborted request keeps 'timeout', whether its time ran out or the run was cancelled.
  const answer = await ports.api.clean(request, signal).catch(error => {
    if (error instanceof CleanRejectedError)
      active.cleanResult = error.reason ? `rejected:${error.reason}` : 'rejected'
    else if (!signal.aborted) active.cleanResult = 'error'
    throw error
  })
  // An answer of nothing but white space counts as empty and ends in an error, so that it can't
  // replace what was said.
  if (answer.trim()) return normalizeProductName(finishModelAnswer(answer, active.spoken, context))
  active.cleanResult = 'empty'
  throw new Error('the answer is empty')
}

async function transcribeWithWait(
  { ports, pill }: Engine,
  active: ActiveDictation,
  pcm: Buffer,
): Promise<Transcript> {
  const deadline = Date.now() + FALLBACK_WAIT_MS
  // Encoded once, outside the loop, since each try sends the same clip. A failure to encode isn't
  // retried.
  const clip = await ports.encodeClip(pcm)
  while (true) {
    // The run may have been cancelled during the encoding or the pause between two tries.
    active.run.signal.throwIfAborted()
    try {
      const signal = timeoutSignal(FALLBACK_REQUEST_MS, active.run.signal)
      const transcript = await ports.api.transcribe(clip, ports.settings().languageHints, signal)
      pill.clearError('offline')
      return transcript
    } catch (error) {
      // An error caused by cancelling must leave here as the abort, before it could be shown or
      // counted as a failure of the service.
      active.run.signal.throwIfAborted()
      // `isOffline` is set only after this check, so the pill tells of it at the first such
      // failure and not at each retry.
      if (error instanceof OfflineError && !active.isOffline && !active.detached) pill.error('offline')
      active.isOffline ||= error instanceof OfflineError
      // Set anew at each failure, so it describes the last try only.
      active.isRefused = error instanceof RouteError && speechRefusal(error.status) !== null
      // A refusal would only be repeated, so it ends the loop at once. Other failures are retried:
      // one after 29 s still gets its pause and another try at about 31 s, and if that fails too,
      // its error is thrown.
      if (active.isRefused || Date.now() >= deadline) throw error
      await sleep(FALLBACK_RETRY_MS)
    }
  }
}
