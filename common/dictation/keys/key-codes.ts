/*
 * Holds the numeric key codes of the two layouts and translates between them, modifier names and
 * the key events of a page. Left and right modifier keys have separate codes but share one name.
 * The result of a lookup depends on the layout passed in, as the same number can mean different
 * keys on each.
 */
import type { KeyLayout } from '../types.ts'

/**
 * Also the order in which modifiers are shown, and the list of names that a stored trigger may
 * use.
 */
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

export const winKeyCodes = { escape: 27, space: 32, h: 72, p: 80 }

/** The characters of the ANSI layout by their macOS codes; a blank stands where a code has none. */
export const MAC_CHARACTERS = "ASDFHGZXCV BQWERYT123465=97-80]OU[IP LJ'K;\\,/NM."
/**
 * The position gives the number: the first code is F1, the last F12.
 */
export const MAC_FUNCTION_KEYS = [122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111]

const MODIFIER_KEYS: Record<KeyLayout, Partial<Record<ModifierName, number[]>>> = {
  darwin: { fn: [63], option: [58, 61], command: [54, 55], shift: [56, 60], control: [59, 62] },
  win32: { win: [91, 92], control: [162, 163], alt: [164, 165], shift: [160, 161] },
}

/** Undefined for an ordinary key. */
export function modifierOfKey(code: number, keyLayout: KeyLayout): ModifierName | undefined {
  // Names that a layout lacks have no list, hence the optional call. Caps Lock is in none and so
  // counts as an ordinary key.
  return MODIFIER_ORDER.find(name => MODIFIER_KEYS[keyLayout][name]?.includes(code))
}

export function isEscapeKey(code: number, keyLayout: KeyLayout): boolean {
  return code === (keyLayout === 'win32' ? winKeyCodes : macKeyCodes).escape
}

/** By the `code` of a page's key event. */
const pageKeyCodes: Record<string, [darwin: number, win32?: number]> = {
  AltLeft: [58, 164],
  AltRight: [61, 165],
  MetaLeft: [55, 91],
  MetaRight: [54, 92],
  ControlLeft: [59, 162],
  ControlRight: [62, 163],
  ShiftLeft: [56, 160],
  ShiftRight: [60, 161],
  Escape: [53, 27],
  Space: [49, 32],
  Enter: [36, 13],
  Tab: [48, 9],
  Backspace: [51, 8],
  Lang2: [102],
  Lang1: [104],
}

/** The system's code for the `code` of a page's key event. */
export function platformKeyCode(pageCode: string, keyLayout: KeyLayout): number | undefined {
  const character = /^(?:Key|Digit)([A-Z\d])$/.exec(pageCode)?.[1]
  // Keys without a code on the layout give undefined, as Lang1 does on win32.
  if (!character) return pageKeyCodes[pageCode]?.[keyLayout === 'win32' ? 1 : 0]
  // On win32 the code is that of the character, so KeyP gives 80. On darwin it is the place in the
  // string, so KeyP gives 35 and KeyA gives 0: test the result against undefined, not for truth.
  return keyLayout === 'win32' ? character.charCodeAt(0) : MAC_CHARACTERS.indexOf(character)
}

export function eventModifiers(
  event: { ctrlKey: boolean; altKey: boolean; shiftKey: boolean; metaKey: boolean },
  keyLayout: KeyLayout,
): ModifierName[] {
  // The event has no flag for Fn, so 'fn' can't appear here.
  const mods: ModifierName[] = []
  if (event.ctrlKey) mods.push('control')
  if (event.altKey) mods.push(keyLayout === 'win32' ? 'alt' : 'option')
  if (event.shiftKey) mods.push('shift')
  if (event.metaKey) mods.push(keyLayout === 'win32' ? 'win' : 'command')
  return mods
}
