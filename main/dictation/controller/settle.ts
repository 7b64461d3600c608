/*
 * Finishes a dictation by writing one log summary, then deciding where its audio and text go. The
 * path runs from settle through keepResults, which reports usage and the outcome, adds a history
 * row, and saves or queues an encoded clip. The answer comes back as one boolean that says whether
 * the spool may be dropped. History errors are caught in withHistory, so a failed row changes what
 * is queued or saved but doesn't end the work.
 */
import { KEEP_AUDIO_MIN_BYTES } from '../../../common/dictation/audio.ts'
import { BLANK_ENTRY } from '../../../common/dictation/history.ts'
import type { DictationOutcomeRecord } from '../../../common/dictation/types.ts'
import { logError } from '../../basics/error-log.ts'
import { elapsed } from '../session/session-steps.ts'
import type { ActiveDictation, Engine } from './active-dictation.ts'
import type { ControllerPorts } from './ports.ts'

/** What a finished dictation leaves behind. The spool goes last, and only when its audio is safe or not needed. */
export async function settle(engine: Engine, active: ActiveDictation): Promise<void> {
  const { account, record, run } = active
  logSession(active)
  // This starting value also decides when keepResults throws, for example while encoding: the
  // finally block then still releases the spool of kept, non-secret audio instead of discarding
  // it.
  let spoolNeeded = Boolean(active.kept) && !active.isSecret
  try {
    // A closed account gets no usage, row or queue entry, even when a record exists. Audio of at
    // least KEEP_AUDIO_MIN_BYTES stays in the spool instead; a shorter recording is discarded.
    if (account.signal.aborted)
      spoolNeeded = !active.isSecret && run.current.bufferedBytes >= KEEP_AUDIO_MIN_BYTES
    else if (record) spoolNeeded = !(await keepResults(engine, active, record))
    // until its note is written, a text that wasn't typed may exist nowhere else
    if (active.note)
      await active.note.catch(() => {
        spoolNeeded = true
      })
  } finally {
    if (spoolNeeded) account.spool.release(active.id)
    else account.spool.discard(active.id)
  }
}

/** False when audio that should be kept didn't reach the disk. */
async function keepResults(
  engine: Engine,
  active: ActiveDictation,
  record: DictationOutcomeRecord,
): Promise<boolean> {
  const { ports, pill } = engine
  const { id, mode, account, field, kept } = active
  const { words, speechSec, llmUsed, latencyMs, outcome } = record
  const category = field.category(mode)
  // Usage and onFinished come before the secret check, so a secret dictation is still counted and
  // reported, but gets no row, clip or queue entry.
  account.usage.add({ words, speechSec, llmUsed, latencyMs, outcome })
  ports.onFinished(record, { category, ...(outcome === 'failed' && kept && { reason: 'offline' }) })

  if (active.isSecret) return true
  const hasRow = addHistoryRow(ports, active, record)
  // Failed audio is queued even without a row. Kept audio of any other outcome needs the row,
  // because a cancelled dictation's later result is destined for the history.
  const queues = kept && (outcome === 'failed' || hasRow)
  const savesClip = hasRow && ports.settings().saveAudio && speechSec > 0
  if (queues && outcome === 'cancelled' && !active.detached) pill.notice('cancelKept')
  if (!queues && !savesClip) return true

  // One encoding serves both uses. A dictation without kept audio can still save a clip, taken
  // from the run's own buffer.
  const clip = await ports.encodeClip(kept ?? active.run.audioBuffer())
  if (savesClip) withHistory(() => account.history?.saveClip(id, clip))
  if (!queues) return true
  const dest = outcome === 'cancelled' ? 'history' : undefined
  // The queue's answer becomes the result, so the spool is discarded only if the queue accepted
  // the clip.
  return account.queue.enqueue({ id, clip, mode, category, at: active.startedAt, dest })
}

function addHistoryRow(
  ports: ControllerPorts,
  active: ActiveDictation,
  record: DictationOutcomeRecord,
): boolean {
  const { id, mode, field, failure } = active
  const { history } = active.account
  const { historyEnabled, verbatim } = ports.settings()
  if (!history || !historyEnabled) return false
  const { outcome, text, words, speechSec, llmUsed, latencyMs } = record
  const byModel = llmUsed ? 'model' : (active.cleanResult ?? 'skipped')
  // The callback runs after the current synchronous code at the earliest, so the row added below
  // is already there when its note id is written. The empty rejection handler is enough because
  // settle reacts to the same failure.
  void active.note?.then(
    noteId => noteId && withHistory(() => history.update(id, { noteId })),
    () => {},
  )
  return withHistory(() =>
    history.add({
      ...BLANK_ENTRY,
      id,
      createdAt: active.startedAt,
      appName: mode === 'note' ? null : (field.context?.appName ?? null),
      category: field.category(mode),
      mode,
      outcome,
      raw: active.spoken || active.run.current.finalText.trim() || null,
      text,
      words,
      speechSec,
      llmUsed,
      latencyMs,
      cleanOutcome: mode === 'command' ? 'command' : verbatim ? 'verbatim' : byModel,
      failure,
    }),
  )
}

/** A history that fails never stops a dictation. Returns whether the write worked. */
export function withHistory(write: () => unknown): boolean {
  try {
    write()
    return true
  } catch (error) {
    logError('dictation', 'history write failed', error)
    return false
  }
}

function logSession({ run, record, latency, loopDelay, ...active }: ActiveDictation): void {
  const state = run.current
  // Only null and undefined print as "none"; a measured 0 stays visible, as in "connectMs=0".
  const list = (values: object) =>
    Object.entries(values)
      .map(([name, value]) => `${name}=${value ?? 'none'}`)
      .join(' ')
  const { connectMs, finalizeMs, llmMs, insertMs } = record?.stages ?? {}
  const done = {
    outcome: state.outcome,
    frames: active.frames,
    peak: active.peak.toFixed(4),
    connectMs,
    finalizeMs,
    llmMs,
    insertMs,
    stopToPasteMs: record?.latencyMs,
    async: state.asyncFallback,
    attempts: state.attempt,
    lastAudioAfterStopMs: elapsed(state.keyUpAt, latency.last?.recvAt ?? null),
  }
  const audio = {
    stamped: latency.frames,
    bytes: state.bufferedBytes,
    firstAudioMs: elapsed(active.startedAt, latency.first?.recvAt ?? null),
  }
  // The loop delay histogram counts nanoseconds, so a maximum of 12,400,000 is logged as 12 ms.
  const waits = {
    keyUpTransitMs: active.keyUpTransitMs,
    loopMaxMs: Math.round(loopDelay.max / 1e6),
    loopP99Ms: Math.round(loopDelay.percentile(99) / 1e6),
    serverBacklogAtEndMs: run.diag.backlogAtEndMs,
    endToFinMs: finalizeMs,
  }
  console.log(`[Dictation] done ${list(done)}`)
  console.log(`[Dictation] latency ${list(audio)} ${latency.summary()} ${list(waits)}`)
}
