import type { DictationMode } from '../types.ts'
import type { BindingAction, BindingStyle } from './bindings.ts'

export interface SessionView {
  running: boolean
  mode: DictationMode | null
  phase: 'arming' | 'listening' | 'handsFree' | 'busy' | null
}

export type EngineCommand =
  { type: 'press' | 'lock' | 'retarget'; mode: DictationMode } | { type: 'release' | 'stop' | 'cancel' }

function modeOfAction(action: BindingAction): DictationMode {
  return action === 'quickNote' ? 'note' : action === 'command' ? 'command' : 'dictate'
}

/** What a hot key going down or up means for the dictation that runs, or doesn't. */
export function hotkeyCommands(
  key: { type: 'down' | 'up'; action: BindingAction },
  view: SessionView,
  styleOf: (action: BindingAction) => BindingStyle,
): EngineCommand[] {
  const down = key.type === 'down'
  if (key.action === 'pauseRecording') return []
  if (key.action === 'cancel') return down && view.running ? [{ type: 'cancel' }] : []
  const mode = modeOfAction(key.action)
  // while the last words are being written, the next may be spoken
  const speaking = view.running && view.phase !== 'busy'
  const pushToTalk = view.phase === 'arming' || view.phase === 'listening'

  if (styleOf(key.action) === 'toggle') {
    if (!down) return []
    return !speaking || (pushToTalk && view.mode === mode) ? [{ type: 'lock', mode }] : [{ type: 'stop' }]
  }
  if (!down) return speaking ? [{ type: 'release' }] : []
  if (!speaking) return [{ type: 'press', mode }]
  if (view.mode !== mode) return pushToTalk ? [{ type: 'retarget', mode }] : []
  return view.phase === 'arming' || view.phase === 'handsFree' ? [{ type: 'press', mode }] : []
}
