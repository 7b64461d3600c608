/*
 * Turns key and mouse events into a hotkey trigger for the settings row. Events come from the page
 * or from the helper, are brought into one CaptureEvent form and fed to a step function, whose
 * state is kept here between events. A step can end the capture or ask to be woken later. The
 * caller must run the returned function, since reporting a result doesn't stop the listening.
 */
import type { RecordedKey } from '../../../common/dictation/helper-protocol.ts'
import type { HotkeyTrigger } from '../../../common/dictation/keys/bindings.ts'
import {
  type CaptureEvent,
  type CaptureStep,
  emptyCaptureState,
  flushHotkeyCapture,
  stepHotkeyCapture,
} from '../../../common/dictation/keys/key-capture.ts'
import {
  eventModifiers,
  type ModifierName,
  macKeyCodes,
  modifierOfKey,
  platformKeyCode,
} from '../../../common/dictation/keys/key-codes.ts'
import { keyLayoutOf } from '../../../common/dictation/types.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'

/** The page counts from 0, so its fourth button is 3. */
const FIRST_SIDE_BUTTON = 3

/**
 * Releases of ordinary keys and events without a code or button are dropped; modifier changes pass
 * in both directions.
 */
function fromHelper({ type, phase, keyCode: code, ...key }: RecordedKey): CaptureEvent | undefined {
  if (type === 'mouse') return key.button === undefined ? undefined : { type, button: key.button }
  if (code === undefined || phase === 'up') return undefined
  if (phase === 'flags') return { type: phase, code, down: key.down === true }
  return { type: phase, code, mods: (key.modifiers ?? []) as ModifierName[], label: key.label }
}

function fromPage(event: KeyboardEvent, system: string): CaptureEvent | undefined {
  const keyLayout = keyLayoutOf(system)
  // On Linux the right Ctrl key takes the code of fn, so it has to be caught before the general
  // lookup.
  const code =
    system === 'linux' && event.code === 'ControlRight'
      ? macKeyCodes.fn
      : platformKeyCode(event.code, keyLayout)
  const down = event.type === 'keydown'
  if (code === undefined) return undefined
  // Modifiers report press and release, other keys only their first press, as holding a key
  // repeats keydown.
  if (modifierOfKey(code, keyLayout)) return { type: 'flags', code, down }
  if (!down || event.repeat) return undefined
  return {
    type: 'down',
    code,
    mods: eventModifiers(event, keyLayout),
    label: event.key.length === 1 ? event.key : undefined,
  }
}

/** Listens for the keys of a new trigger; `onEnd` gets null for Escape. Returns what stops it. */
export function captureKeys(
  system: string,
  viaHelper: boolean,
  onEnd: (trigger: HotkeyTrigger | null) => void,
): () => void {
  let state = emptyCaptureState
  let timer: ReturnType<typeof setTimeout> | undefined
  // The new state is stored before onEnd runs. With wakeAt at 1000 and the clock at 700, the flush
  // comes after 305 ms, so it falls past the deadline and not just short of it.
  const take = ({ result, wakeAt, ...step }: CaptureStep) => {
    state = step.state
    if (result) onEnd(result === 'cancel' ? null : result.trigger)
    if (wakeAt === undefined) return
    clearTimeout(timer)
    timer = setTimeout(
      () => take(flushHotkeyCapture(state, performance.now() + 1)),
      wakeAt - performance.now() + 5,
    )
  }
  const feed = (event?: CaptureEvent) =>
    event && take(stepHotkeyCapture(state, event, performance.now(), keyLayoutOf(system)))

  const listening = new AbortController()
  // The capture phase puts these listeners ahead of those on the page's elements, and the one
  // signal removes them all.
  const options = { capture: true, signal: listening.signal }
  // also when the helper reports them, the keys must not close a dialog or press a button
  const onKey = (event: KeyboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    // With the helper the page looks only for Escape, and on its release, so that the listeners
    // are still there to swallow the whole keystroke.
    if (!viaHelper) feed(fromPage(event, system))
    else if (event.type === 'keyup' && event.code === 'Escape') onEnd(null)
  }
  const onButton = (event: MouseEvent) => {
    if (event.button < FIRST_SIDE_BUTTON) return
    event.preventDefault()
    // The page's button 3 is passed on as 4.
    if (!viaHelper) feed({ type: 'mouse', button: event.button + 1 })
  }
  window.addEventListener('keydown', onKey, options)
  window.addEventListener('keyup', onKey, options)
  window.addEventListener('mouseup', onButton, options)
  // whoever presses something else is done here, and may go on to type
  const button = document.activeElement
  // A click inside the element that had the focus at the start is left to that element's own
  // handler.
  window.addEventListener('click', ({ target }) => button?.contains(target as Node) || onEnd(null), options)

  const recorder = viaHelper ? bridge()?.dictation.recorder : undefined
  const unsubscribe = recorder?.onKey(key => {
    const event = fromHelper(key)
    // the helper may be quicker than the page's own event, which would then reach the dialog
    const isEscape = event?.type === 'down' && event.code === macKeyCodes.escape && event.mods.length === 0
    // Plain Escape is left to the page while it has the focus; without it the page gets no keys,
    // so the helper's report must count.
    if (!isEscape || !document.hasFocus()) feed(event)
  })
  void resultOf(recorder?.start())
  return () => {
    // A flush still pending could otherwise call onEnd after the capture was stopped.
    clearTimeout(timer)
    listening.abort()
    unsubscribe?.()
    void resultOf(recorder?.stop())
  }
}
