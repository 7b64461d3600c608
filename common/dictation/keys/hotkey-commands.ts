import type { DictationMode } from '../types.ts'
import type { BindingAction, BindingStyle } from './bindings.ts'

/** The dictation that is being spoken, or else written. */
export interface SessionView {
  mode: DictationMode | null
  phase: 'arming' | 'listening' | 'handsFree' | 'busy' | null
}

/** While the last words are being written, the next may be spoken. */
export const isSpeaking = ({ phase }: SessionView): boolean => phase !== null && phase !== 'busy'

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
  if (key.action === 'cancel') return down && view.phase ? [{ type: 'cancel' }] : []
  const mode = modeOfAction(key.action)
  const speaking = isSpeaking(view)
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
