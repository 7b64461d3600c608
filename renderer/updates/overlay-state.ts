/*
 * Decides what the dialog for a required update shows, as a pure reducer over update events and
 * the user's choices. "available" starts the loading, progress, retries and errors move it between
 * phases, and "downloaded" ends it. Once `canContinue` is true, no action takes it back.
 */
import type { UpdateNotice, UpdateProgress, UpdateStatus } from '../../bridge/updater.ts'

export const initialOverlay = {
  phase: 'idle' as 'idle' | 'downloading' | 'stalled' | 'error' | 'downloaded',
  version: '',
  transferred: 0,
  total: null as number | null,
  percent: 0,
  attempt: 0,
  maxAttempts: 0,
  /** "Continue without updating" is offered. */
  canContinue: false,
  dismissed: false,
}

type OverlayState = typeof initialOverlay

export type OverlayAction =
  | ({ type: 'available' | 'downloaded' } & UpdateNotice)
  | ({ type: 'progress' } & UpdateProgress)
  | ({ type: 'status' } & UpdateStatus)
  | { type: 'error' | 'escapeTimeout' | 'continue' | 'retry' }

/**
 * The total isn't reset, so the size stays known while a new attempt counts up from 0.
 */
const FROM_THE_START = { transferred: 0, percent: 0 }

export function updateOverlayReducer(state: OverlayState, action: OverlayAction): OverlayState {
  const isActive = state.phase !== 'idle'
  // "error" counts as loading, so a retry reported after it can still turn the phase to "stalled".
  const isLoading = isActive && state.phase !== 'downloaded'
  switch (action.type) {
    case 'available': {
      // A repeated notice must not send a finished download back to "downloading".
      if (state.phase === 'downloaded') return state
      // An optional update can't open the dialog, and after "continue" a required one can't
      // either.
      const staysHidden = (!action.required && !isActive) || state.dismissed
      return { ...state, version: action.version, phase: staysHidden ? state.phase : 'downloading' }
    }
    case 'progress':
      if (!isLoading) return state
      // A total of 0 keeps the last known one, and a percentage of 104 is held at 100.
      return {
        ...state,
        phase: state.phase === 'error' ? 'error' : 'downloading',
        total: action.total || state.total,
        transferred: action.transferred,
        percent: Math.min(100, Math.max(0, action.percent)),
      }
    case 'status': {
      if (!isLoading) return state
      const { attempt, maxAttempts, phase } = action
      return {
        ...state,
        ...(phase === 'retrying' ? FROM_THE_START : {}),
        phase: 'stalled',
        attempt,
        maxAttempts,
        canContinue: true,
      }
    }
    case 'error':
      return isLoading ? { ...state, phase: 'error', canContinue: true } : state
    case 'downloaded':
      // An optional download counts only if the dialog is already open. A required one opens it
      // even after "continue", and `dismissed` then keeps the way out on offer.
      if (!action.required && !isActive) return state
      return {
        ...state,
        phase: 'downloaded',
        version: action.version,
        percent: 100,
        canContinue: state.canContinue || state.dismissed,
      }
    case 'escapeTimeout':
      return isActive ? { ...state, canContinue: true } : state
    case 'continue':
      return { ...state, phase: 'idle', dismissed: true, canContinue: true }
    case 'retry':
      // `canContinue` stays as the error set it, so the user can still leave during the new
      // attempt.
      return state.phase === 'error' ? { ...state, ...FROM_THE_START, phase: 'downloading' } : state
  }
}
