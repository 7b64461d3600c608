/*
 * Reduces session changes, notices, errors and clock ticks to the one view that the pill shows.
 * `reducePillView` gets the next view from `nextView`, which passes session changes on to
 * `sessionView` and from there to `doneView`. There are no timers here: a view carries its own
 * `hideAt`, and a later tick event hides it. Nearly every new view is built from the hidden one,
 * so fields of the previous view don't leak into it.
 */
import type { DictationMode, DictationOutcome, SessionStateName } from './types.ts'

type PillPhase = 'hidden' | 'listening' | 'handsFree' | 'working' | 'notice' | 'done' | 'error'

export type PillNotice =
  | 'nothingHeard'
  | 'savedToNotes'
  | 'savedNotCopied'
  | 'copiedOnly'
  | 'textLater'
  | 'notInserted'
  | 'pastedUnverified'
  | 'maxLength'
  | 'queuedOffline'
  | 'queuedRefused'
  | 'noteSaved'
  | 'noSelection'
  | 'selectionTooLong'
  | 'selectionUnreadable'
  | 'cancelKept'
  | 'learned'
  | 'offlineSaved'
  | 'interruptedSaved'

export type PillError =
  'reconnecting' | 'micUnavailable' | 'signedOut' | 'meetingRecording' | 'offline' | 'failed'

/**
 * `outcome` and `verified` are read in the 'done' state alone.
 */
interface SessionChange {
  type: 'session'
  state: SessionStateName
  mode: DictationMode
  outcome?: DictationOutcome | null
  verified?: boolean | null
  t: number
}

export type PillEvent =
  | SessionChange
  | { type: 'level'; rms: number }
  | { type: 'notice'; kind: PillNotice; detail?: string; undoId?: string; t: number }
  | { type: 'error'; kind: PillError; t: number }
  | { type: 'clearError'; kind: PillError }
  | { type: 'tick'; t: number }
  | { type: 'dismiss' }

/**
 * Also the base of every shown view, so a field added here needs a value that suits all phases.
 * The casts widen the types, as `PillView` is derived from this object.
 */
export const hiddenPillView = {
  visible: false,
  phase: 'hidden' as PillPhase,
  mode: 'dictate' as DictationMode,
  level: 0,
  notice: null as PillNotice | null,
  error: null as PillError | null,
  /** The learned word. */
  detail: null as string | null,
  undoId: null as string | null,
  /** Null: stays until the next view. */
  hideAt: null as number | null,
}
export type PillView = typeof hiddenPillView

/**
 * Added to an event's `t`, so they are in the same unit as it.
 */
const PILL_TIMINGS = { done: 900, notice: 3500, undo: 6000, error: 5000 }
const SESSION_PILL_PHASES: readonly PillPhase[] = ['listening', 'handsFree', 'working']
/**
 * These can arrive from work outside the current session and are dropped while its pill is up, not
 * queued.
 */
const BACKGROUND_NOTICES: readonly PillNotice[] = ['learned', 'offlineSaved', 'interruptedSaved']

export const isListening = (phase: string | null): boolean => phase === 'listening' || phase === 'handsFree'

/** Returns `view` itself when nothing changed. */
export function reducePillView(view: PillView, event: PillEvent): PillView {
  // `nextView` may build an equal object, as on a repeated session state. Comparing field by field
  // hands back the old one, so a caller can detect change by reference.
  const next = nextView(view, event)
  const fields = Object.keys(next) as Array<keyof PillView>
  return fields.every(field => next[field] === view[field]) ? view : next
}

/**
 * The mode survives hiding, because notices and errors bring none of their own.
 */
const hidden = (view: PillView): PillView => ({ ...hiddenPillView, mode: view.mode })
const shown = (view: PillView, changes: Partial<PillView>): PillView => ({
  ...hidden(view),
  visible: true,
  ...changes,
})

function nextView(view: PillView, event: PillEvent): PillView {
  switch (event.type) {
    case 'session':
      return sessionView(view, event)
    case 'level':
      // A late level after listening has ended is ignored; it would otherwise alter a view that
      // shows no level.
      return isListening(view.phase) ? { ...view, level: event.rms } : view
    case 'notice': {
      if (SESSION_PILL_PHASES.includes(view.phase) && BACKGROUND_NOTICES.includes(event.kind)) return view
      const { kind: notice, detail = null, undoId = null } = event
      // An undo needs time to be reached: at t = 1000 the view hides at 7000 with an `undoId` and
      // at 4500 without.
      const hideAt = event.t + (undoId ? PILL_TIMINGS.undo : PILL_TIMINGS.notice)
      return shown(view, { phase: 'notice', notice, detail, undoId, hideAt })
    }
    case 'error': {
      // Reconnecting has no known end, so it stays until it is cleared or another view replaces
      // it.
      const hideAt = event.kind === 'reconnecting' ? null : event.t + PILL_TIMINGS.error
      return shown(view, { phase: 'error', error: event.kind, hideAt })
    }
    case 'clearError':
      // The kind must match, so that the end of one problem doesn't hide the message about
      // another.
      return view.phase === 'error' && view.error === event.kind ? hidden(view) : view
    case 'tick':
      // The limit is inclusive: done at t = 0 is hidden by a tick at 900.
      return view.visible && view.hideAt !== null && event.t >= view.hideAt ? hidden(view) : view
    case 'dismiss':
      return hidden(view)
  }
}

function sessionView(view: PillView, event: SessionChange): PillView {
  const { mode, t } = event
  switch (event.state) {
    case 'idle':
      // Going idle must not cut short a result or notice that is still on show; its own `hideAt`
      // ends it.
      return view
    case 'arming':
    case 'listening':
      // The level carries over from arming to listening, so the meter doesn't drop to 0 between
      // them. Coming from any other phase it starts at 0.
      return shown(view, { phase: 'listening', mode, level: view.phase === 'listening' ? view.level : 0 })
    case 'handsFree':
      // Hands-free follows on from listening, so the current level is kept.
      return shown(view, { phase: 'handsFree', mode, level: view.level })
    case 'finalizing':
    case 'cleaning':
    case 'inserting':
      return shown(view, { phase: 'working', mode })
    case 'done':
      return doneView(view, event)
    case 'failed':
      // it tells that the recording is kept
      if (view.phase === 'notice') return view
      return shown(view, { phase: 'error', error: 'failed', hideAt: t + PILL_TIMINGS.error })
    case 'cancelled':
      return hidden(view)
  }
}

function doneView(view: PillView, { outcome, verified, t }: SessionChange): PillView {
  // Replaces whatever is shown, with a duration that the caller picks.
  const notify = (notice: PillNotice, ms: number) => shown(view, { phase: 'notice', notice, hideAt: t + ms })
  if (outcome === 'empty') return notify('nothingHeard', PILL_TIMINGS.notice)
  // Stays for the longer undo time, although it carries no `undoId`.
  if (outcome === 'notInserted') return notify('notInserted', PILL_TIMINGS.undo)
  if (outcome === 'savedToNotes')
    return view.phase === 'notice' ? view : notify('savedToNotes', PILL_TIMINGS.notice)
  // Needs an explicit false: null or undefined means that nothing is known about the insertion,
  // and brings no warning. The phase stays 'done', so even this notice is gone after 900.
  const notice = outcome === 'inserted' && verified === false ? 'pastedUnverified' : null
  return shown(view, { phase: 'done', notice, hideAt: t + PILL_TIMINGS.done })
}
