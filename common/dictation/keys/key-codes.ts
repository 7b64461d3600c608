import type { KeyLayout } from '../types.ts'

export const MODIFIER_ORDER = ['fn', 'control', 'win', 'option', 'alt', 'shift', 'command'] as const
export type ModifierName = (typeof MODIFIER_ORDER)[number]

export const macKeyCodes = {
  fn: 63,
  leftOption: 58,
  rightOption: 61,
  leftCommand: 55,
  rightCommand: 54,
  leftShift: 56,
  rightShift: 60,
  leftControl: 59,
  rightControl: 62,
  capsLock: 57,
  escape: 53,
  space: 49,
  eisu: 102,
  kana: 104,
  p: 35,
}

export const winKeyCodes = {
  leftAlt: 164,
  rightAlt: 165,
  leftWin: 91,
  rightWin: 92,
  leftShift: 160,
  rightShift: 161,
  leftControl: 162,
  rightControl: 163,
  escape: 27,
  space: 32,
  h: 72,
  p: 80,
}

/** The characters of the ANSI layout by their macOS codes; a blank stands where a code has none. */
export const MAC_CHARACTERS = "ASDFHGZXCV BQWERYT123465=97-80]OU[IP LJ'K;\\,/NM."
export const MAC_FUNCTION_KEYS = [122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111]

const MODIFIER_KEYS: Record<KeyLayout, Record<number, ModifierName>> = {
  darwin: {
    63: 'fn',
    58: 'option',
    61: 'option',
    55: 'command',
    54: 'command',
    56: 'shift',
    60: 'shift',
    59: 'control',
    62: 'control',
  },
  win32: {
    91: 'win',
    92: 'win',
    162: 'control',
    163: 'control',
    164: 'alt',
    165: 'alt',
    160: 'shift',
    161: 'shift',
  },
}

/** Undefined for an ordinary key. */
export function modifierOfKey(code: number, keyLayout: KeyLayout): ModifierName | undefined {
  return MODIFIER_KEYS[keyLayout][code]
}

export function isEscapeKey(code: number, keyLayout: KeyLayout): boolean {
  return code === (keyLayout === 'win32' ? winKeyCodes : macKeyCodes).escape
}

const pageKeyCodes: Record<KeyLayout, Record<string, number>> = {
  darwin: {
    AltLeft: 58,
    AltRight: 61,
    MetaLeft: 55,
    MetaRight: 54,
    ControlLeft: 59,
    ControlRight: 62,
    ShiftLeft: 56,
    ShiftRight: 60,
    Escape: 53,
    Space: 49,
    Enter: 36,
    Tab: 48,
    Backspace: 51,
    Lang2: 102,
    Lang1: 104,
  },
  win32: {
    AltLeft: 164,
    AltRight: 165,
    MetaLeft: 91,
    MetaRight: 92,
    ControlLeft: 162,
    ControlRight: 163,
    ShiftLeft: 160,
    ShiftRight: 161,
    Escape: 27,
    Space: 32,
    Enter: 13,
    Tab: 9,
    Backspace: 8,
  },
}

/** The system's code for the `code` of a page's key event. */
export function platformKeyCode(pageCode: string, keyLayout: KeyLayout): number | undefined {
  const character = /^(?:Key|Digit)([A-Z\d])$/.exec(pageCode)?.[1]
  if (!character) return pageKeyCodes[keyLayout][pageCode]
  return keyLayout === 'win32' ? character.charCodeAt(0) : MAC_CHARACTERS.indexOf(character)
}

export function eventModifiers(
  event: { ctrlKey: boolean; altKey: boolean; shiftKey: boolean; metaKey: boolean },
  keyLayout: KeyLayout,
): ModifierName[] {
  const mods: ModifierName[] = []
  if (event.ctrlKey) mods.push('control')
  if (event.altKey) mods.push(keyLayout === 'win32' ? 'alt' : 'option')
  if (event.shiftKey) mods.push('shift')
  if (event.metaKey) mods.push(keyLayout === 'win32' ? 'win' : 'command')
  return mods
}
