/*
 * Defines which key or button sets off each action, and turns stored settings of unknown shape
 * into a complete list of bindings. Defaults and stored values pass through the same check, which
 * builds a fresh trigger from the fields it accepts. Stored entries are then laid over the
 * defaults one at a time, so a bad entry costs only itself. Lookups, changes and comparisons work
 * on the resulting list.
 */
import { isRecord } from '../../values.ts'
import type { KeyLayout } from '../types.ts'
import { MODIFIER_ORDER, type ModifierName, macKeyCodes, winKeyCodes } from './key-codes.ts'

/**
 * The order matters: default and merged bindings are listed in it.
 */
export const BINDING_ACTIONS = [
  'hold',
  'handsFree',
  'quickNote',
  'command',
  'cancel',
  'pauseRecording',
] as const
export type BindingAction = (typeof BINDING_ACTIONS)[number]
export type BindingStyle = 'hold' | 'toggle'

/**
 * A chord is made of modifiers alone, while a combo has an ordinary key and may have no modifiers
 * at all, as with Escape for cancel.
 */
export type HotkeyTrigger = { label?: string } & (
  | { kind: 'modifier' | 'doubleTap'; code: number }
  | { kind: 'chord'; mods: ModifierName[] }
  | { kind: 'combo'; code: number; mods: ModifierName[] }
  | { kind: 'mouse'; button: number }
)

export interface HotkeyBinding {
  action: BindingAction
  style: BindingStyle
  trigger: HotkeyTrigger | null
}

/** The main buttons never start a dictation. */
export const FIRST_SPARE_BUTTON = 3

/**
 * Null leaves an action without a key until the user picks one.
 */
const DEFAULT_TRIGGERS: Record<KeyLayout, Record<BindingAction, HotkeyTrigger | null>> = {
  darwin: {
    hold: { kind: 'modifier', code: macKeyCodes.fn },
    handsFree: { kind: 'combo', code: macKeyCodes.space, mods: ['fn'] },
    quickNote: { kind: 'chord', mods: ['fn', 'shift'] },
    command: { kind: 'chord', mods: ['fn', 'control'] },
    cancel: { kind: 'combo', code: macKeyCodes.escape, mods: [] },
    pauseRecording: { kind: 'combo', code: macKeyCodes.p, mods: ['control', 'option'] },
  },
  win32: {
    hold: { kind: 'chord', mods: ['control', 'win'] },
    handsFree: { kind: 'combo', code: winKeyCodes.space, mods: ['control', 'win'] },
    quickNote: null,
    command: null,
    cancel: { kind: 'combo', code: winKeyCodes.escape, mods: [] },
    pauseRecording: { kind: 'combo', code: winKeyCodes.p, mods: ['control', 'alt'] },
  },
}

export function defaultBindings(keyLayout: KeyLayout): HotkeyBinding[] {
  // normalizeTrigger copies the trigger and its modifiers, so a change to a returned binding can't
  // reach the shared defaults.
  return BINDING_ACTIONS.map(action => ({
    action,
    style: action === 'hold' || action === 'handsFree' ? 'toggle' : 'hold',
    trigger: normalizeTrigger(DEFAULT_TRIGGERS[keyLayout][action]) ?? null,
  }))
}

export function dictationActions(keyLayout: KeyLayout): BindingAction[] {
  return BINDING_ACTIONS.filter(action => keyLayout === 'darwin' || action !== 'command')
}

/**
 * Used for key codes and mouse buttons alike: whole numbers from 0 to 1023.
 */
const isCode = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) < 1024

/** Null is "no key"; undefined says that the value is no trigger. */
function normalizeTrigger(value: unknown): HotkeyTrigger | null | undefined {
  if (value === null) return null
  if (!isRecord(value)) return undefined
  const { kind, code, button } = value
  // False when there is no list, but an empty list counts as true, so a combo may have no
  // modifiers yet must say so. Unknown and repeated names are dropped.
  const mods = Array.isArray(value.mods) && [
    ...new Set(value.mods.filter(name => MODIFIER_ORDER.includes(name))),
  ]
  // A label that is too long is left out without refusing the trigger.
  const label = typeof value.label === 'string' && value.label.length <= 40 ? { label: value.label } : {}
  if ((kind === 'modifier' || kind === 'doubleTap') && isCode(code)) return { kind, code, ...label }
  // Counted after the clean-up above: ['fn', 'fn'] has one name left and is refused.
  if (kind === 'chord' && mods && mods.length >= 2) return { kind, mods, ...label }
  if (kind === 'combo' && mods && isCode(code)) return { kind, code, mods, ...label }
  if (kind === 'mouse' && isCode(button) && button >= FIRST_SPARE_BUTTON) return { kind, button, ...label }
  return undefined
}

/** The stored bindings laid over the defaults: always all six actions, in their order. */
export function mergeBindings(stored: unknown, keyLayout: KeyLayout): HotkeyBinding[] {
  const bindings = defaultBindings(keyLayout)
  for (const given of Array.isArray(stored) ? stored.filter(isRecord) : []) {
    const binding = bindings.find(each => each.action === given.action)
    const trigger = normalizeTrigger(given.trigger)
    // An undefined trigger keeps the default, whereas null goes on and clears the key. If an
    // action is stored twice, the later valid entry wins.
    if (!binding || trigger === undefined) continue
    binding.trigger = trigger
    // Applies only to a stored entry with a valid trigger and no valid style. An action that isn't
    // stored keeps the style from defaultBindings.
    const fallback = binding.action === 'handsFree' ? 'toggle' : 'hold'
    binding.style = given.style === 'hold' || given.style === 'toggle' ? given.style : fallback
  }
  return bindings
}

export function bindingOf(
  bindings: readonly HotkeyBinding[],
  action: BindingAction,
): HotkeyBinding | undefined {
  return bindings.find(binding => binding.action === action)
}

export function changeBinding(
  bindings: readonly HotkeyBinding[],
  action: BindingAction,
  changes?: Partial<HotkeyBinding>,
): HotkeyBinding[] {
  // Gives a new list in which the other bindings are the same objects as before.
  return bindings.map(binding => (binding.action === action ? { ...binding, ...changes } : binding))
}

/** Labels and the order of modifiers don't count. */
export function sameTrigger(a: HotkeyTrigger, b: HotkeyTrigger): boolean {
  // Each part keeps its place, with false where the trigger has none. Space with Command and
  // Control on a Mac becomes "combo,49,false,command,control", whichever modifier was listed
  // first.
  const keys = (trigger: HotkeyTrigger) =>
    [
      trigger.kind,
      'code' in trigger && trigger.code,
      'button' in trigger && trigger.button,
      'mods' in trigger && [...new Set(trigger.mods)].sort(),
    ].join()
  return keys(a) === keys(b)
}
