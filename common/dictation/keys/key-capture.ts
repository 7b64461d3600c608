// Turns the keys that a user presses into the trigger they mean.
import type { KeyLayout } from '../types.ts'
import { FIRST_SPARE_BUTTON, type HotkeyTrigger } from './bindings.ts'
import { isEscapeKey, type ModifierName, modifierOfKey } from './key-codes.ts'

export const HOTKEY_TAP_MS = 300
/** Another key this soon after a held modifier means that a shortcut was typed, not a dictation begun. */
export const SHORTCUT_MS = 2000

/**
 * Each step returns the state to pass to the next one, and the one passed in is left unchanged.
 */
interface HotkeyCaptureState {
  held: number[]
  /** Every modifier of this gesture, in the order first pressed. */
  peak: number[]
  /**
   * An ordinary key was pressed, so releasing the modifiers must not be read as a trigger of their
   * own.
   */
  sawKey: boolean
  /** A modifier that was tapped once and may be tapped again. */
  pending: { code: number; at: number } | null
}

export type CaptureEvent =
  | { type: 'mouse'; button: number }
  | { type: 'down'; code: number; mods: ModifierName[]; label?: string }
  | { type: 'flags'; code: number; down: boolean }

export interface CaptureStep {
  state: HotkeyCaptureState
  result?: { trigger: HotkeyTrigger } | 'cancel'
  /** When `flushHotkeyCapture` is due. */
  wakeAt?: number
}

export const emptyCaptureState: HotkeyCaptureState = { held: [], peak: [], sawKey: false, pending: null }

const found = (trigger: HotkeyTrigger): CaptureStep => ({ state: emptyCaptureState, result: { trigger } })
const distinct = <T>(values: T[]) => [...new Set(values)]

/**
 * Ordinary keys and spare buttons give a result at once. Modifiers are judged only when the last
 * one is released, because until then more may follow.
 */
export function stepHotkeyCapture(
  state: HotkeyCaptureState,
  event: CaptureEvent,
  now: number,
  keyLayout: KeyLayout,
): CaptureStep {
  if (event.type === 'mouse') {
    return event.button < FIRST_SPARE_BUTTON ? { state } : found({ kind: 'mouse', button: event.button })
  }
  const { code } = event
  const isModifier = modifierOfKey(code, keyLayout) !== undefined
  if (event.type === 'down') {
    // Modifiers are followed through 'flags' events, so a 'down' for one is ignored.
    if (isModifier) return { state }
    // Only a bare Escape cancels; with a modifier it is recorded as a combo.
    if (isEscapeKey(code, keyLayout) && event.mods.length === 0)
      return { state: emptyCaptureState, result: 'cancel' }
    const step = found({
      kind: 'combo',
      code,
      mods: distinct(event.mods),
      ...(event.label && { label: event.label }),
    })
    // The modifiers are still down after a combo. Keeping them in held, with sawKey set, stops
    // their release from producing a second trigger.
    return { ...step, state: { ...emptyCaptureState, held: state.held, sawKey: true } }
  }
  if (!isModifier) return { state }
  if (event.down) {
    return {
      state: { ...state, held: distinct([...state.held, code]), peak: distinct([...state.peak, code]) },
    }
  }

  const held = state.held.filter(each => each !== code)
  if (held.length > 0) return { state: { ...state, held } }
  const [first] = state.peak
  if (state.sawKey || first === undefined) return { state: { ...emptyCaptureState, pending: state.pending } }
  // Left and right Shift share one name, so pressing both is no chord and goes on as a tap of the
  // first.
  const mods = distinct(state.peak.flatMap(each => modifierOfKey(each, keyLayout) ?? []))
  if (mods.length >= 2) return found({ kind: 'chord', mods })
  // Measured from release to release: the same key let go at 1000 and again at 1250 is a double
  // tap, while at 1400 it starts a new wait.
  if (state.pending?.code === first && now - state.pending.at <= HOTKEY_TAP_MS) {
    return found({ kind: 'doubleTap', code: first })
  }
  // A single tap can't be settled yet, since a second may follow.
  return { state: { ...emptyCaptureState, pending: { code: first, at: now } }, wakeAt: now + HOTKEY_TAP_MS }
}

export function flushHotkeyCapture(state: HotkeyCaptureState, now: number): CaptureStep {
  const { pending, held } = state
  // While a modifier is held the gesture isn't over, so the waiting tap is left as it is.
  const due = pending && now - pending.at > HOTKEY_TAP_MS && held.length === 0
  return due ? found({ kind: 'modifier', code: pending.code }) : { state }
}
