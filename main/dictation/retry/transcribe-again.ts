/*
 * Transcribes the stored clip of a history row once more and replaces the row's text. Local
 * cleanup runs first, and its result stands unless the model is both needed and gives an answer. A
 * failed transcription rejects and leaves the row untouched.
 */
import type { DictationHistoryEntry } from '../../../common/dictation/history.ts'
import { matchSnippet } from '../../../common/dictation/text/dictionary.ts'
import {
  buildCleanRequest,
  finishModelAnswer,
  needsLlmCleanup,
} from '../../../common/dictation/text/model-cleanup.ts'
import { cleanForInsert } from '../../../common/dictation/text/pipeline.ts'
import { cleanupContextFor } from '../controller/focused-field.ts'
import type { ControllerPorts } from '../controller/ports.ts'
import type { DictationAccount } from '../dictation-account.ts'

/** Null when the row or its clip is missing, or nothing was heard: then the row keeps the text that it has. */
export async function transcribeAgain(
  { api, settings }: Pick<ControllerPorts, 'api' | 'settings'>,
  { history, lexicon, signal }: DictationAccount,
  id: string,
): Promise<DictationHistoryEntry | null> {
  const row = history?.get(id)
  const clip = history?.readClip(id)
  if (!history || !row || !clip) return null
  const { text: heard, languages } = await api.transcribe(clip, settings().languageHints, signal)
  const raw = heard.trim()
  const context = { ...cleanupContextFor(row.category, settings(), lexicon.current), languages }
  const local = cleanForInsert(raw, context)
  // The model is skipped when nothing was heard, when the words match a snippet, or when local
  // cleanup is enough.
  const asksModel = local && !matchSnippet(raw, context.snippets) && needsLlmCleanup(local, context)
  const answer = asksModel
    ? await api.clean(buildCleanRequest(raw, context, lexicon.hints()), signal).catch(() => '')
    : ''
  // The catch above also swallows an abort, so it has to be checked here before the row is
  // written.
  signal.throwIfAborted()
  // A blank answer counts as none, and the local text is used.
  const llmUsed = answer.trim() !== ''
  const text = llmUsed ? finishModelAnswer(answer, raw, context) : local
  return text ? history.update(id, { raw, text, llmUsed, retranscribedAt: Date.now() }) : null
}
